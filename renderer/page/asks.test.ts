import assert from 'node:assert/strict';
import test from 'node:test';
import { createFakeApi } from '../testing/fakeApi.ts';
import type { Ask } from './slots.ts';

Object.assign(globalThis, { veskBrell: createFakeApi({}).api });
const { asksOf, withoutEchoes } = await import('./asks.ts');

test('one pause that is reported twice asks once in its chat, and others stay', () => {
  const ask = (id: string, chat: string | null, topic?: 'budget'): Ask => ({
    id,
    chat,
    since: 0,
    question: id,
    choices: [{ verb: 'Go on', run: async () => null }],
    ...(topic && { topic }),
  });
  const list = [ask('task', 'c', 'budget'), ask('run', 'c', 'budget'), ask('file', 'c'), ask('other', 'd', 'budget')];
  const ids = (shown: readonly Ask[]) => shown.map(one => one.id);
  assert.deepEqual(
    [ids(asksOf(list, 'c')), ids(withoutEchoes(list))],
    [
      ['task', 'file'],
      ['task', 'file', 'other'],
    ],
  );
});
