import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { HeldDeletionBatch } from '../../../core-contracts/runner/files/recoverability.ts';
import type { Ask } from '../../page/slots.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { textIn } from '../../words/useWords.ts';
import { createHeldAsks } from './heldAsks.ts';

const batch = { batchId: 'b', runId: 'run', count: 2, paths: ['a', 'b/c'], createdAt: null } as HeldDeletionBatch;

test('deletions that were put back wait in their chat until they are decided or the folder is gone', async () => {
  const waiting = [batch, { ...batch, batchId: 'other' }];
  const { api, emit, answers, asked } = createFakeApi({
    'localRunner:listBindings': () => [{ rootId: 'r' }] as never,
    'localRunner:listHeldDeletions': () => ({ ok: true, value: waiting }),
    'localRunner:listProposals': () => ({ ok: false, code: 'runner_method_unsupported' }),
    'localRunner:listFileBatches': () => ({ ok: false, code: 'runner_method_unsupported' }),
    'localRunner:confirmHeldDeletions': () => ({ ok: false, code: 'held_deletions_gone' }),
  });
  const shown = new Map<string, Ask>();
  const held = createHeldAsks({
    api,
    chats: { chatOf: async ({ runId }) => `chat of ${runId}` },
    asks: { put: ask => shown.set(ask.id, ask), drop: id => shown.delete(id) },
    language: () => 'en',
    Fields: () => null,
  });
  held.start();
  const settle = async () => {
    for (let turns = 0; turns < 8; turns++) await turn();
  };
  await held.reload();
  await settle();
  const ask = shown.get('b')!;
  assert.deepEqual([ask.chat, textIn(ask.question, 'en')], ['chat of run', 'Delete these 2 files?']);
  assert.equal(await held.read('b'), 'a\nb/c');
  assert.equal((await ask.choices[0]!.run())?.code, 'held_deletions_gone');
  assert.deepEqual([...shown.keys()], ['b', 'other']);

  answers['localRunner:confirmHeldDeletions'] = () => {
    waiting.shift();
    return { ok: true, value: {} as never };
  };
  assert.equal(await ask.choices[0]!.run(), null);
  await settle();
  assert.deepEqual([...shown.keys()], ['other']);

  // Nobody answers: what still waits was not done, and what is gone was.
  const lost = { ok: false, code: 'runner_request_timeout', unclear: true } as const;
  const decideOther = shown.get('other')!.choices[0]!;
  answers['localRunner:confirmHeldDeletions'] = () => lost;
  assert.deepEqual(await decideOther.run(), { success: false, code: 'runner_request_timeout' });
  answers['localRunner:confirmHeldDeletions'] = () => {
    waiting.shift();
    return lost;
  };
  assert.equal(await decideOther.run(), null);
  emit('localRunner:bindings' as never, [] as never);
  assert.deepEqual([...shown.keys()], []);
  assert.equal(asked.filter(([channel]) => channel === 'localRunner:confirmHeldDeletions').length, 4);
});

test('a list that could not be applied stays and says why, and one that expired is not lost without a word', async () => {
  const list = { batchId: 'l', runId: 'run', state: 'pending', origin: 'core_command', operations: 2, createdAt: null };
  let refused: string | undefined = 'batch_refused_conflicts';
  const { api, emit } = createFakeApi({
    'localRunner:listBindings': () => [{ rootId: 'r' }] as never,
    'localRunner:listHeldDeletions': () => ({ ok: true, value: [] }),
    'localRunner:listProposals': () => ({ ok: true, value: [] }),
    'localRunner:listFileBatches': () => ({ ok: true, value: [{ ...list, summary: 'Tidy up' }] as never }),
    'localRunner:confirmFileBatch': () => ({
      ok: true,
      value: { refused, applied: refused ? 0 : 1, conflicts: [{ path: 'a.txt' }] } as never,
    }),
  });
  const shown = new Map<string, Ask>();
  const held = createHeldAsks({
    api,
    chats: { chatOf: async () => 'chat' },
    asks: { put: ask => shown.set(ask.id, ask), drop: id => shown.delete(id) },
    language: () => 'en',
    Fields: () => null,
  });
  held.start();
  const settle = async () => {
    for (let turns = 0; turns < 8; turns++) await turn();
  };
  await held.reload();
  await settle();
  const apply = shown.get('l')!.choices[0]!;
  assert.match((await apply.run())?.error ?? '', /Nothing was applied: a\.txt/);
  refused = undefined;
  assert.equal(await apply.run(), null);
  await settle();
  assert.equal(await held.read('l:left'), 'a.txt');

  emit('localRunner:activity' as never, { type: 'file_batch', event: 'expired', batchId: 'l', rootId: 'r' } as never);
  await settle();
  assert.equal(await shown.get('l:expired')!.choices[0]!.run(), null);
  assert.deepEqual([...shown.keys()], ['l', 'l:left']);
});
