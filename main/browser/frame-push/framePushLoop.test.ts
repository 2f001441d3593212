import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { buildBrowserFramePushTab } from '../../../core-contracts/browser/browserFramePushContracts.ts';
import { recordingLog } from '../../../shared/log.ts';
import { settle, TestClock } from '../../../shared/testClock.ts';
import { type Capture, createFramePushLoop, type RemoteExecutor } from './framePushLoop.ts';
import { createInAppBrowserRemoteExecutor } from './remoteBrowser.ts';

const SESSION = `browser_session_${'a'.repeat(32)}`;
const capture: Capture = { data: '/9j/4AAQ', width: 10, height: 10, viewportWidth: 10, viewportHeight: 10 };
const answer = (more: object = {}) => ({
  status: 200,
  body: { ok: true, accepted: true, viewers: 1, maxFps: 5, presenceSeconds: 30, deliveries: [], ...more },
});

function open(input?: RemoteExecutor['input']) {
  const clock = new TestClock();
  const log = recordingLog();
  const pushes: { at: number; tabs: { tabId: string }[]; frames: { seq: number }[]; inputAcks: unknown[] }[] = [];
  const done: string[] = [];
  const started = clock.now();
  const desk = {
    next: (): Promise<{ status: number; body: unknown }> => Promise.resolve(answer()),
    tabs: ['a'],
    frame: null as ((of: Capture) => void) | null,
    isHeard: true,
    starts: async () => true,
  };
  const loop = createFramePushLoop({
    clock,
    log,
    push(body) {
      pushes.push({ at: clock.now() - started, ...(body as object) } as (typeof pushes)[number]);
      return desk.next();
    },
    tabs: () => desk.tabs.map(tabId => buildBrowserFramePushTab({ tabId, active: tabId === desk.tabs[0] })!),
    screencast: {
      async start(tabId, _of, onFrame) {
        done.push(`cast ${tabId}`);
        desk.frame = onFrame;
        return desk.starts();
      },
      stop: async () => void done.push('stop'),
    },
    executor: {
      input: input ?? (async () => desk.isHeard),
      navigate: () => done.push('navigate'),
      openTab() {
        throw new Error('full');
      },
      closeTab: tabId => done.push(`close ${tabId}`),
      activateTab: () => {},
    },
  });
  return { clock, log, pushes, done, desk, loop };
}
const times = (pushes: { at: number }[]) => pushes.map(({ at }) => at);

test('pictures go out at the pace that was asked for, and only of tabs that are still there', async () => {
  const { clock, pushes, desk, loop, done } = open();
  loop.setRemoteControl(true);
  loop.setRemoteControl(true);
  await clock.advance(0);
  assert.deepEqual([times(pushes), done], [[0], ['cast a']]);
  desk.frame!(capture);
  desk.frame!(capture);
  await clock.advance(199);
  assert.equal(pushes.length, 1);
  await clock.advance(1);
  assert.deepEqual(
    pushes[1]!.frames.map(({ seq }) => seq),
    [2],
  );
  // Another account's tabs have taken their place.
  desk.frame!(capture);
  desk.tabs = ['b'];
  await clock.advance(1000);
  assert.deepEqual(pushes.at(-1)!.frames, []);
  assert.deepEqual(done, ['cast a', 'stop', 'cast b']);
  loop.setRemoteControl(false);
  const { length } = pushes;
  desk.frame!(capture);
  await clock.advance(100_000);
  assert.deepEqual([pushes.length, done.at(-1)], [length, 'stop']);
});

test('a page that never shows itself keeps nobody from the other tabs', async () => {
  const { clock, pushes, desk, loop, done } = open();
  desk.starts = () => new Promise(() => {});
  loop.setRemoteControl(true);
  await clock.advance(0);
  const close = { kind: 'tab.close', sessionId: SESSION, tabId: 'a' };
  desk.next = async () => answer({ deliveries: [close] });
  await clock.advance(1000);
  assert.deepEqual(
    [times(pushes), done],
    [
      [0, 1000],
      ['cast a', 'close a'],
    ],
  );
});

test('Core that is away is asked less and less often, and hears then what was done', async () => {
  const { clock, pushes, desk, loop, log } = open();
  const input = { kind: 'input', sessionId: SESSION, tabId: 'a', seq: 7, events: [{ kind: 'text', text: 'x' }] };
  const close = { kind: 'tab.close', sessionId: SESSION, tabId: 'a' };
  desk.next = async () =>
    answer({
      viewers: 0,
      presenceSeconds: 1,
      deliveries: [input, { kind: 'tab.open', sessionId: SESSION, url: null }, close, 'odd'],
    });
  loop.setRemoteControl(true);
  await clock.advance(0);
  desk.next = () => Promise.reject(new Error('away'));
  await clock.advance(1000 + 5000 + 10_000 + 20_000 + 40_000 + 60_000);
  const acks = [{ sessionId: SESSION, tabId: 'a', seq: 7 }];
  assert.deepEqual(times(pushes), [0, 1000, 6000, 16_000, 36_000, 76_000, 136_000]);
  assert.ok(pushes.slice(1).every(push => JSON.stringify(push.inputAcks) === JSON.stringify(acks)));
  assert.equal(log.lines.filter(line => line.startsWith('warn')).length, 2);
  desk.next = async () => ({ status: 404, body: null });
  await clock.advance(60_000 + 299_999);
  assert.deepEqual([pushes.length, loop.state().lastReason], [8, 'route_missing']);
});

test('a page gets nothing more of what was typed elsewhere once the person has switched that off', async () => {
  const sent: unknown[] = [];
  const contents = Object.assign(new EventEmitter(), { isDestroyed: () => false });
  const protocol = {
    async sendCommand(method: string, { type, text }: { type?: string; text?: string } = {}) {
      if (method === 'Page.getLayoutMetrics') return { cssLayoutViewport: { clientWidth: 10, clientHeight: 10 } };
      sent.push(type ?? text);
      if (text === 'a') loop.setRemoteControl(false);
    },
  };
  const { input } = createInAppBrowserRemoteExecutor(
    { executorTab: () => ({ contents }) } as never,
    { hold: () => protocol, drop() {} } as never,
  );
  const { clock, desk, loop } = open(input);
  const events = [
    { kind: 'key', type: 'down', key: 'Shift' },
    { kind: 'text', text: 'a' },
    { kind: 'text', text: 'b' },
    { kind: 'key', type: 'up', key: 'Shift' },
  ];
  desk.next = async () => answer({ deliveries: [{ kind: 'input', sessionId: SESSION, tabId: 'a', seq: 1, events }] });
  loop.setRemoteControl(true);
  await clock.advance(0);
  await settle();
  assert.deepEqual(sent, ['rawKeyDown', 'a', 'keyUp']);
});
