import { lazy } from 'react';
import { ImageIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { closePicture } from '../viewers/shownPicture.ts';
import { runPictureOf, runPictureView } from './pictures/runPicture.ts';
// What a chat asks the person is told also while none is open.
import './state/stores.ts';

export const offers: Offers = {
  views: [
    {
      kind: 'runPicture',
      icon: ImageIcon,
      wish: 560,
      title: ref => runPictureOf(ref)?.title ?? '',
      Body: lazy(() => import('./pictures/RunPictureView.tsx')),
      close(ref) {
        const picture = runPictureOf(ref);
        if (picture) closePicture(runPictureView(picture.pictureRef));
      },
    },
  ],
};
