/** What the secure preview shows. There is one in the window: a newer version takes the place of the older one. */
import type { DesktopPreviewState, PreviewOwner } from '../../window-contract/requests/desktopPreviews.ts';
import type { ViewPlacedAnswer, ViewPlacement } from '../../window-contract/requests/views.ts';
import { api, ask } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

const { preview } = api;

export const shownPreview = createStore<{ now: DesktopPreviewState | null }>({ now: null });
preview.onDesktopState(state => shownPreview.set(() => ({ now: state })));

export const closePreview = (owner: PreviewOwner): void => void ask(preview.desktopClose(owner));

/** It has no way out of the window but to close: in the dark it is a pixel in the corner. */
const HIDDEN = { x: 0, y: 0, width: 1, height: 1 };
export const placePreview = ({ bounds, isShown, isObscured }: ViewPlacement): Promise<ViewPlacedAnswer> =>
  preview.desktopSetBounds(isShown && !isObscured ? bounds : HIDDEN);
