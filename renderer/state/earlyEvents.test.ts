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
  const missed = [{ command: 'first' }, { command: 'second' }, { conversationId: 'c', queueIds: ['q'] }];
  assert.deepEqual(heard.splice(0), [...missed, { command: 'third' }]);

  allListen();
  api.on('app:menuCommand', hear);
  await pause(1);
  assert.deepEqual(heard, [], 'What is over is told to nobody.');
  say('fourth');
  assert.equal(heard.length, 2);
});
