/**
 * Knows which view of a window the person writes in. The platform gives the keys to the window's own page whenever the
 * window comes to the front, and to nobody when their view goes out of sight: what was meant for a terminal would land in
 * a message.
 */
import type { WebContents } from 'electron';
import { type Cancel, type Clock, systemClock } from '../../../shared/clock.ts';
import { latinKey } from '../../../shared/latinKey.ts';

type Page = Pick<WebContents, 'on' | 'focus' | 'isDestroyed' | 'sendInputEvent' | 'selectAll' | 'copy'>;

export interface KeysWindow {
  readonly webContents: Page & Pick<WebContents, 'paste'>;
  isFocused(): boolean;
  on(event: 'focus' | 'blur', listener: () => void): unknown;
}

export type WindowKeys = ReturnType<typeof createWindowKeys>;

/** A dialog that the person asked for from within a view lies over it by then. */
const OPENS_WITHIN_MS = 1000;

export interface Read {
  /** A blank turns its pages there, or plays a film. */
  usesBlanks: boolean;
  /** What they have pressed there with the mouse would be pressed again by Enter. */
  isPressed?: boolean;
  /** They have pressed more than text: in a list that may do away with it. */
  usesDelete?: boolean;
}
/** Pages in which there may be nothing to write: whether it is so right now. What is typed there is meant for the chat. */
export const onlyRead = new WeakMap<object, () => Read | null>();
/** Whether who writes in such a page is left there, also while a password is asked for elsewhere. */
export const keepsWriterIn = new WeakMap<object, () => Promise<boolean>>();
/** Whether a press there has opened what closes once the page loses the keys. */
export const hasOpened = new WeakMap<object, () => Promise<boolean>>();
/** Whether such a page asks for a password itself. */
export const showsSecret = new WeakMap<object, (hasCaret?: boolean) => Promise<boolean>>();
const readIn = (page: object) => onlyRead.get(page)?.() ?? null;
const isRead = (page: object) => readIn(page) !== null;

const known = new WeakMap<KeysWindow, WindowKeys>();

/** The same object for the same window. Ask for it as soon as there is a window, or it misses what came before. */
export function keysOf(window: KeysWindow): WindowKeys {
  let keys = known.get(window);
  if (!keys) known.set(window, (keys = createWindowKeys(window)));
  return keys;
}

/** The second press of two has come by then. */
const AGAIN_MS = 300;
/** Who is asked for a secret meanwhile has seen it by then. */
const RESTS_MS = 1000;
/** Whoever types into a page that goes out of sight has seen it by then. */
const SEES_MS = 2000;
const MOVES = /^(?:Arrow(?:Up|Down|Left|Right)|Page(?:Up|Down)|Home|End|Enter|Tab)$/;
const TAKES_BACK = /^(?:Backspace|Delete)$/;
const MODIFIERS = ['shift', 'control', 'alt', 'meta'] as const;
const MODIFIER = /^(?:Shift|Control|Alt|Meta|CapsLock)$/;

/** What writes or takes back, pasting, and looking for words. All else reads on there, or copies. */
const isWriting = (input: Electron.Input, { usesBlanks, usesDelete }: Read) => {
  const { key, control, alt, meta } = input;
  if (TAKES_BACK.test(key)) return !usesDelete;
  const isUsed = key === ' ' && usesBlanks;
  return [...key].length === 1 && !isUsed && !alt && (!(control || meta) || /^[vf]$/.test(latinKey(input)));
};

export function createWindowKeys(window: KeysWindow, clock: Pick<Clock, 'now' | 'after'> = systemClock) {
  const own = window.webContents;
  const followed = new WeakSet<Page>();
  const shown = new Set<Page>();
  /** Null for the window's own page. */
  let holder: Page | null = null;
  /** Gets them again when the person comes back to the window. */
  let left: Page | null = null;
  /** Gets them again when what lies over it has gone. What they asked for leads on, unless they leave it by Escape. */
  let covered: { page: Page; isAsked: boolean } | null = null;
  let asked: { from: Page | null; at: number } = { from: null, at: 0 };
  /** They were brought into it, and have not pressed anything there. */
  let entered: Page | null = null;
  let isLeaving = false;
  let onLeave = (_isBack: boolean) => {};
  let onRead = () => {};
  let composes = () => false;
  /** Read by who writes with an input method: that works in the window's own page alone, which has the keys meanwhile. */
  let beside: Page | null = null;
  /** Until it has the keys again. */
  let resting: Cancel | null = null;
  /** Where they last wrote, with no press or Enter there since, and nothing written elsewhere. */
  let begun: { page: Page; at: number; isTorn: boolean } | null = null;
  /** The window's own page has asked for a secret, and they have not gone to another by a press since. */
  let isCalled = false;
  /** Until they are brought back to it. */
  let calling: Cancel | null = null;

  const give = (page: Page) => void (page.isDestroyed() || page.focus());
  /** Behind other programs a page that gets the keys would bring the whole window to the front: it waits for the person. */
  function goOn(page: Page) {
    if (window.isFocused()) give(page);
    else left = page;
  }

  /** The same key once more, for the window's own page. */
  function typeOn(input: Electron.Input) {
    const { key, control, meta } = input;
    if (own.isDestroyed()) return;
    give(own);
    if (TAKES_BACK.test(key)) {
      const modifiers = MODIFIERS.filter(name => input[name]);
      own.sendInputEvent({ type: 'keyDown', keyCode: key, modifiers });
    } else if (control || meta) {
      const letter = latinKey(input);
      own.sendInputEvent({ type: 'keyDown', keyCode: letter.toUpperCase(), modifiers: [control ? 'control' : 'meta'] });
      // With this key the menu pastes, and no page.
      if (meta && letter === 'v') own.paste();
    } else press(own, key);
  }
  function press(page: Page, keyCode: string) {
    for (const type of ['keyDown', 'char'] as const) page.sendInputEvent({ type, keyCode });
  }
  /** Null for what is no key of a reader. */
  function readOn(input: Electron.Input, read: Read): ((page: Page) => void) | null {
    const { key, shift, control, alt, meta } = input;
    if (alt || isWriting(input, read)) return null;
    if (control || meta) {
      const letter = latinKey(input);
      return letter === 'a' ? page => page.selectAll() : letter === 'c' ? page => page.copy() : null;
    }
    if (key === ' ') return page => press(page, key);
    const keyCode = key.replace('Arrow', '');
    if (!MOVES.test(key) && !TAKES_BACK.test(key)) return null;
    return page => page.sendInputEvent({ type: 'keyDown', keyCode, modifiers: shift ? ['shift'] : [] });
  }
  function endRest() {
    resting?.();
    resting = null;
  }
  /** Who has pressed something there writes next, or reads on by keys that are handed on. */
  function rest(page: Page) {
    endRest();
    if (!isRead(page) || !composes()) return;
    resting = clock.after(AGAIN_MS, async () => {
      resting = null;
      const isKept = await hasOpened.get(page)?.();
      // By Tab they go on there, and a field may have come.
      if (isKept || resting || holder !== page || !isRead(page)) return;
      goOn(own);
      beside = page;
    });
  }
  function callBack(from: Page | null) {
    calling?.();
    calling = null;
    if (!isCalled || !from || !onlyRead.has(from)) return;
    calling = clock.after(RESTS_MS, async () => {
      calling = null;
      const isKept = await keepsWriterIn.get(from)?.();
      if (isKept || calling || !isCalled || holder !== from) return;
      isCalled = false;
      goOn(own);
      onRead();
    });
  }
  /** It goes out of sight, perhaps before a password there is whole. */
  async function tear(page: Page) {
    const mine = begun;
    if (mine?.page !== page || page.isDestroyed()) return;
    // Until it has answered, nothing is given away.
    mine.isTorn = true;
    if (!(await showsSecret.get(page)?.(true)) && begun?.isTorn && begun.page === page) begun = null;
  }
  /** The rest of a password is meant for nobody else. */
  function isRest({ key, control, meta }: Electron.Input): boolean {
    const writes = [...key].length === 1 ? !(control || meta) : key === 'Enter' || TAKES_BACK.test(key);
    if (!begun || !writes) return false;
    const now = clock.now();
    const isTyped = begun.isTorn && now < begun.at + SEES_MS;
    begun = isTyped ? { ...begun, at: now } : null;
    return isTyped;
  }
  function followPresses(page: Page) {
    page.on('before-mouse-event', (_event, input) => {
      const { type, button } = input as Electron.MouseInputEvent;
      if (type === 'mouseDown') {
        endRest();
        isCalled = false;
        callBack(page);
      }
      // The right button has a menu.
      if (type === 'mouseUp' && button !== 'right') rest(page);
    });
  }

  own.on('focus', () => void (holder = null));
  own.on('before-input-event', (event, input) => {
    if (input.type !== 'keyDown') return;
    isLeaving = input.key === 'Escape';
    if (isRest(input)) return event.preventDefault();
    const page = beside;
    if (!page || MODIFIER.test(input.key)) return;
    beside = null;
    const facts = readIn(page);
    const read = facts && readOn(input, facts);
    if (!read || page.isDestroyed()) return;
    event.preventDefault();
    give(page);
    setImmediate(() => {
      read(page);
      rest(page);
    });
  });
  own.on('input-event', (_event, { type }) => {
    if (type !== 'mouseDown') return;
    beside = null;
    if (begun?.isTorn) begun.at = Number.NEGATIVE_INFINITY;
    // It tells by itself where they write from now on, also when it brings the window to the front.
    left = null;
    covered = null;
  });
  window.on('blur', () => void (left = holder));
  window.on('focus', () => {
    if (left) give(left);
    left = null;
  });

  return {
    /** It can be seen, and so written in. */
    shows(page: Page) {
      shown.add(page);
      if (!followed.has(page)) {
        followed.add(page);
        followPresses(page);
        page.on('focus', () => {
          holder = page;
          covered = null;
          callBack(page);
          if (isRead(page)) onRead();
        });
        page.on('input-event', (_event, { type }) => {
          if (type !== 'mouseDown') return;
          if (entered === page) entered = null;
          begun = null;
        });
        page.on('before-input-event', (event, input) => {
          const { type, key, shift, control, alt, meta } = input;
          // The assistant presses keys in pages where the person is not.
          if (holder !== page || type !== 'keyDown') return;
          callBack(page);
          if (key === 'Enter') begun = null;
          else if ([...key].length === 1 && !control && !meta) begun = { page, at: clock.now(), isTorn: false };
          if (key === 'F6' && !control && !alt && !meta) {
            event.preventDefault();
            give(own);
            onLeave(shift);
            return;
          }
          const read = readIn(page);
          if (!read) return;
          // An input method writes where the keys are by then.
          if (key === 'Process') give(own);
          // Nobody means the message by it as long as they write nothing there.
          else if (key === 'Enter' && read.isPressed) event.preventDefault();
          else if (isWriting(input, read)) {
            event.preventDefault();
            // The system's own letter comes right after the key. It would follow the keys, and stand there twice.
            setImmediate(typeOn, input);
          } else if (resting) rest(page);
        });
      }
      if (begun?.isTorn && begun.page === page) {
        begun = null;
        goOn(page);
      }
      if (covered?.page !== page) return;
      const { isAsked } = covered;
      covered = null;
      if (!isAsked || isLeaving) goOn(page);
    },
    /**
     * `isCovered`: only for as long as something of the window's own page lies over it. That may be no more than a tip, so
     * what they write meanwhile does not go into the page.
     */
    hides(page: Page, isCovered = false) {
      if (!shown.delete(page)) return;
      if (left === page) left = null;
      if (beside === page) beside = null;
      const isAsked = asked.from === page && clock.now() - asked.at < OPENS_WITHIN_MS;
      if (isCovered && (isAsked || holder === page)) covered = { page, isAsked };
      if (!isCovered) void tear(page);
      if (holder !== page || isCovered) return;
      holder = null;
      goOn(own);
    },
    /** The only way out of a view without a mouse: its Tab never ends. `isBack`: to what lies before it. */
    whenLeft(listener: (isBack: boolean) => void) {
      onLeave = listener;
    },
    /** What they have pressed in a view leaves it only read, or has brought up a field, perhaps a while later. */
    reads(page: Page, isRead: boolean) {
      if (!isRead && beside === page) {
        beside = null;
        goOn(page);
      }
      if (!isRead || holder !== page || resting) return;
      onRead();
      rest(page);
    },
    /** They are in a view that is only read: what they write next is meant for the chat. `inSigns`: with an input method. */
    whenReading(listener: () => void, inSigns = () => false) {
      onRead = listener;
      composes = inSigns;
    },
    /** They write in a view right now, of which the window's own page hears nothing. */
    isInView: () => holder !== null && window.isFocused(),
    /** The view that can be seen, or null. */
    inSight: () => [...shown].at(-1) ?? null,
    /** Into the view that can be seen. `isBrought`: not by their own choice. False where there is none. */
    toView(isBrought: boolean, key = ''): boolean {
      const page = [...shown].at(-1);
      // Who writes there already was brought by nobody.
      entered = !isBrought || page === undefined || page === holder ? null : page;
      if (page) goOn(page);
      if (page && key !== '' && window.isFocused()) press(page, key);
      return page !== undefined;
    },
    /** Back from there, unless they have made it their own. False where they write elsewhere. */
    fromView(): boolean {
      const isThere = entered !== null && (holder === entered || left === entered);
      entered = null;
      if (isThere) goOn(own);
      return isThere;
    },
    /** Whoever wrote in a page beside the chat is brought back once they rest, unless they choose it again. */
    asksSecret(isAsked: boolean) {
      isCalled = isAsked;
      if (isAsked) beside = null;
      callBack(holder);
    },
    /** The person goes on writing here, or will once they are back in the window. */
    goOn,
    /** What comes next is for the window's own page, wherever the person has written until now. */
    toOwnPage() {
      asked = { from: holder, at: clock.now() };
      left = null;
      beside = null;
      give(own);
    },
  };
}
