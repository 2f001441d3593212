import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { windowChannels } from '../window-contract/channels.ts';
import { rendererEventChannels } from '../window-contract/events.ts';
import { appVersionFromArgv, createWindowApi, type Ipc } from './bridge.ts';

function makeBridge() {
  const events = new EventEmitter();
  const sent: unknown[][] = [];
  const ipc = Object.assign(events, {
    invoke: async (...call: unknown[]) => sent.push(call),
    send: (...call: unknown[]) => void sent.push(call),
  }) as unknown as Ipc & EventEmitter;
  return { api: createWindowApi(ipc, { argv: [], platform: 'linux', arch: 'x64', sandboxed: true }), ipc, sent };
}

test('every request channel has one method of its name', async () => {
  const { api, sent } = makeBridge();
  const areas = api as unknown as Record<string, Record<string, (...args: unknown[]) => Promise<unknown>>>;
  const { show, setBounds, hide, setObscured } = api.localTerminal.view;
  const views = { viewShow: show, viewBounds: setBounds, viewHide: hide, viewObscured: setObscured };
  Object.assign(areas['localTerminal'] ?? {}, views);
  Object.assign(areas['deviceQueue'] ?? {}, { delete: api.deviceQueue.remove, viewing: api.deviceQueue.setViewing });
  for (const channel of Object.keys(windowChannels)) {
    const [area = '', action = ''] = channel.split(':');
    await (areas[area]?.[action] ?? areas['core']?.[`${area}Request`])?.({});
    assert.equal(sent.pop()?.[0], channel);
  }
});

test('the page never sees the token that lets it write into a terminal', async () => {
  const { api, ipc, sent } = makeBridge();
  const session = { sessionId: 'term_1' };
  ipc.invoke = async (...call) => {
    sent.push(call);
    return { success: true, session, writeToken: 'secret' };
  };
  assert.deepEqual(await api.localTerminal.open({ projectId: 'p', cols: 10_000, rows: 0.5 }), {
    success: true,
    session,
  });
  await api.localTerminal.write('term_1', '\x1b[I');
  await api.localTerminal.close('term_1');
  await api.localTerminal.write('term_1', '\x1b[I');
  assert.deepEqual(sent, [
    ['localTerminal:open', { projectId: 'p', cols: 500, rows: 1 }],
    ['localTerminal:write', 'term_1', '\x1b[I', 'secret'],
    ['localTerminal:close', 'term_1'],
    ['localTerminal:write', 'term_1', '\x1b[I', ''],
  ]);
});

test('only the known events can be heard, with one listener for all subscribers', () => {
  const { api, ipc } = makeBridge();
  assert.equal(new Set(rendererEventChannels).size, 42);
  for (const channel of ['inAppBrowser:event', 'AUTH:updated', 'toString']) {
    api.on(channel as 'auth:updated', () => {})();
    assert.equal(ipc.listenerCount(channel), 0, channel);
  }
  const heard: unknown[] = [];
  const hear = (payload: unknown) => heard.push(payload);
  const leave = api.on('runtime:run', hear);
  const leaveToo = api.on('runtime:run', hear);
  ipc.emit('runtime:run', { sender: 'platform' }, 1);
  leave();
  leave();
  ipc.emit('runtime:run', {}, 2);
  assert.deepEqual([heard, ipc.listenerCount('runtime:run')], [[1, 1, 2], 1]);
  leaveToo();
  assert.equal(ipc.listenerCount('runtime:run'), 0);
});

test('a subscriber that fails silences nobody, and its error still surfaces', t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { api, ipc } = makeBridge();
  const heard: unknown[] = [];
  api.on('auth:updated', () => {
    throw new Error('mine');
  });
  api.on('auth:updated', payload => heard.push(payload));
  ipc.emit('auth:updated', {}, 1);
  assert.deepEqual(heard, [1]);
  assert.throws(() => t.mock.timers.runAll(), /mine/);
});

test('after a reset old handles do nothing and new subscriptions work', () => {
  const { api, ipc } = makeBridge();
  const heard: unknown[] = [];
  const old = api.on('chat:agentTask', () => heard.push('old'));
  api.removeAllListeners('chat:agentTask');
  api.on('chat:agentTask', () => heard.push('new'));
  old();
  ipc.emit('chat:agentTask', {});
  assert.deepEqual(heard, ['new']);
});

test('registration and step-up pass only their own plain keys', async () => {
  const { api, ipc, sent } = makeBridge();
  await api.auth.register({ email: 'a', password: 'b', emailCode: ' 1 ', inviteCode: ' ', more: 1 } as never);
  assert.deepEqual(sent.pop(), ['auth:register', { email: 'a', password: 'b', emailCode: '1' }]);
  const heard: unknown[] = [];
  api.onStepUpChanged(change => heard.push(change));
  ipc.emit('admin:stepUpChanged', {}, { signedIn: 'true', code: 'x', token: 't' });
  assert.deepEqual(heard, [{ signedIn: false, code: 'x' }]);
});

test('the version is the first valid argument', () => {
  const flag = '--veskbrell-app-version=';
  const rows: [unknown[], string | null][] = [
    [[5, 'x', `${flag} 1.2.3 `], '1.2.3'],
    [[`${flag}1;2`, `${flag}${'1'.repeat(65)}`, `${flag}2.0`], '2.0'],
    [[flag], null],
  ];
  for (const [argv, version] of rows) assert.equal(appVersionFromArgv(argv), version, JSON.stringify(argv));
});
