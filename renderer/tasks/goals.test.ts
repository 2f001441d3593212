import assert from 'node:assert/strict';
import test from 'node:test';
import { settle, TestClock } from '../../shared/testClock.ts';
import type { Run } from '../../stand-ins/core/runs/run.ts';
import { openRecords } from '../../stand-ins/core/server/records.ts';
import { openGoals } from '../../stand-ins/core/tasks/goals.ts';
import type { IpcAnswer } from '../../window-contract/requests/request.ts';
import type { Ask, OngoingWork } from '../page/slots.ts';
import { createFakeApi } from '../testing/fakeApi.ts';
import { createGoals } from './goals.ts';

function opened() {
  const clock = new TestClock();
  const run = {
    run: { runId: 'run-1', conversationId: 'c', clientMessageId: 'm', createdAt: new Date(clock.now()).toISOString() },
    script: 'goal',
    asked: { userText: '/goal', attachments: [] },
  } as unknown as Run;
  const core = openGoals({ records: openRecords(undefined), clock, runs: { of: () => [run] } });
  const { taskId } = core.in('c', 'u')[0]!;
  const detail = (): IpcAnswer => {
    const { item: _, ...rest } = core.get(taskId, 'u')!;
    return { success: true, payload: { ok: true, ...rest } };
  };
  const { api, answers } = createFakeApi({
    'core:continuousTaskGet': detail,
    'core:continuousTaskControl'(_, asked) {
      const { action, expectedRevision } = asked as { action: 'stop'; expectedRevision: number };
      if (core.get(taskId, 'u')!.task.revision !== expectedRevision) return { success: false, status: 409 };
      const eventId = core.act(taskId, action);
      const { task } = core.get(taskId, 'u')!;
      return { success: true, payload: { ok: true, action, outcome: 'applied', eventId, taskId, task } };
    },
    'core:continuousTaskInterject'(_, said) {
      core.act(taskId, 'interject', said);
      return { success: true, payload: {} };
    },
  });
  const cards = new Map<string, Ask>();
  const lines = new Map<string, OngoingWork>();
  const goals = createGoals({
    api,
    clock,
    isVisible: () => true,
    AnswerField: () => null,
    asks: { put: one => void cards.set(one.id, one), drop: id => void cards.delete(id) },
    now: { put: one => void lines.set(one.id, one), drop: id => void lines.delete(id) },
  });
  const card = () => [...cards.values()][0];
  const line = () => [...lines.values()][0];
  return {
    clock,
    core,
    goals,
    taskId,
    answers,
    detail,
    card,
    line,
    list: () => goals.listed(core.in('c', 'u')),
    choose: (at: number) => card()!.choices[at]!.run(),
  };
}

test('a goal asks on its chat whenever it needs the person, and is a line there while it goes on', async () => {
  const { clock, card, line, list, choose, goals, taskId } = opened();
  list();
  await settle();
  assert.deepEqual([card()!.choices.length, line()], [2, undefined]);
  assert.equal(await choose(0), null);
  assert.deepEqual([card(), line()!.progress], [undefined, [0, 3]]);
  // Nobody looks at its chat.
  await clock.advance(60_000);
  assert.equal(card()!.question, 'Where do you want to stay?');
  assert.equal(await choose(1), null);
  await clock.advance(60_000);
  assert.equal(await choose(0), null);
  await clock.advance(60_000);
  assert.equal(await choose(0), null);
  assert.deepEqual([card(), line(), goals.get().get(taskId)!.task.endedReason], [undefined, undefined, 'criteria_met']);
});

test('what the person did not see is refused, a stop counts at any time, and a late answer takes nothing back', async () => {
  const { core, card, line, list, goals, taskId, answers, detail } = opened();
  list();
  await settle();
  const first = detail();
  core.act(taskId, 'confirm_criteria');
  const old = card()!;
  assert.equal((await old.choices[0]!.run())?.status, 409);
  assert.deepEqual([card(), line()!.chat], [undefined, 'c']);
  answers['core:continuousTaskGet'] = () => first;
  await goals.read(taskId);
  assert.equal(card(), undefined);
  answers['core:continuousTaskGet'] = detail;
  const reading = (then: 'pause' | 'resume' | 'stop') => () => {
    const answer = detail();
    core.act(taskId, then);
    answers['core:continuousTaskGet'] = detail;
    return answer;
  };
  // It changes again before it can be stopped, or ends by itself.
  answers['core:continuousTaskGet'] = reading('pause');
  assert.equal(await goals.control(taskId, 'pause'), null);
  answers['core:continuousTaskGet'] = reading('resume');
  assert.equal(await goals.control(taskId, 'stop'), null);
  assert.equal(line(), undefined);
});

test('a card asks anew when it would mean something else, and an answer counts for the question that it was given to', async () => {
  const { clock, core, card, list, choose, taskId, answers, detail } = opened();
  list();
  await settle();
  const [criterion] = core.get(taskId, 'u')!.task.criteria.items;
  const changed = () => JSON.parse(JSON.stringify(detail()).replaceAll(criterion!.text, 'All is booked')) as IpcAnswer;
  const old = card()!;
  answers['core:continuousTaskGet'] = changed;
  await clock.advance(60_000);
  assert.match(JSON.stringify(card()!.about), /All is booked/);
  assert.notEqual(card()!.of, old.of);
  assert.equal((await old.choices[0]!.run())?.success, false, 'who pressed it had read the old one');
  assert.equal(await choose(0), null);

  await clock.advance(60_000);
  const question = card()!;
  core.act(taskId, 'interject', { text: 'The old harbour', clientMessageId: 'phone' });
  assert.equal((await question.choices[1]!.run())?.success, false);
  assert.deepEqual(
    core.get(taskId, 'u')!.interjections.map(one => one.text),
    ['The old harbour'],
  );
});
