import type { ShownArtifact } from '../artifacts/shownArtifact.ts';
import { api } from '../state/bridge.ts';
import { SecurePreview } from './SecurePreview.tsx';

/** How a version looks. The next one takes its place without a gap. */
export function ArtifactPreview({ artifact: { artifactId, artifactVersionId } }: { artifact: ShownArtifact }) {
  return (
    <SecurePreview
      about={artifactVersionId}
      isIts={state => state.artifactId === artifactId && state.artifactVersionId === artifactVersionId}
      launch={() => api.preview.desktopLaunch({ artifactId, artifactVersionId, seamless: true })}
    />
  );
}
