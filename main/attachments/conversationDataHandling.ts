/** What happens to the files of a conversation, as Core said a moment ago. */
import {
  type ConversationDataHandling,
  readConversationDataHandling,
} from '../../core-adapter/attachments/dataHandling.ts';
import { attachmentRoutes } from '../../core-contracts/attachments/routes.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../shared/deadline.ts';
import type { FetchJsonOptions, JsonAnswer } from '../shared/core-requests/fetchJson.ts';

const FRESH_MS = 60_000;
/** A message waits for it, as long as for the files themselves. */
const TIMEOUT_MS = 30_000;
const HELD_MAX = 64;

export interface ConversationDataHandlingOptions {
  bffBaseUrl: string;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  /** The empty text when nobody is signed in. */
  userToken(): string;
  clock?: Clock;
}

export type ConversationDataHandlings = ReturnType<typeof createConversationDataHandlings>;

export function createConversationDataHandlings(options: ConversationDataHandlingOptions) {
  const { bffBaseUrl, fetchJson, userToken, clock = systemClock } = options;
  const held = new Map<string, { facts: ConversationDataHandling | null; freshUntil: Deadline }>();

  return {
    /** Null when Core has no word on it. Rejects while it does not answer: nobody knows then whether a file may leave. */
    async of(conversationId: string): Promise<ConversationDataHandling | null> {
      const token = userToken();
      const path = attachmentRoutes.dataHandling.pathOrNull({ conversationId });
      if (token === '' || path === null) return null;
      const key = JSON.stringify([token, conversationId]);
      const known = held.get(key);
      if (known && timeLeft(clock, known.freshUntil) > 0) return known.facts;
      held.delete(key);
      const headers = { Accept: 'application/json', Authorization: `Bearer ${token}` };
      const answer = await fetchJson(bffBaseUrl + path, { headers, timeoutMs: TIMEOUT_MS });
      const { status } = answer;
      if (status >= 500 || status === 408 || status === 429) throw new Error(`No data handling (HTTP ${status}).`);
      const facts = answer.ok ? readConversationDataHandling(answer.data, { conversationId }) : null;
      held.set(key, { facts, freshUntil: deadlineIn(clock, FRESH_MS) });
      for (const oldest of held.keys()) {
        if (held.size <= HELD_MAX) break;
        held.delete(oldest);
      }
      return facts;
    },
    /** For the end of the session. */
    clear: (): void => held.clear(),
  };
}
