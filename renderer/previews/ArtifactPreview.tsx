import { useEffect } from 'react';
import { previewVersionBehind } from '../../core-adapter/artifacts/previewVersionState.ts';
import type { ShownArtifact } from '../artifacts/shownArtifact.ts';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { Behind, PointBar } from './PointBar.tsx';
import { endStandIn, standIn } from './pagesBeingWritten.ts';
import { scrolledPlace } from './pointed.ts';
import { previewed, previewSaved } from './previewedVersion.ts';
import { SecurePreview } from './SecurePreview.tsx';
import { finishedPage, type PreviewView, writtenPage } from './shownPreview.ts';

/** The page as it was written last lies in the same place, until the finished one lies over it. */
const bothViews: PreviewView = {
  ...finishedPage,
  async place(placement) {
    const [placed] = await Promise.all([finishedPage.place(placement), writtenPage.place(placement)]);
    return placed;
  },
};

/** How a version looks. The next one takes its place without a gap. */
export function ArtifactPreview({ artifact, chat }: { artifact: ShownArtifact; chat: string | null }) {
  const { artifactId, artifactVersionId, files } = artifact;
  const hasElements = files.some(({ mimeType }) => mimeType.startsWith('text/html'));
  const isStoodIn = useStore(standIn, ({ of }) => of?.artifactId === artifactId);
  const status = useStore(
    finishedPage.shown,
    ({ now, failed }) => [now, failed].find(one => one?.artifactVersionId === artifactVersionId)?.status ?? null,
  );
  const behind = useStore(previewed, ({ artifactId: of, version }) =>
    of === artifactId && previewVersionBehind(version) ? version!.state : null,
  );
  const isInstead = useStore(
    finishedPage.shown,
    ({ now }) => now?.artifactVersionId === artifactVersionId && now.deliveredArtifactVersionId !== undefined,
  );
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
      {chat !== null && hasElements ? (
        <PointBar
          chat={chat}
          artifact={artifact}
          isReady={status === 'open' && !behind}
          behind={behind}
          again={again}
        />
      ) : (
        behind && (
          <div className="PointBar">
            <Behind behind={behind} again={again} />
          </div>
        )
      )}
      <SecurePreview
        about={artifactVersionId}
        view={isStoodIn ? bothViews : finishedPage}
        isIts={state => state.artifactId === artifactId && state.artifactVersionId === artifactVersionId}
        isBefore={state => state.artifactId === artifactId && state.artifactVersionId !== artifactVersionId}
        launch={launch}
      />
    </div>
  );
}
