import type { Protocol } from 'devtools-protocol';
import type { Session } from '../chromium/connection.ts';
import { pressAccelerator } from './menu.ts';
import { openMenuBar } from './menuBar.ts';

const WORLD = 'stand-in keys';
const BINDING = 'standInKey';

type Phase = 'held' | 'before' | 'after';

interface ReportedKey {
  phase: Phase;
  input: Electron.Input;
  keyCode: number;
}

export interface PersonKeys {
  /** Hears every key as it comes. False keeps it from a page whose keys are held. */
  before(input: Electron.Input): boolean;
  /** Whether keys wait for that answer: the page then gets them from this process. */
  areHeld: boolean;
}

/**
 * The browser does not report what a person types into its own windows, so each page of the application does, from a
 * world that the page cannot reach. Keys that the page leaves alone go to the application menu; F10 opens the small page
 * with all menus.
 */
export async function watchPersonKeys(
  session: Session,
  { before, areHeld }: PersonKeys = { before: () => true, areHeld: false },
) {
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== BINDING) return;
    const { phase, input, keyCode } = JSON.parse(payload) as ReportedKey;
    if (phase === 'before') before(input);
    else if (phase === 'held') {
      if (before(input)) session.tell('Input.dispatchKeyEvent', eventOf(input, keyCode));
    } else if (!pressAccelerator(input) && input.type === 'keyDown' && input.key === 'F10') void openMenuBar();
  });
  // The browser takes them in this order.
  await Promise.all([
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
    session.send('Page.enable'),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${reportKeys})(${JSON.stringify(BINDING)}, ${areHeld})`,
      worldName: WORLD,
      runImmediately: true,
    }),
  ]);
}

/** What the system would do with such a key in a text, which the browser leaves out for keys that come from here. */
const editing: Record<string, string> = { a: 'selectAll', c: 'copy', v: 'paste', x: 'cut', y: 'redo', z: 'undo' };

/** A page reads a time before its own beginning as 0: so it tells a key that comes back from the person's next press. */
const LONG_AGO = 1;

function eventOf(input: Electron.Input, keyCode: number): Protocol.Input.DispatchKeyEventRequest {
  const { type, key, code, alt, control, meta, shift, location, isAutoRepeat } = input;
  const isDown = type === 'keyDown';
  const isCommand = control || meta || alt;
  const text = isDown && !isCommand ? (key.length === 1 ? key : key === 'Enter' ? '\r' : '') : '';
  const command = isDown && (control || meta) && !alt ? editing[key.toLowerCase()] : undefined;
  return {
    type: !isDown ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown',
    key,
    code,
    windowsVirtualKeyCode: keyCode,
    modifiers: (alt ? 1 : 0) + (control ? 2 : 0) + (meta ? 4 : 0) + (shift ? 8 : 0),
    location,
    autoRepeat: isAutoRepeat,
    timestamp: LONG_AGO,
    ...(text && { text }),
    ...(command && { commands: [command] }),
  };
}

function reportKeys(binding: string, areHeld: boolean) {
  const report = (window as unknown as Record<string, (text: string) => void>)[binding]!;
  const listen = (event: KeyboardEvent) => {
    // Only the browser's own events are a person's: a page can make others.
    if (!event.isTrusted) return;
    const { key, code, repeat, isComposing, shiftKey, ctrlKey, altKey, metaKey, location } = event;
    const held = { shift: shiftKey, control: ctrlKey, alt: altKey, meta: metaKey };
    const input = {
      type: event.type === 'keydown' ? 'keyDown' : 'keyUp',
      key,
      code,
      isAutoRepeat: repeat,
      isComposing,
      ...held,
      location,
      modifiers: Object.entries(held).flatMap(([name, on]) => (on ? name : [])),
    };
    const send = (phase: string) => report(JSON.stringify({ phase, input, keyCode: event.keyCode }));
    const isBack = areHeld && event.timeStamp === 0;
    // What an input method writes comes as a whole, and cannot be held.
    if (areHeld && !isBack && !isComposing && event.keyCode !== 229) {
      event.preventDefault();
      event.stopImmediatePropagation();
      return send('held');
    }
    if (!isBack) send('before');
    setTimeout(() => !event.defaultPrevented && send('after'));
  };
  window.addEventListener('keydown', listen, true);
  window.addEventListener('keyup', listen, true);
}
