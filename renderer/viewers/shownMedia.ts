/** What is played in the pane. */
import type { IsolatedMediaViewState } from '../../window-contract/viewers/isolatedMedia.ts';
import { leavePane } from '../page/openView.ts';
import { api } from '../state/bridge.ts';
import { createShownViewer } from './shownViewer.ts';

export const players = createShownViewer<IsolatedMediaViewState>(api.isolatedMedia);
export const closeMedia = players.close;

api.isolatedMedia.onViewState(now => {
  if (now.escape) leavePane();
  else players.shown.set({ now });
});
