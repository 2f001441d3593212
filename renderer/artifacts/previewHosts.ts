/** Who can show an artifact inside the window. Its view asks them in their order; without one it lists the files only. */
import type { ComponentType } from 'react';
import type { ShownArtifact } from './shownArtifact.ts';

export interface ArtifactPreviewHost {
  id: string;
  /** Asked at each drawing, so it only looks. */
  canShow(artifact: ShownArtifact): boolean;
  /** Fills the view above the list of files. `chat` is the one beside it, if there is any. */
  Body: ComponentType<{ artifact: ShownArtifact; chat: string | null }>;
  /** The person closed its tab. */
  close?(artifact: ShownArtifact): void;
}

const hosts: ArtifactPreviewHost[] = [];

export const offerArtifactPreview = (host: ArtifactPreviewHost): void => void hosts.push(host);
export const previewHostOf = (artifact: ShownArtifact): ArtifactPreviewHost | null =>
  hosts.find(host => host.canShow(artifact)) ?? null;
