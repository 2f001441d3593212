/** What a live session asks the person for, such as the camera of their phone, while a run goes on in a chat. */
import { liveConsentRoutes } from '../../core-contracts/approvals/liveConsentRoutes.ts';
import { normalizeVeskPermissionGuidanceEvent } from '../../core-contracts/approvals/permissionGuidance.ts';
import {
  buildScopedLiveSurfaceStreamUrl,
  buildVeskPermissionDecisionPayload,
  normalizeVeskUsePermissionDecisionRecord,
} from '../../core-contracts/approvals/permissionRecords.ts';
import { ASSISTANT_RUN_TERMINAL_EVENTS } from '../../core-contracts/assistant-run/values.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import type { LiveConsentNews } from '../../window-contract/requests/permissions.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';
import type { FollowStream } from '../shared/core-requests/followedStream.ts';
import { relayedAnswer } from '../shared/core-requests/relayedAnswer.ts';
import type { RoutePort } from '../shared/core-requests/routeBridge.ts';

const SETTLED: readonly string[] = ['succeeded', 'failed', 'blocked', 'cancelled'];

export interface LiveConsentsOptions {
  follow: FollowStream;
  request: RoutePort;
  tell(news: LiveConsentNews): void;
  /** Asks once more in a box of the system. Null where nobody may be asked. */
  confirmHighRisk(words: string): Promise<boolean | null>;
}

interface Followed {
  runs: Set<string>;
  end(): void;
}
interface Asked {
  news: LiveConsentNews;
  eventId: unknown;
  isHighRisk: boolean;
}

export function createLiveConsents({ follow, request, tell, confirmHighRisk }: LiveConsentsOptions) {
  const followed = new Map<string, Followed>();
  const asked = new Map<string, Asked>();
  /** Core has no live sessions: nobody asks again until somebody else signs in. */
  let isOff = false;

  const drop = (guidanceId: string) => {
    const question = asked.get(guidanceId);
    if (!question) return;
    asked.delete(guidanceId);
    tell({ ...question.news, question: null });
  };

  function hear(chat: string, message: unknown) {
    const event = normalizeVeskPermissionGuidanceEvent(message);
    if (!event) return;
    const { guidanceId, status, message: words = '', consentKinds, riskLevel, highRiskGate, occurredAt } = event;
    if (SETTLED.includes(status)) return drop(guidanceId);
    const isHighRisk = Boolean(highRiskGate) || riskLevel === 'high' || consentKinds.includes('high_risk_automation');
    const since = Date.parse(occurredAt ?? '') || 0;
    const news = { guidanceId, chat, question: { words, kinds: consentKinds, since } };
    asked.set(guidanceId, { news, eventId: isRecord(message) ? own(message, 'eventId') : null, isHighRisk });
    tell(news);
  }

  function endOf(chat: string) {
    followed.get(chat)?.end();
    followed.delete(chat);
    for (const [guidanceId, question] of asked) if (question.news.chat === chat) drop(guidanceId);
  }

  return {
    /** Hears each event of a run that goes on. */
    observeRunEvent(chat: string, { runId, type }: { runId: string; type: string }) {
      const held = followed.get(chat);
      if (Object.hasOwn(ASSISTANT_RUN_TERMINAL_EVENTS, type)) {
        held?.runs.delete(runId);
        if (held?.runs.size === 0) endOf(chat);
        return;
      }
      if (held) return void held.runs.add(runId);
      if (isOff) return;
      const end = follow(buildScopedLiveSurfaceStreamUrl(undefined, { conversationId: chat }), {
        onMessage: message => hear(chat, message),
        onRefused({ status }) {
          isOff ||= status === 404;
          endOf(chat);
        },
      });
      followed.set(chat, { runs: new Set([runId]), end });
    },
    sessionEnded() {
      for (const chat of [...followed.keys()]) endOf(chat);
      isOff = false;
    },
    /** For a page that came later. */
    waiting: (): LiveConsentNews[] => [...asked.values()].map(({ news }) => news),
    async decide(guidanceId: string, isAllowed: boolean): Promise<{ success: true } | Refusal> {
      const question = asked.get(guidanceId);
      if (!question) return { success: false, code: 'live_consent_over' };
      const confirmed =
        isAllowed && question.isHighRisk ? await confirmHighRisk(question.news.question?.words ?? '') : isAllowed;
      if (confirmed === null) return { success: false, code: 'native_confirmation_unavailable' };
      if (!asked.has(guidanceId)) return { success: false, code: 'live_consent_over' };
      const decision = confirmed ? 'granted' : 'denied'; // assumed
      const body = buildVeskPermissionDecisionPayload(guidanceId, decision, question.eventId ?? guidanceId);
      const answer = await request('POST', liveConsentRoutes.decide.path(), body);
      if (!answer.ok) return { ...relayedAnswer(answer), success: false };
      // Core may know better than the person, and says why.
      const ruled = isRecord(answer.data)
        ? normalizeVeskUsePermissionDecisionRecord(own(answer.data, 'decision'))
        : undefined;
      if (confirmed && ruled?.blocked) return { success: false, code: ruled.decision, error: ruled.reason ?? '' };
      drop(guidanceId);
      return { success: true };
    },
  };
}
