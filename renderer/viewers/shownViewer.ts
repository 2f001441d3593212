import type { ViewBounds, ViewPlacedAnswer, ViewPlacement } from '../../window-contract/requests/views/views.ts';
import { ask } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

interface ViewerRequests {
  close(): Promise<unknown>;
  setBounds(bounds: ViewBounds): Promise<boolean>;
  setObscured(isObscured: boolean): Promise<unknown>;
  focus(): Promise<boolean>;
}

/** What one of the viewers shows. Each has a single view: whoever opened something last has it. */
export function createShownViewer<State extends { viewId: string | null; status: string }>(requests: ViewerRequests) {
  const shown = createStore<{ now: State | null }>({ now: null });
  let wanted: string | null = null;
  const isOpen = (viewId: string) => {
    const { now } = shown.get();
    return now?.viewId === viewId && now.status === 'open';
  };
  return {
    shown,
    isOpen,
    /** Answers whether it is still wanted, to be asked after each wait before it opens. */
    begin(viewId: string): () => boolean {
      wanted = viewId;
      return () => wanted === viewId;
    },
    /** Also one that is still on its way. What was begun after it stays wanted. */
    close(viewId: string): void {
      if (wanted === viewId) wanted = null;
      else if (!isOpen(viewId)) return;
      // Whoever opens it again at once must not take it for the one that goes.
      if (isOpen(viewId)) shown.set({ now: null });
      void ask(requests.close());
    },
    /** The person goes on in the view with the keys. */
    enter: () => void ask(requests.focus()),
    async place({ bounds, isShown, isObscured }: ViewPlacement): Promise<ViewPlacedAnswer> {
      const [success] = await Promise.all([
        isShown ? requests.setBounds(bounds) : true,
        requests.setObscured(!isShown || isObscured),
      ]);
      return { success };
    },
  };
}
