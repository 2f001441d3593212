/** Runs that stop for the person: a task's budget is used up, or something needs their leave. */

import { ask, opening, reply, type Script } from '../runs/script.ts';
import { taskOf } from '../runs/taskScripts.ts';

export const TASK_CREDITS = 20;
export const CONNECTOR_CALL = 'tool.mcp.call';

export const budget: Script = function* (turn) {
  const { fact, attempt, say } = taskOf(turn);
  const limit = { limitCredits: TASK_CREDITS, spentCredits: TASK_CREDITS };
  yield* opening(turn);
  yield fact('agent.task.started', 'started', {
    planId: 'plan-1',
    stepCount: 3,
    budget: { ...limit, spentCredits: 0 },
  });
  yield* attempt(1, 1, null);
  yield fact('agent.task.budget_confirmation_required', 'waiting', { budget: limit });
  const { with: answer = 'cancel' } = yield* ask(turn, 'budget_confirmation', {
    en: 'The budget of this task is used up.',
    zh: '这项任务的预算已用完。',
  });
  const credits = Number(answer);
  if (!credits) {
    yield fact('agent.task.finished', 'completed', { state: 'cancelled', terminalCode: 'user_stopped', budget: limit });
    return yield* reply(say('The task is stopped. The notes are read.', '任务已停止。笔记已经读完。'));
  }
  const more = { ...limit, limitCredits: TASK_CREDITS + credits };
  yield fact('agent.task.budget_extended', 'completed', { budget: more });
  yield* attempt(2, 1, null);
  yield* attempt(3, 1, null);
  yield fact('agent.task.finished', 'completed', { state: 'succeeded', budget: more });
  yield* reply(say('The packing list is written.', '行李清单已写好。'));
};

/** A step that fails in the same way again and again, until somebody stops the task. */
export const stuckScript: Script = function* (turn) {
  const { fact, attempt } = taskOf(turn);
  yield* opening(turn);
  yield fact('agent.task.started', 'started', { planId: 'plan-1', stepCount: 3 });
  yield* attempt(1, 1, null);
  const failed = {
    failureCode: 'agent_step_failed',
    localizedDetail: { en: 'The site of the railway does not answer.', zh: '铁路网站没有响应。' },
  };
  for (let number = 1; number <= 5; number++) yield* attempt(2, number, null, { failed });
  yield { pauseMs: 600_000 };
  yield* reply('…');
};

/** The computer that a step needs is switched off for a while. */
export const awayScript: Script = function* (turn) {
  const { fact, attempt, say } = taskOf(turn);
  yield* opening(turn);
  yield fact('agent.task.started', 'started', { planId: 'plan-1', stepCount: 2 });
  yield* attempt(1, 1, null);
  yield fact('agent.task.paused', 'waiting', { reason: 'executor_offline' });
  yield { pauseMs: 30_000 };
  yield* attempt(2, 1, null);
  yield fact('agent.task.finished', 'completed', { state: 'succeeded' });
  yield* reply(say('The computer came back, and the list is written.', '电脑重新上线，清单已写好。'));
};

export const decision: Script = function* (turn) {
  const { fact, attempt, say } = taskOf(turn);
  yield* opening(turn);
  yield fact('agent.task.started', 'started', { planId: 'plan-1', stepCount: 2 });
  yield* attempt(1, 1, null);
  const toolCallId = turn.id('agent_tool_call', 'send');
  const isConnector = /connector|连接器/.test(turn.text);
  const toolStepId = isConnector ? CONNECTOR_CALL : null;
  yield* attempt(2, 1, null, {
    failed: {
      failureCode: 'confirmation_required',
      confirmation: { toolCallId, kind: null, toolStepId, confirmationId: null },
    },
  });
  const { with: answer } = yield* ask(turn, 'tool_confirmation', {
    en: 'A step of this task needs your leave.',
    zh: '这项任务的一步需要你同意。',
  });
  const isAllowed = answer === 'approve';
  if (isAllowed) yield* attempt(2, 2, null);
  yield fact('agent.task.finished', 'completed', { state: isAllowed ? 'succeeded' : 'cancelled' });
  yield* reply(
    isAllowed ? say('The message is sent.', '消息已发送。') : say('Nothing was sent.', '没有发送任何内容。'),
  );
};

/** An answer that wants to send something to another chat. */
export const relay: Script = function* (turn) {
  const say = (en: string, zh: string) => (turn.chinese ? zh : en);
  yield* opening(turn);
  const { with: answer } = yield* ask(turn, 'tool_confirmation', {
    en: 'A message to another chat needs your leave.',
    zh: '向另一个对话发送消息需要你同意。',
  });
  yield* reply(
    answer === 'approve' ? say('The message is sent.', '消息已发送。') : say('Nothing was sent.', '没有发送任何内容。'),
  );
};
