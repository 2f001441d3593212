import assert from 'node:assert/strict';
import test from 'node:test';
import {
  crossChatConfirmationsPath,
  parseAgentTaskListResponse,
  parseTaskNotificationsResponse,
} from './agentTaskContracts.ts';
import { agentTaskPendingFromToolCall, parseAgentTaskPendingConfirmation } from './pendingConfirmation.ts';

const hex = (number: number) => number.toString(16).padStart(32, '0');
const toolCallId = `agent_tool_call_${hex(1)}`;
const task = (number: number, more = {}) => ({
  taskId: `agent_run_${hex(number)}`,
  parentRunId: 'r',
  conversationId: 'c',
  state: 'active',
  ...more,
});

test('a list of tasks keeps what reads, and counts the rest', () => {
  const many = parseAgentTaskListResponse({ agentTasks: Array.from({ length: 501 }, (_, at) => task(at)) });
  assert.equal(many?.tasks.length, 500);
  const mixed = [task(1, { stepCount: 3, news: 1 }), task(1), { taskId: 'x' }, task(2, { pendingConfirmation: 'odd' })];
  const read = parseAgentTaskListResponse({ ok: true, agentTasks: mixed, nextCursor: null, more: 1 });
  assert.deepEqual(
    read?.tasks.map(({ runId, group, stepCount, pendingConfirmation }) => [
      runId,
      group,
      stepCount,
      pendingConfirmation,
    ]),
    [
      ['r', 'running', 3, null],
      ['r', 'running', 0, null],
    ],
  );
  assert.deepEqual(read?.diagnostics, { unknownTopLevelKeys: ['more'], unknownItemKeys: 1, droppedItems: 2 });
  for (const body of [{ agentTasks: [], nextCursor: 'x'.repeat(513) }, { ok: false, agentTasks: [] }, {}, null]) {
    assert.equal(parseAgentTaskListResponse(body), null, JSON.stringify(body));
  }
});

test('each kind of question has its own words and choices', () => {
  const call = { toolCallId, tool: 'x.y', stepKey: 'execute.2', summary: ' Do it ' };
  const bus = parseAgentTaskPendingConfirmation({
    ...call,
    kind: 'step',
    stage: 'running',
    actions: ['approve', 'reject', 'reject'],
    own: 1,
  });
  assert.deepEqual(bus && [bus.kind, bus.summary, bus.actions, 'own' in bus], [
    'command_bus',
    'Do it',
    ['reject'],
    true,
  ]);

  const target = { conversationId: 'c2', title: 'Trip' };
  const send = {
    kind: 'cross_chat_send',
    action: 'send',
    mode: 'message',
    target,
    preview: 'Hi',
    confirmationId: toolCallId,
  };
  const app = { kind: 'app_control', target: ' Notes ', impact: 'Writes' };
  const mcp = {
    kind: 'mcp_call',
    endpointId: 'e',
    endpointName: 'Maps',
    mcpTool: 'route',
    tier: 'write',
    tierSource: 'server',
  };
  const cases: [string, object, string | null][] = [
    ['chat.send', { ...send, tool: 'chat.send' }, 'Trip'],
    ['chat.send', { ...send, tool: 'chat.send', confirmationId: 'agent_tool_call_other' }, null],
    ['app.click', { ...app, tool: 'app.click' }, 'Notes — Writes'],
    ['app.click', { ...app, tool: 'app.type' }, null],
    ['mcp.call', mcp, 'Maps · route'],
    ['mcp.other', mcp, null],
    ['file.write', { kind: 'reconcile_diverged', tool: 'file.write', path: 'a/b.md' }, 'a/b.md'],
  ];
  for (const [tool, confirmation, summary] of cases) {
    const receipt = { toolCallId, tool, stepKey: 'execute.2', lifecycle: 'awaiting_confirmation', confirmation };
    assert.equal(agentTaskPendingFromToolCall(receipt)?.summary ?? null, summary, JSON.stringify(confirmation));
    assert.equal(agentTaskPendingFromToolCall({ ...receipt, stepKey: 'execute.02' }), null);
  }
});

test('reminders of other kinds are no faults', () => {
  const reminder = { id: 'n1', kind: 'run_completed', title: 'Done', createdAt: 'soon', payload: { runId: 'r1' } };
  const read = parseTaskNotificationsResponse({
    notifications: [reminder, { ...reminder, id: 'n2', kind: 'newsletter' }, reminder, { id: 5 }],
  });
  assert.deepEqual(
    read?.notifications.map(one => [one.id, one.createdAt, one.runId, one.body]),
    [['n1', 0, 'r1', '']],
  );
  const { droppedItems, otherKinds } = read!.diagnostics;
  assert.deepEqual([droppedItems, otherKinds], [2, 1]);
});

test('only a whole query for questions between chats is sent', () => {
  const path = '/api/chat/cross-chat/confirmations';
  assert.equal(crossChatConfirmationsPath({ limit: 50, state: 'all' }), `${path}?state=all&limit=50`);
  for (const query of [{ limit: 51 }, { state: 'old' }, { conversationId: 'a/b' }, { limit: '5' }]) {
    assert.equal(crossChatConfirmationsPath(query), null, JSON.stringify(query));
  }
});
