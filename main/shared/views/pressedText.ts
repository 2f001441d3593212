/**
 * Who presses the text of a page, or marks words there, only reads: with no field focused, what they write next would go
 * nowhere. What a page draws as something to press or to write in keeps its keys.
 */
import type { WebContents } from 'electron';
import { Latest } from '../../../shared/latest.ts';
import type { Read } from '../window/windowKeys.ts';

const READING_WORLD_ID = 1997;

/**
 * Runs in the page. With a place it answers soon how the text there is read, or null where it isn't; without one as soon as
 * something in the page has the focus.
 */
async function lookIn(place: { x: number; y: number } | null): Promise<Read | null> {
  const isFree = () => {
    let focused = document.activeElement;
    while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
    if (!focused) return true;
    if ((focused as HTMLElement).isContentEditable) return false;
    // Many pages put the focus on their whole content once it has changed.
    return focused.matches('body, html, :is(main, article, section, div, h1, h2)[tabindex="-1"]');
  };
  if (!place) {
    const done = new AbortController();
    await new Promise<void>(resolve => {
      const look = () => void (isFree() || resolve());
      const options = { capture: true, signal: done.signal };
      addEventListener('focusin', look, options);
      // A frame takes the focus without a word.
      addEventListener('blur', look, options);
      look();
    });
    done.abort();
    return null;
  }
  // What the press brings up may be a field.
  await new Promise(resolve => setTimeout(resolve, 50));
  const { x, y } = place;
  let pressed = document.elementFromPoint(x, y);
  while (pressed?.shadowRoot?.elementFromPoint(x, y)) {
    const inner = pressed.shadowRoot.elementFromPoint(x, y);
    if (inner === pressed) break;
    pressed = inner;
  }
  if (!pressed || !isFree()) return null;
  const { cursor, userSelect } = getComputedStyle(pressed);
  if (userSelect === 'none' || !(cursor === 'auto' || cursor === 'text')) return null;
  const hasTextThere = () => {
    const range = document.createRange();
    return [...pressed.childNodes].some(node => {
      if (node.nodeType !== Node.TEXT_NODE) return false;
      range.selectNodeContents(node);
      return [...range.getClientRects()].some(
        line => x >= line.left && x <= line.right && y >= line.top && y <= line.bottom,
      );
    });
  };
  if (getSelection()?.type !== 'Range' && !hasTextThere()) return null;
  for (let box: Element | null = pressed; box; box = box.parentElement) {
    const isRoot = box === document.scrollingElement;
    const scrolls = isRoot || /auto|scroll/.test(getComputedStyle(box).overflowY);
    if (scrolls && box.scrollHeight > box.clientHeight) return { usesBlanks: true };
  }
  return { usesBlanks: false };
}

/** Answers how the page is read right now, or null. `onRead`: from now on it is. */
export function followPressedText(page: WebContents, onRead: () => void): () => Read | null {
  const looks = new Latest();
  let read: Read | null = null;
  const ask = async (place: { x: number; y: number } | null) => {
    const code = `(${lookIn})(${JSON.stringify(place)})`;
    return (await page.executeJavaScriptInIsolatedWorld(READING_WORLD_ID, [{ code }])) as Read | null;
  };
  const end = () => {
    looks.end();
    read = null;
  };
  async function look(x: number, y: number) {
    const turn = looks.next();
    // The platform tells places in the window's pixels.
    const zoom = page.getZoomFactor();
    try {
      const answer = await ask({ x: x / zoom, y: y / zoom });
      if (!turn.current || !answer) return;
      read = answer;
      onRead();
      await ask(null);
    } catch {
      // It has gone.
    }
    if (turn.current) end();
  }
  page.on('did-navigate', end);
  page.on('before-mouse-event', (_event, input) => {
    const { type, button, x, y } = input as Electron.MouseInputEvent;
    if (type === 'mouseDown') end();
    // The right button has a menu.
    if (type === 'mouseUp' && button !== 'right') void look(x, y);
  });
  return () => read;
}
