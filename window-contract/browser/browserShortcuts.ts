import { latinKey } from '../../shared/latinKey.ts';

/** The keys of the in-app browser: within a page, and within the pane around it. */

export interface BrowserKeys {
  type?: string;
  key: string;
  /** Its place, which tells the letter on a keyboard of another alphabet. */
  code?: string;
  meta: boolean;
  control: boolean;
  alt: boolean;
  shift: boolean;
  isAutoRepeat?: boolean;
}

export type InAppBrowserShortcut =
  | {
      action:
        | 'next_tab'
        | 'previous_tab'
        | 'stop'
        | 'reopen_closed'
        | 'new_tab'
        | 'close_tab'
        | 'focus_address'
        | 'back'
        | 'forward'
        | 'reload'
        | 'select_last';
    }
  | { action: 'select_index'; index: number };

const BY_KEY: Readonly<Record<string, Exclude<InAppBrowserShortcut['action'], 'select_index'>>> = {
  t: 'new_tab',
  w: 'close_tab',
  l: 'focus_address',
  '[': 'back',
  ']': 'forward',
  r: 'reload',
  '9': 'select_last',
};

export function browserShortcutOf(keys: BrowserKeys, platform: string): InAppBrowserShortcut | null {
  const { type, meta, control, alt, shift, isAutoRepeat = false } = keys;
  if (type !== undefined && type !== 'keyDown' && type !== 'rawKeyDown') return null;
  if (keys.key === 'Tab' && control && !meta && !alt) return { action: shift ? 'previous_tab' : 'next_tab' };
  if (keys.key === 'Escape' && !meta && !control && !alt && !shift) return { action: 'stop' };
  const isPrimary = platform === 'darwin' ? meta && !control : control && !meta;
  if (!isPrimary || alt) return null;
  const key = latinKey(keys);
  if (shift) return key === 't' ? { action: 'reopen_closed' } : null;
  // A key that is held down opens or closes one tab.
  if (isAutoRepeat && (key === 't' || key === 'w')) return null;
  if (/^[1-8]$/.test(key)) return { action: 'select_index', index: Number(key) - 1 };
  return Object.hasOwn(BY_KEY, key) ? { action: BY_KEY[key]! } : null;
}
