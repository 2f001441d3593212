import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { createFakeApi } from '../testing/fakeApi.ts';
import { withEarlyEvents } from './earlyEvents.ts';

test('who comes late hears first what was told before, and what comes meanwhile after it', async () => {
  const fake = createFakeApi();
  const { api, allListen } = withEarlyEvents(fake.api, ['app:menuCommand', 'deviceQueue:releasable']);
  const heard: unknown[] = [];
  const hear = (payload: unknown) => heard.push(payload);
  const say = (command: string) => fake.emit('app:menuCommand', { command } as never);
  say('first');
  fake.emit('deviceQueue:releasable', { conversationId: 'c', queueIds: ['q'] });
  api.on('app:menuCommand', hear);
  api.on('app:menuCommand', () => heard.push('never'))();
  api.deviceQueue.onReleasable(hear);
  say('second');
  assert.deepEqual(heard, [], 'Its module is still loading.');
  await pause(1);
  say('third');
  const missed = [{ command: 'first' }, { conversationId: 'c', queueIds: ['q'] }, { command: 'second' }];
  assert.deepEqual(heard.splice(0), [...missed, { command: 'third' }]);

  allListen();
  api.on('app:menuCommand', hear);
  await pause(1);
  assert.deepEqual(heard, [], 'What is over is told to nobody.');
  say('fourth');
  assert.equal(heard.length, 2);
});

test('all that is missed comes in one order', async () => {
  const fake = createFakeApi();
  const { api, allListen } = withEarlyEvents(fake.api, ['runtime:run', 'chat:turnLive']);
  const heard: string[] = [];
  const run = (runId: string) => fake.emit('runtime:run', { runId } as never);
  const live = (runId: string) => fake.emit('chat:turnLive', { runId } as never);
  for (const runId of ['1', '2']) {
    live(runId);
    run(runId);
  }
  fake.emit('speech:shortcut' as never, {} as never);
  api.on('runtime:run', ({ runId }) => heard.push(`run ${runId}`));
  api.on('chat:turnLive', ({ runId }) => heard.push(`live ${runId}`));
  api.speech.onShortcut(() => heard.push('A recording starts by itself.'));
  allListen();
  live('3');
  await pause(1);
  assert.deepEqual(heard, ['live 1', 'run 1', 'live 2', 'run 2', 'live 3']);
});

test('what is begun and not ended when the person leaves asks for nothing more, and hears nothing', async () => {
  let answer = (_: boolean) => {};
  const fake = createFakeApi({ 'dialog:confirmChoice': () => new Promise(resolve => (answer = resolve)) });
  const { api, endBridge } = withEarlyEvents(fake.api, ['app:menuCommand']);
  api.on('app:menuCommand', () => assert.fail('It is for the next page.'));
  const asked = api.dialog.confirmChoice({ message: 'Delete it?', confirmLabel: 'Delete' });
  const deleted = asked.then(async isSure => (isSure ? api.conversation.delete('c1') : null));
  endBridge();
  fake.emit('app:menuCommand', { command: 'new' } as never);
  answer(true);
  assert.equal(await Promise.race([deleted, pause(20, 'no answer')]), 'no answer');
  assert.deepEqual(
    fake.asked.map(([channel]) => channel),
    ['dialog:confirmChoice'],
  );
});
