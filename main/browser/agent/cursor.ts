/** What the assistant's work asks of the cursor that is drawn over a page. */
import type { BrowserCursorCommand } from '../../../window-contract/browser/inAppBrowserCursor.ts';
import type { BrowserOverlayPointerKind } from '../../../window-contract/browser/userTakeoverPolicy.ts';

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
