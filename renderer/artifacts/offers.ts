import { lazy } from 'react';
import { FileIcon } from '../design/icons.tsx';
import { ToolsPlace } from '../page/InTools.tsx';
import type { Offers } from '../page/slots.ts';
import { artifactWords } from './artifactWords.ts';
import { previewHostOf } from './previewHosts.ts';
import { shownArtifactOf } from './shownArtifact.ts';

export const offers: Offers = {
  views: [
    {
      kind: 'artifact',
      icon: FileIcon,
      iconOf(ref) {
        const artifact = shownArtifactOf(ref);
        return artifact ? previewHostOf(artifact)?.icon : undefined;
      },
      wish: 560,
      title: ref => shownArtifactOf(ref)?.title || artifactWords.artifact,
      Body: lazy(() => import('./ArtifactView.tsx')),
      Tools: ToolsPlace,
      close(ref) {
        const artifact = shownArtifactOf(ref);
        if (artifact) previewHostOf(artifact)?.close?.(artifact);
      },
    },
  ],
};
