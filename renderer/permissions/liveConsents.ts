/** What a live session asks for: it waits on the message field of its chat. */
import type { LiveConsentNews } from '../../window-contract/requests/permissions.ts';
import { asks } from '../page/asks.ts';
import { saidInWords } from '../page/saidByCore.ts';
import { api, ask, isRefusal, type Refusal } from '../state/bridge.ts';
import { settings } from '../state/stores.ts';
import { type Text, textIn } from '../words/useWords.ts';
import { consentWords } from './consentWords.ts';

type Question = NonNullable<LiveConsentNews['question']>;

function questionOf({ kinds }: Question) {
  const known = kinds.flatMap(kind => consentWords[kind as keyof typeof consentWords] ?? []);
  if (known.length === 0) return consentWords.question;
  const list = (language: 'zh' | 'en') =>
    new Intl.ListFormat(language, { type: 'conjunction' }).format(known.map(words => words[language]));
  return { zh: `允许 Vesk 使用${list('zh')}吗？`, en: `Let VeskBrell use ${list('en')}?` };
}

const REFUSALS = new Map<string | undefined, Text>([
  ['live_consent_blocked', consentWords.blocked],
  ['live_consent_changed', consentWords.changed],
]);

function inWords(refusal: Refusal): Refusal {
  const { language } = settings.get();
  const known = REFUSALS.get(refusal.code);
  return known && !saidInWords(refusal, language) ? { ...refusal, error: textIn(known, language) } : refusal;
}

function take({ guidanceId, chat, question }: LiveConsentNews) {
  const id = `consent:${guidanceId}`;
  if (!question) return asks.drop(id);
  const decide = (isAllowed: boolean) => async () => {
    const answer = await ask(api.liveConsent.decide(guidanceId, isAllowed));
    // The question is taken away by who asked: another one may stand in its place by now.
    if (!isRefusal(answer)) return null;
    // Answered elsewhere, or nobody waits for it: whoever allows or refuses it now must not believe that this counted.
    if (answer.code === 'live_consent_over') asks.drop(id);
    return inWords(answer);
  };
  asks.put({
    id,
    of: [question.words, ...question.kinds].join('\n'),
    chat,
    since: question.since || Date.now(),
    question: questionOf(question),
    about: question.words,
    isWhole: true,
    choices: [
      { verb: consentWords.allow, kind: 'primary', run: decide(true) },
      { verb: consentWords.dontAllow, run: decide(false) },
    ],
  });
}

api.liveConsent.onNews(take);
void ask(api.liveConsent.waiting()).then(waiting => {
  if (!isRefusal(waiting)) waiting.forEach(take);
});
