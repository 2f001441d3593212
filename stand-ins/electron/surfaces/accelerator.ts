/** The keys that an accelerator text such as `CmdOrCtrl+Shift+E` stands for. */
export interface KeyCombination {
  control: boolean;
  alt: boolean;
  shift: boolean;
  meta: boolean;
  /** The value of a keyboard event's `key`, letters in lower case. */
  key: string;
}

type Modifier = 'control' | 'alt' | 'shift' | 'meta';

const modifiers: Record<string, Modifier> = {
  control: 'control',
  ctrl: 'control',
  command: 'meta',
  cmd: 'meta',
  meta: 'meta',
  super: 'meta',
  alt: 'alt',
  option: 'alt',
  shift: 'shift',
};

const namedKeys: Record<string, string> = {
  plus: '+',
  space: ' ',
  tab: 'tab',
  backspace: 'backspace',
  delete: 'delete',
  insert: 'insert',
  return: 'enter',
  enter: 'enter',
  up: 'arrowup',
  down: 'arrowdown',
  left: 'arrowleft',
  right: 'arrowright',
  home: 'home',
  end: 'end',
  pageup: 'pageup',
  pagedown: 'pagedown',
  escape: 'escape',
  esc: 'escape',
};

const codesOfSigns: Record<string, string> = {
  '-': 'Minus',
  '=': 'Equal',
  '+': 'Equal',
  '[': 'BracketLeft',
  ']': 'BracketRight',
  ';': 'Semicolon',
  "'": 'Quote',
  ',': 'Comma',
  '.': 'Period',
  '/': 'Slash',
  '\\': 'Backslash',
  '`': 'Backquote',
};

export function parseAccelerator(text: string, platform: string = process.platform): KeyCombination {
  const wrong = () => new TypeError(`Invalid accelerator: ${text}`);
  const combination: KeyCombination = { control: false, alt: false, shift: false, meta: false, key: '' };
  for (const part of text.toLowerCase().split('+')) {
    const modifier =
      part === 'commandorcontrol' || part === 'cmdorctrl'
        ? platform === 'darwin'
          ? 'meta'
          : 'control'
        : modifiers[part];
    if (modifier) {
      combination[modifier] = true;
      continue;
    }
    const key = namedKeys[part] ?? (/^(f([1-9]|1\d|2[0-4])|[!-*,-~])$/.test(part) ? part : undefined);
    if (!key || combination.key) throw wrong();
    combination.key = key;
  }
  if (!combination.key) throw wrong();
  return combination;
}

export function matchesInput(keys: KeyCombination, input: Electron.Input): boolean {
  if (input.type !== 'keyDown' || input.isComposing) return false;
  if (keys.control !== input.control || keys.alt !== input.alt || keys.meta !== input.meta) return false;
  // The plus sign needs Shift on many keyboards, and nobody writes it into the accelerator.
  if (keys.shift !== input.shift && keys.key !== '+') return false;
  return input.key.toLowerCase() === keys.key || input.code === codeOf(keys.key);
}

/** The place of the key, which counts where Shift, Alt or another alphabet changes the sign. */
function codeOf(key: string) {
  if (/^[a-z]$/.test(key)) return `Key${key.toUpperCase()}`;
  if (/^\d$/.test(key)) return `Digit${key}`;
  return codesOfSigns[key];
}
