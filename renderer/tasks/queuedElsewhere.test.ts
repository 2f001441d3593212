import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseDeviceQueuedMessage } from '../../core-adapter/tasks/deviceQueue.ts';
import { settle, TestClock } from '../../shared/testClock.ts';
import type { OngoingWork } from '../page/slots.ts';
import { createFakeApi } from '../testing/fakeApi.ts';
import { createQueuedElsewhere } from './queuedElsewhere.ts';

const node = (letter: string) => `device_node_${letter.repeat(32)}`;
const item = (digit: string, nodeId: string) =>
  parseDeviceQueuedMessage({
    queueId: `sq_${digit.repeat(32)}`,
    conversationId: 'c',
    nodeId,
    state: 'queued',
    userText: `Text ${digit}`,
  })!;

test('what waits for another computer is shown while its chat is open, until it is taken there or back', async () => {
  const clock = new TestClock();
  let items = [item('1', node('a')), item('2', node('b')), item('3', node('b'))];
  const { api, asked } = createFakeApi({
    'deviceQueue:list': id => ({ ok: true, items: id === 'c' ? items : [] }),
    'deviceQueue:delete': (_, queueId) => {
      items = items.filter(one => one.queueId !== queueId);
      return { ok: true };
    },
  });
  const lines = new Map<string, OngoingWork>();
  let others: string[] = [];
  const queued = createQueuedElsewhere({
    api,
    clock,
    others: () => others,
    now: { put: one => void lines.set(one.id, one), drop: id => void lines.delete(id) },
  });
  const shown = () => [...lines.keys()].map(id => id.at(-1));
  queued.view('c');
  assert.equal(asked.length, 0, 'nobody keeps chats elsewhere');
  others = [node('b')];
  await queued.look();
  assert.deepEqual(shown(), ['2', '3']);
  [...lines.values()][0]!.stop!();
  await settle();
  assert.deepEqual(shown(), ['3']);
  items = [];
  await clock.advance(20_000);
  assert.deepEqual(shown(), []);
  assert.equal(clock.waiting, 0);

  items = [item('4', node('b'))];
  await queued.look();
  queued.view('other');
  await settle();
  assert.deepEqual(shown(), []);
});
