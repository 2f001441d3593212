/**
 * What the two previews of the window show: the one of finished pages, where a newer version takes the place of the older
 * one, and the one of a page that is still being written.
 */
import type { DesktopPreviewState, PreviewOwner } from '../../window-contract/requests/views/desktopPreviews.ts';
import type { ViewBounds, ViewPlacedAnswer, ViewPlacement } from '../../window-contract/requests/views/views.ts';
import { leavePane } from '../page/openView.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

const { preview } = api;

interface Shown {
  now: DesktopPreviewState | null;
  /** What did not come. The page before it may be there again by now. */
  failed: DesktopPreviewState | null;
}

export interface PreviewView {
  id: string;
  shown: ReturnType<typeof createStore<Shown>>;
  /** Where it lies in the window; null while it is out of sight. */
  lies: ReturnType<typeof createStore<{ at: ViewBounds | null }>>;
  /** Resolves when it is known what a page before this one has left open. */
  isKnown: Promise<unknown>;
  place(placement: ViewPlacement): Promise<ViewPlacedAnswer>;
}

/** It has no way out of the window but to close: in the dark it is a pixel in the corner. */
const HIDDEN = { x: 0, y: 0, width: 1, height: 1 };

function previewView(
  id: string,
  onState: (hear: (state: DesktopPreviewState) => void) => unknown,
  setBounds: (bounds: ViewBounds) => Promise<ViewPlacedAnswer>,
  getState: () => Promise<{ state: DesktopPreviewState }>,
): PreviewView {
  const shown = createStore<Shown>({ now: null, failed: null });
  const lies = createStore<{ at: ViewBounds | null }>({ at: null });
  onState(state => {
    const { status } = state;
    shown.set(({ failed }) => ({
      now: state,
      failed: status === 'error' ? state : status === 'open' ? failed : null,
    }));
    if (state.status === 'closed' && state.code === 'escape') leavePane();
  });
  // One that a page before this one has left must not lie over what is here now. In its place it goes on as it was.
  void ask(setBounds(HIDDEN));
  const isKnown = ask(getState()).then(left => {
    if (!isRefusal(left) && left.state.status === 'open')
      shown.set(held => (held.now ? held : { ...held, now: left.state }));
  });
  const place: PreviewView['place'] = ({ bounds, isShown, isObscured }) => {
    const at = isShown && !isObscured ? bounds : null;
    lies.set({ at });
    return setBounds(at ?? HIDDEN);
  };
  return { id, shown, lies, isKnown, place };
}

export const finishedPage = previewView(
  'preview',
  preview.onDesktopState,
  preview.desktopSetBounds,
  preview.desktopGetState,
);
export const writtenPage = previewView(
  'draft',
  preview.onDesktopDraftState,
  preview.desktopDraftSetBounds,
  preview.desktopDraftGetState,
);

const isOf = (state: DesktopPreviewState, owner: PreviewOwner): boolean =>
  state.mode === owner.mode &&
  (owner.mode === 'artifact'
    ? state.artifactId === owner.artifactId
    : owner.mode === 'workspace'
      ? state.projectId === owner.projectId
      : state.runId === owner.runId);

function close({ shown }: PreviewView, owner: PreviewOwner, request: (owner: PreviewOwner) => Promise<unknown>) {
  const { now } = shown.get();
  // Core is told first. Whoever opens it again meanwhile must not take it for the one that goes.
  if (now && isOf(now, owner)) shown.set({ now: null, failed: null });
  void ask(request(owner));
}
export const closePreview = (owner: PreviewOwner): void => close(finishedPage, owner, preview.desktopClose);
export const closeDraft = (owner: PreviewOwner): void => close(writtenPage, owner, preview.desktopDraftClose);
