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

/** What is pressed there keeps its keys. */
const KEEPS_KEYS = `${APART}, ${CONTROL}, video, audio`;
/** How many pages of the chat these keys turn. In the message, where the caret is after most presses, they would do nothing. */
const PAGES: Readonly<Record<string, number>> = { PageUp: -1, PageDown: 1 };
const ON_TEXT: typeof PAGES = { ...PAGES, ' ': 1, ArrowUp: -0.1, ArrowDown: 0.1, Home: -1e5, End: 1e5 };
const isHeld = (key: string) => ['Shift', 'Control', 'Meta'].includes(key);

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

function turnPage(event: KeyboardEvent, by: number) {
  const { target, key, shiftKey, ctrlKey, metaKey, altKey, defaultPrevented } = event;
  if (ctrlKey || metaKey || altKey || defaultPrevented || (shiftKey && key !== ' ')) return;
  const chat = document.querySelector('.Transcript-scroller');
  if (!chat || !(target instanceof HTMLElement) || target !== messageField()) return;
  event.preventDefault();
  chat.scrollBy({ top: (shiftKey ? -by : by) * 0.9 * chat.clientHeight });
}

export function keepCaret(page: Document): void {
  const focus = (field: HTMLElement | null) => field?.focus({ preventScroll: true });
  let isByMouse = false;
  /** Due once the press is over. */
  let caret: HTMLElement | null = null;
  /** The caret came from text, whose keys still count there until something is written. */
  let isReading = false;
  /** Where text was pressed: what is selected with Shift begins there. */
  let pressedText: Range | null = null;
  const isAtText = () => page.activeElement?.matches('body, section') === true && getSelection()?.isCollapsed !== false;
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
      isReading = false;
      // The middle one pastes on some systems, wherever the caret is by then.
      const isMeant = button !== 1 && target instanceof Element && (pressedAt(target) || closedFrom(target));
      caret = isMeant ? caretFrom(target) : null;
    },
    mousedown(event: MouseEvent) {
      const target = event.target as Element;
      if (event.shiftKey && pressedText && page.activeElement === messageField() && !target.closest(KEEPS_KEYS)) {
        getSelection()?.collapse(pressedText.startContainer, pressedText.startOffset);
      }
      pressedText = null;
      const pressed = caret && pressedAt(target);
      if (pressed) focus(caret);
      const isKept = pressed ? !pressed.closest(DRAGGED) : target.matches(BETWEEN) || isScrollBar(event);
      if (isKept) event.preventDefault();
    },
    pointerup: goBack,
    // The system's menu may take the end of the press.
    contextmenu: goBack,
    click({ target, detail }: PointerEvent) {
      goBack();
      if (detail === 0 || isWriting(target as Element) || (target as Element).closest(KEEPS_KEYS)) return;
      // An input method composes nothing by a key that only brings the focus along. What was selected is let go after this.
      setTimeout(() => {
        isReading = isAtText();
        if (!isReading) return;
        const selection = getSelection();
        pressedText = selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : null;
        focus(fieldInReach());
      });
    },
    keyup: () => isReading && isAtText() && focus(fieldInReach()),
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
  page.addEventListener('keydown', event => {
    const { key, ctrlKey, metaKey, altKey, target, defaultPrevented } = event;
    isByMouse = false;
    caret = null;
    // On text a blank turns the page, and other keys move in it. What was copied there is pasted into the message.
    const isLetter = [...key].length === 1 && key !== ' ' && !altKey && (/v/i.test(key) || !(ctrlKey || metaKey));
    const field = messageField();
    const isCommand = ctrlKey || metaKey;
    if (isReading && !isHeld(key)) {
      isReading = !isLetter && (isCommand || key in ON_TEXT);
      // All of the text is selected, not of the message.
      if (isReading && isCommand && target === field) field?.blur();
    }
    const by = isReading ? ON_TEXT[key] : PAGES[key];
    if (by && (isReading || !field || field.scrollHeight <= field.clientHeight)) turnPage(event, by);
    if (!isLetter || defaultPrevented || isAtPane() || !(target instanceof Element) || isWriting(target)) return;
    if (!target.closest(KEEPS_KEYS)) focus(fieldInReach());
  });
}
