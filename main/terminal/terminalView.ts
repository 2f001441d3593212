/**
 * The view that draws terminals, one at a time. It is a page of its own, so that the system's word about pressed keys
 * tells what was typed into a terminal: whatever else its page sends is refused.
 */
import type { WebContentsView } from 'electron';
import { latinKey } from '../../shared/latinKey.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Bounds } from '../../window-contract/requests/group.ts';
import type { TerminalViewAnswer } from '../../window-contract/requests/terminal.ts';
import {
  LOCAL_TERMINAL_LIMITS,
  TERMINAL_VIEW_EVENT_CHANNELS,
  type TerminalExit,
} from '../../window-contract/terminal/localTerminalContracts.ts';
import { processSandboxState } from '../shared/platform/sandboxPolicy.ts';
import type { ViewHost } from '../shared/views/viewHost.ts';
import type { PageRules, WatchedPage } from '../shared/views/watchedPage.ts';
import { onlyRead } from '../shared/window/windowKeys.ts';
import { KeystrokeLedger } from './keystrokeLedger.ts';
import type { LocalTerminalHost } from './localTerminalHost.ts';
import { OutputBacklog } from './outputBacklog.ts';
import { isTerminalAutomaticReply } from './terminalReplies.ts';
import { pastedAsText } from './terminalText.ts';

export const TERMINAL_VIEW_PARTITION = 'vesk-terminal-view-v1';
const TERMINAL_BACKGROUND = '#101010';
/** The window's own keys. All but the first also move within a line. */
const WINDOW_KEYS = ['j', 'b', 'k', 'n'];
export const PASTE_READ_WAIT_MS = 500;
const MAX_INPUT = LOCAL_TERMINAL_LIMITS.writeBytes;
const MAX_PLACE = 20_000;
const COMES_BACK_WITHIN_MS = 500;
/** Whoever was typing has seen the end by then. */
const SEES_MS = 2_000;
/** While one is drawn, the next comes. What is typed would be seen only after all that is on its way. */
const MESSAGES_AHEAD = 2;

export const terminalViewWebPreferences = (bridgeFile: string): Electron.WebPreferences => ({
  preload: bridgeFile,
  partition: TERMINAL_VIEW_PARTITION,
  webgl: false,
});

/** Only the view's own files, and the developer tools while the application is being made. */
export function terminalViewRequestAllowed(url: string, rootDir: string, isPackaged: boolean): boolean {
  try {
    const { protocol, pathname, search, hash, host } = new URL(url);
    if (protocol === 'devtools:') return !isPackaged;
    if (protocol !== 'file:' || host !== '' || search !== '' || hash !== '' || /[?#]/.test(url)) return false;
    const plain = (path: string) => path.replaceAll('\\', '/').replace(/^\/(?=[A-Za-z]:)/, '');
    const [path, root] = [plain(decodeURIComponent(pathname)), plain(rootDir).replace(/\/+$/, '')];
    return !path.split('/').includes('..') && path.startsWith(`${root}/`);
  } catch {
    return false;
  }
}

export function terminalViewBounds(asked: Bounds | null): Electron.Rectangle | null {
  if (!asked) return null;
  const { x, y, width, height } = asked;
  const [w, h] = [Math.round(width), Math.round(height)];
  if (Math.min(w, h) < 1 || Math.max(w, h) > MAX_PLACE) return null;
  const place = (at: number) => Math.round(Math.min(Math.max(at, -MAX_PLACE), MAX_PLACE));
  return { x: place(x), y: place(y), width: w, height: h };
}

type Contents = WebContentsView['webContents'];
export interface MenuChoice {
  id: 'copy' | 'paste';
  label: string;
  enabled: boolean;
}

export interface TerminalViewOptions {
  terminal: Pick<
    LocalTerminalHost,
    | 'write'
    | 'resize'
    | 'redraw'
    | 'replay'
    | 'holdOutput'
    | 'hasEnded'
    | 'reportsMouse'
    | 'hasNoLine'
    | 'asksForSecret'
  > & {
    granted(sessionId: string): boolean;
  };
  hostWindow(): ViewHost | null;
  createView(rules: PageRules): { view: WebContentsView; page: WatchedPage };
  pageFile: string;
  processMetrics(): unknown;
  platform?: NodeJS.Platform;
  prefersChinese(): boolean;
  /** A clipboard that cannot be read is an empty one. */
  clipboardText(): Promise<string>;
  /** Does what the window's menu has for this key. */
  pressMenu(accelerator: string): void;
  showContextMenu(items: MenuChoice[], onChoose: (id: MenuChoice['id']) => void): void;
  log: Pick<Log, 'info' | 'warn'>;
}

interface Shown {
  readonly view: WebContentsView;
  readonly contents: Contents;
  readonly page: WatchedPage;
  readonly loaded: Promise<void>;
  /** Of the terminal that is shown. What was pressed in the one before it, and comes late, is for no other. */
  ledger: KeystrokeLedger;
  isReady: boolean;
  hasKeys: boolean;
}

interface Sender {
  readonly sender: object;
}

export type TerminalViewHost = ReturnType<typeof createTerminalViewHost>;

export function createTerminalViewHost(options: TerminalViewOptions) {
  const { terminal, hostWindow, log, platform = process.platform, clipboardText } = options;
  let shown: Shown | null = null;
  let sessionId: string | null = null;
  /** The one that was shown last, also while it is out of sight. */
  let lastId: string | null = null;
  let bounds: Electron.Rectangle | null = null;
  let isObscured = false;
  /** Of a terminal that the person has just asked for. No other may take the keys from where they are writing. */
  let wantsFocus: string | null = null;
  let inputs: Promise<void> | null = null;

  let waiting = new OutputBacklog();
  /** Messages that are not drawn yet. What is drawn for one terminal may still be of the one before it. */
  let inView = 0;
  /** Of that, what was drawn before, or is of another terminal: what the emulator answers to it would be typed into a prompt. */
  let unanswered = 0;
  const drawn = new Set<string>();
  let isHeld = false;
  let isHurried = false;
  let mayReturn = true;

  const newLedger = () => new KeystrokeLedger({ readClipboard: clipboardText });
  const isCurrent = (one: Shown) => one === shown && one.page.isLive();
  const send = (channel: keyof typeof TERMINAL_VIEW_EVENT_CHANNELS, payload?: unknown) => {
    if (shown?.page.isLive()) shown.contents.send(TERMINAL_VIEW_EVENT_CHANNELS[channel], payload);
  };

  function hold(next: boolean) {
    if (next === isHeld) return;
    isHeld = next;
    if (sessionId) terminal.holdOutput(sessionId, next);
    if (next) hurry(true);
  }
  /** A page out of sight is woken once a second, and the shell would wait for it each time. */
  function hurry(next: boolean) {
    if (next === isHurried) return;
    isHurried = next;
    if (shown?.page.isLive()) shown.contents.setBackgroundThrottling(!next);
  }
  function forgetOutput() {
    waiting = new OutputBacklog();
    hold(false);
  }
  function sendOutput(ahead = MESSAGES_AHEAD) {
    while (waiting.length > 0 && inView < ahead) {
      inView++;
      send('output', waiting.take());
    }
    if (waiting.fullness > 1) hold(true);
    else if (waiting.fullness < 0.5) hold(false);
  }

  function destroy(one: Shown | null = shown) {
    if (!one) return;
    if (one === shown) {
      forgetOutput();
      shown = null;
      inputs = null;
      isHurried = false;
    }
    hostWindow()?.removeBrowserView(one.view);
    void one.page.close();
  }

  function ensureView(): Shown {
    if (shown?.page.isLive()) return shown;
    const { view, page } = options.createView({
      onKey(input) {
        const { type, control, shift, alt, meta } = input;
        const isMac = platform === 'darwin';
        const letter = type === 'keyDown' && control !== meta && !alt ? latinKey(input) : '';
        if (!shift && meta === isMac && WINDOW_KEYS.includes(letter) && sessionId) {
          // It would lead the rest of a password elsewhere, or add a sign to it that nobody sees.
          if (terminal.asksForSecret(sessionId)) return true;
          if (!isMac && (letter === 'j' || terminal.hasNoLine(sessionId))) {
            options.pressMenu(`CmdOrCtrl+${letter.toUpperCase()}`);
            return true;
          }
        }
        // As terminals copy where Ctrl+C is the shell's.
        const isCopy = control && shift && letter === 'c';
        isTold = /down/i.test(type) && !isCopy;
        if (isCopy) contents.copy();
        else one.ledger.note(input);
        return isCopy;
      },
      onGone() {
        log.info('Terminal view renderer ended.');
        destroy(one);
        // The shell lives on. A page that what it shows has ended would end each time: it comes back once until somebody types.
        if (!mayReturn || !sessionId || !bounds) return;
        mayReturn = false;
        // Whoever was typing goes on there.
        if (one.hasKeys) wantsFocus = sessionId;
        void show({ sessionId, bounds });
      },
    });
    const contents = view.webContents;
    view.setBackgroundColor(TERMINAL_BACKGROUND);
    let isTold = false;
    contents.on('input-event', (_event, input) => {
      if (input.type === 'mouseWheel') one.ledger.noteWheel();
      if (input.type !== 'rawKeyDown') return;
      // On a Mac nobody is told beforehand of a key that goes into a sign with others, such as an accent or Chinese.
      if (platform === 'darwin' && !isTold) one.ledger.noteComposing((input as { code?: string }).code);
      isTold = false;
    });
    contents.on('context-menu', () => void openMenu(one));
    contents.on('focus', () => void (one.hasKeys = true));
    contents.on('blur', () => void (one.hasKeys = false));
    const loaded = contents.loadFile(options.pageFile);
    const one: Shown = { view, contents, page, ledger: newLedger(), loaded, isReady: false, hasKeys: false };
    shown = one;
    return one;
  }

  /** Once its program has ended, what is written there is meant for the chat. */
  function shareKeys(one: Shown) {
    if (!sessionId || !terminal.hasEnded(sessionId)) return void onlyRead.delete(one.contents);
    onlyRead.set(one.contents, () => ({ usesBlanks: false }));
    hostWindow()?.readBrowserView(one.view);
  }

  const place = () => {
    if (!bounds) return;
    shown?.view.setBounds(isObscured ? { ...bounds, x: -MAX_PLACE, y: -MAX_PLACE } : bounds);
  };

  function reset() {
    forgetOutput();
    const held = sessionId ? terminal.replay(sessionId) : null;
    const isThere = held?.success === true;
    const replay = isThere ? held.replay : '';
    unanswered = inView;
    inView++;
    // The shell may have asked at its start, before there was anybody to answer.
    if (sessionId && drawn.has(sessionId)) unanswered = inView;
    if (sessionId) drawn.add(sessionId);
    send('reset', { replay, exit: isThere ? held.session.exit : null });
    if (sessionId) void terminal.redraw(sessionId);
  }
  function focusIfWanted() {
    if (isObscured || !shown?.isReady || !sessionId || wantsFocus !== sessionId) return;
    wantsFocus = null;
    hostWindow()?.focusBrowserView(shown.view);
  }

  async function show({
    sessionId: id,
    bounds: where,
  }: {
    sessionId: string;
    bounds: Bounds | null;
  }): Promise<TerminalViewAnswer> {
    if (!terminal.granted(id)) return { ok: false, code: 'terminal_view_session_invalid' };
    const next = terminalViewBounds(where);
    if (!next) return { ok: false, code: 'terminal_view_bounds_invalid' };
    const unavailable: TerminalViewAnswer = { ok: false, code: 'terminal_view_unavailable' };
    const window = hostWindow();
    if (!window) return unavailable;
    let one: Shown;
    try {
      one = ensureView();
    } catch (error) {
      log.warn(`Terminal view could not be created: ${messageOf(error)}`);
      return unavailable;
    }
    const isOther = id !== sessionId;
    if (isOther) forgetOutput();
    if (id !== lastId) one.ledger = newLedger();
    sessionId = id;
    lastId = id;
    shareKeys(one);
    bounds = next;
    place();
    window.addBrowserView(one.view);
    try {
      await one.loaded;
    } catch {
      log.warn('Terminal view page did not load.');
      destroy(one);
      return unavailable;
    }
    if (!isCurrent(one)) return unavailable;
    if (one.isReady && isOther && sessionId === id) reset();
    focusIfWanted();
    return { ok: true };
  }

  /** What a compromised page would do with the keys of another program is not ours to find out. */
  function handleReady({ sender }: Sender) {
    const one = shown;
    if (!one || sender !== one.contents) return;
    const state = processSandboxState(options.processMetrics(), one.contents.getOSProcessId());
    const isProven = platform === 'darwin' || platform === 'win32' ? state === 'sandboxed' : state !== 'unsandboxed';
    if (!isProven) {
      log.warn(`Terminal view refused: its renderer is not verifiably sandboxed (${state}).`);
      destroy(one);
      return;
    }
    one.isReady = true;
    inView = 0;
    reset();
    focusIfWanted();
  }

  function decide(one: Shown, text: string) {
    if (!isCurrent(one) || !one.isReady || !sessionId || !terminal.granted(sessionId)) return;
    const oldMouse = terminal.reportsMouse(sessionId);
    const isReply = isTerminalAutomaticReply(text, { oldMouse });
    if ((isReply && unanswered === 0) || one.ledger.consume(text)) {
      mayReturn ||= !isReply;
      terminal.write(sessionId, pastedAsText(text));
    } else if (!isReply) log.warn("Refused terminal input: not the user's own key presses in the terminal view.");
  }

  /** Behind a paste that waits for the clipboard, all inputs keep their order. */
  function handleInput({ sender }: Sender, text: unknown) {
    const one = shown;
    if (!one || sender !== one.contents || typeof text !== 'string' || text === '' || text.length > MAX_INPUT) return;
    if (!inputs && !one.ledger.pendingPasteReads()) return decide(one, text);
    const meant = sessionId;
    const turn = (inputs ?? Promise.resolve())
      .then(() => {
        const late = new Promise<void>(resolve => void setTimeout(resolve, PASTE_READ_WAIT_MS).unref());
        return Promise.race([one.ledger.pendingPasteReads(), late]);
      })
      .then(() => {
        if (meant === sessionId) decide(one, text);
        if (inputs === turn) inputs = null;
      });
    inputs = turn;
  }

  async function openMenu(one: Shown) {
    if (!isCurrent(one) || !one.isReady) return;
    const meant = sessionId;
    const canPaste = (text: string) => text !== '' && text.length <= MAX_INPUT;
    const zh = options.prefersChinese();
    const items: MenuChoice[] = [
      { id: 'copy', label: zh ? '复制' : 'Copy', enabled: true },
      { id: 'paste', label: zh ? '粘贴' : 'Paste', enabled: canPaste(await clipboardText()) },
    ];
    if (!isCurrent(one)) return;
    options.showContextMenu(items, async id => {
      if (id === 'copy') return void (isCurrent(one) && one.contents.copy());
      const text = await clipboardText();
      if (!isCurrent(one) || meant !== sessionId || !canPaste(text)) return;
      one.ledger.noteNativePaste(text);
      send('paste', text);
    });
  }

  return {
    show,
    setBounds(asked: Bounds | null): boolean {
      const next = terminalViewBounds(asked);
      if (!next) return false;
      bounds = next;
      place();
      return true;
    },
    hide(): boolean {
      forgetOutput();
      // A place that gives way to the next one hides the view for a moment only: whoever writes there goes on.
      if (sessionId && shown?.hasKeys) {
        const left = sessionId;
        wantsFocus = left;
        setTimeout(() => wantsFocus === left && (wantsFocus = null), COMES_BACK_WITHIN_MS).unref();
      }
      sessionId = null;
      if (shown) hostWindow()?.removeBrowserView(shown.view);
      return true;
    },
    setObscured(next: boolean): boolean {
      isObscured = next;
      place();
      if (shown) hostWindow()?.coverBrowserView(shown.view, isObscured);
      return true;
    },
    handleReady,
    handleInput,
    handleResize({ sender }: Sender, size: unknown) {
      if (sender === shown?.contents && sessionId) void terminal.resize(sessionId, size);
    },
    handleTaken({ sender }: Sender) {
      if (sender !== shown?.contents) return;
      inView = Math.max(0, inView - 1);
      unanswered = Math.max(0, unanswered - 1);
      sendOutput();
      if (inView === 0) hurry(false);
    },

    output(id: string, chunk: string) {
      if (id !== sessionId || !shown?.isReady) return;
      waiting.push(chunk);
      sendOutput();
    },
    exited(id: string, exit: TerminalExit) {
      if (id !== sessionId || !shown?.isReady) return;
      sendOutput(Number.POSITIVE_INFINITY);
      send('exit', exit);
      setTimeout(shareKeys, SEES_MS, shown).unref();
    },
    /** The person has asked for this terminal: it gets the keys once it is in sight. */
    wantFocus(id: string) {
      wantsFocus = id;
      focusIfWanted();
    },
    viewId: () => (shown?.page.isLive() ? shown.contents.id : -1),
    shownSession: () => sessionId,
    dispose() {
      sessionId = null;
      destroy();
    },
  };
}
