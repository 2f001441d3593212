/**
 * The chat's field is the message. While a card asks for words it is that one: for a secret always, for anything else as long
 * as no message was begun. Whoever writes a message when the card comes is brought there once they rest.
 */
import { latinKey } from '../../shared/latinKey.ts';
import { OVER } from '../design/openerNow.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { WRITES_BLANKS } from './strayPresses.ts';

const RESTS_MS = 500;
/** Whoever insists on the message, such as to ask back, may look for words. */
const THINKS_MS = 5_000;
/** To a terminal, where Enter sends, and from where something is looked for: whoever has seen what is asked takes longer. */
const SURELY_RESTS_MS = 1_000;
/** A new password is asked for twice. */
const ASKS_AGAIN_MS = 300;
/** A press that comes sooner is the rest of the last one. */
const PRESSES_MS = 500;
/** Whoever types into a card that goes has seen it by then. */
const SEES_MS = 2_000;
/** So soon after a press or a command it goes because of that. */
const LEAVES_MS = 1_000;
/** What was pressed may open a menu, which needs the keys. */
const OPENS_MS = 300;
const NEVER = Number.POSITIVE_INFINITY;

/** Of the open chat. */
export const messageField = () => document.querySelector<HTMLTextAreaElement>('.Composer-field');
const isSecret = (field: Element | null) => field?.matches('[data-secret]') === true;
/** What stands there still does so for who comes back, and what is added would be looked for far away, or be a title. */
const SEEKS = '[type="search"], .Address input, .TitleField';
/** Such as the search, or the address of a page. */
const isOther = (field: EventTarget | null): field is HTMLInputElement =>
  field instanceof Element &&
  field.matches(WRITES_BLANKS) &&
  field !== messageField() &&
  !field.closest(`.Ask, ${OVER}`);

/** A card that has its answer asks for nothing any more, though it may stand there for a moment. */
function chatField(): HTMLInputElement | HTMLTextAreaElement | null {
  const message = messageField();
  const asked = message?.closest('.Composer')?.querySelector<HTMLInputElement>('.Ask:not([data-decided]) form input');
  return asked && (isSecret(asked) || message?.value === '') ? asked : message;
}
/** Its view has no place in the page, but what lies around it. */
const askingTerminal = () => document.querySelector<HTMLElement>('.Pane[data-terminal]:has(.HandLine[data-secret])');
/** A single word, or one with a digit behind others. */
const PASSWORD = /^[\x21-\x7e]*$|\s(?=\S*\d)[\x21-\x7e]+$/;
const LONG = /\S{6}$/;
/** Where a page only shows a field for one: beside a shop's till people write "Thanks", addresses, colours, files and days, too. */
const PLAIN = [
  String.raw`\/|https?:|www\.|#[\da-f]{3,8}\W*$|[\w.+-]+@[\w-]+(?:\.[a-z]+)+\W*$`,
  String.raw`[\w-]+(?:\.[a-z]\w{1,4})+(?:\/\S*)?\W*$|\W?\d+(?:[.,:\/-]\d+)+\W*$`,
].join('|');
const ODD = new RegExp(String.raw`(?:^|\s)(?!${PLAIN})(?=\S*(?:\d|[~#$%^&*=+!](?=\S)))\S+$`, 'i');
const asksToSignIn = () => document.querySelector('.HandLine[data-sign-in]') !== null;
const written = () => messageField()?.value.trim() ?? '';
/** A page shows a caret, whoever has the keys. Who is waited for there also writes "done", or "I have signed in". */
const isBesideField = () => showsSecret || asksToSignIn();
const mayBeForPage = () => isBesideField() && written() !== '' && PASSWORD.test(written());
const isForPage = () => mayBeForPage() && LONG.test(written()) && (asksToSignIn() || ODD.test(written()));
export const asksForSecret = () => isSecret(chatField()) || askingTerminal() !== null;
/** Nothing behind a dialog is used while it is open. */
export const fieldInReach = () => (document.querySelector('.Dialog-scrim:not([data-closed])') ? null : chatField());
export const focus = (field: HTMLElement | null) => field?.focus({ preventScroll: true });
export const writeInChat = () => focus(fieldInReach());

/** The page beside the chat has a field for a password, or its like: as of the last letter that was written here. */
let showsSecret = false;
async function lookBeside() {
  const found = document.querySelector('.Pane') ? await ask(api.view.showsSecret(false)) : null;
  showsSecret = found !== null && !isRefusal(found) && found.success;
}
/** When the person last wrote in the message, or in another field. */
let keyAt = -NEVER;
/** The last key was for the message, and they have used no page beside it since. */
let isWritten = false;
export const writesMessage = () => isWritten && written() !== '';
/** An input method puts a word together, and the person looks for its signs. */
let isComposing = false;
/** When the message was last pressed in vain, with no key since. */
let pressedAt = -NEVER;
/** When the person went by themselves to the message, or to another field. */
let chosenAt: number | null = null;
/** When they last did so by keyboard, and whether that has led them back from the message. */
let wentAt = -NEVER;
let isLedBack = false;
/** The field of a card that has the caret. */
let answered: EventTarget | null = null;
/** When the last card came, and when the person last pressed anything. */
let askedAt = -NEVER;
let actedAt = -NEVER;
let downAt = -NEVER;
/** When a terminal that asks for a password was hidden: whoever did that may still type it. */
let hiddenAt = -NEVER;
/** When the person last did something by which that card may go: never while they type. */
let leftAt = -NEVER;
/** It has gone by itself: the rest is meant for nobody. */
let isVoid = false;
/** Whether a page beside the chat lets the keys go to a secret. Null before anything was told. */
let isCalledBack: boolean | null = null;
/** Since the card came they have gone to another field by themselves, such as to open the page that keeps their passwords. */
let isElsewhere = false;
/** When the caret goes to the chat's field: from the message, from nowhere, or to a secret from a field that loses nothing. */
let dueAt = NEVER;
let timer: ReturnType<typeof setTimeout> | undefined;

function goAt(at: number) {
  clearTimeout(timer);
  dueAt = at;
  const from = terminalBeforeField() ? downAt + OPENS_MS : at;
  if (at < NEVER) timer = setTimeout(go, Math.max(at, from) - performance.now());
}
/** `key` was typed in a field, which is left before it comes there. */
function go(key = '') {
  if (isComposing) return goAt(NEVER);
  const { activeElement: at } = document;
  const terminal = terminalBeforeField();
  const isLeft = isOther(at) && (at.value === '' || at.matches(SEEKS)) && asksForSecret();
  const isFree = isLeft || at === (isVoid || (terminal && at === document.body) ? document.body : messageField());
  isVoid = false;
  goAt(NEVER);
  if (isFree) leadToField(key);
}
const terminalBeforeField = () => (isSecret(chatField()) ? null : askingTerminal());
/** Or to the terminal that asks for a password. `key` was typed on the way, and follows there. */
export function leadToField(key = '') {
  const terminal = terminalBeforeField();
  focus(terminal ?? fieldInReach());
  if (terminal) void ask(api.view.enter(true, key));
}
/** A terminal has its answer, or is hidden: whoever was brought there goes on where they were. */
export function leaveTerminal(asksStill: boolean) {
  if (asksStill) hiddenAt = performance.now();
  goToAnswer();
  setTimeout(async () => {
    if (askingTerminal()) return;
    const left = await ask(api.view.leave());
    if (!isRefusal(left) && left.success && document.activeElement?.matches('.Pane')) writeInChat();
  }, ASKS_AGAIN_MS);
}

/** Of the keys in a page beside the chat nothing is heard here. */
function callBack(isNew: boolean) {
  if (isNew) isElsewhere = false;
  else isElsewhere ||= chosenAt !== null && isOther(document.activeElement);
  const isAsked = isSecret(chatField()) && !isElsewhere;
  if (isAsked !== isCalledBack || (isAsked && isNew)) void ask(api.view.callBack(isAsked));
  isCalledBack = isAsked;
}

/** `isNew`: the card has just come. Later only a secret takes the caret. */
export function goToAnswer(isNew = false) {
  callBack(isNew);
  if (isVoid) return;
  if (isNew) {
    [chosenAt, pressedAt] = [null, -NEVER];
    askedAt = performance.now();
    hiddenAt = -NEVER;
  }
  if (!mayBeSecret()) {
    heldBack.delete(chatOf(messageField()));
    if (besideSecret.get().isTold) besideSecret.set({ isTold: false });
  }
  const isDue = asksForSecret() || (chosenAt === null && (isNew || dueAt < NEVER));
  goAt(isDue ? restedAt() : NEVER);
}
function restedAt(): number {
  if (chosenAt !== null) {
    const hasWritten = keyAt > chosenAt && isOther(document.activeElement);
    return hasWritten ? keyAt + SURELY_RESTS_MS : Math.max(keyAt, chosenAt) + THINKS_MS;
  }
  if (pressedAt > keyAt) return pressedAt;
  return keyAt + (terminalBeforeField() ? SURELY_RESTS_MS : RESTS_MS);
}

export const isTypedIntoVoid = () => isVoid;
function leaveVoid() {
  const { activeElement: at } = document;
  if (isVoid && at instanceof HTMLElement && !at.closest(OVER)) at.blur();
}

/**
 * Many take the message for where a password goes: while one is asked for, only who presses there once more means it, and
 * what they write then goes out by its button alone. They are told so.
 */
export const besideSecret = createStore({ isTold: false });
/** What was written then, by chat: it still stands there when nothing is asked any more. */
const heldBack = new Map<string, string>();
const chatOf = (message: HTMLElement | null) => message?.dataset['chat'] ?? '';
const isBesideSecret = () =>
  document.activeElement === messageField() &&
  (isForPage() || (chosenAt !== null && asksForSecret()) || performance.now() < hiddenAt + 2 * THINKS_MS);
const isHeldBack = () => {
  const message = messageField();
  const held = heldBack.get(chatOf(message));
  return held !== undefined && message?.value.includes(held) === true;
};
/** What stands in the message now may be a password. */
export const mayBeSecret = () => asksForSecret() || mayBeForPage() || isHeldBack();
/** Whether Enter must not send it. */
export function holdsBack(): boolean {
  if (!isBesideSecret() && !isHeldBack()) return false;
  besideSecret.set({ isTold: true });
  return true;
}
/** Nor may its button, before they were told where a password goes. */
export const mustBeTold = () => !besideSecret.get().isTold && holdsBack();
/** Whoever asks back at the first press has several words in the card by then, which would stand before their password. */
function takeBackWords(): boolean {
  const field = chatField();
  // A passphrase has several, too: only whoever was told before means the message.
  if (!besideSecret.get().isTold || !isSecret(field) || !/\S\s+\S/.test(field?.value ?? '')) return false;
  focus(field);
  field?.select();
  return document.execCommand('delete');
}
function isMeant(at: number): boolean {
  if (isBesideSecret() || !asksForSecret()) return true;
  const since = at - pressedAt;
  const isAgain = (since > PRESSES_MS && since < THINKS_MS) || takeBackWords();
  pressedAt = isAgain ? -NEVER : at;
  besideSecret.set({ isTold: true });
  return isAgain;
}
/** Whoever comes by keyboard has as long as they like to come again, but does nothing else in between. */
function mayStay(at: number): boolean {
  if (chosenAt !== wentAt || isLedBack || !asksForSecret()) return true;
  isLedBack = true;
  pressedAt = at;
  besideSecret.set({ isTold: true });
  return false;
}

export const followTyping = {
  pointerdown({ target, timeStamp }: PointerEvent) {
    isVoid = false;
    [actedAt, downAt] = [timeStamp, timeStamp];
    leftAt = target instanceof Element && target.closest('.Ask-count, .Ask-actions') ? NEVER : timeStamp;
    const isAtMessage = target === messageField();
    chosenAt = isOther(target) || (isAtMessage && isMeant(timeStamp)) ? timeStamp : null;
    if (!isAtMessage) pressedAt = -NEVER;
    goToAnswer();
  },
  compositionstart() {
    isComposing = true;
  },
  compositionend({ timeStamp }: CompositionEvent) {
    isComposing = false;
    keyAt = timeStamp;
    goToAnswer();
  },
  /** What is pasted by the mouse, or dropped, comes without a key. */
  beforeinput(event: InputEvent) {
    const { target, data, inputType } = event;
    if (target !== messageField() || !/Paste|Drop/.test(inputType) || performance.now() < dueAt) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    go();
    document.execCommand('insertText', false, data ?? '');
  },
  input({ target }: Event) {
    const message = messageField();
    if (target !== message || !message) return;
    void lookBeside();
    const isBeside = isBesideSecret();
    if (written() === '' || (!isBeside && isBesideField())) heldBack.delete(chatOf(message));
    else if (isBeside) heldBack.set(chatOf(message), written());
  },
  keydown(event: KeyboardEvent) {
    const { key, ctrlKey, metaKey, altKey, shiftKey, target, timeStamp } = event;
    // Nobody tells of its end where its field has gone.
    isComposing &&= event.isComposing;
    // A busy page hears keys before all else.
    goToAnswer();
    const isSign = key.length === 1 && !ctrlKey && !metaKey && !altKey;
    // From anywhere else the page leads it on.
    if (timeStamp >= dueAt) go(isSign && target !== document.body ? key : '');
    isLedBack &&= /^(?:Tab|F6|Shift)$/.test(key);
    const isLeaving = key === 'Escape';
    if (!isLeaving && (target === messageField() || isOther(target))) keyAt = timeStamp;
    isWritten = target === messageField();
    pressedAt = -NEVER;
    actedAt = timeStamp;
    const isCommand = (ctrlKey || metaKey) && !altKey && key.length === 1 && latinKey(event) !== 'v';
    leftAt = isLeaving ? NEVER : isCommand ? timeStamp : -NEVER;
    if (isCommand) isVoid = false;
    if (isVoid) return goAt(timeStamp + SEES_MS);
    if (key === 'Tab' || key === 'F6') chosenAt = wentAt = timeStamp;
    // With Enter it is sent by then.
    else if (isLeaving || (key === 'Enter' && !shiftKey && !isComposing && !isBesideSecret())) chosenAt = null;
    goToAnswer();
  },
  // These two also tell of a window that is left, and comes back.
  focus({ target, timeStamp }: FocusEvent) {
    leaveVoid();
    answered = target instanceof Element && target.matches('.Ask form input') ? target : null;
    // One that was asked for before the card came takes the focus as late as it likes.
    if (isOther(target)) chosenAt = actedAt > askedAt ? timeStamp : null;
    else if (target !== messageField() || !mayStay(timeStamp)) chosenAt = null;
    goToAnswer();
  },
  blur({ target }: FocusEvent) {
    // The window was left, perhaps to look the password up.
    if (target === document.activeElement) {
      chosenAt = null;
      isWritten = false;
    }
    if (target !== answered) return;
    queueMicrotask(() => {
      if ((target as Element).isConnected || performance.now() < leftAt + LEAVES_MS) return;
      isVoid = true;
      goAt(performance.now() + SEES_MS);
      leaveVoid();
    });
  },
};
