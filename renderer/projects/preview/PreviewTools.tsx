import { isLinkPreviewId } from '../../../core-contracts/runner/runs/previewFact.ts';
import { IconButton } from '../../design/IconButton.tsx';
import { ArrowLeftIcon, ArrowRightIcon, ExternalIcon, PowerIcon, ReloadIcon, StopIcon } from '../../design/icons.tsx';
import { api, ask } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import './PreviewView.css';
import { previewWords } from './previewWords.ts';
import { restartPreview, shownPreview } from './shownPreview.ts';

const { localRunner } = api;

export function PreviewTools() {
  const t = useWords(previewWords);
  const { previewId: id, history, isProgram } = useStore(shownPreview, held => held);
  if (id === null) return null;
  return (
    <>
      <IconButton
        isByView
        icon={ArrowLeftIcon}
        label={t.back}
        disabled={!history?.canGoBack}
        onClick={() => void ask(localRunner.navigatePreview(id, 'back'))}
      />
      <IconButton
        isByView
        icon={ArrowRightIcon}
        label={t.forward}
        disabled={!history?.canGoForward}
        onClick={() => void ask(localRunner.navigatePreview(id, 'forward'))}
      />
      <IconButton isByView icon={ReloadIcon} label={t.reload} onClick={() => void ask(localRunner.reloadPreview(id))} />
      <span className="PreviewTools-gap" />
      {isProgram && (
        <>
          <IconButton
            isByView
            icon={ExternalIcon}
            label={t.inBrowser}
            onClick={() => void ask(localRunner.openPreviewInBrowser(id))}
          />
          {!isLinkPreviewId(id) && (
            <>
              <IconButton isByView icon={PowerIcon} label={t.restart} onClick={() => void restartPreview(id)} />
              <IconButton
                isByView
                icon={StopIcon}
                label={t.stop}
                onClick={() => void ask(localRunner.stopPreview(id))}
              />
            </>
          )}
        </>
      )}
    </>
  );
}
