/** Who can show an artifact inside the window. Its view asks them in their order; without one it shows the files only. */
import type { ComponentType } from 'react';
import type { Icon } from '../design/icons.tsx';
import type { ShownArtifact } from './shownArtifact.ts';

export interface PreviewHostProps {
  artifact: ShownArtifact;
  /** The one beside it, if there is any. */
  chat: string | null;
  /** The file that the person has chosen, by its path. */
  file: string | null;
  onFile(path: string): void;
}

export interface ArtifactPreviewHost {
  id: string;
  /** On the tab, where it says more than that of a file. */
  icon?: Icon;
  /** Asked at each drawing, so it only looks. */
  canShow(artifact: ShownArtifact): boolean;
  /** The files that it shows by themselves, one at a time. All others are shown as they are written. */
  filesOf?(artifact: ShownArtifact): readonly string[];
  /** Fills the view. */
  Body: ComponentType<PreviewHostProps>;
  /** What can be done with what it shows: in the row over the view. */
  Tools?: ComponentType<PreviewHostProps>;
  /** The person closed its tab. */
  close?(artifact: ShownArtifact): void;
}

const hosts: ArtifactPreviewHost[] = [];

export const offerArtifactPreview = (host: ArtifactPreviewHost): void => void hosts.push(host);
export const previewHostOf = (artifact: ShownArtifact): ArtifactPreviewHost | null =>
  hosts.find(host => host.canShow(artifact)) ?? null;
