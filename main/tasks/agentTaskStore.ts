/**
 * The agents' tasks as their cards show them, and what the person decides about them. It knows nothing of the platform: who
 * builds it hands in its way to Core, and takes every new view.
 */
import {
  type AssistantRunAgentTaskEvent,
  parseAssistantRunAgentTaskEvent,
} from '../../core-adapter/run-step-facts/agent-task/agentTaskFacts.ts';
import {
  type AssistantAgentTaskParentTerminal,
  type AssistantAgentTaskView,
  applyAssistantAgentTaskPayload,
  isAssistantAgentTaskTerminal,
  mergeAssistantAgentTaskProjection,
  parseAssistantAgentTaskParentTerminal,
  parseAssistantAgentTaskProjection,
  summarizeAssistantRunAgentTask,
} from '../../core-adapter/run-step-facts/agent-task/agentTaskView.ts';
import { isCoreEndpointUnavailable, parseAgentTaskListResponse } from '../../core-adapter/tasks/agentTaskContracts.ts';
import { agentTaskPendingFromDetail } from '../../core-adapter/tasks/pendingConfirmation.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { RUN_STREAM_HEADERS } from '../../core-contracts/run-stream/values.ts';
import { agentTaskRoutes } from '../../core-contracts/tasks/routes.ts';
import { BoundedMap } from '../../shared/boundedMap.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import { int, like } from '../../shared/reading/values.ts';
import type {
  AgentTaskAnswer,
  AgentTaskListAnswer,
  AgentTaskLookup,
  AgentTaskUpdate,
  ConfirmationAnswer,
} from '../../window-contract/requests/agentTasks.ts';
import type { AgentTaskRunFacts } from '../chat/runStreamRelay.ts';
import { noteLoss } from '../shared/platform/lostAnswers.ts';
import { createCrossChat } from './crossChat.ts';
import {
  agentTaskErrorFields,
  confirmationAnswer,
  confirmationBody,
  nestedMember,
  refusedConfirmation,
  type TaskRequest,
} from './taskAnswers.ts';

export interface AgentTaskStoreOptions {
  request: TaskRequest;
  runFacts(sessionId: string, runId: string): AgentTaskRunFacts | null;
  publish(update: AgentTaskUpdate): void;
  log: Pick<Log, 'info'>;
}

/** Fewer facts than an agent's task has at least. */
export const AGENT_TASK_MIN_RUN_EVENTS = 9;
export const RUN_THINKING_SUMMARY_REQUEST_HEADERS = {
  [RUN_STREAM_HEADERS.thinkingSummary.name]: RUN_STREAM_HEADERS.thinkingSummary.value,
};
const TASK_ROUTES: ReadonlySet<unknown> = new Set([null, undefined, '', 'chat_answer', 'project_edit']);
const ENDED: ReadonlySet<unknown> = new Set(['succeeded', 'failed', 'cancelled', 'timed_out']);
/** What is kept of runs that have ended; anything older is read again where it is wanted. */
const KEPT_TIMELINES = 20;
const KEPT_TASKS = 200;
const KEPT_NOTES = 2_000;
const MAX_PAGES = 50;

const agentTaskId = like(/^agent_run_[a-f0-9]{32}$/);
const toolCallId = like(/^agent_tool_call_[a-f0-9]{32}$/);
const isRunId = (value: unknown): value is string => typeof value === 'string' && ID_FORMS.runId.test(value);
const credits = int(1, 1_000_000);

export type AgentTaskStore = ReturnType<typeof createAgentTaskStoreCore>;

export function createAgentTaskStoreCore({ request, runFacts, publish, log }: AgentTaskStoreOptions) {
  const views = new Map<string, AssistantAgentTaskView>();
  /** Of the views, those whose task has ended, the oldest first. */
  const ended = new Set<string>();
  const noTask = new BoundedMap<string, true>(KEPT_NOTES);
  const terminals = new BoundedMap<string, AssistantAgentTaskParentTerminal>(KEPT_NOTES);
  const loads = new Map<string, Promise<AssistantAgentTaskView | null>>();
  const timelines = new BoundedMap<string, readonly unknown[]>(KEPT_TIMELINES);
  const thinkingSummaries = new BoundedMap<string, readonly unknown[]>(KEPT_TIMELINES);
  let generation = 0;
  let lastTolerance = '0:0:0';

  const keyOf = (sessionId: string, runId: string) => `${sessionId}\0${runId}`;
  const noteTerminal = (key: string, terminal: AssistantAgentTaskParentTerminal) => {
    if (!terminals.has(key)) terminals.set(key, terminal);
  };

  function show(sessionId: string, runId: string, next: AssistantAgentTaskView): AssistantAgentTaskView {
    const key = keyOf(sessionId, runId);
    const terminal = terminals.get(key);
    const view = terminal ? { ...next, state: terminal.state, pause: null } : next;
    views.set(key, view);
    noTask.delete(key);
    if (isAssistantAgentTaskTerminal(view)) ended.add(key);
    for (const oldest of ended) {
      if (ended.size <= KEPT_TASKS) break;
      ended.delete(oldest);
      views.delete(oldest);
    }
    const messageId = runFacts(sessionId, runId)?.assistantMessageId;
    publish({ sessionId, runId, ...(messageId !== undefined && { messageId }), agentTask: view });
    return view;
  }

  /**
   * What Core says of the task beside its facts. Its state holds only when nothing has come since it was asked, and never
   * opens what has ended.
   */
  function withProjection(
    held: AssistantAgentTaskView,
    projected: AssistantAgentTaskView,
    isOvertaken: boolean,
  ): AssistantAgentTaskView {
    const { continuable, remainingExtensionCredits } = projected;
    const reopens = isAssistantAgentTaskTerminal(held) && !isAssistantAgentTaskTerminal(projected);
    if (held.taskId === projected.taskId && (isOvertaken || reopens))
      return { ...held, continuable, remainingExtensionCredits };
    return mergeAssistantAgentTaskProjection(held, projected);
  }

  async function readRunEvents(runId: unknown): Promise<readonly unknown[] | null> {
    if (!isRunId(runId)) return null;
    const known = timelines.get(runId);
    if (known) return known;
    const by = generation;
    const events: unknown[] = [];
    for (let page = 0, afterSeq = 0; page < MAX_PAGES; page++) {
      const answer = await request(runRoutes.events.path({ runId, afterSeq }), {
        headers: RUN_THINKING_SUMMARY_REQUEST_HEADERS,
      });
      const read = nestedMember(answer.payload, 'events');
      if (!answer.ok || !Array.isArray(read)) return null;
      events.push(...read);
      const lastSeq = Number(nestedMember(read.at(-1), 'seq')) || 0;
      // A long task has more than one page of them.
      if (lastSeq > afterSeq && lastSeq < (Number(nestedMember(answer.payload, 'run', 'lastSeq')) || 0)) {
        afterSeq = lastSeq;
        continue;
      }
      if (by === generation && ENDED.has(nestedMember(answer.payload, 'run', 'status'))) {
        timelines.set(runId, events);
        const summaries = nestedMember(answer.payload, 'run', 'thinkingSummaries');
        if (Array.isArray(summaries)) thinkingSummaries.set(runId, summaries);
      }
      break;
    }
    return events;
  }

  async function readProjection(path: string): Promise<AssistantAgentTaskView | null> {
    const answer = await request(path);
    return answer.ok ? parseAssistantAgentTaskProjection(answer.payload) : null;
  }

  async function read(sessionId: string, runId: string): Promise<AssistantAgentTaskView | null> {
    const key = keyOf(sessionId, runId);
    const by = generation;
    const held = () => views.get(key) ?? null;
    const before = held();
    const events = await readRunEvents(runId);
    if (by !== generation || !events) return held();
    for (const event of events) {
      const terminal = parseAssistantAgentTaskParentTerminal(event);
      if (terminal?.runId === runId) noteTerminal(key, terminal);
    }
    const summary = summarizeAssistantRunAgentTask(runId, events);
    if (!summary) {
      if (runFacts(sessionId, runId)?.terminal || timelines.has(runId)) noTask.set(key, true);
      return held();
    }
    const newest = () => {
      const live = held();
      const isSame = live?.taskId === summary.taskId;
      const isNewer =
        isSame && (live.lastOrder > summary.lastOrder || (live !== before && live.lastOrder === summary.lastOrder));
      return isNewer ? live : summary;
    };
    let view = newest();
    const { state } = view;
    const isOpenEnd = isAssistantAgentTaskTerminal(view) && state !== 'succeeded';
    if (state === 'awaiting_budget_confirmation' || isOpenEnd) {
      const projected = await readProjection(agentTaskRoutes.ofRun.path({ runId }));
      if (by !== generation) return held();
      const asked = view;
      view = newest();
      if (projected?.taskId === view.taskId) view = withProjection(view, projected, view !== asked);
    }
    return show(sessionId, runId, view);
  }

  function load(sessionId: string, runId: string, { force = false } = {}): Promise<AssistantAgentTaskView | null> {
    const key = keyOf(sessionId, runId);
    const held = views.get(key) ?? null;
    if (!force) {
      if (held && isAssistantAgentTaskTerminal(held)) return Promise.resolve(held);
      if (noTask.has(key)) return Promise.resolve(null);
      if (!held) {
        const facts = runFacts(sessionId, runId);
        if (!facts) return Promise.resolve(null);
        const { route, terminal, lastSeq } = facts;
        if (!TASK_ROUTES.has(route) || (terminal && lastSeq < AGENT_TASK_MIN_RUN_EVENTS)) {
          if (terminal) noTask.set(key, true);
          return Promise.resolve(null);
        }
      }
    }
    const running = loads.get(key);
    if (running) return running;
    const run = read(sessionId, runId)
      .catch(() => views.get(key) ?? null)
      .finally(() => {
        if (loads.get(key) === run) loads.delete(key);
      });
    loads.set(key, run);
    return run;
  }

  function fold(sessionId: string, { runId, payload }: AssistantRunAgentTaskEvent): void {
    const key = keyOf(sessionId, runId);
    const held = views.get(key) ?? null;
    const { stepId } = payload;
    // It only adds to a task that is known: a stream that was taken up again builds that from its timeline.
    if (stepId === 'agent.task.paused' && held?.taskId !== payload.taskId) {
      if (!held) void load(sessionId, runId, { force: true });
      return;
    }
    const next = applyAssistantAgentTaskPayload(held, runId, payload);
    if (next !== held) {
      const stepCount = Math.max(next.stepCount, next.steps.length);
      show(sessionId, runId, stepCount === next.stepCount ? next : { ...next, stepCount });
    }
    if (!held && stepId !== 'agent.task.started') void load(sessionId, runId, { force: true });
  }

  async function decideBudget(sessionId: string, runId: unknown, body: JsonRecord): Promise<AgentTaskAnswer> {
    if (!isRunId(runId)) return { success: false, code: 'assistant_run_query_invalid' };
    const key = keyOf(sessionId, runId);
    if (terminals.has(key)) return { success: false, code: 'agent_task_budget_not_awaiting', status: 409 };
    if (body['action'] === 'extend' && credits(body['credits']) === undefined) {
      return { success: false, code: 'agent_task_budget_request_invalid' };
    }
    const by = generation;
    const asked = views.get(key);
    const answer = await request(agentTaskRoutes.budget.path({ runId }), { method: 'POST', body });
    if (!answer.ok) return agentTaskErrorFields(answer, 'agent_task_budget_failed');
    const projected = parseAssistantAgentTaskProjection(answer.payload);
    if (!projected) {
      // Core has done it, and only told otherwise how the task stands.
      noteLoss();
      return { success: false, code: 'agent_task_projection_invalid' };
    }
    if (by !== generation) return { success: true, agentTask: projected };
    const held = views.get(key);
    const view = held ? withProjection(held, projected, held !== asked) : projected;
    return { success: true, agentTask: show(sessionId, runId, view) };
  }

  async function list(path: string): Promise<AgentTaskListAnswer> {
    const answer = await request(path);
    const { ok, status, payload } = answer;
    if (!ok && isCoreEndpointUnavailable(status)) {
      return { success: false, available: false, code: 'agent_task_list_unavailable', status };
    }
    if (!ok) {
      const { code, error } = agentTaskErrorFields(answer, 'agent_task_list_failed');
      return { success: false, available: true, code, status, ...(error !== undefined && { error }) };
    }
    const read = parseAgentTaskListResponse(payload);
    if (!read) return { success: false, available: true, code: 'agent_task_list_invalid', status };
    const { unknownTopLevelKeys, unknownItemKeys, droppedItems } = read.diagnostics;
    const counts = [unknownTopLevelKeys.length, unknownItemKeys, droppedItems];
    if (counts.join(':') !== lastTolerance) {
      lastTolerance = counts.join(':');
      if (counts.some(Boolean)) log.info('[VeskBrell agent tasks] list contract tolerance', { counts });
    }
    return { success: true, available: true, ...read };
  }

  return {
    get: (sessionId: string, runId: string) => views.get(keyOf(sessionId, runId)) ?? null,
    load,
    /** True when the fact was one of an agent's task, or the end of a run that has one. */
    observe(sessionId: string, event: unknown): boolean {
      const terminal = parseAssistantAgentTaskParentTerminal(event);
      if (terminal) {
        const { runId } = terminal;
        const key = keyOf(sessionId, runId);
        const held = views.get(key);
        if (!held && !loads.has(key)) return false;
        noteTerminal(key, terminal);
        if (held) show(sessionId, runId, held);
        return true;
      }
      const fact = parseAssistantRunAgentTaskEvent(event);
      if (!fact) return false;
      fold(sessionId, fact);
      return true;
    },
    readRunEvents,
    readRunThinkingSummaries: (runId: string) => thinkingSummaries.get(runId) ?? null,
    extendBudget: (sessionId: string, runId: unknown, of: unknown) =>
      decideBudget(sessionId, runId, { action: 'extend', credits: of }),
    cancelTask: (sessionId: string, runId: unknown) => decideBudget(sessionId, runId, { action: 'cancel' }),
    async lookupTask(taskId: unknown): Promise<AgentTaskLookup> {
      const id = agentTaskId(taskId);
      if (id === undefined) return { success: false, code: 'agent_task_not_found' };
      const answer = await request(agentTaskRoutes.get.path({ taskId: id }));
      if (!answer.ok) return agentTaskErrorFields(answer, 'agent_task_lookup_failed');
      const agentTask = parseAssistantAgentTaskProjection(answer.payload);
      return agentTask
        ? { success: true, agentTask, pendingConfirmation: agentTaskPendingFromDetail(answer.payload) }
        : { success: false, code: 'agent_task_projection_invalid' };
    },
    list,
    async confirm(taskId: unknown, callId: unknown, body: unknown): Promise<ConfirmationAnswer> {
      const [task, call] = [agentTaskId(taskId), toolCallId(callId)];
      if (task === undefined || call === undefined) return refusedConfirmation(409, 'agent_task_tool_call_not_found');
      const sent = confirmationBody(isRecord(body) ? body : {});
      if (!sent) return refusedConfirmation(400, 'agent_task_confirmation_request_invalid');
      const path = agentTaskRoutes.confirm.path({ taskId: task, toolCallId: call });
      return confirmationAnswer(await request(path, { method: 'POST', body: sent }));
    },
    ...createCrossChat(request),
    /** Somebody else is signed in, or nobody. */
    clear(): void {
      generation++;
      for (const held of [views, ended, noTask, terminals, loads, timelines, thinkingSummaries]) held.clear();
    },
  };
}
