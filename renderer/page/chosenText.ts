/**
 * What is selected in the chat, also while the message has the caret: an input method needs that before the first key, and the
 * browser selects in one place only.
 */
const MARKED = 'chosen';
let marked: Range | null = null;

/** Where text was pressed, if nothing is selected. */
export const selectedRange = () => {
  const selection = getSelection();
  return selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : null;
};
export function chosenText(): Range | null {
  const range = selectedRange();
  return range && !range.collapsed ? range : marked;
}

/** Before the caret leaves it. */
export function mark(): void {
  marked = selectedRange()?.cloneRange() ?? null;
  if (marked) CSS.highlights.set(MARKED, new Highlight(marked));
}

export function unmark(): void {
  if (!marked) return;
  marked = null;
  CSS.highlights.delete(MARKED);
  document.dispatchEvent(new Event('selectionchange'));
}

/** As it was before the caret left: it can be copied, dragged and added to. */
export function selectMarked(): void {
  if (!marked) return;
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(marked);
  unmark();
}

export function unselect(): void {
  unmark();
  getSelection()?.removeAllRanges();
}
