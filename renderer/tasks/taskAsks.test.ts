import assert from 'node:assert/strict';
import test from 'node:test';
import { APPROVAL_REVIEW_TYPE } from '../../core-contracts/approvals/values.ts';
import { settle } from '../../shared/testClock.ts';
import type { Ask } from '../page/slots.ts';
import { createFakeApi } from '../testing/fakeApi.ts';
import { createTaskAsks } from './taskAsks.ts';
import type { ListedTask } from './taskList.ts';

const DIGEST = 'd'.repeat(64);
const toolCallId = `agent_tool_call_${'1'.repeat(32)}`;
const called = { toolCallId, stepKey: 'execute.2', deadlineAt: null, risk: null, actions: ['approve', 'reject'] };
const waiting = (of: object): ListedTask => ({
  ...({ taskId: 't', conversationId: 'c', runId: 'r', group: 'awaiting_confirmation', updatedAt: null } as ListedTask),
  pendingConfirmation: null,
  ...of,
});

function deskOf(answers: Record<string, () => unknown>) {
  const fake = createFakeApi({ 'core:commandBusRequest': () => ({ success: false, status: 404 }), ...answers });
  const cards = new Map<string, Ask>();
  const listed = { now: null as readonly ListedTask[] | null };
  const asks = createTaskAsks({
    api: fake.api,
    again: async () => listed.now,
    asks: { put: card => void cards.set(card.id, card), drop: id => void cards.delete(id) },
  });
  return { ...fake, asks, listed, card: () => cards.get('task:t') };
}

test('a question that the list of tasks leaves out is read from the task itself, and again when that failed', async () => {
  const lost = { success: false, code: 'network', status: 0 };
  let found: object = lost;
  const pendingConfirmation = {
    ...called,
    kind: 'mcp_call',
    tool: 'mcp.call',
    summary: 'Calendar · add',
    mcpTool: 'add',
    impact: 'Adds it.',
    endpointName: 'Calendar',
  };
  const { asks, asked, card } = deskOf({
    'agentTasks:lookupTask': () => found,
    'agentTasks:confirm': () => ({ success: true, status: 200, payload: null }),
  });
  asks.show([waiting({})]);
  assert.equal(card(), undefined, 'no card grows while it is read');
  await settle();
  assert.deepEqual(card()?.choices, []);
  found = { success: true, agentTask: {}, pendingConfirmation };
  asks.show([waiting({})]);
  await settle();
  assert.deepEqual(
    [card()?.question, card()?.about].map(one => (one as { en?: string }).en ?? one),
    ['Use add of “Calendar”?', 'Adds it.'],
  );
  assert.equal(await card()!.choices[0]!.run(), null);
  assert.deepEqual(asked.at(-1), ['agentTasks:confirm', 't', toolCallId, { decision: 'approve' }]);
  const shown = card();
  asks.show([waiting({ updatedAt: '2026-01-02T00:00:00Z' })]);
  await settle();
  assert.equal(card(), shown, 'a card that is being read stays');
  asks.show([]);
  assert.equal(card(), undefined);
});

test('a command is shown as it would really run, whatever its summary says', async () => {
  const review = {
    type: APPROVAL_REVIEW_TYPE,
    kind: 'agent_tool_call',
    id: toolCallId,
    action: 'desktop.run_command',
    actionLabel: { zh: '运行命令', en: 'Run a command' },
    object: null,
    directory: '/trip',
    destination: null,
    recoverable: 'not_recoverable',
    recoverableNote: null,
    executionMode: 'm',
    fullParamsDigest: DIGEST,
    fullParams: { params: { command: 'rm -r notes' } },
    expandRequired: false,
    aiNote: null,
    binding: { paramsDigest: DIGEST, executionMode: 'm', target: '', policyVersion: 'p', bindingDigest: DIGEST },
  };
  const { asks, asked, card } = deskOf({
    'core:commandBusRequest': () => ({ success: true, status: 200, payload: { ok: true, review } }),
    'agentTasks:confirm': () => ({ success: true, status: 200, payload: null }),
  });
  const summary = 'Lists the notes';
  const asksFor = { ...called, kind: 'command_bus', tool: 'device.act', stage: 'waiting', summary };
  asks.show([waiting({ pendingConfirmation: asksFor })]);
  const early = await card()!.choices[0]!.run();
  assert.equal(early?.code, 'approval_review_stale', 'who has read only the summary has not seen the command');
  await settle();
  const about = { zh: 'rm -r notes\n位置：/trip', en: 'rm -r notes\nFolder: /trip' };
  assert.deepEqual([card()?.question, card()?.about], [review.actionLabel, about]);
  assert.equal(await card()!.choices[0]!.run(), null);
  const decision = { decision: 'approve', reviewDigest: DIGEST };
  assert.deepEqual(asked.at(-1), ['agentTasks:confirm', 't', toolCallId, decision], 'for no other command');
  const { of } = card()!;
  const next = { ...asksFor, toolCallId: `agent_tool_call_${'2'.repeat(32)}` };
  asks.show([waiting({ pendingConfirmation: next })]);
  assert.notEqual(card()!.of, of, 'the next step is another question, whatever it says');
});

test('credits that may have been given are looked for before any are given again', async () => {
  const { asks, asked, listed, card } = deskOf({
    'agentTasks:extendBudget': () => ({ success: false, status: 0, payload: null, unclear: true }),
    'agentTasks:cancelTask': () => ({ success: false, status: 0, payload: null, unclear: true }),
  });
  asks.show([waiting({ group: 'budget_paused', budget: { limitCredits: 100, spentCredits: 100 } })]);
  const give = () => card()!.choices[0]!.run();
  assert.equal((await give())?.unclear, true);
  listed.now = [];
  assert.equal(await give(), null, 'the task goes on');
  assert.equal(asked.filter(([channel]) => channel === 'agentTasks:extendBudget').length, 1);
  // Somebody gave them on the phone.
  listed.now = [waiting({ group: 'running' })];
  assert.equal((await card()!.choices[1]!.run())?.success, false, 'a task that goes on was not stopped');
});
