import { useEffect } from 'react';
import type { PreviewVersionStateV1 } from '../../core-adapter/artifacts/previewVersionState.ts';
import type { PreviewHostProps } from '../artifacts/previewHosts.ts';
import type { ShownArtifact } from '../artifacts/shownArtifact.ts';
import { Button } from '../design/Button.tsx';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { endStandIn, standIn } from './pagesBeingWritten.ts';
import { otherSide, pointing, scrolledPlace, showInstead } from './pointed.ts';
import { pointingWords } from './pointingWords.ts';
import { previewSaved } from './previewedVersion.ts';
import { SecurePreview } from './SecurePreview.tsx';
import { finishedPage, type PreviewView, writtenPage } from './shownPreview.ts';
import { useShownVersion } from './useShownVersion.ts';

/** The page as it was written last lies in the same place, until the finished one lies over it. */
const bothViews: PreviewView = {
  ...finishedPage,
  async place(placement) {
    const [placed] = await Promise.all([finishedPage.place(placement), writtenPage.place(placement)]);
    return placed;
  },
};

/** How a version looks. The next one takes its place without a gap. */
export function ArtifactPreview({ artifact }: PreviewHostProps) {
  const { artifactId, artifactVersionId } = artifact;
  const isStoodIn = useStore(standIn, ({ of }) => of?.artifactId === artifactId);
  const { status, behind, isInstead } = useShownVersion(artifact);
  const launch = () => {
    const restoreScroll = scrolledPlace(artifactId);
    const version = { artifactId, artifactVersionId };
    return api.preview.desktopLaunch({ ...version, seamless: true, ...(restoreScroll && { restoreScroll }) });
  };
  const again = isInstead && status === 'open' ? () => void ask(launch()) : null;
  useEffect(() => previewSaved({ artifactId, artifactVersionId }), [artifactId, artifactVersionId]);
  const isSettled = status !== null && status !== 'launching';
  useEffect(() => {
    if (isStoodIn && isSettled) endStandIn();
  }, [isStoodIn, isSettled]);
  useEffect(
    () => () => {
      if (standIn.get().of?.artifactId === artifactId) endStandIn();
    },
    [artifactId],
  );
  return (
    <div className="ArtifactPreview">
      <SecurePreview
        about={artifactVersionId}
        view={isStoodIn ? bothViews : finishedPage}
        isIts={state => state.artifactId === artifactId && state.artifactVersionId === artifactVersionId}
        isBefore={state => state.artifactId === artifactId && state.artifactVersionId !== artifactVersionId}
        launch={launch}
      />
      <PageNote artifact={artifact} behind={behind} again={again} />
    </div>
  );
}

interface PageNoteProps {
  artifact: ShownArtifact;
  /** How it stands with the saved version while one sees an older one. */
  behind: PreviewVersionStateV1['state'] | null;
  /** Asks for the saved one again, where it doesn't come by itself. */
  again: (() => void) | null;
}

/** Says that one sees another version than the saved one, and leads to what a change has made of it. */
function PageNote({ artifact, behind, again }: PageNoteProps) {
  const t = useWords(pointingWords);
  const phase = useStore(pointing, held => held.phase);
  const other = useStore(otherSide, held => held[artifact.artifactVersionId] ?? null);
  const words = phase === 'pointing' ? t.pointing : behind && (behind === 'failed' ? t.olderStays : t.older);
  const isOther = other !== null && phase === 'off';
  return (
    <div className="ArtifactPreview-note" hidden={!words && !isOther}>
      <span role="status">{words}</span>
      {behind && again && (
        <Button size="small" kind="quiet" onClick={again}>
          {t.lookAgain}
        </Button>
      )}
      {isOther && (
        <Button size="small" kind="quiet" onClick={() => showInstead(artifact, other.page)}>
          {other.is === 'before' ? t.before : t.after}
        </Button>
      )}
    </div>
  );
}
