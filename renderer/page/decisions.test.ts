import assert from 'node:assert/strict';
import test, { beforeEach } from 'node:test';
import { TestClock } from '../../shared/testClock.ts';
import type { Refusal } from '../state/bridge.ts';
import { createFakeApi } from '../testing/fakeApi.ts';
import type { Ask } from './slots.ts';

Object.assign(globalThis, { veskBrell: createFakeApi({}).api });
const { asks, notices, whileAsked } = await import('./asks.ts');
const { createDecisions } = await import('./decisions.ts');

const clock = new TestClock();
let decisions = createDecisions({ asks, notices, clock });
/** What the answers come to, in their order. */
let answers: PromiseWithResolvers<Refusal | null>[] = [];
const step = (of: string): Ask => ({
  id: 'task',
  of,
  chat: 'c',
  since: 0,
  question: 'Run this command?',
  choices: [
    {
      verb: 'Allow',
      run: () => {
        const answer = Promise.withResolvers<Refusal | null>();
        answers.push(answer);
        return answer.promise;
      },
    },
  ],
});
const shown = () => notices.get().list.map(({ question }) => question);
beforeEach(() => {
  for (const pile of [asks, notices]) for (const { id } of pile.get().list) pile.drop(id);
  decisions = createDecisions({ asks, notices, clock });
  answers = [];
});

test('a decision belongs to its question: it is made once, and never counts for the next one in its place', async () => {
  const [first, second] = [step('1'), step('2')];
  asks.put(first);
  const deciding = decisions.choose(first, 0);
  assert.equal(decisions.of(first).chosen, 0, 'it is seen at once, wherever the question stands');
  assert.equal(await decisions.choose(first, 0), false);
  asks.put(second);
  assert.equal(decisions.of(second).chosen, null, 'the next one can be answered');
  void decisions.choose(second, 0);
  assert.equal(answers.length, 2);
  answers[0]!.resolve(null);
  assert.equal(await deciding, true);
  assert.deepEqual([decisions.of(first).chosen, decisions.of(second).chosen], [0, 0]);
  await clock.advance(10_000);
  assert.equal(decisions.of(first).chosen, null, 'a question that stays can be decided again');
});

test('what a person brings up again once it was answered can be answered again', async () => {
  const put = () => {
    const question = { ...step('1'), of: whileAsked('task') };
    asks.put(question);
    return question;
  };
  const deciding = decisions.choose(put(), 0);
  assert.equal(decisions.of(put()).chosen, 0);
  asks.drop('task');
  answers[0]!.resolve(null);
  await deciding;
  assert.equal(decisions.of(put()).chosen, null);
});

test('who answered a question that had gone hears whether that counted', async () => {
  const cases: [Refusal, string[]][] = [
    [{ success: false, code: 'approval_not_found' }, ['Your answer didn’t count']],
    [{ success: false, code: 'runner_request_timeout', unclear: true }, []],
    [{ success: false, code: 'approval_native_dialog_cancelled' }, []],
  ];
  const both = cases.flatMap(([refusal, told]) => [true, false].map(isFirst => [refusal, told, isFirst] as const));
  for (const [refusal, told, isFirst] of both) {
    asks.put(step('1'));
    const deciding = decisions.choose(step('1'), 0);
    if (isFirst) asks.drop('task');
    answers.at(-1)!.resolve(refusal);
    assert.equal(await deciding, false);
    // The news of it may come after the answer.
    asks.drop('task');
    assert.deepEqual(
      shown().map(one => (typeof one === 'string' ? one : one.en)),
      told,
      refusal.code,
    );
    for (const { id } of notices.get().list) notices.drop(id);
  }
});

test('a refusal stays with the question, wherever that is shown', async () => {
  asks.put(step('1'));
  const deciding = decisions.choose(step('1'), 0);
  const refusal = { success: false, error: 'The folder is gone.' } as const;
  answers[0]!.resolve(refusal);
  await deciding;
  assert.deepEqual(decisions.of(step('1')), { chosen: null, refusal });
});
