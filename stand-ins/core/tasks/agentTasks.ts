/** The tasks of a person's runs as Core lists them, their questions, and what it reminds of. */
import {
  ASSISTANT_AGENT_TASK_PROJECTION_TYPE,
  type AssistantAgentStepLifecycle,
} from '../../../core-contracts/run-step-facts/agent-task/agentTask.ts';
import { BACKGROUND_TASK_TYPE } from '../../../core-contracts/tasks/backgroundTask.ts';
import type { CONTINUOUS_TASK_CONTROL_ACTIONS } from '../../../core-contracts/tasks/continuousTask.ts';
import { agentTaskRoutes } from '../../../core-contracts/tasks/routes.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { isOver, type Run } from '../runs/run.ts';
import { notFound, ok, refuse, serve } from '../server/handlers.ts';
import { toldSubtask } from './subtasks.ts';
import { CONNECTOR_CALL } from './taskQuestions.ts';

const STATES: Readonly<Record<string, string>> = {
  'agent.task.budget_confirmation_required': 'awaiting_budget_confirmation',
  'agent.task.budget_extended': 'active',
  'agent.step.started': 'active',
};
const GROUPS: Readonly<Record<string, string>> = {
  active: 'running',
  awaiting_confirmation: 'awaiting_confirmation',
  awaiting_budget_confirmation: 'budget_paused',
  succeeded: 'completed',
};
const LIFECYCLES: Readonly<Record<string, AssistantAgentStepLifecycle>> = {
  'agent.step.started': 'running',
  'agent.step.completed': 'succeeded',
  'agent.step.failed': 'failed',
};
const record = (value: unknown): JsonRecord => (isRecord(value) ? value : {});

/** The task of a run; null when it has none. */
function taskOf({ run, asked, events }: Run) {
  const facts = events.filter(one => own(one.payload, 'phase') === 'agent' && own(one.payload, 'taskId'));
  const first = facts[0];
  if (!first) return null;
  let state = 'active';
  let budget: unknown = null;
  let terminalCode: unknown = null;
  let toolCallId: string | null = null;
  let isConnector = false;
  const steps = new Map<string, JsonRecord>();
  for (const { payload, createdAt } of facts) {
    const stepId = String(own(payload, 'stepId'));
    const confirmation = record(own(payload, 'confirmation'));
    const asks = own(confirmation, 'toolCallId');
    if (typeof asks === 'string') isConnector = own(confirmation, 'toolStepId') === CONNECTOR_CALL;
    state = stepId === 'agent.task.finished' ? String(own(payload, 'state')) : (STATES[stepId] ?? state);
    if (typeof asks === 'string') state = 'awaiting_confirmation';
    toolCallId = typeof asks === 'string' ? asks : STATES[stepId] ? null : toolCallId;
    budget = own(payload, 'budget') ?? budget;
    terminalCode = own(payload, 'terminalCode') ?? terminalCode;
    const step = record(own(payload, 'step'));
    const lifecycle = LIFECYCLES[stepId];
    if (!lifecycle) continue;
    const { stepKey } = step;
    const held = steps.get(String(stepKey));
    steps.set(String(stepKey), {
      ...step,
      lifecycle,
      inputSummary: step['title'],
      outputRefs: [],
      usageKnown: true,
      costMicroUsd: own(payload, 'costMicroUsd') ?? null,
      failureCode: own(payload, 'failureCode') ?? null,
      startedAt: lifecycle === 'running' ? createdAt : (held?.['startedAt'] ?? createdAt),
      completedAt: lifecycle === 'running' ? null : createdAt,
      durationMs: own(payload, 'durationMs') ?? null,
    });
  }
  if (isOver(run) && !['succeeded', 'cancelled', 'failed'].includes(state)) state = run.status;
  const taskId = String(own(first.payload, 'taskId'));
  return {
    taskId,
    state,
    budget,
    terminalCode,
    toolCallId,
    isConnector,
    steps: [...steps.values()],
    startedAt: first.createdAt,
    title: asked.userText.trim().slice(0, 400),
    run,
  };
}
type Task = NonNullable<ReturnType<typeof taskOf>>;

const isEnded = ({ state }: Task) =>
  !['active', 'awaiting_confirmation', 'awaiting_budget_confirmation'].includes(state);
const beside = (task: Task) => ({
  budget: task.budget ?? { limitCredits: 200, spentCredits: 0 },
  remainingExtensionCredits: 500,
  deadlineAt: new Date(Date.parse(task.startedAt) + 3_600_000).toISOString(),
  terminalCode: task.terminalCode,
  continuable: isEnded(task) && task.state !== 'succeeded',
  startedAt: task.startedAt,
});

const projection = (task: Task) => ({
  agentTask: {
    type: ASSISTANT_AGENT_TASK_PROJECTION_TYPE,
    taskId: task.taskId,
    parentRunId: task.run.runId,
    conversationId: task.run.conversationId,
    projectId: 'project-none',
    state: task.state,
    planId: 'plan-1',
    policyVersion: 'p1',
    usageUnknownAttempts: 0,
    continuesTaskId: null,
    steps: task.steps,
    ...beside(task),
    pausedAt: isEnded(task) || task.state === 'active' ? null : task.run.updatedAt,
    terminalAt: isEnded(task) ? task.run.updatedAt : null,
    plan: null,
    ...(task.state === 'awaiting_confirmation' && task.isConnector && { toolCalls: [connectorCall(task)] }),
  },
});

/** As it stands beside the chat while it goes on. */
function toldBeside({ taskId, state, steps, startedAt, title: goal, run }: Task): JsonRecord {
  const { stepKey, title, lifecycle, attempt = 1 } = steps.at(-1) ?? {};
  const waitsForBudget = state === 'awaiting_budget_confirmation';
  return {
    type: BACKGROUND_TASK_TYPE,
    kind: 'agent_task',
    taskId,
    parentRunId: run.runId,
    state,
    conversationId: run.conversationId,
    spawnedByStepKey: 'agent',
    title: goal,
    status: state === 'active' ? 'running' : 'waiting',
    waitingFor: state === 'active' ? null : waitsForBudget ? 'budget_confirmation' : 'user_confirmation',
    location: 'cloud',
    startedAt,
    updatedAt: run.updatedAt,
    endedAt: null,
    terminalCode: null,
    currentStep: stepKey ? { stepKey, kind: 'execute', title, lifecycle, attempt, progress: null } : null,
    progress: {
      completedSteps: steps.filter(one => one['lifecycle'] === 'succeeded').length,
      plannedExecuteSteps: null,
      toolCallCount: steps.length,
    },
    cost: { spentMicroUsd: 0, limitMicroUsd: 0, usageUnknownAttempts: 0 },
  };
}

/** The list of tasks doesn't carry this kind of question. */
const connectorCall = ({ toolCallId, steps }: Task) => ({
  toolCallId,
  tool: 'mcp.call',
  stepKey: steps.at(-1)?.['stepKey'],
  lifecycle: 'awaiting_confirmation',
  confirmation: {
    kind: 'mcp_call',
    endpointId: 'mcp_runtime_1',
    endpointName: 'Calendar',
    mcpTool: 'events.create',
    tier: 'write',
    tierSource: 'annotations',
    impact: 'Adds “Boat at 9:40” to your calendar.',
  },
});

export function agentTaskHandlers(core: Core) {
  const { accounts, approvals, conversations, records, runs, subtasks, goals, crossChat } = core;
  const seen = records.listed<{ read: true }>('reminders-read');
  const tasksOf = (userId: string) => runs.of(userId).flatMap(run => taskOf(run) ?? []);
  const ofRun = (runId: string, userId: string) => {
    const run = runs.get(runId, userId);
    return run && taskOf(run);
  };

  /** Its review is there as soon as anybody can see the question. */
  function questionOf({ toolCallId, state, steps, isConnector }: Task) {
    if (toolCallId === null || state !== 'awaiting_confirmation') return null;
    const words = isConnector
      ? { object: 'Boat at 9:40', destination: 'Calendar' }
      : { object: 'Hello from the harbour!', destination: 'Trip to the coast' };
    if (!approvals.get(toolCallId)) {
      approvals.ask({
        kind: 'agent_tool_call',
        id: toolCallId,
        action: 'chat.send',
        ...words,
        actionLabel: { zh: '向另一个对话发送消息', en: 'Send a message to another chat' },
        ...(isConnector && { action: 'mcp.call', actionLabel: { zh: '使用连接器', en: 'Use a connector' } }),
      });
    }
    if (isConnector) return null;
    return {
      kind: 'cross_chat_send',
      toolCallId,
      tool: 'chat.send',
      stepKey: steps.at(-1)?.['stepKey'],
      action: 'send',
      mode: 'message',
      preview: words.object,
      rememberable: true,
      deadlineAt: null,
      summary: words.destination,
      target: { conversationId: 'conversation-coast', title: words.destination },
    };
  }

  const listed = (task: Task, userId: string) => ({
    taskId: task.taskId,
    parentRunId: task.run.runId,
    conversationId: task.run.conversationId,
    state: task.state,
    conversationTitle: conversations.get(task.run.conversationId, userId)?.title ?? null,
    currentStep: task.steps.at(-1)?.['title'] ?? null,
    stepCount: task.steps.length,
    ...beside(task),
    updatedAt: task.run.updatedAt,
    pendingConfirmation: questionOf(task),
  });

  return serve(agentTaskRoutes, accounts.signedIn, {
    list({ account: { userId }, values }) {
      const from = Number(values.cursor ?? 0);
      const limit = Number(values.limit ?? 50);
      const all = tasksOf(userId)
        .filter(({ state }) => !values.group || (GROUPS[state] ?? 'failed') === values.group)
        .map(task => listed(task, userId));
      const nextCursor = all.length > from + limit ? String(from + limit) : null;
      return ok({ agentTasks: all.slice(from, from + limit), nextCursor });
    },
    get({ account, values }) {
      const task = tasksOf(account.userId).find(one => one.taskId === values.taskId);
      if (!task) return notFound('agent_task');
      questionOf(task);
      return ok(projection(task));
    },
    ofRun({ account, values }) {
      const task = ofRun(values.runId, account.userId);
      return task ? ok(projection(task)) : notFound('agent_task');
    },
    budget({ account, body, values }) {
      const task = ofRun(values.runId, account.userId);
      if (!task) return notFound('agent_task');
      if (task.state !== 'awaiting_budget_confirmation') {
        return refuse(409, 'agent_task_budget_not_awaiting', 'This task does not wait for a budget.');
      }
      const credits = Number(body['credits']);
      if (body['action'] === 'extend' && credits < 10) {
        const details = { minimumExtensionCredits: 10 };
        return refuse(400, 'agent_task_budget_extension_too_small', 'Add at least 10 credits.', { details });
      }
      const isMore = body['action'] === 'extend';
      runs.answer(values.runId, {
        resolution: isMore ? 'approved' : 'denied',
        with: isMore ? String(credits) : 'cancel',
      });
      return ok(projection({ ...task, state: isMore ? 'active' : 'cancelled' }));
    },
    confirm(request) {
      const { account, body, values } = request;
      const task = tasksOf(account.userId).find(one => one.taskId === values.taskId);
      if (!task || task.toolCallId !== values.toolCallId) return notFound('agent_task_tool_call');
      const decided = approvals.decide(values.toolCallId, request);
      const word = body['decision'] === 'approve' ? 'approve' : 'reject';
      const resolution = word === 'approve' ? 'approved' : 'denied';
      if (decided.status === 200) runs.answer(task.run.runId, { resolution, with: word });
      return decided;
    },
    backgroundTasks({ account, values }) {
      const { conversationId } = values;
      if (!conversations.get(conversationId, account.userId)) return notFound('conversation');
      const told = subtasks.in(conversationId, account.userId).map(toldSubtask);
      const ofRuns = tasksOf(account.userId).filter(one => one.run.conversationId === conversationId && !isEnded(one));
      const tasks = [...goals.in(conversationId, account.userId), ...told, ...ofRuns.map(toldBeside)];
      return ok({ conversationId, tasks });
    },
    continuousTask({ account, values }) {
      const found = goals.get(values.continuousTaskId, account.userId);
      if (!found) return notFound('continuous_task');
      const { task, iterations, interjections } = found;
      return ok({ task, iterations, interjections });
    },
    continuousTaskControl({ account, body, values }) {
      const taskId = values.continuousTaskId;
      const found = goals.get(taskId, account.userId);
      if (!found) return notFound('continuous_task');
      if (found.task.endedAt || body['expectedRevision'] !== found.task.revision) {
        return refuse(409, 'continuous_task_revision_conflict', 'The task has changed meanwhile.');
      }
      const { action } = body;
      const eventId = goals.act(taskId, action as (typeof CONTINUOUS_TASK_CONTROL_ACTIONS)[number]);
      return ok({ action, outcome: 'applied', eventId, taskId, task: goals.get(taskId, account.userId)!.task });
    },
    continuousTaskInterject({ account, body, values }) {
      const taskId = values.continuousTaskId;
      const found = goals.get(taskId, account.userId);
      if (!found) return notFound('continuous_task');
      if (found.task.endedAt) return refuse(409, 'continuous_task_ended', 'The task has ended.');
      const said = { text: String(body['text']), clientMessageId: String(body['clientMessageId']) };
      const interjectionId = goals.act(taskId, 'interject', said).replace('ctevt', 'ctint');
      const runId = found.item.parentRunId;
      return ok({ taskId, interjectionId, delivery: 'next_iteration', runId, replayed: false });
    },
    crossChatConfirmations: ({ account }) => ok({ confirmations: crossChat.pending(account.userId) }),
    crossChatDecision: request => crossChat.decide(request.values.crossChatConfirmationId, request),
    crossChatRules: ({ account }) =>
      ok({ rules: crossChat.rulesOf(account.userId).map(({ userId: _, ...told }) => told) }),
    crossChatRule({ account, values }) {
      const { crossChatRuleId } = values;
      if (!crossChat.rulesOf(account.userId).some(one => one.ruleId === crossChatRuleId)) {
        return notFound('cross_chat_rule');
      }
      crossChat.forget(crossChatRuleId);
      return ok();
    },
    notifications({ account: { userId }, values }) {
      const told = tasksOf(userId)
        .filter(task => task.state !== 'active')
        .slice(0, Number(values.limit ?? 50))
        .map(task => {
          const { run, state, taskId } = task;
          const kind = isEnded(task)
            ? 'run_completed'
            : state === 'awaiting_confirmation'
              ? 'confirmation_required'
              : 'task_paused';
          const id = `reminder.${taskId}.${kind}`;
          const title = conversations.get(run.conversationId, userId)?.title ?? '';
          const about = { conversationId: run.conversationId, runId: run.runId, taskId };
          return { id, kind, title, read: seen.get(id) !== undefined, createdAt: run.updatedAt, payload: about };
        });
      return ok({ notifications: told, unread: told.filter(one => !one.read).length });
    },
    notificationRead({ values }) {
      seen.put(values.notificationId, { read: true });
      return ok();
    },
  });
}
