import { api } from '../state/bridge.ts';
import './Kbd.css';

const MAC: Readonly<Record<string, string>> = {
  CmdOrCtrl: '⌘',
  Ctrl: '⌃',
  Alt: '⌥',
  Shift: '⇧',
  Enter: '↩',
  Backspace: '⌫',
  Escape: 'esc',
};
const OTHERS: Readonly<Record<string, string>> = { CmdOrCtrl: 'Ctrl', Escape: 'Esc' };

/** `CmdOrCtrl+N` as this system writes it. */
export function shortcutText(keys: string, platform = api?.platform): string {
  const parts = keys.split('+');
  return platform === 'darwin'
    ? parts.map(key => MAC[key] ?? key).join('')
    : parts.map(key => OTHERS[key] ?? key).join('+');
}

/** The same for `aria-keyshortcuts`, with which a screen reader says it. */
export const ariaShortcut = (keys: string, platform = api?.platform): string =>
  keys.replace('CmdOrCtrl', platform === 'darwin' ? 'Meta' : 'Control');

export const Kbd = ({ keys }: { keys: string }) => (
  <kbd className="Kbd" aria-hidden>
    {shortcutText(keys)}
  </kbd>
);
