/** What a terminal emulator may send for one press of a key. */
export type KeyPress = Pick<
  Electron.Input,
  'type' | 'key' | 'code' | 'shift' | 'control' | 'alt' | 'meta' | 'isComposing'
>;

export interface KeyCandidates {
  /** Longest first. */
  texts: readonly string[];
  /** One escape sequence of a named key, whatever its modifiers are. */
  isNamed?: true;
  /** The clipboard's text follows. */
  isPaste?: true;
  /** The text that an input method makes follows. */
  isIme?: true;
}

const ESC = '\x1b';
const NAMED = /^(?:Arrow(?:Up|Down|Left|Right)|Home|End|PageUp|PageDown|Delete|Insert|F(?:[1-9]|1[0-2]))$/;
const control = (character: string) => String.fromCharCode(character.charCodeAt(0) & 0x1f);
const CONTROL_CODES: Readonly<Record<string, string>> = {
  '@': '\0',
  ' ': '\0',
  '2': '\0',
  '[': ESC,
  '3': ESC,
  '\\': '\x1c',
  '4': '\x1c',
  ']': '\x1d',
  '5': '\x1d',
  '^': '\x1e',
  '6': '\x1e',
  _: '\x1f',
  '/': '\x1f',
  '7': '\x1f',
  '8': '\x7f',
};

const physical = (code: string) => /^(?:Key([A-Z])|Digit(\d))$/.exec(code);

/** Null for what sends nothing: a key that is let go, or a shortcut of the application. */
export function keystrokeCandidates(input: KeyPress): KeyCandidates | null {
  const { type, key, code, shift, control: isControl, alt, meta, isComposing } = input;
  if (type !== 'keyDown' && (type as string) !== 'rawKeyDown') return null;
  const [, letter, digit] = physical(code) ?? [];
  if (key === 'Process' || isComposing) {
    // What is confirmed without being converted is the letters as they were pressed.
    const plain = letter?.toLowerCase() ?? digit;
    return { texts: plain ? [plain, plain.toUpperCase()] : [], isIme: true };
  }
  // An accent, which the next key may leave as a sign of its own.
  if (key === 'Dead') return { texts: [...'^`~\'"'], isIme: true };
  const isV = key.toLowerCase() === 'v';
  if (isV && (meta || (isControl && shift))) return { texts: [], isPaste: true };
  if (meta) return null;
  const withAlt = (...texts: string[]) => ({ texts: alt ? [...texts.map(text => ESC + text), ...texts] : texts });
  if (key === 'Enter') return withAlt('\r');
  if (key === 'Backspace') return { texts: [`${ESC}\x7f`, `${ESC}\b`, '\x7f', '\b'] };
  if (key === 'Tab') return shift ? { texts: [`${ESC}[Z`] } : withAlt('\t');
  if (key === 'Escape') return withAlt(ESC);
  if (NAMED.test(key)) return { texts: [], isNamed: true };
  const isOne = [...key].length === 1;
  if (isControl) {
    // Some layouts write signs such as @ and { with both keys.
    const name = letter ?? (key.length === 1 ? key.toLowerCase() : '');
    const sent = /^[a-z]$/i.test(name) ? control(name) : (CONTROL_CODES[key] ?? CONTROL_CODES[digit ?? '']);
    const plain = alt && isOne ? [key] : [];
    return sent === undefined && plain.length === 0
      ? null
      : { texts: [...plain, ...(sent ? withAlt(sent).texts : [])] };
  }
  if (alt) {
    const plain = letter ? (shift ? letter : letter.toLowerCase()) : digit;
    const texts = [...(plain ? [ESC + plain] : []), ...(isOne ? [ESC + key, key] : [])];
    return texts.length > 0 ? { texts } : null;
  }
  return isOne ? { texts: [key] } : null;
}
