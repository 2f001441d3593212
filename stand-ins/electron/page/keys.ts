import type { Protocol } from 'devtools-protocol';

type KeyEvent = Protocol.Input.DispatchKeyEventRequest;

export const MODIFIERS = { Alt: 1, Control: 2, Meta: 4, Shift: 8 } as const;
export type Modifier = keyof typeof MODIFIERS;

interface Key {
  key: string;
  code: string;
  keyCode: number;
  text?: string;
}

const named: Record<string, [keyCode: number, text?: string]> = {
  Backspace: [8],
  Tab: [9],
  Enter: [13, '\r'],
  Shift: [16],
  Control: [17],
  Alt: [18],
  Escape: [27],
  ' ': [32, ' '],
  PageUp: [33],
  PageDown: [34],
  End: [35],
  Home: [36],
  ArrowLeft: [37],
  ArrowUp: [38],
  ArrowRight: [39],
  ArrowDown: [40],
  Delete: [46],
  Meta: [91],
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, [112 + index]])),
};

const signs: Record<string, [code: string, keyCode: number]> = {
  ';': ['Semicolon', 186],
  '=': ['Equal', 187],
  ',': ['Comma', 188],
  '-': ['Minus', 189],
  '.': ['Period', 190],
  '/': ['Slash', 191],
  '`': ['Backquote', 192],
  '[': ['BracketLeft', 219],
  '\\': ['Backslash', 220],
  ']': ['BracketRight', 221],
  "'": ['Quote', 222],
};
const shifted = ')!@#$%^&*(';
/** In the order of the signs above. */
const shiftedSigns = ':+<_>?~{|}"';

/** The key of an English keyboard that gives this, or null for a character that comes from an input method. */
function findKey(key: string): Key | null {
  const special = named[key];
  if (special) {
    const code = key === ' ' ? 'Space' : key in MODIFIERS ? `${key}Left` : key;
    return { key, code, keyCode: special[0], ...(special[1] && { text: special[1] }) };
  }
  if (/^[a-z]$/i.test(key)) {
    const letter = key.toUpperCase();
    return { key, code: `Key${letter}`, keyCode: letter.charCodeAt(0), text: key };
  }
  const digit = /^\d$/.test(key) ? Number(key) : shifted.indexOf(key);
  if (key.length === 1 && digit >= 0) return { key, code: `Digit${digit}`, keyCode: 48 + digit, text: key };
  const sign = signs[key] ?? Object.values(signs)[key.length === 1 ? shiftedSigns.indexOf(key) : -1];
  return sign ? { key, code: sign[0], keyCode: sign[1], text: key } : null;
}

/** The same press for the application, which is asked first, and for the page. */
function keyEvents(found: Key, isDown: boolean, held: ReadonlySet<Modifier>) {
  const { key, code, keyCode, text } = found;
  const isCommand = held.has('Control') || held.has('Meta') || held.has('Alt');
  const input: Electron.Input = {
    type: isDown ? 'keyDown' : 'keyUp',
    key,
    code,
    isAutoRepeat: false,
    isComposing: false,
    shift: held.has('Shift'),
    control: held.has('Control'),
    alt: held.has('Alt'),
    meta: held.has('Meta'),
    location: 0,
    modifiers: [...held].map(name => name.toLowerCase()),
  };
  const event: KeyEvent = {
    type: !isDown ? 'keyUp' : text && !isCommand ? 'keyDown' : 'rawKeyDown',
    key,
    code,
    windowsVirtualKeyCode: keyCode,
    modifiers: [...held].reduce((sum, name) => sum | MODIFIERS[name], 0),
    ...(isDown && text && !isCommand && { text }),
  };
  return { input, event };
}

/** The platform calls them as its menus do. */
const MENU_NAMES: Readonly<Record<string, string>> = {
  Up: 'ArrowUp',
  Down: 'ArrowDown',
  Left: 'ArrowLeft',
  Right: 'ArrowRight',
  Space: ' ',
  Return: 'Enter',
  Esc: 'Escape',
};

/** A key that the application itself sends. As there, one that an English keyboard lacks has no name. */
export function sentKey({ type, keyCode, modifiers = [] }: Electron.KeyboardInputEvent): KeyEvent {
  const held = (Object.keys(MODIFIERS) as Modifier[]).filter(name => modifiers.some(one => one === name.toLowerCase()));
  const bits = held.reduce((sum, name) => sum | MODIFIERS[name], 0);
  if (type === 'char') return { type, text: keyCode, modifiers: bits };
  const found = findKey(MENU_NAMES[keyCode] ?? keyCode);
  return {
    type: type === 'keyUp' ? 'keyUp' : 'rawKeyDown',
    key: found?.key ?? 'Unidentified',
    code: found?.code ?? '',
    windowsVirtualKeyCode: found?.keyCode ?? 0,
    modifiers: bits,
  };
}

/** What a hand does for `Enter`, `a` or `Control+Shift+K`, in its order. */
export function turnsOf(keys: string): ReturnType<typeof keyEvents>[] {
  const [, modifiers = '', key = ''] = /^((?:(?:Alt|Control|Meta|Shift)\+)*)(.+)$/s.exec(keys) ?? [];
  const wanted = modifiers.split('+').filter((name): name is Modifier => name in MODIFIERS);
  const held = new Set<Modifier>();
  const turns: ReturnType<typeof keyEvents>[] = [];
  const turn = (name: string, isDown: boolean) => {
    const found = findKey(name);
    if (!found) throw new Error(`There is no key ${JSON.stringify(name)}.`);
    turns.push(keyEvents(found, isDown, held));
  };
  for (const modifier of wanted) {
    held.add(modifier);
    turn(modifier, true);
  }
  turn(key, true);
  turn(key, false);
  for (const modifier of wanted.toReversed()) {
    held.delete(modifier);
    turn(modifier, false);
  }
  return turns;
}

/** Characters that no key has come from an input method, which writes them at once. */
export const strokesOf = (text: string): ({ keys: string } | { text: string })[] =>
  (text.match(/[\n -~]|[^\n -~]+/g) ?? []).map(part =>
    part === '\n' ? { keys: 'Enter' } : findKey(part) ? { keys: part } : { text: part },
  );
