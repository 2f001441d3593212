import {
  type AssistantRunQuotaRefusal,
  assistantRunQuotaResumeAt,
} from '../../../core-adapter/account/quotaRefusal.ts';
import { Button } from '../../design/Button.tsx';
import { IconButton } from '../../design/IconButton.tsx';
import { CloseIcon } from '../../design/icons.tsx';
import { Notice } from '../../design/Notice.tsx';
import { useStore } from '../../state/createStore.ts';
import { route } from '../../state/stores.ts';
import { commonWords } from '../../words/common.ts';
import { sentences } from '../../words/sentences.ts';
import { useWords } from '../../words/useWords.ts';
import type { SendProblem } from '../state/chatState.ts';
import { errorWords } from '../state/errorWords.ts';
import type { Speech } from '../state/lines.ts';
import { chats } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';

const OFFLINE: ReadonlySet<unknown> = new Set(['core_unreachable', 'conversation_ended', 'assistant_run_unreadable']);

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

function wordsOf({ error, errorCode, unsettled }: SendProblem, { t, language }: Speech): string {
  if (errorCode === 'not_stopped') return t.notStopped;
  if (errorCode === 'auth_required') return t.signInAgain;
  if (unsettled) return t.notSure;
  if (OFFLINE.has(errorCode)) return t.notSentOffline;
  const why = errorWords({ code: errorCode, message: error }, language);
  return why ? t.notSentBecause(why) : t.notSent;
}

/** Why the last message is back in the composer, and what helps. */
export function SendProblemNotice({ chatId }: { chatId: string }) {
  const speech = useSpeech();
  const common = useWords(commonWords);
  const problem = useStore(chats, all => all.get(chatId)?.problem);
  if (!problem) return null;
  const quota = problem.quotaRefusal as AssistantRunQuotaRefusal | undefined;
  const dismiss = () => chats.change(chatId, () => ({ problem: null }));
  return (
    <div className="Composer-problem">
      <Notice
        kind="warning"
        action={
          <>
            {quota && (
              <Button size="small" onClick={() => route.openSettings('plan')}>
                {speech.t.plans}
              </Button>
            )}
            <IconButton size="small" icon={CloseIcon} label={common.dismiss} onClick={dismiss} />
          </>
        }
      >
        {quota ? quotaWords(quota, speech) : wordsOf(problem, speech)}
      </Notice>
    </div>
  );
}
