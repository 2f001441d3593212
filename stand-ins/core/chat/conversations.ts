import type { AssistantRunV1 } from '../../../core-contracts/assistant-run/answers.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { iso } from '../server/accounts.ts';
import type { Records } from '../server/records.ts';

export interface Conversation {
  conversationId: string;
  userId: string;
  title: string | null;
  titleSource: 'user' | 'auto' | null;
  projectId: string | null;
  /** Rises with each change of the title or the project. */
  version: number;
  createdAt: string;
  updatedAt: string;
  messageCount: number;
  lastMessagePreview: string | null;
  pinnedAt: string | null;
  lastSeenAt: string | null;
  /** `cloud`, or `device:` and a node. */
  placement: string;
  /** How many exchanges were made up for it. They are made again at each start, until something is added. */
  madeUp?: number;
  /** The named agent whose conversation it is. */
  veskId?: string;
}

export interface NewMessage {
  messageId: string;
  /** The run that wrote or answered it. */
  runId: string;
  role: 'user' | 'assistant';
  content: string;
  createdAt: string;
  /** Attachments, a card and whatever else Core tells of a message stands beside these. */
  [more: string]: unknown;
}
export interface Message extends NewMessage {
  /** Counts through the whole conversation, from 1. */
  conversationSeq: number;
}

/** Everything that was said, and the runs that the messages name, as an answer tells them. */
export interface History {
  /** In the order of their `conversationSeq`. */
  messages: Message[];
  runs: Record<string, { run: AssistantRunV1; routeDecision: JsonRecord | null }>;
}

export type Conversations = ReturnType<typeof openConversations>;

export function openConversations(of: { records: Records; clock: Clock; makeUp(conversation: Conversation): History }) {
  const { records, clock } = of;
  const conversations = records.listed<Conversation>('conversations');
  const histories = records.single<History>('histories');
  const runs = records.listed<string>('conversation-of-run');
  const deleted = new Set<(conversationId: string) => void>();

  const now = () => iso(clock.now());
  const history = (conversationId: string): History => {
    const kept = histories.get(conversationId);
    if (kept) return kept;
    const conversation = conversations.get(conversationId);
    return conversation?.madeUp ? of.makeUp(conversation) : { messages: [], runs: {} };
  };

  return {
    history,
    put: (conversation: Conversation) => conversations.put(conversation.conversationId, conversation),
    /** Null also for a conversation of somebody else. */
    get(conversationId: string, userId: string): Conversation | null {
      const found = conversations.get(conversationId);
      return found?.userId === userId ? found : null;
    },
    of: (userId: string) =>
      conversations
        .all()
        .filter(one => one.userId === userId && one.veskId === undefined)
        .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1)),

    /** The one that is there, or a new one. Null where the id is somebody else's. */
    create(of: Pick<Conversation, 'conversationId' | 'userId'> & Partial<Conversation>) {
      const { conversationId, userId, title = null, projectId = null, veskId } = of;
      const found = conversations.get(conversationId);
      if (found) return found.userId === userId ? found : null;
      const conversation: Conversation = {
        conversationId,
        userId,
        title,
        titleSource: title ? 'user' : null,
        projectId,
        version: 1,
        createdAt: now(),
        updatedAt: now(),
        messageCount: 0,
        lastMessagePreview: null,
        pinnedAt: null,
        lastSeenAt: null,
        placement: 'cloud',
        ...(veskId !== undefined && { veskId }),
      };
      conversations.put(conversationId, conversation);
      return conversation;
    },

    keepOn(conversationId: string, placement: string) {
      const found = conversations.get(conversationId);
      if (found) conversations.put(conversationId, { ...found, placement });
    },

    agentOf: (conversationId: string): string | null => conversations.get(conversationId)?.veskId ?? null,
    ofRun: (runId: string): string | null => runs.get(runId) ?? null,

    /** Adds a message at the end, or replaces the one with its id. */
    putMessage(conversationId: string, message: NewMessage) {
      const conversation = conversations.get(conversationId);
      if (!conversation) return;
      const held = history(conversationId);
      const { messages } = held;
      const at = messages.findIndex(one => one.messageId === message.messageId);
      const conversationSeq = at < 0 ? (messages.at(-1)?.conversationSeq ?? 0) + 1 : messages[at]!.conversationSeq;
      const next = [...messages];
      next[at < 0 ? messages.length : at] = { ...message, conversationSeq };
      histories.put(conversationId, { ...held, messages: next });
      conversations.put(conversationId, {
        ...conversation,
        messageCount: next.length,
        lastMessagePreview: next.at(-1)!.content.slice(0, 200),
        updatedAt: now(),
      });
    },
    /** Keeps what Core knows of a run of the conversation. A message needs its run here before a page can show it. */
    putRun(run: AssistantRunV1, routeDecision: JsonRecord | null) {
      if (!conversations.get(run.conversationId)) return;
      const held = history(run.conversationId);
      histories.put(run.conversationId, { ...held, runs: { ...held.runs, [run.runId]: { run, routeDecision } } });
      if (runs.get(run.runId) !== run.conversationId) runs.put(run.runId, run.conversationId);
    },
    /** A run of the user's, as a page would tell it. */
    run(runId: string, userId: string): AssistantRunV1 | null {
      const conversationId = runs.get(runId) ?? runId.split('.run.')[0]!;
      const owned = conversations.get(conversationId)?.userId === userId;
      return owned ? (history(conversationId).runs[runId]?.run ?? null) : null;
    },

    delete(conversationId: string) {
      conversations.delete(conversationId);
      histories.delete(conversationId);
      for (const hear of deleted) hear(conversationId);
    },
    /** The runs of a conversation go with it. */
    onDeleted: (hear: (conversationId: string) => void) => void deleted.add(hear),
  };
}
