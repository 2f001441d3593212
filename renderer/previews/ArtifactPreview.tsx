import { assistantArtifactPreviewNotReadyReasonText } from '../../core-adapter/artifacts/assistantArtifactPreviewTransport.ts';
import type { ShownArtifact } from '../artifacts/shownArtifact.ts';
import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { Skeleton } from '../design/Skeleton.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { ViewPlace } from '../page/ViewPlace.tsx';
import { useStore } from '../state/createStore.ts';
import { useText, useWords } from '../words/useWords.ts';
import './ArtifactPreview.css';
import { securePreviewProblems, securePreviewWords } from './previewWords.ts';
import { placePreview, showArtifact, shownPreview } from './shownPreview.ts';

/** How a version looks. The view lies over its place only once its page is there. */
export function ArtifactPreview({ artifact }: { artifact: ShownArtifact }) {
  const t = useWords(securePreviewWords);
  const say = useText();
  const problems: Partial<Record<string, string>> = useWords(securePreviewProblems);
  const shown = useStore(shownPreview, ({ now }) => now);
  const launched = useAnswer(() => showArtifact(artifact), artifact.artifactVersionId);
  const isIts = shown?.artifactVersionId === artifact.artifactVersionId;
  const code = isIts && shown.status === 'error' ? shown.code : (launched.refusal?.code ?? null);
  const isClosed = !launched.isAsking && code === null && !(isIts && ['launching', 'open'].includes(shown.status));
  const reason = isIts ? assistantArtifactPreviewNotReadyReasonText(shown.reason) : null;
  const again = (words: string) => (
    <Button size="small" busy={launched.isAsking} onClick={launched.again}>
      {words}
    </Button>
  );
  if (code !== null && !launched.isAsking) {
    const known = reason ? say(reason) : problems[code];
    return (
      <div className="ArtifactPreview-words">
        <Notice kind="warning" code={known ? null : code} action={again(t.again)}>
          {known ?? t.notShown}
        </Notice>
      </div>
    );
  }
  if (isClosed) {
    return (
      <div className="ArtifactPreview-words">
        <Notice action={again(t.open)}>{t.closed}</Notice>
      </div>
    );
  }
  return (
    <div className="ArtifactPreview">
      {shown?.status !== 'open' && (
        <div className="ArtifactPreview-coming">
          <Skeleton lines={6} />
        </div>
      )}
      <ViewPlace id="preview" place={placePreview} />
    </div>
  );
}
