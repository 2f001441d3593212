/**
 * Where the keys are meant to go over a page in which one may write. As long as none of its fields has the focus, what is
 * written there would be lost, or press once more what was pressed last: it is meant for the chat. Who goes on in the page by
 * keys has them there.
 */
import type { WebContents } from 'electron';
import { pause, systemClock } from '../../../shared/clock.ts';
import { Latest } from '../../../shared/latest.ts';
import { sensitiveOfAttributes } from '../pictures/secureFields.ts';
import type { Read } from '../window/windowKeys.ts';

const READING_WORLD_ID = 1997;

/** What makes the application ask: a press, a new page, or another element that has the focus. */
type Cause = { x: number; y: number } | 'loaded' | 'focused';

/** Runs in the page: whether it shows a field for what goes to nobody else, such as a password, a code or a card's number. */
function showsSecret(sensitiveOf: typeof sensitiveOfAttributes): boolean {
  function isSecret(field: HTMLInputElement) {
    const { type, name, id } = field;
    const [autocomplete = '', role = ''] = ['autocomplete', 'role'].map(
      attribute => field.getAttribute(attribute) ?? '',
    );
    // Such as "123456". A voucher has a code, too.
    const isOfDigits = field.matches('[inputmode="numeric"], [type="tel"], [type="number"], [maxlength]');
    const isNamed = [name, id].some(
      // Once it is shown, a password is a text like any other.
      own => /passw|pwd|^otp/i.test(own) || (isOfDigits && /^(?:code|pin)$/i.test(own)),
    );
    return sensitiveOf({ type, autocomplete, role }) !== null || /username/i.test(autocomplete) || isNamed;
  }
  // Of other sites' frames nothing but their address is known here.
  const isSignIn = (frame: Element) =>
    /login|sign-?in|oauth|\/auth\/|authorize|checkout|payment/i.test(frame.getAttribute('src') ?? '');
  // Many pages hold a sign-in that waits beside or below what one reads.
  function isShown(field: Element) {
    const { left, right, top, bottom, height } = field.getBoundingClientRect();
    const view = field.ownerDocument.defaultView!;
    const isInView = right > 0 && bottom > 0 && left < view.innerWidth && top < view.innerHeight;
    return isInView && height > 10 && field.checkVisibility({ visibilityProperty: true });
  }
  const look = (root: Document | ShadowRoot): boolean =>
    [...root.querySelectorAll('*')].some(one => {
      const isFrame = one.localName === 'iframe';
      const asks = isFrame ? isSignIn(one) : one.localName === 'input' && isSecret(one as HTMLInputElement);
      const inner = one.shadowRoot ?? (isFrame && (one as HTMLIFrameElement).contentDocument);
      return (asks && isShown(one)) || (inner ? look(inner) : false);
    });
  return look(document);
}
const SHOWS_SECRET = `(() => (${showsSecret})(${sensitiveOfAttributes}))`;

/** Runs in the page, and answers null where the keys are its own. */
async function readingAfter(cause: Cause, asksSecret: () => boolean): Promise<Read | null> {
  const FIELDS = 'select, textarea, iframe, object, embed, canvas, video, audio';
  const PRESSED_INPUTS = ['button', 'checkbox', 'color', 'file', 'image', 'radio', 'reset', 'submit'];
  /** They lead by letters to what they hold. */
  const ROLES =
    /^(?:application|combobox|grid|gridcell|listbox|menu|menuitem|option|searchbox|spinbutton|textbox|tree|treegrid|treeitem)$/;
  const kept = globalThis as { focused?: Element | null; waiting?: AbortController };
  // Nobody waits for the answer to the last one any more.
  kept.waiting?.abort();
  function focusedNow() {
    let element = document.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    return element;
  }
  const elementThere = () => (typeof cause === 'object' ? document.elementFromPoint(cause.x, cause.y) : null);
  const pressed = elementThere();
  // What a press brings up may be a field.
  if (typeof cause === 'object') await new Promise(resolve => setTimeout(resolve, 50));
  if (cause === 'focused' && focusedNow() === kept.focused) {
    const done = (kept.waiting = new AbortController());
    await new Promise<void>(resolve => {
      // Out of sight nobody writes there.
      const look = () => void (document.hidden || (focusedNow() === kept.focused && !asksSecret()) || resolve());
      const looks = setInterval(look, 300);
      done.signal.addEventListener('abort', () => {
        clearInterval(looks);
        resolve();
      });
      // A frame takes the focus without a word, and so does any field while the page hasn't the keys.
      for (const type of ['focusin', 'blur']) addEventListener(type, look, { capture: true, signal: done.signal });
    });
    done.abort();
  }
  // Whoever misses such a field, or sees it come without the caret, would write a password into the message.
  if (asksSecret()) return null;
  const focused = focusedNow();
  kept.focused = focused;
  const isNowhere = !focused || focused.matches('body, html');
  const role = focused?.getAttribute('role') ?? '';
  if (focused && ((focused as HTMLElement).isContentEditable || focused.matches(FIELDS) || ROLES.test(role)))
    return null;
  if (focused instanceof HTMLInputElement && !PRESSED_INPUTS.includes(focused.type)) return null;
  // Nobody sees into a part that is closed.
  if (focused?.localName.includes('-') && !focused.shadowRoot) return null;
  const isPressed = !isNowhere && (focused as HTMLElement).tabIndex >= 0;
  let at = focused ?? document.body;
  let isHeld = false;
  let isText = false;
  if (typeof cause === 'object') {
    at = elementThere() ?? at;
    isHeld = isPressed && focused.contains(at);
    const { cursor, userSelect } = getComputedStyle(at);
    const isDrawn = userSelect === 'none' && cursor !== 'pointer';
    if (at.matches(FIELDS) || (isDrawn && !isHeld)) return null;
    isText = isNowhere && cursor !== 'pointer' && at === pressed;
  }
  const plays = [...document.querySelectorAll<HTMLMediaElement>('video, audio')].some(one => one.currentTime > 0);
  const scrolls = (box: Element) => {
    const isRoot = box === document.scrollingElement;
    return (isRoot || /auto|scroll/.test(getComputedStyle(box).overflowY)) && box.scrollHeight > box.clientHeight;
  };
  const boxes: Element[] = [document.scrollingElement ?? document.body];
  for (let box: Element | null = at; box; box = box.parentElement) boxes.push(box);
  return {
    usesBlanks: plays || (!isPressed && boxes.some(scrolls)),
    // A choice sends its form by Enter, and what the press has brought up is another button.
    isPressed: isHeld && !focused?.matches('input:is([type="checkbox"], [type="radio"])'),
    keepsFocus: !isText,
  };
}

/** Runs in the page: whether somebody has begun a text there. What only has a line, as a search does, is soon written anew. */
function holdsWords(): boolean {
  const at = document.activeElement as HTMLTextAreaElement | null;
  if (at?.isContentEditable) return at.textContent.trim() !== '';
  return at?.localName === 'textarea' && at.name !== 'q' && at.value.trim() !== '';
}

const HAS_CARET = "!document.activeElement?.matches('body, a, button')";
const ANSWERS_WITHIN_MS = 300;

/** Whether what is written beside the page may be meant for a field of it. `hasCaret`: which has the caret there. */
export const asksSecretIn = (page: WebContents, hasCaret = false): Promise<boolean> =>
  answerOf(page, `${hasCaret ? `${HAS_CARET} && ` : ''}${SHOWS_SECRET}()`);
/** Whether somebody who has to write elsewhere goes on there first. */
export const keepsWriter = (page: WebContents): Promise<boolean> =>
  answerOf(page, `(${holdsWords})() || (${HAS_CARET} && ${SHOWS_SECRET}())`);

async function answerOf(page: WebContents, code: string): Promise<boolean> {
  const asked = page.executeJavaScriptInIsolatedWorld(READING_WORLD_ID, [{ code }]);
  const late = pause(systemClock, ANSWERS_WITHIN_MS).then(() => false);
  return (await Promise.race([asked, late]).catch(() => false)) === true;
}

/** Answers how the page is read right now, or null. `onChange`: from now on it is, or needs the keys itself. */
export function followUse(page: WebContents, onChange: (isRead: boolean) => void): () => Read | null {
  const looks = new Latest();
  let read: Read | null = null;
  const end = () => {
    looks.end();
    read = null;
  };
  async function look(first: Cause) {
    const turn = looks.next();
    try {
      for (let cause = first; ; cause = 'focused') {
        const code = `(${readingAfter})(${JSON.stringify(cause)}, ${SHOWS_SECRET})`;
        const answer = await page.executeJavaScriptInIsolatedWorld(READING_WORLD_ID, [{ code }]);
        if (!turn.current) return;
        read = answer as Read | null;
        if (cause === first || !read) onChange(read !== null);
        if (!read) return;
      }
    } catch {
      // It has gone.
      if (turn.current) end();
    }
  }
  page.on('did-navigate', end);
  page.on('dom-ready', () => void look('loaded'));
  page.on('before-input-event', (_event, { type, key }) => {
    if (type !== 'keyDown') return;
    if (key === 'Tab') end();
    // Something else is chosen there by now.
    if (key.startsWith('Arrow') && read) read = { ...read, isPressed: false };
  });
  page.on('before-mouse-event', (_event, input) => {
    const { type, button, x, y } = input as Electron.MouseInputEvent;
    if (type === 'mouseDown') end();
    if (type !== 'mouseUp' || button === 'right') return;
    // The platform tells places in the window's pixels.
    const zoom = page.getZoomFactor();
    void look({ x: x / zoom, y: y / zoom });
  });
  return () => read;
}
