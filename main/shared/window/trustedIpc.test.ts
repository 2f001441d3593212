import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { settle, TestClock } from '../../../shared/testClock.ts';
import { rendererUrlTrust } from '../../shell/rendererAddress.ts';
import { createTrustedIpcRegistry, untrustedSenderResult } from './trustedIpc.ts';
import { createTrustedIpcSender, createVerifiedSenderCheck, type IpcSenderEvent } from './trustedSender.ts';

type Listener = (event: IpcSenderEvent, ...args: unknown[]) => unknown;

/** The platform's side: one handler a channel, any number of listeners. */
function createIpcMain() {
  const handlers = new Map<string, Listener>();
  const listeners: [string, Listener][] = [];
  return {
    handle: (channel: string, listener: Listener) => void handlers.set(channel, listener),
    removeHandler: (channel: string) => void handlers.delete(channel),
    on: (channel: string, listener: Listener) => void listeners.push([channel, listener]),
    removeListener(channel: string, listener: Listener) {
      const at = listeners.findIndex(it => it[0] === channel && it[1] === listener);
      if (at >= 0) listeners.splice(at, 1);
    },
    invoke: async (channel: string, event: IpcSenderEvent, ...args: unknown[]) =>
      handlers.get(channel)?.(event, ...args),
    send(channel: string, event: IpcSenderEvent, ...args: unknown[]) {
      for (const [name, listener] of listeners) if (name === channel) listener(event, ...args);
    },
  };
}

const page = { name: 'main page' };
const frame = { url: 'app://renderer/index.html', parent: null };
const fromPage: IpcSenderEvent = { sender: page, senderFrame: frame };
const strangers: Record<string, IpcSenderEvent> = {
  'a sub-frame': { sender: page, senderFrame: { ...frame, parent: frame } },
  'another page': { sender: page, senderFrame: { ...frame, url: 'https://renderer/index.html' } },
  'another host': { sender: page, senderFrame: { ...frame, url: 'app://other/index.html' } },
  'another view': { sender: { ...page }, senderFrame: frame },
  'a frame that is gone': { sender: page, senderFrame: null },
  'a frame that throws': {
    sender: page,
    get senderFrame(): never {
      throw new Error('The frame was disposed.');
    },
  },
};

function start() {
  const clock = new TestClock();
  const log = recordingLog();
  const ipcMain = createIpcMain();
  const registry = createTrustedIpcRegistry<IpcSenderEvent>(ipcMain);
  const seen: unknown[] = [];
  registry.handle('chat:send', (_event, text) => {
    seen.push(text);
    return 'sent';
  });
  registry.on('veskbrell:renderer-error', (_event, report) => void seen.push(report));
  const check = Promise.withResolvers<void>();
  const sandbox = {
    state: 'pending',
    isVerified: () => sandbox.state === 'verified',
    pending: (): Promise<void> | null => check.promise,
  };
  const configure = () => {
    const isMainPage = createTrustedIpcSender({ contents: () => page, appUrlTrust: rendererUrlTrust(null) });
    registry.configureTrustedIpcSender(createVerifiedSenderCheck({ isMainPage, sandbox, clock }), log);
  };
  const end = (state: string) => {
    sandbox.state = state;
    sandbox.pending = () => null;
    check.resolve();
  };
  return { clock, log, ipcMain, registry, seen, configure, end };
}

test('only the main window page reaches a handler, before and after its sandbox is verified', async () => {
  const { ipcMain, log, seen, configure, end } = start();
  assert.deepEqual(await ipcMain.invoke('chat:send', fromPage, 'too early'), untrustedSenderResult());
  configure();
  for (const state of ['pending', 'verified']) {
    if (state === 'verified') end(state);
    for (const [name, event] of Object.entries(strangers)) {
      log.lines.length = 0;
      assert.deepEqual(await ipcMain.invoke('chat:send', event, name), untrustedSenderResult(), name);
      ipcMain.send('veskbrell:renderer-error', event, name);
      assert.deepEqual(log.lines, [
        "warn: Refused IPC handle 'chat:send' from a sender that is not the verified, sandboxed main window frame.",
        "warn: Refused IPC on 'veskbrell:renderer-error' from a sender that is not the verified, sandboxed main window frame.",
      ]);
    }
  }
  assert.deepEqual(seen, []);
  assert.equal(await ipcMain.invoke('chat:send', fromPage, 'hello'), 'sent');
  assert.deepEqual(seen, ['hello']);
});

test('what the page says before the verdict waits for it, in order', async () => {
  for (const verdict of ['verified', 'failed']) {
    const { ipcMain, seen, configure, end } = start();
    configure();
    const answers = [ipcMain.invoke('chat:send', fromPage, 1)];
    ipcMain.send('veskbrell:renderer-error', fromPage, 2);
    answers.push(ipcMain.invoke('chat:send', fromPage, 3));
    await settle();
    assert.deepEqual(seen, []);
    end(verdict);
    const answer = verdict === 'verified' ? 'sent' : untrustedSenderResult();
    assert.deepEqual(await Promise.all(answers), [answer, answer]);
    assert.deepEqual(seen, verdict === 'verified' ? [1, 2, 3] : []);
  }
});

test('a verdict that never comes refuses, and so does a page that has moved on meanwhile', async () => {
  const late = start();
  late.configure();
  const answer = late.ipcMain.invoke('chat:send', fromPage, 'late');
  await late.clock.advance(7000);
  assert.deepEqual(await answer, untrustedSenderResult());

  const moved = start();
  moved.configure();
  const event = { sender: page, senderFrame: { ...frame } };
  const second = moved.ipcMain.invoke('chat:send', event, 'moved');
  event.senderFrame.url = 'https://elsewhere/';
  moved.end('verified');
  assert.deepEqual(await second, untrustedSenderResult());
  assert.equal(moved.clock.waiting, 0);
});

test('the sandbox report reaches its listener unguarded, and a channel has one handler', () => {
  const { ipcMain, registry, seen } = start();
  const listener = () => void seen.push('report');
  registry.on('veskbrell:sandbox-attestation', listener);
  ipcMain.send('veskbrell:sandbox-attestation', strangers['another view']!);
  assert.deepEqual(seen, ['report']);
  assert.throws(() => registry.handle('chat:send', () => {}), /has a handler already/);
  assert.deepEqual(registry.registeredChannels(), [
    'chat:send',
    'veskbrell:renderer-error',
    'veskbrell:sandbox-attestation',
  ]);
  registry.removeListener('veskbrell:sandbox-attestation', listener);
  registry.removeHandler('chat:send');
  ipcMain.send('veskbrell:sandbox-attestation', fromPage);
  assert.deepEqual([seen, registry.registeredChannels()], [['report'], ['veskbrell:renderer-error']]);
});
