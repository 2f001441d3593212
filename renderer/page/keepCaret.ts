/**
 * Whoever presses something with the mouse writes on where they were, by the next key: a press leaves the caret in its field,
 * and what opens over the page gives it back. Leading over the first letter would be too late for an input method.
 */
import { OVER, wayBack } from '../design/openerNow.ts';
import { isAtPane } from './atPane.ts';
import { CONTROL, WRITES_BLANKS } from './strayPresses.ts';

/** Whoever presses something in there means nothing outside of it. */
const APART = `.Pane, .Sidebar-search, ${OVER}`;
/** All others, such as that of a title, are done with once they lose the focus. */
const WRITTEN_ON = 'textarea, [type="search"], .TextField-input';
const PRESSED = `${CONTROL}, label, .Composer-box`;
/** They have to feel the press, and what is selected may begin in the words of a label. */
const DRAGGED = 'a, label, [type="range"], [draggable="true"]';
/** Whoever presses there leaves nothing: beside a dialog, or what parts two places. */
const BETWEEN = '.Dialog-scrim, [role="separator"]';

/** Of the open chat. */
export const messageField = () => document.querySelector<HTMLElement>('.Composer-field');
/** Nothing behind a dialog is used while it is open. */
const fieldInReach = () => (document.querySelector('.Dialog-scrim:not([data-closed])') ? null : messageField());

const isWriting = (element: Element | null) => element?.closest(WRITES_BLANKS) != null;

/** What stands in a line has no such size. */
const isScrollBar = ({ target, offsetX, offsetY }: MouseEvent) =>
  target instanceof HTMLElement &&
  target.clientWidth > 0 &&
  (offsetX >= target.clientWidth || offsetY >= target.clientHeight);

function pressedAt(target: Element): Element | null {
  const pressed = isWriting(target) ? null : target.closest(PRESSED);
  return pressed instanceof HTMLLabelElement && isWriting(pressed.control) ? null : pressed;
}

/** What lies over the page, and is closed by a press there. */
function closedFrom(target: Element): Element | null {
  const over = document.activeElement?.closest(OVER);
  return over && !over.contains(target) ? over : null;
}

/** Where whoever presses something there writes on. */
function caretFrom(target: Element): HTMLElement | null {
  const over = closedFrom(target);
  const at = over ? wayBack(over) : document.activeElement;
  const place = target.closest(APART);
  if (at?.matches(WRITTEN_ON) && at.closest(APART) === place) return at as HTMLElement;
  return place ? null : fieldInReach();
}

const PAGES: Readonly<Record<string, number>> = { PageUp: -1, PageDown: 1 };
/** After most presses the caret is in the message, where these keys would do nothing while it is short. */
function turnPage(event: KeyboardEvent) {
  const { key, target, shiftKey, ctrlKey, metaKey, altKey, defaultPrevented } = event;
  const by = PAGES[key];
  if (!by || shiftKey || ctrlKey || metaKey || altKey || defaultPrevented) return;
  const chat = document.querySelector('.Transcript-scroller');
  if (!chat || !(target instanceof HTMLElement) || target !== messageField()) return;
  if (target.scrollHeight > target.clientHeight) return;
  event.preventDefault();
  chat.scrollBy({ top: by * 0.9 * chat.clientHeight });
}

export function keepCaret(page: Document): void {
  const focus = (field: HTMLElement | null) => field?.focus({ preventScroll: true });
  let isByMouse = false;
  /** Due once the press is over. */
  let caret: HTMLElement | null = null;
  // What was dragged, pressed by its label, or can do nothing has taken the focus all the same.
  const goBack = () => {
    const { activeElement } = page;
    const over = activeElement?.closest(OVER);
    const isUsed = isWriting(activeElement) || getSelection()?.isCollapsed === false || (over && !over.contains(caret));
    if (!isUsed) focus(caret);
  };
  const onPress = {
    pointerdown({ target, button }: PointerEvent) {
      isByMouse = true;
      const isMeant = button === 0 && target instanceof Element && (pressedAt(target) || closedFrom(target));
      caret = isMeant ? caretFrom(target) : null;
    },
    mousedown(event: MouseEvent) {
      const target = event.target as Element;
      const pressed = caret && pressedAt(target);
      if (pressed) focus(caret);
      const isKept = pressed ? !pressed.closest(DRAGGED) : target.matches(BETWEEN) || isScrollBar(event);
      if (isKept) event.preventDefault();
    },
    pointerup: goBack,
    click: goBack,
  };
  for (const [type, listener] of Object.entries(onPress)) {
    page.addEventListener(type, listener as (event: Event) => void, true);
  }
  page.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (relatedTarget || !isByMouse || !(target instanceof HTMLElement)) return;
    setTimeout(() => {
      const isGone = !target.isConnected || target.matches(':disabled');
      if (isGone && page.activeElement === page.body && page.hasFocus() && !isAtPane()) focus(fieldInReach());
    });
  });
  page.addEventListener('keydown', ({ key, ctrlKey, metaKey, altKey, target, defaultPrevented }) => {
    isByMouse = false;
    caret = null;
    // On text a blank turns the page, and other keys move in it. What was copied there is pasted into the message.
    const isLetter = [...key].length === 1 && key !== ' ' && !altKey && (/v/i.test(key) || !(ctrlKey || metaKey));
    if (!isLetter || defaultPrevented || isAtPane() || !(target instanceof Element) || isWriting(target)) return;
    if (!target.closest(`${APART}, ${CONTROL}, video, audio`)) focus(fieldInReach());
  });
  page.addEventListener('keydown', turnPage);
}
