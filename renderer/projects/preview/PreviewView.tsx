import { Button } from '../../design/Button.tsx';
import { IconButton } from '../../design/IconButton.tsx';
import { CloseIcon } from '../../design/icons.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Skeleton } from '../../design/Skeleton.tsx';
import { codeOf } from '../../page/Answered.tsx';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { ViewPlace } from '../../page/ViewPlace.tsx';
import { api, ask } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { CloudPreview } from '../cloud/CloudPreview.tsx';
import { projectIdOf } from '../source/source.ts';
import { ChooseFor } from '../source/WithSource.tsx';
import './PreviewView.css';
import { previewProblems, previewWords } from './previewWords.ts';
import { linkOf, openPreview, shownPreview } from './shownPreview.ts';

/** Under it the main process offers its view. */
const VIEW = 'runner-preview';

/** Its code where the page, or a link in it, leads to what no page can show. */
const FILE = 'local_preview_file';

/** What a project serves on this computer. */
export function PreviewView({ of }: ViewProps) {
  const t = useWords(previewWords);
  const common = useWords(commonWords);
  const problems: Partial<Record<string, string>> = useWords(previewProblems);
  const opened = useAnswer(() => openPreview(of), of);
  const { status, code, previewId, isProgram } = useStore(shownPreview, held => held);
  if (opened.refusal?.code === 'no_folder') {
    const projectId = projectIdOf(of);
    return projectId === null ? <ChooseFor of={of} /> : <CloudPreview projectId={projectId} />;
  }
  const isLost = status === 'error' || status === 'closed';
  const problem = opened.refusal ? codeOf(opened.refusal) : isLost && !opened.isAsking ? code : null;
  const isOpen = status === 'open';
  const leadsToFile = (
    <div className="PreviewView-words">
      <Notice
        action={
          <>
            {previewId !== null && isProgram && (
              <Button size="small" onClick={() => void ask(api.localRunner.openPreviewInBrowser(previewId, 'file'))}>
                {isOpen ? t.fileInBrowser : t.inBrowser}
              </Button>
            )}
            {isOpen && (
              <IconButton
                isByView
                size="small"
                icon={CloseIcon}
                label={common.dismiss}
                onClick={() => shownPreview.set(held => ({ ...held, code: null }))}
              />
            )}
          </>
        }
      >
        {problems[FILE]}
      </Notice>
    </div>
  );
  if (problem === FILE) return leadsToFile;
  if (opened.refusal || problem) {
    const known = problems[problem ?? ''];
    const again = (
      <Button size="small" busy={opened.isAsking} onClick={opened.again}>
        {t.again}
      </Button>
    );
    const link = linkOf(of);
    return (
      <div className="PreviewView-words">
        <Notice kind="warning" code={known ? null : problem} action={again}>
          {known ?? t.notStarted}
        </Notice>
        {link !== null && (
          <Button size="small" onClick={() => void ask(api.localRunner.openLinkInBrowser(link, 'embed_failed'))}>
            {t.inBrowser}
          </Button>
        )}
      </div>
    );
  }
  // The view of a page that is opened anew takes its place once it is there.
  if (!opened.answer || (isLost && opened.isAsking)) {
    return (
      <div className="PreviewView-words">
        <Skeleton lines={4} />
      </div>
    );
  }
  return (
    <div className="PreviewView">
      {isOpen && code === FILE && leadsToFile}
      <div className="PreviewView-page">
        <ViewPlace id={VIEW} />
      </div>
    </div>
  );
}
