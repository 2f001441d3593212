/**
 * What an agent's task asks before it goes on. Five kinds of question, each with its own facts.
 * The lengths of their words, the forms of each kind's own fields, and the `toolCalls` of a task are assumed.
 */
import {
  defaulted,
  isRecord,
  type JsonRecord,
  list,
  nullable,
  optional,
  own,
  type Read,
  type Reader,
  record,
  to,
} from '../../shared/reading/read.ts';
import { any, bool, is, like, oneOf, text, time } from '../../shared/reading/values.ts';
import { safeCode } from '../fact-forms/forms.ts';

export type AgentTaskDecision = 'approve' | 'reject';

const none = () => null;
const both = (): AgentTaskDecision[] => ['approve', 'reject'];
const words = text(8_000);
const anyWords = text(100_000, 0);
const decisions: Reader<AgentTaskDecision[]> = to(list(oneOf(['approve', 'reject']), 8), given => [...new Set(given)]);
/** Whole again where trimming would leave nothing. */
const trimmed = (value: string) => value.trim() || value;

/** What every question has; where it stands in its task, a receipt tells of the whole call. */
const ASKED = {
  toolCallId: like(/^agent_tool_call_[a-f0-9]{32}$/),
  tool: safeCode,
  stepKey: text(120),
  deadlineAt: defaulted(nullable(time), none),
};
const OWN_WORDS = { summary: defaulted(nullable(anyWords), none), actions: defaulted(decisions, both) };

const commandBus = to(record({ ...ASKED, summary: anyWords, stage: safeCode, actions: decisions }), asked => ({
  ...asked,
  kind: 'command_bus' as const,
  summary: trimmed(asked.summary),
  risk: null,
  // What runs already can only be stopped.
  actions: asked.stage === 'running' ? asked.actions.filter(action => action === 'reject') : asked.actions,
}));
const crossChatSend = to(
  record({
    ...ASKED,
    ...OWN_WORDS,
    kind: is('cross_chat_send'),
    action: safeCode,
    mode: safeCode,
    target: record({ conversationId: text(512), projectId: optional(text(512)), title: text(400, 0) }),
    preview: anyWords,
    rememberable: defaulted(bool, () => false),
  }),
  asked => ({ ...asked, summary: asked.summary?.trim() || asked.target.title, risk: null }),
);
const appControl = to(
  record({ ...ASKED, ...OWN_WORDS, kind: is('app_control'), target: words, impact: words }),
  asked => {
    const [target, impact] = [trimmed(asked.target), trimmed(asked.impact)];
    return { ...asked, target, impact, summary: asked.summary?.trim() || `${target} — ${impact}`, risk: null };
  },
);
const mcpCall = to(
  record({
    ...ASKED,
    tool: is('mcp.call'),
    kind: is('mcp_call'),
    endpointId: text(512),
    endpointName: text(400),
    mcpTool: text(400),
    tier: safeCode,
    tierSource: safeCode,
    impact: defaulted(nullable(anyWords), none),
  }),
  asked => ({ ...asked, summary: `${asked.endpointName} · ${asked.mcpTool}`, risk: null, actions: both() }),
);
const revision = defaulted(any, none);
const reconcileDiverged = to(
  record({
    ...ASKED,
    kind: is('reconcile_diverged'),
    path: text(4_096),
    impact: defaulted(nullable(anyWords), none),
    baseRevision: revision,
    currentRevision: revision,
  }),
  asked => ({ ...asked, summary: asked.path, risk: null, actions: both() }),
);

export type AgentTaskPendingConfirmation = Read<
  typeof commandBus | typeof crossChatSend | typeof appControl | typeof mcpCall | typeof reconcileDiverged
>;

/** Of an entry in the list of tasks. Null leaves the entry itself as it is. */
export function parseAgentTaskPendingConfirmation(value: unknown): AgentTaskPendingConfirmation | null {
  if (!isRecord(value)) return null;
  const kind = own(value, 'kind');
  if (kind === 'cross_chat_send') return crossChatSend(value) ?? null;
  if (kind === 'app_control') return appControl(value) ?? null;
  const asked = commandBus(value);
  return asked ? { ...value, ...asked } : null;
}

/** The newest of a task's calls; what it waits for is among them. */
const MAX_CALLS = 500;

const receipt = record({
  lifecycle: is('awaiting_confirmation'),
  toolCallId: ASKED.toolCallId,
  tool: safeCode,
  stepKey: like(/^execute\.[1-9][0-9]{0,3}$/),
  confirmation: any,
});

/** Of an entry of a task's own `toolCalls`. The question must be about that very call. */
export function agentTaskPendingFromToolCall(value: unknown): AgentTaskPendingConfirmation | null {
  const call = receipt(value);
  if (!call || !isRecord(call.confirmation)) return null;
  const { toolCallId, tool, stepKey } = call;
  const question: JsonRecord = { tool, ...call.confirmation, toolCallId, stepKey };
  if (tool === 'mcp.call') return mcpCall({ ...question, tool }) ?? null;
  if (own(question, 'tool') !== tool) return null;
  const isOfThisCall = own(call.confirmation, 'confirmationId') === toolCallId;
  return (isOfThisCall && crossChatSend(question)) || reconcileDiverged(question) || appControl(question) || null;
}

/** What a task waits for, from its own details: the list of tasks doesn't carry every kind of question. */
export function agentTaskPendingFromDetail(body: unknown): AgentTaskPendingConfirmation | null {
  const holder = isRecord(body) ? body.agentTask : null;
  const calls = isRecord(holder) ? own(holder, 'toolCalls') : null;
  if (!Array.isArray(calls)) return null;
  for (const call of calls.slice(-MAX_CALLS).reverse()) {
    const pending = agentTaskPendingFromToolCall(call);
    if (pending) return pending;
  }
  return null;
}
