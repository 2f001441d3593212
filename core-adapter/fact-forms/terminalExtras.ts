/**
 * The one reading of what a newer Core adds to the fact that ends a run. Every pinned parse of such a fact goes through
 * it: the keys are taken off before, and the caller puts back what read. A value that does not read is dropped alone.
 */
import {
  ASSISTANT_RUN_CLOSURE_KINDS,
  ASSISTANT_RUN_CLOSURE_REASON,
  ASSISTANT_RUN_TERMINAL_REPLY_KEYS,
  ASSISTANT_RUN_TERMINAL_REPLY_MAX_LENGTH,
  ASSISTANT_RUN_TERMINAL_REPLY_OPTIONAL_KEYS,
  ASSISTANT_RUN_TERMINAL_REPLY_SHAPES,
  ASSISTANT_RUN_TERMINAL_REPLY_SOURCES,
} from '../../core-contracts/assistant-run/terminal.ts';
import { withhold } from '../../shared/reading/pinned.ts';
import {
  isRecord,
  type JsonRecord,
  list,
  optional,
  or,
  orNull,
  own,
  type Read,
  readable,
  record,
  to,
  where,
} from '../../shared/reading/read.ts';
import { any, int, like, object, oneOf, text } from '../../shared/reading/values.ts';
import { isAssistantRunTerminalEventType } from './assistantRunStatus.ts';
import {
  type AssistantAgentCompletionFacts,
  type AssistantRunBindFolderNeed,
  type AssistantRunCancelledExtras,
  readAssistantRunBindFolderNeed,
  terminalPayload,
  withholdAssistantRunCancelledExtras,
  withholdAssistantRunFailureFacts,
  withholdAssistantRunTerminalCompletion,
  withPayload,
} from './assistantRunTerminalParts.ts';

export const ASSISTANT_RUN_TERMINAL_ADDITIVE_KEYS = ['reply', 'delivery', 'closure'] as const;

const replyKeys: ReadonlySet<string> = new Set([
  ...ASSISTANT_RUN_TERMINAL_REPLY_KEYS,
  ...ASSISTANT_RUN_TERMINAL_REPLY_OPTIONAL_KEYS,
]);
const reply = to(
  where(object, value => Object.keys(value).every(key => replyKeys.has(key))),
  record({
    messageId: text(512),
    length: int(1, ASSISTANT_RUN_TERMINAL_REPLY_MAX_LENGTH),
    replyShape: oneOf(ASSISTANT_RUN_TERMINAL_REPLY_SHAPES),
    replySource: optional(oneOf(ASSISTANT_RUN_TERMINAL_REPLY_SOURCES)),
  }),
);
/** The message in which a run's reply was stored. */
export type AssistantRunTerminalReply = Read<typeof reply>;
export const readAssistantRunTerminalReply = orNull(reply);

const reason = like(ASSISTANT_RUN_CLOSURE_REASON);
const lines = or(readable(text(400), { keep: 16 }), []);
const closure = record({
  kind: oneOf(ASSISTANT_RUN_CLOSURE_KINDS),
  reasons: to(list(reason, 8), reasons => [...new Set(reasons)]),
  unverified: lines,
  missing: lines,
  models: or(readable(record({ model: text(512), calls: int(1), provider: orNull(reason) }), { keep: 8 }), []),
  completedSteps: orNull(int(0, 9_999)),
});
/** Core's account of what a run did and did not do. */
export type AssistantRunClosure = Read<typeof closure>;
export const readAssistantRunClosure = orNull(closure);

export const hasAssistantRunTerminalReply = (event: unknown): boolean => {
  const payload = terminalPayload(event);
  return payload !== null && ASSISTANT_RUN_TERMINAL_ADDITIVE_KEYS.some(key => Object.hasOwn(payload, key));
};

export function withholdAssistantRunTerminalReply<Event>(event: Event): {
  event: Event;
  reply?: AssistantRunTerminalReply;
  closure?: AssistantRunClosure;
  dropped?: true;
} {
  if (!hasAssistantRunTerminalReply(event)) return { event };
  const { rest, held, dropped } = withhold(terminalPayload(event)!, { reply, closure, delivery: any });
  return {
    event: withPayload(event, rest),
    ...(held.reply && { reply: held.reply }),
    ...(held.closure && { closure: held.closure }),
    ...(dropped.length > 0 && { dropped: true }),
  };
}

const folderKeys = { bindFolder: any, folderAutoCreate: object, folderAutoCreateUnavailable: object };

const succeededPayload = (event: unknown): JsonRecord | null =>
  isRecord(event) && event.type === 'run_succeeded' ? terminalPayload(event) : null;

export const hasAssistantRunSucceededFolderFacts = (event: unknown): boolean => {
  const payload = succeededPayload(event);
  return payload !== null && Object.keys(folderKeys).some(key => own(payload, key) !== undefined);
};

export interface AssistantRunTerminalExtras<Event> {
  /** The event as the pinned contract knows it. */
  event: Event;
  cancelled: AssistantRunCancelledExtras | null;
  reply?: AssistantRunTerminalReply;
  closure?: AssistantRunClosure;
  /** As it came. */
  delivery?: unknown;
  failure?: JsonRecord;
  bindFolder?: AssistantRunBindFolderNeed;
  folderAutoCreate?: JsonRecord;
  folderAutoCreateUnavailable?: JsonRecord;
  completionFacts?: AssistantAgentCompletionFacts;
  completionCounts?: Record<string, number>;
  runState?: JsonRecord;
  /** A reply, closure or completion was there and did not read. */
  dropped?: true;
}

export function withholdAssistantRunTerminalExtras<Event>(input: Event): AssistantRunTerminalExtras<Event> {
  const payload = terminalPayload(input);
  if (!payload) return { event: input, cancelled: null };

  let event = input;
  let folder: { bindFolder?: unknown; folderAutoCreate?: JsonRecord; folderAutoCreateUnavailable?: JsonRecord } = {};
  if (hasAssistantRunSucceededFolderFacts(input)) {
    const { rest, held } = withhold(payload, folderKeys);
    event = withPayload(input, rest);
    folder = held;
  }
  const { bindFolder: need, ...folderAutoCreate } = folder;
  const bindFolder = readAssistantRunBindFolderNeed(need);

  const { event: complete, dropped: completionDropped, ...completion } = withholdAssistantRunTerminalCompletion(event);
  const delivery = own(payload, 'delivery');
  const { event: replied, dropped: replyDropped, ...replyAndClosure } = withholdAssistantRunTerminalReply(complete);
  const { event: failed, ...failure } = withholdAssistantRunFailureFacts(replied);
  const { event: rest, extras } = withholdAssistantRunCancelledExtras(failed);
  return {
    event: rest,
    cancelled: extras,
    ...replyAndClosure,
    ...(delivery === undefined ? {} : { delivery }),
    ...failure,
    ...(bindFolder && { bindFolder }),
    ...folderAutoCreate,
    ...completion,
    ...((completionDropped || replyDropped) && { dropped: true }),
  };
}

/** The payload of the run's last terminal fact, in its durable or its projected form. */
function lastTerminalPayload(events: readonly unknown[]): unknown {
  for (let at = events.length - 1; at >= 0; at--) {
    const event = events[at];
    if (!isRecord(event)) continue;
    const type = typeof event.type === 'string' ? event.type : event.eventType;
    if (isAssistantRunTerminalEventType(type)) return event.payload;
  }
  return null;
}

export function assistantRunTerminalReplyOf(events: readonly unknown[]): AssistantRunTerminalReply | null {
  const payload = lastTerminalPayload(events);
  return isRecord(payload) ? readAssistantRunTerminalReply(payload.reply) : null;
}

export function assistantRunTerminalClosureOf(events: readonly unknown[]): AssistantRunClosure | null {
  const payload = lastTerminalPayload(events);
  return isRecord(payload) ? readAssistantRunClosure(payload.closure) : null;
}
