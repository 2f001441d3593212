import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { LocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import { asks } from '../../page/asks.ts';
import type { Ask, OngoingWork } from '../../page/slots.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { createLocalRuns } from './localRuns.ts';
import { programWords } from './programWords.ts';

const run = (runId: string, state: string) => ({ runId, rootId: 'r', state }) as LocalAgentRun;

test('what is at work here stands on the field of its chat until it ends, also when the chat is known late', async () => {
  let access = 'requested';
  let runs = [run('a', 'active'), run('b', 'completed')];
  const fake = createFakeApi({
    'localRunner:listAgentRuns': () => ({ ok: true, value: runs }),
    'localRunner:fullAccessStatus': () => ({ ok: true, value: { state: access } as never }),
    'localRunner:cancelAgentRun': id => {
      runs = runs.map(one => (one.runId === id ? { ...one, state: 'cancelled' } : one));
      return { ok: true, value: { cancelled: true } };
    },
  });
  const shown = new Map<string, OngoingWork>();
  const told = new Map<string, Ask>();
  const chats = new Map<string, string>();
  let learn = (_runId: string) => {};
  const localRuns = createLocalRuns({
    api: fake.api,
    chats: {
      chatOf: async ({ runId }) => chats.get(runId ?? '') ?? null,
      onLearned: heard => {
        learn = heard;
        return () => {};
      },
    },
    asks,
    notices: { put: one => told.set(one.id, one), drop: id => told.delete(id) },
    now: { put: one => shown.set(one.id, one), drop: id => shown.delete(id) },
  });
  localRuns.start();
  const settle = async () => {
    for (let turns = 0; turns < 5; turns++) await turn();
  };

  // A burst of rows is read at most twice.
  for (let row = 0; row < 20; row++)
    fake.emit('localRunner:agent' as never, { runId: 'a', kind: 'agent.run.started' } as never);
  await settle();
  assert.equal(fake.asked.length, 2);
  assert.equal(shown.size, 0);
  chats.set('a', 'chat1');
  learn('a');
  await settle();
  assert.deepEqual(
    [...shown.values()].map(({ chat }) => chat),
    ['chat1'],
  );

  // Once the person let it leave the sandbox, that is seen for as long as it works.
  access = 'granted';
  fake.emit('localRunner:agent' as never, { runId: 'a', kind: 'run_unsandboxed.granted' } as never);
  await settle();
  assert.equal([...shown.values()][0]?.words, programWords.atWorkFree);

  // A command of it is asked about.
  const words = () => [...shown.values()][0]?.words;
  asks.put({ id: 'q', chat: 'chat1', runId: 'a', since: 1, question: 'Run it?', choices: [] });
  await settle();
  assert.equal(words(), programWords.waitsForYou);
  asks.drop('q');
  await settle();
  assert.equal(words(), programWords.atWorkFree);

  // Where the Runner is gone, nothing works, and the chat says so until the work goes on.
  const runner = (lifecycle: string, detail?: string) =>
    fake.emit('localRunner:status' as never, { lifecycle, detail } as never);
  const cards = () => [...told.values()].map(({ chat, choices }) => [chat, choices.length]);
  runner('stopped', 'user_restart');
  assert.deepEqual([shown.size, cards()], [1, []]);
  runner('crash_loop');
  runner('crash_loop');
  assert.deepEqual([shown.size, cards()], [0, [['chat1', 2]]]);
  runner('running');
  await settle();
  assert.deepEqual([shown.size, cards()], [1, []]);

  // Work that the next Runner knows nothing of stays told.
  const before = runs;
  runner('crash_loop');
  runs = [];
  runner('running');
  await settle();
  assert.deepEqual([shown.size, cards()], [0, [['chat1', 1]]]);
  await [...told.values()][0]?.choices[0]?.run();
  assert.equal(told.size, 0);
  runs = before;
  await localRuns.load();
  await settle();

  [...shown.values()][0]?.stop?.();
  await settle();
  assert.equal(shown.size, 0);
});
