/** The keys of a step as the companion presses them: by name, or by where they lie on an American keyboard. */
import { DesktopControlError } from '../companion/desktopControlError.ts';

const MODIFIERS: Readonly<Record<string, string>> = {
  cmd: 'command',
  command: 'command',
  meta: 'command',
  super: 'command',
  win: 'command',
  ctrl: 'control',
  control: 'control',
  alt: 'option',
  option: 'option',
  opt: 'option',
  shift: 'shift',
  fn: 'fn',
};
const NAMED_KEYS: Readonly<Record<string, string>> = {
  enter: 'return',
  return: 'return',
  tab: 'tab',
  space: 'space',
  escape: 'escape',
  esc: 'escape',
  backspace: 'delete',
  delete: 'delete',
  forwarddelete: 'forward-delete',
  home: 'home',
  end: 'end',
  pageup: 'page-up',
  pagedown: 'page-down',
  left: 'left',
  right: 'right',
  up: 'up',
  down: 'down',
  arrowleft: 'left',
  arrowright: 'right',
  arrowup: 'up',
  arrowdown: 'down',
  ...Object.fromEntries(Array.from({ length: 12 }, (_, at) => [`f${at + 1}`, `f${at + 1}`])),
};

/** By the numbers that macOS gives the keys, in rows of neighbours. */
const rows: [first: number, keys: string][] = [
  [0, 'asdfhgzxcv'],
  [11, 'bqweryt123465'],
  [25, '97'],
  [28, '80'],
  [31, 'ou'],
  [34, 'ip'],
  [37, 'lj'],
  [40, 'k'],
  [45, 'nm'],
];
const ANSI_KEY_CODES: ReadonlyMap<string, number> = new Map(
  rows.flatMap(([first, keys]) => [...keys].map((key, at): [string, number] => [key, first + at])),
);
const punctuation: [plain: string, shifted: string, keyCode: number][] = [
  ['=', '+', 24],
  ['-', '_', 27],
  [']', '}', 30],
  ['[', '{', 33],
  ["'", '"', 39],
  [';', ':', 41],
  ['\\', '|', 42],
  [',', '<', 43],
  ['/', '?', 44],
  ['.', '>', 47],
  ['`', '~', 50],
];
const PUNCTUATION_KEYS: ReadonlyMap<string, { keyCode: number; shift: boolean }> = new Map([
  ...punctuation.flatMap(([plain, shifted, keyCode]): [string, { keyCode: number; shift: boolean }][] => [
    [plain, { keyCode, shift: false }],
    [shifted, { keyCode, shift: true }],
  ]),
  ...[...')!@#$%^&*('].map((shifted, digit): [string, { keyCode: number; shift: boolean }] => [
    shifted,
    { keyCode: ANSI_KEY_CODES.get(String(digit))!, shift: true },
  ]),
]);

export type KeyChord = { modifiers: string[] } & ({ key: string } | { keyCode: number });

const fail = (message: string) => new DesktopControlError('desktop_key_unsupported', message);

export function resolveKeyChord(keys: readonly unknown[]): KeyChord {
  const names = keys.map(key => String(key).toLowerCase());
  const isModifier = (name: string) => Object.hasOwn(MODIFIERS, name);
  const modifiers = new Set(names.filter(isModifier).map(name => MODIFIERS[name]!));
  const [key, another] = names.filter(name => !isModifier(name));
  if (key === undefined || another !== undefined) throw fail('A key step presses exactly one non-modifier key.');
  if (Object.hasOwn(NAMED_KEYS, key)) return { modifiers: [...modifiers], key: NAMED_KEYS[key]! };
  // The letter a has the number 0.
  const keyCode = ANSI_KEY_CODES.get(key);
  if (keyCode !== undefined) return { modifiers: [...modifiers], keyCode };
  const sign = PUNCTUATION_KEYS.get(key);
  if (!sign) throw fail('The key is not supported by this desktop.');
  if (sign.shift) modifiers.add('shift');
  return { modifiers: [...modifiers], keyCode: sign.keyCode };
}

/** A chord that is a shortcut, which may do things that no picture shows. */
export const isShortcut = (keys: unknown): boolean =>
  Array.isArray(keys) && keys.some(key => /^(?:cmd|command|meta|ctrl|control|alt|option|opt)$/i.test(String(key)));

const SYSTEM_SHORTCUTS: readonly RegExp[] = [
  // Spotlight, input methods, character viewer; the next app or window; force quit; screenshots.
  /^(?:command|control|command control|command option) space$/,
  /^command(?: shift)? (?:tab|`|~)$/,
  /^command option esc(?:ape)?$/,
  /^command shift [3-6]$/,
  // Mission Control and the spaces.
  /^control (?:arrow)?(?:up|down|left|right)$/,
];

/** A chord that macOS itself takes. Any other may paste into the app in front, or press what is chosen there. */
export function isSystemShortcut(keys: unknown): boolean {
  const names = Array.isArray(keys) ? keys.map(key => String(key).toLowerCase()) : [];
  const held = new Set(names.filter(name => Object.hasOwn(MODIFIERS, name)).map(name => MODIFIERS[name]!));
  const others = names.filter(name => !Object.hasOwn(MODIFIERS, name));
  const chord = [...[...held].sort(), ...others].join(' ');
  return SYSTEM_SHORTCUTS.some(known => known.test(chord));
}

const CHUNK = 40;

/** A long text in pieces, since the focus is looked at before each. None ends within a character. */
export function typingChunks(text: string): string[] {
  const pieces: string[] = [];
  let piece = '';
  for (const { segment } of new Intl.Segmenter().segment(text)) {
    if (piece.length + segment.length > CHUNK && piece !== '') {
      pieces.push(piece);
      piece = '';
    }
    piece += segment;
  }
  return piece === '' ? pieces : [...pieces, piece];
}
