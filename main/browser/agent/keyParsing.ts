/** The keys that the model names, as the protocol sends them. */

export interface ParsedKey {
  key: string;
  code: string;
  keyCode: number;
  /** What it types. */
  text?: string;
  modifiers: number;
}

const ALT = 1;
const CONTROL = 2;
const META = 4;
const SHIFT = 8;
const MODIFIERS: Readonly<Record<string, number>> = {
  alt: ALT,
  option: ALT,
  control: CONTROL,
  ctrl: CONTROL,
  meta: META,
  command: META,
  cmd: META,
  shift: SHIFT,
};

type Named = Omit<ParsedKey, 'modifiers'>;
const named = (key: string, keyCode: number, text?: string, code = key): Named => ({
  key,
  code,
  keyCode,
  ...(text !== undefined && { text }),
});
// A page sends its form on the character, which is a carriage return.
const ENTER = named('Enter', 13, '\r');
const SPACE = named(' ', 32, ' ', 'Space');

const KEY_TABLE: Readonly<Record<string, Named>> = {
  enter: ENTER,
  return: ENTER,
  space: SPACE,
  tab: named('Tab', 9),
  escape: named('Escape', 27),
  esc: named('Escape', 27),
  backspace: named('Backspace', 8),
  delete: named('Delete', 46),
  insert: named('Insert', 45),
  home: named('Home', 36),
  end: named('End', 35),
  pageup: named('PageUp', 33),
  pagedown: named('PageDown', 34),
  arrowleft: named('ArrowLeft', 37),
  arrowup: named('ArrowUp', 38),
  arrowright: named('ArrowRight', 39),
  arrowdown: named('ArrowDown', 40),
  left: named('ArrowLeft', 37),
  up: named('ArrowUp', 38),
  right: named('ArrowRight', 39),
  down: named('ArrowDown', 40),
  ...Object.fromEntries(Array.from({ length: 12 }, (_, at) => [`f${at + 1}`, named(`F${at + 1}`, 112 + at)])),
};

function ofCharacter(character: string, modifiers: number): Named {
  const upper = character.toUpperCase();
  const isLetter = /^[A-Z]$/.test(upper);
  const isDigit = /^\d$/.test(upper);
  const code = isLetter ? `Key${upper}` : isDigit ? `Digit${upper}` : '';
  // With any other modifier than Shift the key is a command.
  const types = (modifiers & ~SHIFT) === 0;
  return named(character, isLetter || isDigit ? upper.charCodeAt(0) : 0, types ? character : undefined, code);
}

/** In the way of any system. */
export const isPaste = ({ key, modifiers }: ParsedKey): boolean =>
  (key.toLowerCase() === 'v' && (modifiers & (CONTROL | META)) !== 0) ||
  (key === 'Insert' && (modifiers & SHIFT) !== 0);

export const isShiftAlone = ({ modifiers }: ParsedKey): boolean => modifiers === SHIFT;

export function parseKey(raw: string): ParsedKey | null {
  const parts = raw.trim() === '+' ? ['+'] : raw.split('+').flatMap(part => part.trim() || []);
  const last = parts.pop();
  // A space alone is a key, too.
  if (last === undefined) return raw === ' ' ? { ...SPACE, modifiers: 0 } : null;
  let modifiers = 0;
  for (const part of parts) {
    const name = part.toLowerCase();
    if (!Object.hasOwn(MODIFIERS, name)) return null;
    modifiers |= MODIFIERS[name]!;
  }
  const name = last.toLowerCase();
  if (Object.hasOwn(KEY_TABLE, name)) return { ...KEY_TABLE[name]!, modifiers };
  return [...last].length === 1 ? { ...ofCharacter(last, modifiers), modifiers } : null;
}
