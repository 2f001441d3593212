/** The picture in the pane. */
import type { IsolatedImageViewState } from '../../window-contract/viewers/isolatedImage.ts';
import { leavePane } from '../page/openView.ts';
import { api } from '../state/bridge.ts';
import { createShownViewer } from './shownViewer.ts';

export const pictures = createShownViewer<IsolatedImageViewState>(api.isolatedImage);
export const closePicture = pictures.close;

api.isolatedImage.onViewState(now => {
  if (now.escape) leavePane();
  else pictures.shown.set({ now });
});
