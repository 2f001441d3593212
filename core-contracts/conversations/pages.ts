/**
 * Pages of a conversation as Core answers them. Members that no list names pass as they came, except on the page itself
 * and in its route decisions.
 */
import {
  asSent,
  exact,
  ifReads,
  isRecord,
  list,
  nullable,
  optional,
  type Read,
  type Reader,
  record,
  refuse,
} from '../../shared/reading/read.ts';
import { bool, count, int, is, object, text, time } from '../../shared/reading/values.ts';
import { AssistantRunV1 } from '../assistant-run/answers.ts';
import { type AssistantRunRouteDecision, assistantRunId, routeDecisionPayload } from '../assistant-run/events.ts';

export const AssistantConversationMessageV1 = asSent(
  record({
    messageId: assistantRunId,
    /** Counts through the whole conversation. */
    conversationSeq: count,
    role: text(64),
    content: text(undefined, 0),
    createdAt: time,
    runId: optional(nullable(assistantRunId)),
    artifactCard: optional(nullable(object)),
  }),
);
export type AssistantConversationMessageV1 = Read<typeof AssistantConversationMessageV1>;

export type AssistantConversationRouteDecisionV1 = AssistantRunRouteDecision & { runId: string };
export const AssistantConversationRouteDecisionV1: Reader<AssistantConversationRouteDecisionV1> = (value, issues) => {
  if (!isRecord(value)) return refuse(issues);
  const { runId, ...payload } = value;
  const ofRun = assistantRunId(runId, issues);
  const decision = routeDecisionPayload(payload, issues);
  return ofRun && decision ? { runId: ofRun, ...decision } : undefined;
};

const page = {
  ok: is(true),
  conversationId: assistantRunId,
  messages: list(AssistantConversationMessageV1),
  hasMoreMessages: bool,
  /** Where the next older page ends; that message is not in it. */
  beforeConversationSeq: nullable(count),
  limit: int(1),
};

export const AssistantConversationHydrateV1 = exact({
  ...page,
  runs: list(AssistantRunV1),
  routeDecisions: optional(list(AssistantConversationRouteDecisionV1)),
  autoTitle: ifReads(asSent(record({ value: text() }))),
});
export const AssistantConversationHistoryV1 = exact({
  ...page,
  /** An older Core sent such pages without facts of their runs. */
  runs: optional(list(AssistantRunV1)),
  routeDecisions: optional(list(AssistantConversationRouteDecisionV1)),
});
