/** Where somebody goes on by keyboard when what they pressed has gone: with a list that became a page, out of sight, or for good. */
import { pause, systemClock } from '../../shared/clock.ts';
import { fieldInReach } from '../page/chatField.ts';
import { WRITES_BLANKS } from '../page/strayPresses.ts';

const FOCUSABLE = 'button, input, textarea, a[href], [tabindex]';
export const canFocus = (element: HTMLElement) =>
  element.tabIndex >= 0 && element.checkVisibility({ visibilityProperty: true }) && !element.matches(':disabled');
export const focusableIn = (place: Element) => [...place.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(canFocus);

/** Who gives the focus away in their own way comes first; after that, what comes in its place may have to load. */
const LOOKS_AFTER_MS = [60, 200, 600, 1_500];

interface Place {
  target: HTMLElement;
  /** What it lies in, from the inside. */
  path: readonly Element[];
  /** All that takes the focus in its region, in order. */
  all: readonly HTMLElement[];
}
function placeOf(target: HTMLElement): Place | null {
  const region = target.closest('.Frame > *');
  if (!region) return null;
  const path: Element[] = [];
  for (let at = target.parentElement; at && region.contains(at); at = at.parentElement) path.push(at);
  return { target, path, all: focusableIn(region) };
}

/** Nobody's next Enter decides what they have not read: the question itself takes the focus, not its first answer. */
export const questionAround = (button: HTMLElement) =>
  button.closest('.AskChoices') && button.closest<HTMLElement>('[data-question]');

async function handOn({ target, path, all }: Place) {
  const at = all.indexOf(target);
  for (const ms of LOOKS_AFTER_MS) {
    await pause(systemClock, ms);
    // Somebody has it by now, such as a native view.
    if (document.activeElement !== document.body || !document.hasFocus()) return;
    // It could do nothing until its work was done.
    if (canFocus(target)) return target.focus();
    const isLastLook = ms === LOOKS_AFTER_MS.at(-1);
    // Nothing behind a dialog is used while it is open.
    if (document.querySelector('[role="dialog"]') || (target.matches(':disabled') && !isLastLook)) continue;
    // At last the next place outwards takes it.
    const place = path.find(one => one.checkVisibility() && (!isLastLook || focusableIn(one).length > 0));
    if (!place) return;
    const within = focusableIn(place);
    const after = all.slice(at + 1).find(one => within.includes(one));
    const before = all.slice(0, at).findLast(one => within.includes(one));
    const inItsPlace = within.slice(before ? within.indexOf(before) + 1 : 0, after && within.indexOf(after));
    // A view that has nothing to press yet is entered by its tab.
    const tab = place.matches('.Pane') ? within.find(one => one.matches('[aria-selected="true"]')) : undefined;
    // The next blank of whoever wrote there would press a button.
    const field = place.closest('.Pane') && target.matches(WRITES_BLANKS) ? fieldInReach() : null;
    const next =
      field ??
      tab ??
      // A page that opened begins below its header.
      inItsPlace.find(one => !one.closest('.PageHeader')) ??
      after ??
      before ??
      within[0];
    if (next) return (questionAround(next) ?? next).focus();
  }
}

export function keepFocus(): () => void {
  let isByKeyboard = false;
  /** The button of the menu or dialog that is open: what is done there may take the button away. */
  let opener: Place | null = null;
  const onInput = ({ type }: Event) => void (isByKeyboard = type === 'keydown');
  const onFocusOut = ({ target, relatedTarget }: FocusEvent) => {
    if (!isByKeyboard || !(target instanceof HTMLElement)) return;
    const liesOver = (one: Element) => one.closest('[role="menu"], [role="dialog"]') !== null;
    if (relatedTarget instanceof Element) {
      if (liesOver(relatedTarget) && !liesOver(target)) opener = placeOf(target);
      return;
    }
    const place = liesOver(target) ? opener : placeOf(target);
    // What can still take it was left on purpose.
    if (place) queueMicrotask(() => canFocus(target) || void handOn(place));
  };
  const listeners = { keydown: onInput, pointerdown: onInput, focusout: onFocusOut } as const;
  const entries = Object.entries(listeners) as [string, (event: Event) => void][];
  for (const [type, listener] of entries) document.addEventListener(type, listener, true);
  return () => {
    for (const [type, listener] of entries) document.removeEventListener(type, listener, true);
  };
}
