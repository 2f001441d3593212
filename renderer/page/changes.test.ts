import assert from 'node:assert/strict';
import { test } from 'node:test';
import { settle } from '../../shared/testClock.ts';
import { until } from '../../shared/testing/until.ts';
import type { Refusal } from '../state/bridge.ts';
import { createChanges } from './changes.ts';

interface Settings {
  sound: boolean;
  model: string;
}
const LOST: Refusal = { success: false, status: 503, unclear: true };

/** `lost`: it was done, and nobody heard. */
type End = 'done' | 'refused' | 'lost' | 'never came';

/** Keeps settings as Core does, and answers each saving as it is told to. */
function desk() {
  const kept: { now: Settings; isAway: boolean } = { now: { sound: false, model: 'a' }, isAway: false };
  const sent: Partial<Settings>[] = [];
  const answers: ((end: End) => void)[] = [];
  const changes = createChanges<Settings>({
    read: async () => (kept.isAway ? null : kept.now),
    async save(part) {
      sent.push(part);
      const end = await new Promise<End>(resolve => answers.push(resolve));
      if (end === 'done' || end === 'lost') kept.now = { ...kept.now, ...part };
      if (end === 'refused') return { success: false, status: 409 };
      return end === 'done' ? { success: true } : LOST;
    },
  });
  const next = async (end: End) => {
    await until('A change is sent', () => answers.length > 0, settle);
    answers.shift()!(end);
  };
  return { kept, sent, changes, next };
}

test('presses show at once and go out one after the other', async () => {
  const { kept, sent, changes, next } = desk();
  const first = { ...kept.now };
  const [on, model, off] = [
    changes.change({ sound: true }),
    changes.change({ model: 'b' }),
    changes.change({ sound: false }),
  ];
  assert.deepEqual(changes.upon(first), { sound: false, model: 'b' });
  await next('done');
  assert.equal(await on, true);
  assert.deepEqual(sent, [{ sound: true }, { model: 'b' }], 'the third waits for the second');
  await next('refused');
  assert.equal(await model, false);
  assert.equal(changes.get().refusal?.status, 409);
  assert.deepEqual(changes.upon(kept.now), { sound: false, model: 'a' }, 'what was refused is shown as it is');
  await next('done');
  assert.equal(await off, true);
  changes.read();
  assert.deepEqual(changes.get().wishes, []);
  assert.deepEqual(kept.now, { sound: false, model: 'a' });
});

test('a lost answer is read up: done, not done, or unclear', async () => {
  const cases = [
    ['lost', false, { isDone: true, refusal: null }],
    ['never came', false, { isDone: false, refusal: { success: false, status: 503 } }],
    ['lost', true, { isDone: false, refusal: LOST }],
  ] as const;
  for (const [how, isAway, { isDone, refusal }] of cases) {
    const { kept, changes, next } = desk();
    const done = changes.change({ sound: true });
    kept.isAway = isAway;
    await next(how);
    assert.equal(await done, isDone, `${how} ${isAway}`);
    assert.deepEqual(changes.get().refusal, refusal, `${how} ${isAway}`);
  }
});
