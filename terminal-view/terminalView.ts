/** Draws one terminal. What is typed goes to the main process, which alone decides whether the shell gets it. */
import { FitAddon } from '@xterm/addon-fit';
import { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import './terminalView.css';
import { TERMINAL_SCROLLBACK, type TerminalViewApi } from '../window-contract/terminal/localTerminalContracts.ts';
import { signByOption } from './optionSigns.ts';

declare const veskTerminalView: TerminalViewApi;

const terminal = new Terminal({
  cursorBlink: true,
  fontSize: 12,
  lineHeight: 1.2,
  scrollback: TERMINAL_SCROLLBACK,
  macOptionIsMeta: true,
  // It would send arrow keys that nobody has pressed.
  altClickMovesCursor: false,
  fontFamily: 'ui-monospace, SFMono-Regular, Menlo, Monaco, Consolas, "Liberation Mono", monospace',
  theme: {
    background: '#101010',
    foreground: '#e6e6e6',
    cursor: '#e6e6e6',
    cursorAccent: '#101010',
    selectionBackground: 'rgba(255,255,255,0.28)',
    black: '#1f1f1f',
    brightBlack: '#6b6b6b',
    red: '#f07178',
    brightRed: '#ff8b92',
    green: '#a6d189',
    brightGreen: '#b9e4a0',
    yellow: '#e5c07b',
    brightYellow: '#f2d38f',
    blue: '#82aaff',
    brightBlue: '#9cc0ff',
    magenta: '#c792ea',
    brightMagenta: '#d9a9f5',
    cyan: '#89ddff',
    brightCyan: '#a3e7ff',
    white: '#d4d4d4',
    brightWhite: '#ffffff',
  },
});
const fit = new FitAddon();
const place = document.getElementById('terminal')!;

function fitAndTell() {
  fit.fit();
  veskTerminalView.resize(terminal.cols, terminal.rows);
}
/** Until this is said, more has to wait. */
const write = (text: string) => terminal.write(text, veskTerminalView.taken);

const isMac = navigator.platform.startsWith('Mac');
/** Those that were pressed here. One that is held down since before would run a line that was only placed on the prompt. */
const pressed = new Set<string>();
terminal.attachCustomKeyEventHandler(event => {
  const { type, code, repeat } = event;
  if (type === 'keyup') pressed.delete(code);
  else if (!repeat) pressed.add(code);
  const isMeant = !repeat || pressed.has(code);
  const sign = isMac && isMeant && type === 'keydown' ? signByOption(event) : null;
  if (sign) terminal.input(sign);
  if (isMeant && !sign) return true;
  event.preventDefault();
  return false;
});
addEventListener('blur', () => pressed.clear());

terminal.loadAddon(fit);
terminal.open(place);
terminal.onData(data => veskTerminalView.input(data));
veskTerminalView.onOutput(write);
veskTerminalView.onPaste(text => terminal.paste(text));
veskTerminalView.onExit(() => terminal.blur());
veskTerminalView.onReset(({ replay }) => {
  // In its turn: what is still to be drawn is of another terminal.
  terminal.write('\x1bc');
  write(replay);
  fitAndTell();
  terminal.focus();
});
new ResizeObserver(fitAndTell).observe(place);
addEventListener('focus', () => terminal.focus());
fitAndTell();
veskTerminalView.ready();
