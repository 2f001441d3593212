/** What a live session asks the person for, such as the camera of their phone, while a run goes on in a chat. */
import { liveConsentRoutes } from '../../core-contracts/approvals/liveConsentRoutes.ts';
import { normalizeVeskPermissionGuidanceEvent } from '../../core-contracts/approvals/permissionGuidance.ts';
import {
  buildScopedLiveSurfaceStreamUrl,
  buildVeskPermissionDecisionPayload,
  normalizeVeskUsePermissionDecisionRecord,
} from '../../core-contracts/approvals/permissionRecords.ts';
import { PASS_DECISION_KINDS } from '../../core-contracts/domains/policy/veskUse.ts';
import { firstUsable, words } from '../../shared/reading/loose.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import type { LiveConsentNews } from '../../window-contract/requests/permissions.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';
import type { FollowStream } from '../shared/core-requests/followedStream.ts';
import { relayedAnswer } from '../shared/core-requests/relayedAnswer.ts';
import type { RoutePort } from '../shared/core-requests/routeBridge.ts';

const SETTLED: readonly string[] = ['succeeded', 'failed', 'blocked', 'cancelled'];
/** Somebody else has answered, or nobody waits for it any more. */
const OVER: readonly number[] = [404, 409, 410];
const HIGH_RISKS: readonly string[] = ['high', 'critical'];
const ANSWERED_KEPT = 200;

/** Readers make up an id where there is none: nobody could be answered by that. */
const sentId = firstUsable('guidanceId id', words);
const sentEventId = firstUsable('eventId', words);
const guidanceIdOf = (message: unknown) =>
  isRecord(message) && own(message, 'type') === 'vesk_live_preview.guidance_event' ? sentId(message) : undefined;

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
type Decided = { success: true; isGranted: boolean } | Refusal;
interface Asked {
  news: LiveConsentNews;
  eventId: string | undefined;
  isHighRisk: boolean;
  /** What a yes would allow: the same guidance may come to ask for something else. */
  subject: string;
  /** Whoever answers again meanwhile waits for the first answer: it counts. */
  deciding?: Promise<Decided>;
}

export function createLiveConsents({ follow, request, tell, confirmHighRisk }: LiveConsentsOptions) {
  const followed = new Map<string, Followed>();
  const asked = new Map<string, Asked>();
  /** A line that was lost and comes back tells all again. */
  const answered = new Set<string>();
  const keyOf = (guidanceId: string, eventId: string | undefined) => JSON.stringify([guidanceId, eventId ?? null]);
  function noteAnswered(key: string) {
    answered.add(key);
    if (answered.size > ANSWERED_KEPT) answered.delete(answered.values().next().value!);
  }
  /** Core has no live sessions: nobody asks again until somebody else signs in. */
  let isOff = false;

  const drop = (guidanceId: string) => {
    const question = asked.get(guidanceId);
    if (!question) return;
    asked.delete(guidanceId);
    tell({ ...question.news, question: null });
  };

  function hear(chat: string, message: unknown) {
    const guidanceId = guidanceIdOf(message);
    if (guidanceId === undefined) return;
    const event = normalizeVeskPermissionGuidanceEvent(message);
    // The same guidance that asks for nothing any more was answered elsewhere.
    if (!event) return drop(guidanceId);
    const { status, consentKinds, riskLevel, highRiskGate, occurredAt } = event;
    const text = event.message ?? highRiskGate?.reason ?? '';
    if (SETTLED.includes(status)) return drop(guidanceId);
    const eventId = isRecord(message) ? sentEventId(message) : undefined;
    if (answered.has(keyOf(guidanceId, eventId))) return;
    const isHighRisk =
      Boolean(highRiskGate) || HIGH_RISKS.includes(riskLevel) || consentKinds.includes('high_risk_automation');
    const since = Date.parse(occurredAt ?? '') || 0;
    const news = { guidanceId, chat, question: { words: text, kinds: consentKinds, since } };
    const subject = JSON.stringify([text, consentKinds, isHighRisk]);
    const held = asked.get(guidanceId);
    const deciding = held?.subject === subject ? held.deciding : undefined;
    asked.set(guidanceId, { news, eventId, isHighRisk, subject, ...(deciding && { deciding }) });
    tell(news);
  }

  function dropAllOf(chat: string) {
    for (const [guidanceId, question] of asked) if (question.news.chat === chat) drop(guidanceId);
  }
  function endOf(chat: string) {
    followed.get(chat)?.end();
    followed.delete(chat);
    dropAllOf(chat);
  }

  /** The question is gone, or another one has come in its place. */
  const notAsked = (guidanceId: string): Refusal => ({
    success: false,
    code: asked.has(guidanceId) ? 'live_consent_changed' : 'live_consent_over',
  });

  async function answer(
    guidanceId: string,
    { news, eventId, isHighRisk, subject }: Asked,
    isAllowed: boolean,
  ): Promise<Decided> {
    const isStillAsked = () => asked.get(guidanceId)?.subject === subject;
    const confirmed = isAllowed && isHighRisk ? await confirmHighRisk(news.question?.words ?? '') : isAllowed;
    if (confirmed === null) return { success: false, code: 'native_confirmation_unavailable' };
    if (!isStillAsked()) return notAsked(guidanceId);
    const decision = confirmed ? 'granted' : 'denied'; // assumed
    const body = buildVeskPermissionDecisionPayload(guidanceId, decision, eventId ?? guidanceId);
    const given = await request('POST', liveConsentRoutes.decide.path(), body);
    if (OVER.includes(given.status)) {
      if (isStillAsked()) drop(guidanceId);
      return notAsked(guidanceId);
    }
    if (!given.ok) return { ...relayedAnswer(given), success: false };
    // Core may know better than the person, and says why. It may as well repeat what it was told.
    const ruling = isRecord(given.data) ? own(given.data, 'decision') : undefined;
    const isRepeated = isRecord(ruling) && own(ruling, 'decision') === decision;
    const ruled = isRepeated ? undefined : normalizeVeskUsePermissionDecisionRecord(ruling);
    if (confirmed && ruled && !PASS_DECISION_KINDS.has(ruled.decision)) {
      return { success: false, code: 'live_consent_blocked', error: ruled.reason ?? '' };
    }
    noteAnswered(keyOf(guidanceId, eventId));
    if (isStillAsked()) drop(guidanceId);
    return { success: true, isGranted: confirmed };
  }

  return {
    /** Hears each event of a run that goes on. */
    observeRunEvent(chat: string, { runId }: { runId: string }) {
      const held = followed.get(chat);
      if (held) return void held.runs.add(runId);
      if (isOff) return;
      const runs = new Set([runId]);
      const end = follow(buildScopedLiveSurfaceStreamUrl(undefined, { conversationId: chat }), {
        onMessage: message => hear(chat, message),
        // Nobody asks again at each event of a run: the next run does.
        onRefused({ status }) {
          isOff ||= status === 404;
          followed.get(chat)?.end();
          dropAllOf(chat);
        },
      });
      followed.set(chat, { runs, end });
    },
    /** It ended, was stopped, or can't be followed any more. */
    runLeft(chat: string, runId: string) {
      const held = followed.get(chat);
      if (held?.runs.delete(runId) && held.runs.size === 0) endOf(chat);
    },
    sessionEnded() {
      for (const chat of [...followed.keys()]) endOf(chat);
      answered.clear();
      isOff = false;
    },
    /** For a page that came later. */
    waiting: (): LiveConsentNews[] => [...asked.values()].map(({ news }) => news),
    async decide(guidanceId: string, isAllowed: boolean): Promise<{ success: true } | Refusal> {
      const question = asked.get(guidanceId);
      if (!question) return notAsked(guidanceId);
      const isFirst = !question.deciding;
      const deciding = (question.deciding ??= answer(guidanceId, question, isAllowed).finally(() => {
        const now = asked.get(guidanceId);
        if (now?.deciding === deciding) delete now.deciding;
      }));
      const end = await deciding;
      if (!end.success) return end;
      // Nobody is told that their no counted where something was allowed.
      return isFirst || end.isGranted === isAllowed
        ? { success: true }
        : { success: false, code: 'live_consent_decided' };
    },
  };
}
