/** What is played in the pane. There is one player for all: what was opened last has it. */
import type { ViewPlacedAnswer, ViewPlacement } from '../../window-contract/requests/views.ts';
import type { IsolatedMediaViewState } from '../../window-contract/viewers/isolatedMedia.ts';
import { api, ask } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

const { isolatedMedia } = api;

export const shownMedia = createStore<{ now: IsolatedMediaViewState | null }>({ now: null });
isolatedMedia.onViewState(now => shownMedia.set({ now }));

export const mediaNow = (viewId: string): IsolatedMediaViewState | null => {
  const { now } = shownMedia.get();
  return now?.viewId === viewId ? now : null;
};

export function closeMedia(viewId: string): void {
  if (mediaNow(viewId)) void ask(isolatedMedia.close());
}

export async function placeMedia({ bounds, isShown, isObscured }: ViewPlacement): Promise<ViewPlacedAnswer> {
  const [success] = await Promise.all([
    isShown ? isolatedMedia.setBounds(bounds) : true,
    isolatedMedia.setObscured(!isShown || isObscured),
  ]);
  return { success };
}
