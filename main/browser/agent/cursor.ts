/** What the assistant's work asks of the cursor that is drawn over a page. */
import { type Clock, pause } from '../../../shared/clock.ts';
import type { BrowserCursorCommand, CursorPoint } from '../../../window-contract/browser/inAppBrowserCursor.ts';
import type { BrowserOverlayPointerKind } from '../../../window-contract/browser/userTakeoverPolicy.ts';
import { type Call, stopIfAborted } from './calls.ts';

export interface CursorOverlay {
  /** Resolves when the arrow has landed. */
  cursor(tabId: string, command: BrowserCursorCommand): Promise<void>;
  /** Of one tab, or of all. */
  clear(tabId: string | null): void;
  /** While it is on, the person's first press there takes over instead of reaching the page. */
  shield(tabId: string, on: boolean): void;
  onPointer(
    listener: (tabId: string, at: { x: number; y: number }, kind: BrowserOverlayPointerKind) => void,
  ): () => void;
}

/** A window that is only being made must not hold up what is done. */
const DRAWN_WITHIN_MS = 1_000;

export type ShowCursor = (call: Call, tabId: string, command: Omit<BrowserCursorCommand, 'label'>) => Promise<void>;

/** The arrow gets there before the input does. A picture that fails stops nothing. */
export function createShowCursor(
  cursor: CursorOverlay | null,
  last: Map<string, CursorPoint>,
  clock: Clock,
): ShowCursor {
  return async (call, tabId, command) => {
    if (!cursor) return;
    try {
      const drawn = cursor.cursor(tabId, { ...command, label: call.request.label });
      await Promise.race([drawn, pause(clock, DRAWN_WITHIN_MS, call.signal)]);
      last.set(tabId, command.to);
    } catch {
      // It is only not seen.
    }
    stopIfAborted(call);
  };
}
