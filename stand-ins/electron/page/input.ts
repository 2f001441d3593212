import type { Protocol } from 'devtools-protocol';
import { platformEvent } from '../session/emitter.ts';
import type { WebContents } from '../webContents.ts';
import { findKey, keyEvents, MODIFIERS, type Modifier } from './keys.ts';

/** So long may a page leave its input unanswered before it counts as hanging. */
export const patience = { hangAfterMs: 15_000 };

/** What a hand at the keyboard does: the application hears each key first and may keep it from the page. */
async function turnKey(contents: WebContents, key: string, isDown: boolean, held: ReadonlySet<Modifier>) {
  const found = findKey(key);
  if (!found) throw new Error(`There is no key ${JSON.stringify(key)}.`);
  const { input, event } = keyEvents(found, isDown, held);
  const before = platformEvent();
  contents.emit('before-input-event', before, input);
  if (!before.defaultPrevented) await answered(contents, session => session.send('Input.dispatchKeyEvent', event));
}

/** A key that comes over the browser's protocol. The application hears it like any other. */
export function passesKey(contents: WebContents, event: Partial<Protocol.Input.DispatchKeyEventRequest>): boolean {
  const { type, key = '', code = '', modifiers = 0, autoRepeat = false, location = 0 } = event;
  const held = (Object.keys(MODIFIERS) as Modifier[]).filter(name => modifiers & MODIFIERS[name]);
  const before = platformEvent();
  contents.emit('before-input-event', before, {
    type: type === 'keyUp' ? 'keyUp' : type === 'char' ? 'char' : 'keyDown',
    key,
    code,
    isAutoRepeat: autoRepeat,
    isComposing: false,
    shift: held.includes('Shift'),
    control: held.includes('Control'),
    alt: held.includes('Alt'),
    meta: held.includes('Meta'),
    location,
    modifiers: held.map(name => name.toLowerCase()),
  } as Electron.Input);
  return !before.defaultPrevented;
}

/** Keys such as `Enter`, `a` or `Control+Shift+K`. */
export async function pressKeys(contents: WebContents, keys: string) {
  await contents.place.typedInto(await contents.opened);
  const [, modifiers = '', key = ''] = /^((?:(?:Alt|Control|Meta|Shift)\+)*)(.+)$/s.exec(keys) ?? [];
  const wanted = modifiers.split('+').filter((name): name is Modifier => name in MODIFIERS);
  const held = new Set<Modifier>();
  for (const modifier of wanted) {
    held.add(modifier);
    await turnKey(contents, modifier, true, held);
  }
  await turnKey(contents, key, true, held);
  await turnKey(contents, key, false, held);
  for (const modifier of wanted.toReversed()) {
    held.delete(modifier);
    await turnKey(contents, modifier, false, held);
  }
}

/** Characters that no key has come from an input method, which writes them at once. */
export async function typeText(contents: WebContents, text: string) {
  await contents.place.typedInto(await contents.opened);
  for (const part of text.match(/[\n -~]|[^\n -~]+/g) ?? []) {
    if (part === '\n' || findKey(part)) await pressKeys(contents, part === '\n' ? 'Enter' : part);
    else await answered(contents, session => session.send('Input.insertText', { text: part }));
  }
}

export interface Click {
  x: number;
  y: number;
  button?: 'left' | 'middle' | 'right';
  count?: number;
}

export const clickAt = (contents: WebContents, click: Click) =>
  clickBy(event => answered(contents, session => session.send('Input.dispatchMouseEvent', event)), click);

export async function clickBy(
  send: (event: Protocol.Input.DispatchMouseEventRequest) => Promise<unknown>,
  { x, y, button = 'left', count = 1 }: Click,
) {
  const move = (type: Protocol.Input.DispatchMouseEventRequest['type'], more = {}) => send({ type, x, y, ...more });
  await move('mouseMoved');
  for (let clickCount = 1; clickCount <= count; clickCount++) {
    await move('mousePressed', { button, clickCount });
    await move('mouseReleased', { button, clickCount });
  }
}

type Session = Awaited<WebContents['opened']>;

/** Tells the application about a page that does not answer its input, and again when it does. */
async function answered(contents: WebContents, send: (session: Session) => Promise<unknown>) {
  const session = await contents.opened;
  let hangs = false;
  const timer = setTimeout(() => {
    hangs = true;
    contents.emit('unresponsive');
  }, patience.hangAfterMs);
  try {
    await send(session);
    if (hangs) contents.emit('responsive');
  } finally {
    clearTimeout(timer);
  }
}
