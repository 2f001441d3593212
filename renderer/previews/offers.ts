import { lazy } from 'react';
import { offerArtifactPreview } from '../artifacts/previewHosts.ts';
import { GlobeIcon, ImageIcon } from '../design/icons.tsx';
import { ToolsPlace } from '../page/InTools.tsx';
import type { Offers } from '../page/slots.ts';
import { closeMedia } from '../viewers/shownMedia.ts';
import { closePicture } from '../viewers/shownPicture.ts';
import { mediaOf, picturesOf } from './artifactKinds.ts';
import './newPictures.ts';
import { closeWrittenPage, WRITTEN_PAGE } from './pagesBeingWritten.ts';
import { closeVersion } from './previewedVersion.ts';
import { securePreviewWords } from './previewWords.ts';

// The first that can show something does: a page is made of whatever is no picture.
offerArtifactPreview({
  id: 'picture',
  icon: ImageIcon,
  canShow: artifact => picturesOf(artifact).length > 0,
  filesOf: artifact => picturesOf(artifact).map(({ file }) => file.filePath),
  Body: lazy(async () => ({ default: (await import('./ArtifactPicture.tsx')).ArtifactPicture })),
  Tools: lazy(async () => ({ default: (await import('./ArtifactPicture.tsx')).ArtifactPictureTools })),
  close(artifact) {
    for (const { viewId } of picturesOf(artifact)) closePicture(viewId);
  },
});

offerArtifactPreview({
  id: 'media',
  canShow: artifact => mediaOf(artifact).length > 0,
  filesOf: artifact => mediaOf(artifact).map(({ file }) => file.filePath),
  Body: lazy(async () => ({ default: (await import('./ArtifactMedia.tsx')).ArtifactMedia })),
  Tools: lazy(async () => ({ default: (await import('./ArtifactMedia.tsx')).ArtifactMediaTools })),
  close(artifact) {
    for (const { viewId } of mediaOf(artifact)) closeMedia(viewId);
  },
});

offerArtifactPreview({
  id: 'page',
  canShow: () => true,
  Body: lazy(async () => ({ default: (await import('./ArtifactPreview.tsx')).ArtifactPreview })),
  Tools: lazy(async () => ({ default: (await import('./PointTool.tsx')).PointTool })),
  close: closeVersion,
});

export const offers: Offers = {
  artifactParts: [{ id: 'picture', Look: lazy(() => import('./CardPicture.tsx')) }],
  views: [
    {
      kind: WRITTEN_PAGE,
      icon: GlobeIcon,
      wish: 560,
      title: () => securePreviewWords.beingWritten,
      Body: lazy(async () => ({ default: (await import('./WrittenPage.tsx')).WrittenPage })),
      // The finished page has one too, and takes its place without a jump.
      Tools: ToolsPlace,
      close: closeWrittenPage,
    },
  ],
};
