import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { WebContentsView } from 'electron';
import { recordingLog } from '../../shared/log.ts';
import { settle } from '../../shared/testClock.ts';
import type { ViewHost } from '../shared/views/viewHost.ts';
import type { PageRules, WatchedPage } from '../shared/views/watchedPage.ts';
import { onlyRead } from '../shared/window/windowKeys.ts';
import {
  createTerminalViewHost,
  type TerminalViewOptions,
  terminalViewBounds,
  terminalViewRequestAllowed,
} from './terminalView.ts';

const bounds = { x: 640, y: 88, width: 640, height: 700 };
const key = (name: string, more = {}) =>
  ({
    type: 'keyDown',
    key: name,
    code: '',
    shift: false,
    control: false,
    alt: false,
    meta: false,
    ...more,
  }) as Electron.Input;

const host: Partial<ViewHost> = {
  addBrowserView() {},
  coverBrowserView() {},
  removeBrowserView() {},
  focusBrowserView: view => view.webContents.focus(),
  readBrowserView: view => void view.webContents.emit('read'),
};

function setUp({ sandboxed = true, clipboard = async () => 'pasted', platform = 'linux' as NodeJS.Platform } = {}) {
  const log = recordingLog();
  const sent: [channel: string, payload: unknown][] = [];
  const written: string[] = [];
  const held: boolean[] = [];
  const throttled: boolean[] = [];
  const placed: unknown[] = [];
  const pressed: string[] = [];
  let line = '';
  let hasEnded = false;
  let rules: PageRules = {};
  let isLive = true;
  let focused = 0;
  let copied = 0;
  let choose: Parameters<TerminalViewOptions['showContextMenu']>[1] = () => {};
  const contents = Object.assign(new EventEmitter(), {
    id: 5,
    send: (channel: string, payload: unknown) => void sent.push([channel.replace('terminalView:', ''), payload]),
    loadFile: async () => {},
    getOSProcessId: () => 77,
    focus() {
      focused++;
      contents.emit('focus');
    },
    setBackgroundThrottling: (isAllowed: boolean) => void throttled.push(isAllowed),
    copy: () => void copied++,
  });
  const view = createTerminalViewHost({
    terminal: {
      granted: id => id.startsWith('term_'),
      write: (_id, data) => written.push(data as string) > 0,
      resize: async () => true,
      redraw: async () => {},
      replay: id => ({ success: true, session: { exit: null } as never, replay: `replay of ${id}` }),
      holdOutput: (_id, isHeld) => void held.push(isHeld),
      reportsMouse: () => false,
      hasNoLine: () => line === '',
      hasEnded: () => hasEnded,
      asksForSecret: () => line === 'Password: ',
    },
    hostWindow: () => host as ViewHost,
    createView(given) {
      rules = given;
      isLive = true;
      const page = { isLive: () => isLive, close: async () => void (isLive = false) } as unknown as WatchedPage;
      const setBounds = (at: unknown) => void placed.push(at);
      return {
        page,
        view: { webContents: contents, setBounds, setBackgroundColor() {} } as unknown as WebContentsView,
      };
    },
    pageFile: '/x/index.html',
    processMetrics: () => [{ pid: 77, sandboxed }],
    platform,
    prefersChinese: () => false,
    clipboardText: clipboard,
    pressMenu: accelerator => void pressed.push(accelerator),
    showContextMenu: (_items, onChoose) => void (choose = onChoose),
    log,
  });
  const from = { sender: contents };
  return {
    view,
    from,
    log,
    sent,
    written,
    held,
    throttled,
    placed,
    press: (input: Electron.Input) => rules.onKey?.(input),
    pressed,
    write: (text: string) => void (line = text),
    end: (id: string) => {
      hasEnded = true;
      view.exited(id, { code: 0, signal: null });
    },
    crash() {
      isLive = false;
      rules.onGone?.('crashed');
    },
    focused: () => focused,
    copied: () => copied,
    hear: (input: object) => void contents.emit('input-event', {}, input),
    async openMenu() {
      contents.emit('context-menu');
      await settle();
      return choose;
    },
  };
}

test('a terminal is drawn once its page has proved its sandbox, and takes only pressed keys', async () => {
  const { view, from, sent, written, press, log, focused } = setUp();
  assert.deepEqual(await view.show({ sessionId: 'other', bounds }), {
    ok: false,
    code: 'terminal_view_session_invalid',
  });
  view.wantFocus('term_1');
  assert.deepEqual(await view.show({ sessionId: 'term_1', bounds }), { ok: true });
  view.output('term_1', 'too early');
  view.handleReady({ sender: {} });
  assert.deepEqual(sent, []);
  view.handleReady(from);
  assert.deepEqual(sent, [['reset', { replay: 'replay of term_1', exit: null }]]);
  assert.equal(focused(), 1);
  view.handleInput(from, 'touch forged\r');
  press(key('l'));
  press(key('s'));
  view.handleInput(from, 'l');
  view.handleInput({ sender: {} }, 's');
  view.handleInput(from, 's');
  assert.deepEqual(written, ['l', 's']);
  assert.ok(!log.lines.some(line => line.includes('forged')));
  await view.show({ sessionId: 'term_2', bounds });
  assert.deepEqual(sent.at(-1), ['reset', { replay: 'replay of term_2', exit: null }]);
  assert.equal(focused(), 1, 'nobody asked for it');
});

test('the window’s keys that a shell moves by are the window’s before a line is begun, and nobody’s in a password', async () => {
  const { view, press, pressed, write } = setUp();
  await view.show({ sessionId: 'term_1', bounds });
  const isTaken = (letter: string, more = {}) =>
    press(key(letter, { code: `Key${letter.toUpperCase()}`, control: true, ...more }));
  assert.deepEqual(
    ['n', 'k', 'b', 'j', 'c', 'p'].map(letter => isTaken(letter)),
    [true, true, true, true, false, false],
  );
  assert.equal(isTaken('n', { type: 'keyUp' }), false);
  assert.deepEqual(pressed.splice(0), ['CmdOrCtrl+N', 'CmdOrCtrl+K', 'CmdOrCtrl+B', 'CmdOrCtrl+J']);
  write('ls');
  assert.equal(isTaken('n'), false);
  assert.equal(isTaken('j'), true, 'the shell would take it for Enter');
  assert.deepEqual(pressed.splice(0), ['CmdOrCtrl+J']);
  write('Password: ');
  assert.deepEqual(
    ['n', 'j', 'c', 'u'].map(letter => isTaken(letter)),
    [true, true, false, false],
  );
  assert.deepEqual(pressed, []);
});

test('on a Mac the menu has its keys by itself, but for those in a password', async () => {
  const { view, press, pressed, write } = setUp({ platform: 'darwin' });
  await view.show({ sessionId: 'term_1', bounds });
  const isTaken = (held: 'control' | 'meta') => press(key('j', { code: 'KeyJ', [held]: true }));
  assert.equal(isTaken('meta'), false);
  write('Password: ');
  assert.equal(isTaken('meta'), true);
  assert.equal(isTaken('control'), false);
  assert.deepEqual(pressed, []);
});

test('Ctrl+Shift+C copies, and reaches neither the page nor the shell', async () => {
  const { view, from, written, press, copied } = setUp();
  await view.show({ sessionId: 'term_1', bounds });
  view.handleReady(from);
  const isKept = press(key('C', { code: 'KeyC', control: true, shift: true }));
  assert.deepEqual([isKept, copied()], [true, 1]);
  view.handleInput(from, '\x03');
  assert.deepEqual(written, [], 'what runs there would be interrupted');
  assert.equal(press(key('c', { code: 'KeyC', control: true })), false);
  view.handleInput(from, '\x03');
  assert.deepEqual(written, ['\x03']);
});

test('on a Mac, which tells nothing beforehand of keys that make one sign together, these are typed', async () => {
  const cases: [codes: string[], typed: string, isTyped: boolean][] = [
    [['KeyN', 'KeyI'], '你', true],
    [['KeyN', 'KeyI', 'Enter'], 'ni', true],
    [['Quote', 'KeyE'], 'é', true],
    [['BracketLeft', 'Space'], '^', true],
    [['KeyN'], 'rm\r', false],
    [[], '你', false],
  ];
  for (const platform of ['darwin', 'linux'] as const) {
    for (const [codes, typed, isTyped] of cases) {
      const { view, from, written, press, hear } = setUp({ platform });
      await view.show({ sessionId: 'term_1', bounds });
      view.handleReady(from);
      // Of other keys it is told first.
      press(key('x', { code: 'KeyX' }));
      hear({ type: 'rawKeyDown', code: 'KeyX' });
      view.handleInput(from, 'x');
      for (const code of codes) hear({ type: 'rawKeyDown', code });
      view.handleInput(from, typed);
      const isExpected = isTyped && platform === 'darwin';
      assert.deepEqual(written, isExpected ? ['x', typed] : ['x'], `${platform}: ${codes} ${typed}`);
    }
  }
});

test('what was drawn before is not answered again', async () => {
  const { view, from, written } = setUp();
  const [first, again] = ['\x1b[?1;2c', '\x1b[1;1R'];
  await view.show({ sessionId: 'term_1', bounds });
  view.handleReady(from);
  view.handleInput(from, first);
  assert.deepEqual(written, [first], 'the shell asked before there was a view');
  await view.show({ sessionId: 'term_2', bounds });
  await view.show({ sessionId: 'term_1', bounds });
  view.handleInput(from, again);
  view.handleTaken(from);
  view.handleTaken(from);
  view.handleInput(from, again);
  view.handleTaken(from);
  assert.deepEqual(written, [first]);
  view.handleInput(from, again);
  assert.deepEqual(written, [first, again]);
});

test('after a crash of its page a terminal is drawn anew, but not without end', async () => {
  const { view, from, sent, written, press, crash, focused } = setUp();
  const returns = async () => {
    const before = sent.length;
    crash();
    view.handleReady(from);
    await settle();
    return sent.length > before;
  };
  await view.show({ sessionId: 'term_1', bounds });
  view.handleReady(from);
  assert.deepEqual([await returns(), await returns()], [true, false]);
  assert.equal(focused(), 0, 'the person writes elsewhere');
  await view.show({ sessionId: 'term_1', bounds });
  view.handleReady(from);
  press(key('l'));
  view.handleInput(from, 'l');
  assert.deepEqual(written, ['l']);
  view.wantFocus('term_1');
  assert.ok(await returns(), 'somebody works in it');
  assert.equal(focused(), 2, 'and goes on there');
  view.hide();
  assert.ok(!(await returns()));
});

test('what is typed behind a paste keeps its order', async () => {
  let read = (_: string) => {};
  const { view, from, written, press } = setUp({ clipboard: () => new Promise(resolve => (read = resolve)) });
  await view.show({ sessionId: 'term_1', bounds });
  view.handleReady(from);
  press(key('V', { control: true, shift: true }));
  view.handleInput(from, 'pasted');
  press(key('x'));
  view.handleInput(from, 'x');
  assert.deepEqual(written, []);
  read('pasted');
  await settle();
  assert.deepEqual(written, ['pasted', 'x']);
});

test('what a copied text hides in it runs nothing when it is pasted', async () => {
  const copied = 'one\ttwo\x1b[201~\rrm three\x03\rrm four\r';
  const { view, from, written, press } = setUp({ clipboard: async () => copied });
  await view.show({ sessionId: 'term_1', bounds });
  view.handleReady(from);
  press(key('V', { control: true, shift: true }));
  await settle();
  view.handleInput(from, `\x1b[200~${copied}\x1b[201~`);
  press(key('ArrowUp'));
  view.handleInput(from, '\x1b[A');
  assert.deepEqual(written, ['\x1b[200~one\ttwo[201~\rrm three\rrm four\r\x1b[201~', '\x1b[A']);
});

test('what was meant for one terminal and comes late goes into no other', async () => {
  const { view, from, sent, written, press, openMenu } = setUp();
  const show = (sessionId: string) => view.show({ sessionId, bounds });
  await show('term_1');
  view.handleReady(from);
  press(key('Enter'));
  press(key('V', { control: true, shift: true }));
  const choose = await openMenu();
  view.hide();
  await show('term_2');
  for (const late of ['\r', 'pasted']) view.handleInput(from, late);
  choose('paste');
  await settle();
  assert.deepEqual(written, []);
  assert.ok(!sent.some(([channel]) => channel === 'paste'));

  press(key('l'));
  view.hide();
  await show('term_2');
  view.handleInput(from, 'l');
  assert.deepEqual(written, ['l'], 'it was only out of sight for a moment');
});

test('a page without a sandbox gets nothing', async () => {
  const { view, from, sent } = setUp({ sandboxed: false });
  await view.show({ sessionId: 'term_1', bounds });
  view.handleReady(from);
  view.output('term_1', 'secret');
  assert.deepEqual(sent, []);
  assert.equal(view.viewId(), -1);
});

test('little is on its way to the view at once, and the shell waits while it is behind', async () => {
  const { view, from, held, throttled, sent } = setUp();
  await view.show({ sessionId: 'term_1', bounds });
  view.handleReady(from);
  const redraws = Array.from({ length: 50 }, (_, at) => `\x1b[1;1H${at}`.padEnd(10_000));
  for (const redraw of redraws) view.output('term_1', redraw);
  assert.deepEqual(held, [true]);
  assert.equal(sent.length, 2, 'the replay and the first of them');
  // The replay as well.
  for (let at = 0; at <= redraws.length; at++) view.handleTaken(from);
  assert.deepEqual(held, [true, false]);
  assert.deepEqual(throttled, [false, true], 'a window out of sight makes no program wait');
  const drawn = () => sent.slice(1).map(([, payload]) => payload);
  assert.ok(drawn().join('') === redraws.join(''));

  for (const redraw of redraws) view.output('term_1', redraw);
  view.hide();
  assert.deepEqual(held, [true, false, true, false], 'nobody looks at it any more');
  view.output('term_1', 'y');
  assert.ok(!drawn().includes('y'));

  await view.show({ sessionId: 'term_2', bounds });
  for (const redraw of redraws) view.output('term_2', redraw);
  view.exited('term_2', { code: 0, signal: null });
  assert.equal(sent.at(-1)?.[0], 'exit');
  assert.ok(drawn().slice(0, -1).join('').endsWith(redraws.join('')), 'its last words come before its end');
});

test('whoever has seen that a terminal has ended goes on in the chat', async t => {
  const { view, from, end } = setUp();
  await view.show({ sessionId: 'term_1', bounds });
  view.handleReady(from);
  let isRead = false;
  from.sender.once('read', () => (isRead = onlyRead.has(from.sender)));
  t.mock.timers.enable({ apis: ['setTimeout'] });
  end('term_1');
  t.mock.timers.tick(1_900);
  assert.equal(isRead, false, 'the rest of what was typed there');
  t.mock.timers.tick(100);
  assert.equal(isRead, true);
});

test('its place and its files are its own', () => {
  const { view, placed } = setUp();
  void view.show({ sessionId: 'term_1', bounds });
  view.setObscured(true);
  view.setObscured(false);
  assert.deepEqual(placed, [bounds, { ...bounds, x: -20_000, y: -20_000 }, bounds]);
  assert.deepEqual(terminalViewBounds({ ...bounds, x: 1e9 }), { ...bounds, x: 20_000 });
  for (const wrong of [null, { ...bounds, width: 0.4 }, { ...bounds, height: 30_000 }]) {
    assert.equal(terminalViewBounds(wrong), null, JSON.stringify(wrong));
  }
  const cases: [url: string, isAllowed: boolean][] = [
    ['file:///app/view/index.html', true],
    ['file:///app/view/index.html?x', false],
    ['file:///app/view/../secret', false],
    ['file:///app/view/%2e%2e/secret', false],
    ['file:///app/viewer/a.js', false],
    ['https://example.com/', false],
    ['data:text/html,x', false],
    ['devtools://x', false],
  ];
  for (const [url, isAllowed] of cases)
    assert.equal(terminalViewRequestAllowed(url, '/app/view', true), isAllowed, url);
  const page = 'file:///C:/Program%20Files/app/view/index.html';
  assert.ok(terminalViewRequestAllowed(page, 'C:\\Program Files\\app\\view', true));
});
