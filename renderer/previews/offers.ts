import { lazy } from 'react';
import { offerArtifactPreview } from '../artifacts/previewHosts.ts';
import type { Offers } from '../page/slots.ts';
import './shownPreview.ts';
import { closePreview } from './shownPreview.ts';

offerArtifactPreview({
  id: 'page',
  canShow: () => true,
  Body: lazy(async () => ({ default: (await import('./ArtifactPreview.tsx')).ArtifactPreview })),
  close: ({ artifactId }) => closePreview({ mode: 'artifact', artifactId }),
});

export const offers: Offers = {};
