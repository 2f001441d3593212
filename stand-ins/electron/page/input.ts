import { setTimeout as pause } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { platformEvent } from '../session/emitter.ts';
import type { WebContents } from '../webContents.ts';
import { MODIFIERS, type Modifier, strokesOf, turnsOf } from './keys.ts';

/** So long may a page leave its input unanswered before it counts as hanging. */
export const patience = { hangAfterMs: 15_000 };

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

/** The application hears each key first, and may keep it from the page. */
function keyTurns(contents: WebContents, keys: string): (() => Promise<void>)[] {
  return turnsOf(keys).map(({ input, event }) => async () => {
    const before = platformEvent();
    contents.emit('before-input-event', before, input);
    if (!before.defaultPrevented) await answered(contents, session => session.send('Input.dispatchKeyEvent', event));
  });
}

export async function pressKeys(contents: WebContents, keys: string) {
  await contents.place.typedInto(await contents.opened);
  for (const turn of keyTurns(contents, keys)) await turn();
}

/** As fast as the page takes it: the keys wait there, in their order. */
export async function typeText(contents: WebContents, text: string) {
  await contents.place.typedInto(await contents.opened);
  let typed: Promise<void>[] = [];
  for (const stroke of strokesOf(text)) {
    if ('keys' in stroke) {
      typed.push(...keyTurns(contents, stroke.keys).map(turn => turn()));
      continue;
    }
    // An input method writes past the keys that wait.
    await Promise.all(typed);
    typed = [];
    // The application hears no more of it.
    passesKey(contents, { type: 'keyDown', key: 'Process' });
    await answered(contents, session => session.send('Input.insertText', stroke));
  }
  await Promise.all(typed);
}

export interface Click {
  x: number;
  y: number;
  button?: 'left' | 'middle' | 'right';
  count?: number;
}

/** So long a finger takes. What moves away from under the pointer meanwhile isn't pressed. */
const HELD_MS = 80;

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
    await pause(HELD_MS);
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
