/** Of which version the finished page is that one sees: the saved one may still be coming, or not come at all. */
import {
  initialPreviewVersionState,
  type PreviewVersionStateV1,
  reducePreviewVersionState,
} from '../../core-adapter/artifacts/previewVersionState.ts';
import type { ArtifactVersionRef } from '../../window-contract/requests/artifactNative.ts';
import { createStore } from '../state/createStore.ts';
import { closePreview, finishedPage } from './shownPreview.ts';

interface Previewed {
  artifactId: string;
  /** Null while nothing is previewed. */
  version: PreviewVersionStateV1 | null;
}
export const previewed = createStore<Previewed>({ artifactId: '', version: null });

const EVENTS = { open: 'ready', error: 'failed' } as const;

function follow() {
  const { artifactId, artifactVersionId, deliveredArtifactVersionId, status } = finishedPage.shown.get().now ?? {};
  const versionId = status === 'open' ? (deliveredArtifactVersionId ?? artifactVersionId) : artifactVersionId;
  previewed.set(held => {
    const { version } = held;
    if (!version || !versionId || artifactId !== held.artifactId) return held;
    if (status === 'closed') return { ...held, version: initialPreviewVersionState(version.savedVersionId) };
    if (status !== 'open' && status !== 'error') return held;
    return { ...held, version: reducePreviewVersionState(version, { type: EVENTS[status], versionId }) };
  });
}
finishedPage.shown.subscribe(follow);

/** This version is the one to be seen. */
export function previewSaved({ artifactId, artifactVersionId: versionId }: ArtifactVersionRef) {
  previewed.set(({ artifactId: shown, version }) => ({
    artifactId,
    version:
      version && shown === artifactId
        ? reducePreviewVersionState(version, { type: 'saved', versionId })
        : initialPreviewVersionState(versionId),
  }));
  follow();
}

/** The tab of this version was closed. Another version that one looks at beside it stays. */
export function closeVersion({ artifactId, artifactVersionId }: ArtifactVersionRef) {
  const held = previewed.get();
  const isOther = held.artifactId === artifactId && held.version?.savedVersionId !== artifactVersionId;
  if (!isOther) closePreview({ mode: 'artifact', artifactId });
}
