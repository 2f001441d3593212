import { previewVersionBehind } from '../../core-adapter/artifacts/previewVersionState.ts';
import type { ShownArtifact } from '../artifacts/shownArtifact.ts';
import { useStore } from '../state/createStore.ts';
import { previewed } from './previewedVersion.ts';
import { finishedPage } from './shownPreview.ts';

/** How it stands with the page of a version. */
export function useShownVersion({ artifactId, artifactVersionId }: ShownArtifact) {
  const status = useStore(
    finishedPage.shown,
    ({ now, failed }) => [now, failed].find(one => one?.artifactVersionId === artifactVersionId)?.status ?? null,
  );
  /** Why one sees an older one instead. */
  const behind = useStore(previewed, ({ artifactId: of, version }) =>
    of === artifactId && previewVersionBehind(version) ? version!.state : null,
  );
  /** Core has given another one for it. */
  const isInstead = useStore(
    finishedPage.shown,
    ({ now }) => now?.artifactVersionId === artifactVersionId && now.deliveredArtifactVersionId !== undefined,
  );
  return { status, behind, isInstead };
}
