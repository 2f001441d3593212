import { writeInChat } from './chatField.ts';
import { WRITES_BLANKS } from './strayPresses.ts';

/** Marks the buttons that hide a region of the window and bring it back. Only one of each two is there at a time. */
export const TOGGLES_SIDEBAR = { 'data-toggles': 'sidebar' };
export const TOGGLES_PANE = { 'data-toggles': 'pane' };

/** A `ref` for what goes when a region folds or unfolds: who wrote in it goes on in the chat, and who was in it by keyboard at the other button. */
const handsFocusOn =
  ({ 'data-toggles': region }: typeof TOGGLES_PANE) =>
  (element: HTMLElement | null) =>
  () => {
    const { activeElement } = document;
    if (!element?.contains(activeElement) || !activeElement?.matches(':focus-visible')) return;
    const hasWritten = activeElement.matches(WRITES_BLANKS);
    queueMicrotask(() => {
      if (hasWritten) writeInChat();
      if (document.activeElement !== document.body) return;
      document.querySelector<HTMLElement>(`[data-toggles=${region}]`)?.focus({ preventScroll: true });
    });
  };
export const handsFocusOnAtSidebar = handsFocusOn(TOGGLES_SIDEBAR);
export const handsFocusOnAtPane = handsFocusOn(TOGGLES_PANE);
