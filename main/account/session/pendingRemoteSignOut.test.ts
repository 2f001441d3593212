import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { settle, TestClock } from '../../../shared/testClock.ts';
import { openTestStore } from '../testing/openTestStore.ts';
import { createPendingRemoteSignOut, storedSignOuts } from './pendingRemoteSignOut.ts';

type Outcome = 'done' | 'retry';

function openQueue(t: Parameters<typeof openTestStore>[0]) {
  const disk = openTestStore(t);
  const clock = new TestClock();
  const log = recordingLog();
  const asked: string[] = [];
  const core = { answers: async (_token: string): Promise<Outcome> => 'done' };
  const revoke = (token: string) => {
    asked.push(token);
    return core.answers(token);
  };
  const queue = createPendingRemoteSignOut({ store: storedSignOuts(disk.secrets), revoke, log, clock });
  const stored = () => storedSignOuts(disk.open().secrets).read();
  return { queue, disk, clock, log, asked, core, stored };
}

test('the last five sign-outs are kept, each once, and never in plain text', t => {
  const { queue, disk, log, stored } = openQueue(t);
  for (const token of ['one', 'two', 'three', 'one', '', 'four', 'five', 'six']) queue.enqueue(token);
  assert.deepEqual(stored(), ['three', 'one', 'four', 'five', 'six']);
  assert.equal(
    log.lines.at(-1),
    'info: Sign-out: Core revocation queued (5 pending); it is sent when the network is back.',
  );
  assert.doesNotMatch(disk.filesAsText() + log.lines, /three|four/);
});

test('without the encryption of the system the queue lasts as long as the process', async t => {
  const { queue, disk, stored } = openQueue(t);
  disk.storage.available = false;
  queue.enqueue('one');
  assert.deepEqual([queue.pending(), disk.store.has('stab1PendingSignOut')], [1, false]);
  disk.storage.available = true;
  assert.deepEqual(stored(), []);
  assert.equal(await queue.flush(), 0);
});

test('a queue that is sent loses neither what Core has not taken nor what is queued meanwhile', async t => {
  const { queue, clock, log, asked, core, stored } = openQueue(t);
  for (const token of ['refused', 'lost', 'taken']) queue.enqueue(token);
  const held = Promise.withResolvers<Outcome>();
  core.answers = async token => {
    if (token === 'lost') throw new Error('no network');
    return token === 'taken' ? held.promise : 'retry';
  };
  const flushes = [queue.flush(), queue.flush()];
  await settle();
  queue.enqueue('late');
  held.resolve('done');
  assert.deepEqual(await Promise.all(flushes), [3, 3]);
  assert.deepEqual(asked, ['refused', 'lost', 'taken', 'late'], 'each once, and what was queued meanwhile');
  assert.deepEqual(stored(), ['refused', 'lost', 'late']);
  assert.equal(log.lines.at(-1), 'info: Sign-out: 1 queued Core revocation(s) sent; 3 left.');

  core.answers = async () => 'done';
  await clock.advance(15_000);
  assert.deepEqual([queue.pending(), clock.waiting], [0, 0], 'tried again by itself, until nothing is left');

  core.answers = async () => 'retry';
  queue.enqueue('owed');
  queue.stop();
  await queue.flush();
  assert.deepEqual([queue.pending(), clock.waiting], [1, 0]);
});
