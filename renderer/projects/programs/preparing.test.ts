import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { OngoingWork } from '../../page/slots.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { followPreparing } from './preparing.ts';

test('a folder that is being prepared is shown with its way out, and goes also when its chat is found too late', async () => {
  const fake = createFakeApi({
    'localRunner:cancelPreparing': () => ({ ok: true, value: { cancelled: true, via: 'run' } }),
  });
  const shown = new Map<string, OngoingWork>();
  followPreparing({
    api: fake.api,
    chats: { chatOf: async () => 'chat1' },
    now: { put: one => shown.set(one.id, one), drop: id => shown.delete(id) },
  });
  const tell = (phase: string) =>
    fake.emit(
      'localRunner:activity' as never,
      { type: 'preparing', runId: 'a', rootId: 'r', commandId: 'c', phase, done: 3, total: 9, cancel: 'run' } as never,
    );
  tell('copying');
  await turn();
  const [one] = shown.values();
  assert.deepEqual([one?.chat, one?.progress], ['chat1', [3, 9]]);
  one?.stop?.();
  assert.deepEqual(fake.asked, [['localRunner:cancelPreparing', 'a']]);
  tell('copying');
  tell('ready');
  await turn();
  assert.equal(shown.size, 0);
});
