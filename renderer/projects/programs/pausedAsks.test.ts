import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { LocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import type { Ask } from '../../page/slots.ts';
import { createStore } from '../../state/createStore.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { textIn } from '../../words/useWords.ts';
import { createPausedAsks } from './pausedAsks.ts';

const paused = (pauseReason: string) =>
  ({ runId: 'r', rootId: null, state: 'paused', pauseReason, updatedAt: 1 }) as LocalAgentRun;
const settle = async () => {
  for (let turns = 0; turns < 9; turns++) await turn();
};

function setUp(pauseReason: string) {
  let limit = 500_000;
  const clarification = { stepKey: 'execute.1', question: 'Which?', expectedAnswer: 'choice', choices: ['A', 'B'] };
  const fake = createFakeApi({
    'localRunner:getAgentRun': () => ({ ok: true, value: { ...paused(pauseReason), clarification } as never }),
    'localRunner:deviceRunStatus': () => {
      const budget = { limitMicroUsd: limit, spentMicroUsd: limit, ladderMicroUsd: 250_000, confirmedRungs: 0 };
      return { ok: true, value: { pauseReason, budget } as never };
    },
    'core:localRunnerRelayRequest': () => ({ success: true }),
  });
  const shown = new Map<string, Ask>();
  const store = createStore<{ runs: readonly LocalAgentRun[] }>({ runs: [] });
  const list = (...runs: LocalAgentRun[]) => {
    store.set({ runs });
    return settle();
  };
  createPausedAsks({
    api: fake.api,
    Fields: () => null,
    say: text => textIn(text, 'en'),
    runs: { ...store, load: async () => {} },
    chats: { chatOf: async () => 'c', onLearned: () => () => {} },
    asks: { put: one => shown.set(one.id, one), drop: id => shown.delete(id) },
  }).start();
  const told = () =>
    fake.asked.filter(([channel]) => channel === 'core:localRunnerRelayRequest').map(([, ...it]) => it);
  return { fake, shown, list, told, raiseLimit: () => (limit += 100_000) };
}
const only = (shown: ReadonlyMap<string, Ask>): Ask => {
  assert.equal(shown.size, 1);
  return [...shown.values()][0]!;
};

test('a question is answered once, and its card comes back only when the run asks again', async () => {
  const { fake, shown, list, told } = setUp('clarification_required');
  await list(paused('clarification_required'));
  fake.answers['core:localRunnerRelayRequest'] = () => ({ success: false, status: 503 });
  assert.equal((await only(shown).choices[0]!.run())?.status, 503);
  await list(paused('clarification_required'));
  fake.answers['core:localRunnerRelayRequest'] = () => ({ success: true });
  assert.equal(await only(shown).choices[1]!.run(), null);
  const body = { stepKey: 'execute.1', answer: 'B' };
  assert.deepEqual(told().at(-1), ['/api/local-runner/runs/r/clarification', { method: 'POST', body }]);
  // The Runner has not heard of it yet.
  await list(paused('clarification_required'));
  assert.equal(shown.size, 0);
  fake.emit('localRunner:agent' as never, { runId: 'r', kind: 'agent.run.started' } as never);
  await list(paused('clarification_required'));
  assert.equal(only(shown).question, 'Which?');
});

test('nobody agrees to another sum than the one that they saw', async () => {
  const { fake, shown, list, told, raiseLimit } = setUp('budget_confirmation');
  await list(paused('budget_confirmation'));
  const seen = only(shown);
  raiseLimit();
  assert.equal((await seen.choices[0]!.run())?.error, 'The amount has just changed. Please look at it again.');
  assert.deepEqual(told(), []);
  await list(paused('budget_confirmation'));
  assert.equal(await only(shown).choices[0]!.run(), null);
  assert.deepEqual(told(), [
    ['/api/local-runner/runs/r/decision', { method: 'POST', body: { decision: 'confirm_budget' } }],
  ]);
  fake.answers['localRunner:cancelAgentRun'] = () => ({ ok: false, code: 'runner_request_timeout', unclear: true });
  fake.answers['localRunner:getAgentRun'] = () => ({ ok: true, value: { ...paused(''), state: 'active' } });
  const stopping = await seen.choices[1]!.run();
  assert.equal(stopping?.success, false, 'a run that somebody let go on was not stopped');

  // Another account, or the run went on.
  await list();
  assert.equal(shown.size, 0);
});
