import {
  type AssistantRunQuotaRefusal,
  assistantRunQuotaResumeAt,
} from '../../../core-adapter/account/quotaRefusal.ts';
import { WORDLESS } from '../../page/saidByCore.ts';
import { sentences } from '../../words/sentences.ts';
import type { SendProblem } from '../state/chatState.ts';
import { errorWords } from '../state/errorWords.ts';
import type { Speech } from '../state/lines.ts';

const OFFLINE: ReadonlySet<unknown> = new Set([
  'core_unreachable',
  'conversation_ended',
  'authentication_changed',
  'assistant_run_unreadable',
]);

function quotaWords(refusal: AssistantRunQuotaRefusal, speech: Speech): string {
  const { t, language } = speech;
  const { code, exhausted } = refusal;
  const isWeek = exhausted === 'week' || code === 'credit_week_exhausted';
  const what = code === 'plan_tier_required' ? t.quotaTier : isWeek ? t.quotaWeek : t.quotaWindow;
  const at = assistantRunQuotaResumeAt(refusal);
  if (!at) return what;
  const isSoon = Date.parse(at) - Date.now() < 20 * 3_600_000;
  const when = new Date(at).toLocaleString(language, {
    ...(!isSoon && { weekday: 'long' }),
    hour: 'numeric',
    minute: '2-digit',
  });
  return sentences([what, t.quotaAgain(when)], speech);
}

const TOO_MANY: ReadonlySet<unknown> = new Set(['http_429', 'client_rate_limit_backoff']);

/** Why a message is back in the field. */
export function problemWords(problem: SendProblem, speech: Speech): string {
  const { error, errorCode, unsettled, wasStopped, quotaRefusal, retryAt, markdownChunk, attachment } = problem;
  const { t, language } = speech;
  if (quotaRefusal !== undefined) return quotaWords(quotaRefusal as AssistantRunQuotaRefusal, speech);
  // It went in parts, of which the person knows nothing.
  if (markdownChunk) return t.messageTooLong;
  if (errorCode === 'not_stopped') return t.notStopped;
  if (errorCode === 'auth_required') return t.signInAgain;
  const isTooMuch = retryAt || TOO_MANY.has(errorCode);
  // Then the question whether it arrived is refused, too.
  if (unsettled && !isTooMuch) return t.notSure;
  if (wasStopped) return t.stoppedUnheard;
  if (OFFLINE.has(errorCode)) return t.notSentOffline;
  const message = WORDLESS.test(error ?? '') ? null : error;
  const why = errorWords({ code: attachment?.code ?? errorCode, message }, language);
  if (isTooMuch) {
    // Whole minutes, and none too early.
    const at = new Date(Math.ceil((retryAt ?? 0) / 60_000) * 60_000);
    const when = retryAt ? t.sendAgainAt(at.toLocaleTimeString(language, { timeStyle: 'short' })) : t.sendAgainSoon;
    return t.notSentBecause(sentences([why ?? t.tooManyRequests, when], speech));
  }
  if (attachment?.name) return t.fileNotTaken(attachment.name, why ?? '');
  return why ? t.notSentBecause(why) : t.notSent;
}
