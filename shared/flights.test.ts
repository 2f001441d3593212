import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CoalescedFlight } from './coalescedFlight.ts';
import { settle } from './testClock.ts';
import { createJoinedWork, createWorkInTurn } from './workByKey.ts';

/** Work that ends when the test says so. */
function controlled() {
  const begun: string[] = [];
  const ends = new Map<string, PromiseWithResolvers<string>>();
  return {
    begun,
    work: (name: string) => () => {
      begun.push(name);
      const end = Promise.withResolvers<string>();
      ends.set(name, end);
      return end.promise;
    },
    end: async (name: string) => {
      ends.get(name)?.resolve(name);
      await settle();
    },
    fail: async (name: string) => {
      ends.get(name)?.reject(new Error(name));
      await settle();
    },
  };
}

test('a burst during one run costs one more run, also after a failure', async () => {
  const { begun, work, end, fail } = controlled();
  const flight = new CoalescedFlight<string>();
  const first = flight.run(work('1'));
  assert.deepEqual(begun, [], 'work never begins inside the call');
  const burst = Array.from({ length: 10 }, (_, at) => flight.run(work(`2.${at}`)));
  await settle();
  assert.deepEqual(begun, ['1']);

  const refused = assert.rejects(first, /^Error: 1$/);
  // Whoever asks in the moment in which a run ends must not begin a second one beside the waiting run.
  const late = first.catch(() => flight.run(work('late')));
  await fail('1');
  await refused;
  assert.deepEqual(begun, ['1', '2.0']);
  await end('2.0');
  assert.deepEqual(new Set(await Promise.all(burst)), new Set(['2.0']));
  await end('late');
  await late;
  const again = flight.run(work('3'));
  await settle();
  await end('3');
  assert.equal(await again, '3');
});

test('joined work: one run a key, and a new one once it has ended', async () => {
  const { begun, work, end, fail } = controlled();
  const join = createJoinedWork<string, string>();
  const both = [join('a', work('a1')), join('a', work('a2'))];
  const other = join('b', work('b1'));
  await settle();
  assert.deepEqual(begun, ['a1', 'b1']);
  await end('a1');
  assert.deepEqual(await Promise.all(both), ['a1', 'a1']);
  const refused = assert.rejects(other);
  await fail('b1');
  await refused;
  const again = join('b', work('b2'));
  await settle();
  await end('b2');
  assert.equal(await again, 'b2');
});

test('work in turn: one after the other for a key, side by side for others', async () => {
  const { begun, work, end, fail } = controlled();
  const inTurn = createWorkInTurn<string>();
  const first = assert.rejects(inTurn('a', work('a1')));
  const second = inTurn('a', work('a2'));
  void inTurn('b', work('b1'));
  await settle();
  assert.deepEqual(begun, ['a1', 'b1']);
  await fail('a1');
  await first;
  assert.deepEqual(begun, ['a1', 'b1', 'a2']);
  await end('a2');
  assert.equal(await second, 'a2');
});
