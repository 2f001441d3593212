/** The personal agent of an account and the tasks that it keeps. What Core answers is taken whole, or refused whole. */
import type { AssistantRunStatus } from '../../core-contracts/assistant-run/values.ts';
import { NAMED_AGENT_ID } from '../../core-contracts/conversation-facts/messages.ts';
import {
  PERSONAL_ASSISTANT_SCHEMA,
  PERSONAL_TASK_SCHEMA,
  personalTaskRoutes,
} from '../../core-contracts/knowledge/agentRoutes.ts';
import { SCOPE_ID } from '../../core-contracts/knowledge/memory.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { sameJson } from '../../shared/json.ts';
import { exact, isRecord, type JsonRecord, list, nullable, own, type Read, where } from '../../shared/reading/read.ts';
import { bool, digest, id, int, is, like, object, oneOf, text } from '../../shared/reading/values.ts';
import { reduceAssistantRunStateOnce } from '../run-stream/assistantRunReducer.ts';
import { type AssistantRunState, createAssistantRunState } from '../run-stream/state/runState.ts';

const agentId = like(NAMED_AGENT_ID);
const identifier = like(SCOPE_ID);
const date = where(text(), value => !Number.isNaN(Date.parse(value)));

const profile = exact({
  schema: is(PERSONAL_ASSISTANT_SCHEMA),
  id: agentId,
  contextId: id('context'),
  product: is('veskbrell'),
  name: where(text(80), value => value.trim() !== ''),
  lifecycle: oneOf(['enabled', 'paused', 'archived']),
  revision: int(1),
  createdAt: date,
  updatedAt: date,
});
export type PersonalAgentProfile = Readonly<Read<typeof profile>>;

export function parsePersonalAgentProfile(value: unknown): PersonalAgentProfile | null {
  if (value === null) return null;
  const read = profile(value);
  if (!read) throw new Error('personal_assistant_contract_invalid');
  return Object.freeze(read);
}

const binding = exact({
  schema: is(PERSONAL_TASK_SCHEMA),
  id: id('personal_task'),
  agentId,
  contextId: id('context'),
  conversationId: identifier,
  projectId: nullable(identifier),
  goalDigest: digest,
  disposition: oneOf(['tracking', 'closed', 'archived']),
  revision: int(1, 2_147_483_647),
  runLinks: list(exact({ assistantRunId: identifier }), 1, 1),
  createdAt: date,
  updatedAt: date,
});
const projection = exact({ binding, goalText: text(200_000, 0), facts: object, timeline: object });

export interface PersonalTask {
  binding: Read<typeof binding>;
  goalText: string;
  /** Of the run that works on it. */
  state: AssistantRunState;
}

/** What a page is told of it: the state of a run is large, and only read here. */
export type ToldPersonalTask = Omit<PersonalTask, 'state'> & { status: AssistantRunStatus | null };
export function toldPersonalTask({ binding, goalText, state }: PersonalTask): ToldPersonalTask {
  const runId = binding.runLinks[0]?.assistantRunId ?? '';
  return { binding, goalText, status: state.runs.get(runId)?.status ?? null };
}

const invalidTask = () => new Error('personal_task_contract_invalid');

export function parsePersonalTaskProjection(value: unknown): PersonalTask {
  const read = projection(value);
  if (!read) throw invalidTask();
  const { binding, goalText, facts, timeline } = read;
  const { conversationId, runLinks } = binding;
  const runOf = (holder: JsonRecord) => {
    const run = own(holder, 'run');
    const isIts =
      isRecord(run) && run['runId'] === runLinks[0]?.assistantRunId && run['conversationId'] === conversationId;
    if (!isIts) throw invalidTask();
    return run;
  };
  if (!sameJson(runOf(facts), runOf(timeline))) throw invalidTask();
  const begun = createAssistantRunState(conversationId);
  const known = reduceAssistantRunStateOnce(begun, { type: 'runResponse', source: 'get', body: facts });
  return { binding, goalText, state: reduceAssistantRunStateOnce(known, { type: 'eventsPage', body: timeline }) };
}

const taskList = exact({ ok: is(true), schema: is(PERSONAL_TASK_SCHEMA), tasks: list(object, 50), more: bool });

export function parsePersonalTaskList(value: unknown): { tasks: PersonalTask[]; more: boolean } {
  const read = taskList(value);
  if (!read) throw invalidTask();
  return { tasks: read.tasks.map(parsePersonalTaskProjection), more: read.more };
}

/** A run is made as a task of the agent that is named, or as an ordinary one. */
export function personalTaskCreateTransport(
  execution: unknown,
  agentId?: string | null,
): { path: string; body: unknown } {
  if (agentId === undefined || agentId === null) return { path: runRoutes.create.path(), body: execution };
  if (!NAMED_AGENT_ID.test(agentId)) throw new Error('personal_task_input_invalid');
  return { path: personalTaskRoutes.create.path(), body: { agentId, execution } };
}

/** What is told of the run that was made, whether or not it is a task. */
export function createdRunFacts(answer: unknown): unknown {
  const task = isRecord(answer) && !isRecord(answer['run']) ? own(answer, 'task') : null;
  const timeline = isRecord(task) ? own(task, 'timeline') : null; // assumed
  return isRecord(timeline) ? { ok: true, run: timeline['run'], events: timeline['events'] } : answer;
}

export interface PersonalAgentCapability {
  enabled: boolean;
  reason?: string | null;
}

/** The routes of the one personal agent. Those of several named agents are other ones. */
export const isPersonalAgentPath = (path: string): boolean => /^\/(?:v1|api)\/personal-agent(?:[/?]|$)/.test(path);

/** The capability, when Core says that this account has no personal agent. */
export const personalAgentBlocked = <C extends PersonalAgentCapability>(capability: C | null | undefined): C | null =>
  capability?.enabled === false ? capability : null;

export const personalAgentDisabledResult = (reason?: string | null) => ({
  success: false as const,
  error: 'The Personal Agent is not enabled for this account.',
  code: 'personal_agent_disabled',
  status: 403,
  deferred: true,
  disabled: true,
  ...(reason && { reason }),
});
