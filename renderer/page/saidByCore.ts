import { coreErrorMessage } from '../../shared/coreErrorBody.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';
import type { Language } from '../state/settings.ts';

const SENTENCE = /\S\s+\S|\p{Script=Han}{2}/u;
/** Our own words for an answer that bore none, the platform's for one that never came, and the names of HTTP's statuses. */
export const WORDLESS =
  /\bHTTP \d{1,3}\b|^fetch failed$|^terminated$|\boperation was aborted\b|\btimed out after \d|\bis rate limited; retrying\b|^(?:internal server error|bad (?:gateway|request)|service (?:temporarily )?unavailable|gateway time-?out|not found|too many requests)\.?$/i;

/** Some refusals name their code before Core's sentence, and the status after it. */
const DESCRIBED = /^[a-z][\w.:-]*: (.+) \(HTTP \d{3}\)$/;

const isReadIn = (words: string, language: Language) => language !== 'zh' || /\p{Script=Han}/u.test(words);

/** Core's own title, unless it is an English one in a Chinese window: that stands as a quote after our words. */
export const coreTitle = (title: string | null | undefined, language: Language): string | undefined =>
  title && isReadIn(title, language) ? title : undefined;
/** What `coreTitle` leaves out. */
export const coreQuote = (title: string | null | undefined, language: Language): string | undefined =>
  title && !isReadIn(title, language) ? title : undefined;

/** Core's own sentence. Null for what this application says itself, which is for its log. */
export function saidByCore(refusal: Refusal): string | null {
  const payload = 'payload' in refusal ? coreErrorMessage(refusal.payload) : null;
  const error = (refusal.status ?? 0) >= 400 ? refusal.error : null;
  const said = payload ?? DESCRIBED.exec(error ?? '')?.[1] ?? error ?? '';
  return SENTENCE.test(said) && !WORDLESS.test(said) && said.length <= 500 ? said : null;
}

/** What a refusal says in the window's language, or Core says in its own; null where only a log would want it. */
export function saidInWords(refusal: Refusal, language: Language): string | null {
  const { error = '' } = refusal;
  const isSaid = SENTENCE.test(error) && !WORDLESS.test(error) && isReadIn(error, language);
  return isSaid ? error : saidByCore(refusal);
}
