/** Who wrote a message when it was neither the user here nor this chat's assistant, and what was shared from elsewhere. */
import {
  ADMISSION_DECISION_ID,
  ASSISTANT_INTERJECTION_MESSAGE_ORIGIN_KEYS,
  ASSISTANT_MESSAGE_ORIGIN_KINDS,
  ASSISTANT_MESSAGE_RELAY_MODES,
  ASSISTANT_MESSAGE_RELAY_TOOLS,
  ASSISTANT_VESK_DELEGATION_MODES,
  ASSISTANT_VESK_NAME_MAX,
  DELEGATION_ID,
  NAMED_AGENT_ID,
  SOURCE_ID,
} from '../../../core-contracts/conversation-facts/messages.ts';
import { either, exact, nullable, optional, type Read, where } from '../../../shared/reading/read.ts';
import { bool, code, is, like, oneOf, text } from '../../../shared/reading/values.ts';
import { tolerant } from '../../fact-forms/forms.ts';
import { withMessageFacts, withoutMessageKeys } from '../../fact-forms/messageExtras.ts';

export {
  ASSISTANT_INTERJECTION_MESSAGE_ORIGIN_KEYS,
  ASSISTANT_MESSAGE_ORIGIN_KINDS,
  ASSISTANT_MESSAGE_RELAY_MODES,
  ASSISTANT_MESSAGE_RELAY_TOOLS,
  ASSISTANT_VESK_DELEGATION_MODES,
  ASSISTANT_VESK_NAME_MAX,
};

const identifier = code(512);

const agent = where(
  exact({
    kind: is('agent'),
    runId: identifier,
    conversationId: optional(identifier),
    taskId: optional(identifier),
    mode: optional(oneOf(ASSISTANT_MESSAGE_RELAY_MODES)),
    tool: optional(oneOf(ASSISTANT_MESSAGE_RELAY_TOOLS)),
    /** The chat it came from belongs to a named agent, and the user cannot open it. */
    sourceUnavailable: optional(is(true)),
  }),
  it => it.conversationId !== undefined || it.sourceUnavailable === true,
);
const interjection = exact({ kind: is('interjection'), clientMessageId: identifier, targetRunId: identifier });
const vesk = exact({
  kind: is('vesk'),
  veskId: like(NAMED_AGENT_ID),
  delegationId: like(DELEGATION_ID),
  mode: oneOf(ASSISTANT_VESK_DELEGATION_MODES),
  runId: identifier,
  veskName: optional(nullable(text(ASSISTANT_VESK_NAME_MAX))),
  veskDeleted: optional(bool),
});
const veskSource = exact({
  kind: is('vesk_source'),
  sourceId: like(SOURCE_ID),
  decisionId: like(ADMISSION_DECISION_ID),
});
const anyOrigin = either(agent, interjection, vesk, veskSource);
export type AssistantMessageOrigin = Read<typeof anyOrigin>;

export const parseAssistantMessageOrigin = tolerant(agent);
export const parseAssistantInterjectionMessageOrigin = tolerant(interjection);
export const parseAssistantMessageVeskOrigin = tolerant(vesk);
export const parseAssistantMessageVeskSourceOrigin = tolerant(veskSource);
export const parseAssistantMessageAnyOrigin = tolerant(anyOrigin);

const share = exact({
  artifactId: identifier,
  artifactVersionId: identifier,
  sourceConversationId: identifier,
  title: optional(text(120)),
  kind: optional(like(/^[a-z][a-z0-9_]{0,63}$/)),
});
export type AssistantMessageArtifactShare = Read<typeof share>;
export const parseAssistantMessageArtifactShare = tolerant(share);

export interface WithheldMessageOrigins<Body> {
  body: Body;
  originsByMessageId: ReadonlyMap<string, AssistantMessageOrigin>;
  sharesByMessageId: ReadonlyMap<string, AssistantMessageArtifactShare>;
  dropped: number;
}

export function withholdConversationMessageOrigins<Body>(body: Body): WithheldMessageOrigins<Body> {
  const originsByMessageId = new Map<string, AssistantMessageOrigin>();
  const sharesByMessageId = new Map<string, AssistantMessageArtifactShare>();
  let dropped = 0;
  const keep = <T>(kept: Map<string, T>, messageId: string | null, read: T | undefined) => {
    if (read !== undefined && messageId !== null) kept.set(messageId, read);
    else dropped++;
  };
  const rest = withoutMessageKeys(body, ['origin', 'artifactShare'], (message, messageId) => {
    if (Object.hasOwn(message, 'origin')) keep(originsByMessageId, messageId, anyOrigin(message.origin));
    if (Object.hasOwn(message, 'artifactShare')) {
      const read = message.role === 'assistant' ? share(message.artifactShare) : undefined;
      keep(sharesByMessageId, messageId, read);
    }
  });
  return { body: rest, originsByMessageId, sharesByMessageId, dropped };
}

export const restoreConversationMessageOrigins = <Message extends { messageId: string }>(
  messages: readonly Message[],
  withheld: Pick<WithheldMessageOrigins<unknown>, 'originsByMessageId' | 'sharesByMessageId'>,
): Message[] =>
  withMessageFacts(messages, messageId => {
    const origin = withheld.originsByMessageId.get(messageId);
    const artifactShare = withheld.sharesByMessageId.get(messageId);
    return (origin || artifactShare) && { ...(origin && { origin }), ...(artifactShare && { artifactShare }) };
  });
