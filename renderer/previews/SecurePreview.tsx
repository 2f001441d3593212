import { assistantArtifactPreviewNotReadyReasonText } from '../../core-adapter/artifacts/assistantArtifactPreviewTransport.ts';
import type { DesktopPreviewState } from '../../window-contract/requests/views/desktopPreviews.ts';
import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { Skeleton } from '../design/Skeleton.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { ViewPlace } from '../page/ViewPlace.tsx';
import { useStore } from '../state/createStore.ts';
import { useText, useWords } from '../words/useWords.ts';
import { securePreviewProblems, securePreviewWords } from './previewWords.ts';
import './SecurePreview.css';
import { finishedPage, type PreviewView } from './shownPreview.ts';

export interface SecurePreviewProps {
  /** What it shows; another one is launched anew. */
  about: string;
  /** Whether the one preview of the window shows just that, or tries to. */
  isIts(state: DesktopPreviewState): boolean;
  /** Whether it is the page that stays until this one is there, and when this one does not come. */
  isBefore?(state: DesktopPreviewState): boolean;
  launch(): Promise<unknown>;
  view?: PreviewView;
}

/** A page of others beside the chat. Its view lies over its place only once the page is there. */
export function SecurePreview({
  about,
  isIts,
  isBefore = () => false,
  launch,
  view = finishedPage,
}: SecurePreviewProps) {
  const t = useWords(securePreviewWords);
  const say = useText();
  const problems: Partial<Record<string, string>> = useWords(securePreviewProblems);
  const { now, failed } = useStore(view.shown, held => held);
  const shown = now && isIts(now) ? now : null;
  const failure = failed && isIts(failed) ? failed : null;
  // One that was only out of sight stays as it was left.
  const launched = useAnswer(async () => {
    await view.isKnown;
    const { now: left } = view.shown.get();
    return left?.status === 'open' && isIts(left) ? true : launch();
  }, about);
  const code = failure?.code ?? launched.refusal?.code ?? null;
  const isGoing = launched.isAsking || ['launching', 'open'].includes(shown?.status ?? '');
  const isKept = now?.status === 'open' && isBefore(now);
  const reason = assistantArtifactPreviewNotReadyReasonText(failure?.reason);
  const known = reason ? say(reason) : problems[code ?? ''];
  // Where the code is not known here, Core's own sentence says more.
  const told = failure?.message ?? launched.refusal?.error;
  const words = !isGoing && (code !== null || !isKept) && (
    <div className="SecurePreview-words">
      <Notice
        kind={code === null ? 'info' : 'warning'}
        code={known ? null : code}
        action={
          <Button size="small" onClick={launched.again}>
            {code === null ? t.open : t.again}
          </Button>
        }
      >
        {code === null ? t.closed : (known ?? told ?? t.notShown)}
      </Notice>
    </div>
  );
  return (
    <>
      {words}
      {(isGoing || isKept) && (
        <div className="SecurePreview">
          {shown?.status !== 'open' && !isKept && (
            <div className="SecurePreview-coming">
              <Skeleton lines={6} />
            </div>
          )}
          <ViewPlace id={view.id} place={view.place} />
        </div>
      )}
    </>
  );
}
