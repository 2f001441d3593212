/** A conversation as a list or a header shows it, read from Core's record of it. */
import {
  CONVERSATION_CREATED_BY_KINDS,
  CONVERSATION_VESK_DISPATCH_STATES,
  CREATED_BY_KIND,
} from '../../../core-contracts/conversation-facts/conversationMetadata.ts';
import {
  ASSISTANT_VESK_NAME_MAX,
  DELEGATION_ID,
  NAMED_AGENT_ID,
} from '../../../core-contracts/conversation-facts/messages.ts';
import {
  ifReads,
  isRecord,
  type JsonRecord,
  nullable,
  or,
  orNull,
  type Read,
  type Reader,
  record,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { bool, count, is, like, oneOf, text } from '../../../shared/reading/values.ts';
import { flag } from '../../fact-forms/forms.ts';

export { CONVERSATION_CREATED_BY_KINDS, CONVERSATION_VESK_DISPATCH_STATES };

const anyText = text(Number.POSITIVE_INFINITY, 0);
const filledText = text();
const isFilled = (value: string) => value.trim() !== '';
const agentId = like(NAMED_AGENT_ID);
const agentName = where(text(ASSISTANT_VESK_NAME_MAX), isFilled);
/** An instant in milliseconds since the epoch. */
const instant = where(to(filledText, Date.parse), Number.isFinite);

const createdBy = record({
  // What the user began needs no mention.
  kind: where(like(CREATED_BY_KIND), kind => kind !== 'user'),
  veskId: ifReads(agentId),
  veskName: ifReads(nullable(agentName)),
  veskDeleted: ifReads(bool),
});
export type ConversationCreatedBy = Read<typeof createdBy>;
export const parseConversationCreatedBy: Reader<ConversationCreatedBy> = createdBy;

/** The named agent that began the conversation; null when it was somebody else. */
export function delegatingVeskOf(by: ConversationCreatedBy | null | undefined) {
  if (by?.kind !== 'vesk') return null;
  const deleted = by.veskDeleted === true;
  return { veskId: by.veskId ?? null, veskName: (!deleted && by.veskName?.trim()) || null, deleted };
}

const dispatch = to(
  record({
    kind: is('vesk'),
    veskId: orNull(agentId),
    veskName: orNull(to(agentName, name => name.trim())),
    veskDeleted: flag,
    delegationId: orNull(like(DELEGATION_ID)),
    state: oneOf(CONVERSATION_VESK_DISPATCH_STATES),
    dispatchedAt: or(instant, 0),
  }),
  ({ kind: _, ...fact }) => (fact.veskDeleted ? { ...fact, veskId: null, veskName: null } : fact),
);
export type ConversationVeskDispatch = Read<typeof dispatch>;
export const parseConversationVeskDispatch: Reader<ConversationVeskDispatch> = dispatch;

/** What is not true, or not known, is left out. */
export interface ConversationViewState {
  pinned?: true;
  pinnedAt?: number;
  lastSeenAt?: number;
  unread?: true;
}

/** How the user keeps the conversation. The first source that says anything of a fact decides it, also with null. */
export function projectConversationViewState(...sources: unknown[]): ConversationViewState {
  const told = (key: string) =>
    sources.map(source => (isRecord(source) ? source[key] : undefined)).find(value => value !== undefined);
  const view: ConversationViewState = {};
  const [pinnedAt, lastSeenAt] = [instant(told('pinnedAt')), instant(told('lastSeenAt'))];
  if (told('pinned') === true) {
    view.pinned = true;
    if (pinnedAt !== undefined) view.pinnedAt = pinnedAt;
  }
  if (lastSeenAt !== undefined) view.lastSeenAt = lastSeenAt;
  if (told('unread') === true) view.unread = true;
  return view;
}

export interface ConversationSummary extends ConversationViewState {
  id: string;
  label: string;
  titleSource: 'user' | 'auto' | null;
  metadataVersion?: number;
  projectId: string | null;
  /** Milliseconds since the epoch, 0 when not known. */
  createdAt: number;
  updatedAt: number;
  messageCount: number;
  messageCountKnown: boolean;
  lastMessage?: string;
  createdBy?: ConversationCreatedBy;
  veskDispatch?: ConversationVeskDispatch;
}

/** The label of a conversation without a title. */
export const UNTITLED_CONVERSATION = 'New conversation';
const titleSource = orNull(oneOf(['user', 'auto']));
const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {});

/** Null without a conversation's id, or when the metadata is that of another conversation. */
export function projectConversationSummary(value: unknown): ConversationSummary | null {
  const source = recordOf(value);
  const metadata = source.metadata === undefined ? source : recordOf(source.metadata);
  const id = filledText(source.conversationId);
  if (id === undefined || (metadata.conversationId ?? id) !== id) return null;

  const title = anyText(metadata.title) ?? anyText(recordOf(source.autoTitle).value) ?? '';
  const timeOf = (key: string) => instant(filledText(metadata[key]) ?? source[key]);
  const createdAt = timeOf('createdAt') ?? 0;
  const messageCount = count(source.messageCount) ?? count(metadata.messageCount);
  const metadataVersion = count(metadata.version);
  const lastMessage = anyText(source.lastMessagePreview);
  const createdBy = parseConversationCreatedBy(metadata.createdBy) ?? parseConversationCreatedBy(source.createdBy);
  const veskDispatch =
    parseConversationVeskDispatch(source.veskDispatch) ?? parseConversationVeskDispatch(metadata.veskDispatch);
  return {
    id,
    label: isFilled(title) ? title : UNTITLED_CONVERSATION,
    titleSource: titleSource(metadata.titleSource),
    ...(metadataVersion !== undefined && { metadataVersion }),
    projectId: anyText(metadata.projectId) ?? null,
    createdAt,
    updatedAt: timeOf('updatedAt') ?? createdAt,
    messageCount: messageCount ?? 0,
    messageCountKnown: messageCount !== undefined,
    ...(lastMessage !== undefined && { lastMessage }),
    ...(createdBy && { createdBy }),
    ...(veskDispatch && { veskDispatch }),
    ...projectConversationViewState(metadata, source),
  };
}
