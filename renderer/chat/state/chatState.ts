import type { AssistantMessageOrigin } from '../../../core-adapter/conversation-facts/messages/assistantRunMessageOrigin.ts';
import type {
  AssistantMessageProvenance,
  ContentProvenanceFact,
} from '../../../core-adapter/conversation-facts/messages/contentProvenance.ts';
import type { StableChatMessage } from '../../../core-adapter/conversation-facts/messages/messageStability.ts';
import { ANSWERED } from '../../../core-adapter/conversation-facts/progress/waitingUser.ts';
import type { AssistantRunFollowUp } from '../../../core-adapter/fact-forms/assistantRunTerminalParts.ts';
import type {
  PresentedAssistantRun,
  PresentedAssistantRunMessage,
} from '../../../core-adapter/run-stream/presentMessage.ts';
import type { ChatSendAnswer } from '../../../window-contract/requests/chat.ts';
import type { Refusal } from '../../state/bridge.ts';
import { isRunning, type LiveRun } from './liveRun.ts';

type OfWindow<Key extends keyof PresentedAssistantRunMessage> = PresentedAssistantRunMessage[Key];

/** A message as it is listed: Core's, or one that Core has not stored yet, with fewer facts. */
export interface ChatMessage extends StableChatMessage {
  readonly role?: string;
  readonly origin?: AssistantMessageOrigin;
  readonly content?: string;
  readonly messageId?: string;
  readonly conversationSeq?: number;
  readonly runId?: string | null;
  readonly clientMessageId?: string;
  readonly chatPresentationRunId?: string;
  readonly durableRun?: PresentedAssistantRun;
  readonly assistantArtifact?: OfWindow<'assistantArtifact'>;
  readonly deviceSummaryAfterStop?: OfWindow<'deviceSummaryAfterStop'>;
  readonly contentProvenance?: AssistantMessageProvenance;
  /** Of whatever the run wrote. */
  readonly runProvenance?: readonly ContentProvenanceFact[];
  readonly uiComponentFacts?: OfWindow<'uiComponentFacts'>;
  readonly uiComponentStates?: OfWindow<'uiComponentStates'>;
  readonly followUps?: readonly AssistantRunFollowUp[];
  /** As they were presented, each at least with a name. */
  readonly attachments?: readonly unknown[];
}

/** Why a message is back in the composer. */
export type SendProblem = Pick<
  ChatSendAnswer,
  'error' | 'errorCode' | 'quotaRefusal' | 'retryAt' | 'unsettled' | 'wasStopped' | 'attachment' | 'markdownChunk'
>;

export interface Chat {
  readonly messages: readonly ChatMessage[];
  /** The messages were read at least once. */
  readonly isLoaded: boolean;
  readonly isLoading: boolean;
  readonly failure: Refusal | null;
  readonly hasOlder: boolean;
  readonly isLoadingOlder: boolean;
  readonly runs: ReadonlyMap<string, LiveRun>;
  readonly problem: SendProblem | null;
}

export const EMPTY_CHAT: Chat = {
  messages: [],
  isLoaded: false,
  isLoading: false,
  failure: null,
  hasOlder: false,
  isLoadingOlder: false,
  runs: new Map(),
  problem: null,
};

/** The way of an answer that rests on pages of the web. */
export const SEARCH_ROUTE = 'web_search';

/** The run that still goes on, the newest one where there are several. */
export const runningIn = ({ runs }: Chat): LiveRun | null => [...runs.values()].findLast(isRunning) ?? null;

export const isWaitingForUser = (run: LiveRun | null): boolean => Boolean(run?.turn?.waitingUser);

export const isAsking = (run: LiveRun): boolean => ANSWERED.has(run.turn?.waitingUser?.reason ?? '');

/** That an answer could not be stopped matters only for as long as it goes on. */
export const problemOf = (chat: Chat): SendProblem | null =>
  chat.problem?.errorCode === 'not_stopped' && runningIn(chat) === null ? null : chat.problem;

/** What was asked, where its message is held. */
export function questionOf({ messages, runs }: Chat, runId: string | null | undefined): string {
  const questionId = runs.get(runId ?? '')?.run?.clientMessageId;
  const asked = messages.findLast(
    // What was added while it was being answered is no question of its own.
    one => one.role === 'user' && one.origin?.kind !== 'interjection' && (one.runId === runId || one.id === questionId),
  );
  return asked?.content ?? '';
}

/** Runs that ended before their reply was stored: what they had written is to be read from Core. */
export function unwrittenReplies(messages: readonly ChatMessage[]) {
  const replied = new Set(messages.filter(({ role }) => role === 'assistant').map(({ runId }) => runId));
  return messages.flatMap(({ role, runId, durableRun: run, timestamp }) => {
    const isMissing =
      role === 'user' && runId && run && !run.pending && run.status !== 'succeeded' && !replied.has(runId);
    if (!isMissing) return [];
    const id = run.assistantMessageId ? { messageId: run.assistantMessageId } : {};
    return [{ ...id, runId, role: 'assistant', content: '', timestamp, durableRun: run }];
  });
}
