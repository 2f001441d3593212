/**
 * The keys go where one writes. What is pressed with the mouse never keeps them, since a blank would press it again: they stay
 * in the field that has the caret, if that lies in the place that was pressed, else they go to the chat's field. The caret
 * goes there with the press: leading over the first letter would be too late for an input method.
 */
import { latinKey } from '../../shared/latinKey.ts';
import { OVER, wayBack } from '../design/openerNow.ts';
import {
  asksForSecret,
  fieldInReach,
  focus,
  followTyping,
  isTypedIntoVoid,
  leadToField,
  messageField,
  writeInChat,
  writesMessage,
} from './chatField.ts';
import { chosenText, mark, selectedRange, selectMarked, unmark } from './chosenText.ts';
import { enterSignIn, enterView } from './enterView.ts';
import { CONTROL, WRITES_BLANKS } from './strayPresses.ts';

const CHAT = '.Transcript-scroller';
const PLACES = `.Ask, .Pane, .Sidebar-search, .Component-box, ${OVER}`;
/** A terminal's tab and its pane. It may be asking for a password. */
const OF_TERMINAL = '[data-terminal]';
/** They show a page, or load it anew. */
const ABOVE_PAGE = '.PaneBar [role="tab"], .Pane-tools button';
/** They lead away from it. */
const OTHER_TABS = `[role="tab"]:not(${OF_TERMINAL})`;
/** Text there is read, and scrolled by its own keys. */
const APART = `video, audio, ${OVER}`;
/** A letter leads from anywhere else to the chat's field, also from what tells more about an answer. */
const KEEPS_KEYS = `${CONTROL}, video, audio, .Sidebar-search, ${OF_TERMINAL}, :is(${OVER}):not(.PopUp)`;
/** All others, such as that of a title, are done with once they lose the focus. */
const WRITTEN_ON = 'textarea, [type="search"], .TextField-input';
const PRESSED = `${CONTROL}, label, .Composer-box`;
/** They have to feel the press, and what is selected may begin in the words of a label. */
const DRAGGED = 'a, label, [type="range"], [draggable="true"]';
/** Whoever presses there leaves nothing: beside a dialog, or what parts two places. */
const BETWEEN = '.Dialog-scrim, [role="separator"]';
/** How many pages of the chat these keys turn: the first two from every message, all of them from an empty one. */
const PAGES: Readonly<Record<string, number>> = { PageUp: -1, PageDown: 1 };
const FROM_EMPTY: typeof PAGES = { ...PAGES, ' ': 1, ArrowUp: -0.1, ArrowDown: 0.1, Home: -1e5, End: 1e5 };

const MODIFIER = /^(?:Shift|Control|Alt|Meta)$/;

const selectsAll = (event: KeyboardEvent) =>
  (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey && latinKey(event) === 'a';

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

/** Where whoever presses something there writes on. */
function caretFrom(target: Element): HTMLElement | null {
  const terminal = target.closest<HTMLElement>(OF_TERMINAL);
  if (terminal && !target.closest(OTHER_TABS)) return terminal;
  if (pressedAt(target)?.matches('.Composer-box')) return messageField();
  const place = target.closest(PLACES);
  const over = document.activeElement?.closest(OVER);
  // A press beside a menu closes it.
  const at = over && over !== place ? wayBack(over) : document.activeElement;
  if (at?.matches(WRITTEN_ON) && at !== messageField() && at.closest(PLACES) === place) return at as HTMLElement;
  return place?.matches(OVER) ? null : fieldInReach();
}

function scrollerOf(element: Element): Element | null {
  const isScroller =
    element.scrollHeight > element.clientHeight && /auto|scroll/.test(getComputedStyle(element).overflowY);
  const isEnd = isScroller || element.matches('.Pane-view') || !element.parentElement;
  return isEnd ? element : scrollerOf(element.parentElement!);
}

/** In an empty field the keys that move in a text mean that of the chat, and in any the text that was pressed beside it. */
function readOn(event: KeyboardEvent, field: HTMLInputElement | HTMLTextAreaElement, beside: Element | null) {
  const { key, shiftKey, ctrlKey, metaKey, altKey } = event;
  const chat = beside ?? document.querySelector(CHAT);
  if (!chat || altKey) return;
  const isEmpty = field.value === '' || beside !== null;
  // The page selects the chat in place of itself.
  if (ctrlKey || metaKey) return void (isEmpty && selectsAll(event) && field.blur());
  const by = (isEmpty ? FROM_EMPTY : PAGES)[key];
  const isInField =
    key === ' ' ? field.matches('[data-secret]') : shiftKey || (!isEmpty && field.scrollHeight > field.clientHeight);
  if (!by || isInField) return;
  event.preventDefault();
  chat.scrollBy({ top: (shiftKey ? -by : by) * 0.9 * chat.clientHeight });
}

/** Words are selected that are no text beside the chat, and no field has the caret. */
function writeOn(event: KeyboardEvent, field: HTMLInputElement | HTMLTextAreaElement | null) {
  const selection = getSelection();
  const isBeside = selection?.anchorNode?.parentElement?.closest('.Pane') != null;
  const isScroll = event.key === ' ' && field?.value === '';
  if (!field || !selection || selection.isCollapsed || isBeside || isScroll) return;
  focus(field);
  // The page has told the message of no Enter.
  if (event.key === 'Enter') {
    event.preventDefault();
    field.dispatchEvent(new KeyboardEvent(event.type, event));
  }
}

export function keepCaret(page: Document): void {
  let isByMouse = false;
  /** Due once the press is over. */
  let caret: HTMLElement | null = null;
  /** Due later still: the middle button pastes on some systems, wherever the caret is by then. */
  let afterMiddle: HTMLElement | null = null;
  /** Where whoever pressed text writes on. */
  let afterText: HTMLElement | null = null;
  /** What is read in the pane since its text was pressed, until something is written. */
  let beside: Element | null = null;
  /** Where text was pressed: what is selected with Shift begins there. */
  let pressedText: Range | null = null;
  /** An input method needs the caret before the first key. Nobody else does while words are selected. */
  let hasComposed = false;
  const composes = () => hasComposed || page.documentElement.lang.startsWith('zh');
  const isSelected = () => getSelection()?.isCollapsed === false;
  const isAtText = () => page.activeElement?.matches('body, section') === true && !isSelected();
  // What was dragged, pressed by its label, or can do nothing has taken the focus all the same.
  const goBack = () => {
    const { activeElement } = page;
    const over = activeElement?.closest(OVER);
    const isUsed = isWriting(activeElement) || isSelected() || (over && !over.contains(caret));
    if (!isUsed) focus(caret);
  };
  /** What is selected stays so, and the message has the caret. */
  function writeBeside() {
    const range = chosenText();
    const within = range?.commonAncestorContainer;
    const place = within instanceof Element ? within : within?.parentElement;
    if (!place || place.closest(APART) || !page.activeElement?.matches(`body, section, ${CHAT}`)) return;
    const isOfChat = place.closest(CHAT) !== null;
    if (!isOfChat && !composes()) return;
    if (place.closest('.Pane')) beside = scrollerOf(place);
    pressedText = range;
    mark();
    writeInChat();
  }
  /** All of the text in the pane that was pressed last, or in which words are selected. */
  function selectBeside(): boolean {
    const { activeElement: at } = page;
    const chosen = isWriting(at) ? null : getSelection()?.anchorNode;
    const read = beside ?? (chosen instanceof Element ? chosen : chosen?.parentElement)?.closest('.Pane-view');
    if (!read) return false;
    if (at instanceof HTMLElement) at.blur();
    getSelection()?.selectAllChildren(read);
    return true;
  }
  /** Who has pressed text, and selected nothing, writes next: an input method needs the field before the first key. */
  function leaveText(pressed: Element) {
    const isBeside = afterText === messageField() && pressed.closest('.Pane') !== null;
    if (!afterText || pressed.closest(APART) || (pressed.closest('.Pane') && !isBeside)) return;
    // What was selected is let go after this.
    setTimeout(() => {
      if (isSelected() && composes()) writeBeside();
      if (!isAtText()) return;
      if (isBeside) beside = scrollerOf(pressed);
      pressedText = selectedRange();
      focus(afterText);
    });
  }
  /** A terminal's place has the focus by the press, and its view does not. */
  async function enterPane(pressed: Element) {
    if (pressed.closest(ABOVE_PAGE) && page.activeElement === messageField())
      return void (writesMessage() || enterSignIn());
    if (pressed.closest(`.Pane${OF_TERMINAL}`) !== page.activeElement || isSelected()) return;
    // A terminal that did not open has none.
    if (!(await enterView(asksForSecret())) && page.activeElement?.matches('.Pane')) writeInChat();
  }
  const listen = (listeners: object) => {
    for (const [type, listener] of Object.entries(listeners)) page.addEventListener(type, listener, true);
  };
  listen(followTyping);
  listen({
    pointerdown(event: PointerEvent) {
      const { target, button } = event;
      if (target === messageField()) unmark();
      else if (!isScrollBar(event) && !(target as Element).matches(BETWEEN)) selectMarked();
      isByMouse = true;
      caret = null;
      afterText = null;
      beside = null;
      if (!(target instanceof Element)) return;
      const pressed = pressedAt(target);
      // The right button has a menu for what is selected.
      if (button === 2 && isSelected() && (!pressed || pressed.matches('a'))) return;
      const field = caretFrom(target);
      if (button === 1) {
        afterMiddle = field;
        return;
      }
      if (pressed || page.activeElement?.closest(OVER)) caret = field;
      else if (!isWriting(target)) afterText = field;
    },
    mousedown(event: MouseEvent) {
      const target = event.target as Element;
      if (event.shiftKey && pressedText && isWriting(page.activeElement) && !target.closest(`.Pane, ${APART}`)) {
        getSelection()?.collapse(pressedText.startContainer, pressedText.startOffset);
      }
      pressedText = null;
      const pressed = caret && pressedAt(target);
      if (pressed) focus(caret);
      const isKept = pressed ? !pressed.closest(DRAGGED) : target.matches(BETWEEN) || isScrollBar(event);
      if (isKept) event.preventDefault();
    },
    pointerup: goBack,
    // Such as a link that was pulled: its press has no other end.
    dragend: goBack,
    // The system's menu may take the end of the press.
    contextmenu({ target }: PointerEvent) {
      goBack();
      leaveText(target as Element);
      void enterPane(target as Element);
    },
    click({ target, detail }: PointerEvent) {
      goBack();
      if (detail === 0) return;
      leaveText(target as Element);
      void enterPane(target as Element);
    },
    auxclick({ button, target }: PointerEvent) {
      if (button !== 1) return;
      setTimeout(() => {
        caret = afterMiddle;
        goBack();
        void enterPane(target as Element);
      });
    },
    keydown(event: KeyboardEvent) {
      // In an empty message there is nothing else to select.
      if (event.shiftKey && /^(?:Arrow|Home|End)/.test(event.key) && messageField()?.value === '') selectMarked();
      if (selectsAll(event) && selectBeside()) event.preventDefault();
      if (!beside || event.key in FROM_EMPTY || MODIFIER.test(event.key)) return;
      if (event.key !== 'Enter') beside = null;
      else {
        event.preventDefault();
        event.stopPropagation();
      }
    },
    input: unmark,
    compositionstart() {
      hasComposed = true;
    },
    copy({ target }: ClipboardEvent) {
      const message = messageField();
      const isMarked = target === message ? message?.selectionStart === message?.selectionEnd : target === page.body;
      if (isMarked) selectMarked();
      // Only then does the browser take it.
      setTimeout(writeBeside);
    },
    focusout({ target, relatedTarget }: FocusEvent) {
      if (relatedTarget || !isByMouse || !(target instanceof HTMLElement)) return;
      setTimeout(() => {
        const isGone = !target.isConnected || target.matches(':disabled');
        if (isGone && page.activeElement === page.body && page.hasFocus()) writeInChat();
      });
    },
  });
  page.addEventListener('keydown', event => {
    const { key, ctrlKey, metaKey, altKey, target, defaultPrevented, isComposing } = event;
    isByMouse = false;
    caret = null;
    if (defaultPrevented || isComposing || isTypedIntoVoid() || !(target instanceof Element)) return;
    const field = fieldInReach();
    if (field && target === field) return readOn(event, field, beside);
    // What was copied there is pasted into the message.
    if ([' ', 'Enter', 'Backspace', 'Delete'].includes(key) && target.matches(`body, ${CHAT}`))
      return writeOn(event, field);
    const isLetter =
      [...key].length === 1 && key !== ' ' && !altKey && (!(ctrlKey || metaKey) || latinKey(event) === 'v');
    if (!isLetter || isWriting(target)) return;
    // Its next blank would press what has the focus, such as “New chat”, and the rest would be a message there.
    if (asksForSecret() && !target.closest(OVER) && !target.matches('.Pane'))
      return leadToField(ctrlKey || metaKey ? '' : key);
    if (target.closest(KEEPS_KEYS)) return;
    focus(target === page.body && afterText?.closest('.Pane') ? afterText : field);
    // Nobody writes any more in a terminal that has ended.
    if (page.activeElement === page.body) focus(field);
  });
}
