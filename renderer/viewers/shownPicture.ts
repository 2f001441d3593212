/** The picture in the pane. There is one view for all: the one that was opened last has it. */
import type { ViewPlacedAnswer, ViewPlacement } from '../../window-contract/requests/views.ts';
import type { IsolatedImageViewState } from '../../window-contract/viewers/isolatedImage.ts';
import { leavePane } from '../page/openView.ts';
import { api, ask } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

const { isolatedImage } = api;

export const shownPicture = createStore<{ now: IsolatedImageViewState | null }>({ now: null });
isolatedImage.onViewState(now => {
  if (now.escape) leavePane();
  else shownPicture.set({ now });
});

export const pictureNow = (viewId: string): IsolatedImageViewState | null => {
  const { now } = shownPicture.get();
  return now?.viewId === viewId ? now : null;
};

export function closePicture(viewId: string): void {
  if (pictureNow(viewId)) void ask(isolatedImage.close());
}

export async function placePicture({ bounds, isShown, isObscured }: ViewPlacement): Promise<ViewPlacedAnswer> {
  const [success] = await Promise.all([
    isShown ? isolatedImage.setBounds(bounds) : true,
    isolatedImage.setObscured(!isShown || isObscured),
  ]);
  return { success };
}
