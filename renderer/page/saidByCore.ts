import { coreErrorMessage } from '../../shared/coreErrorBody.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';
import type { Language } from '../state/settings.ts';

const SENTENCE = /\S\s+\S|\p{Script=Han}{2}/u;
/** Our own words for an answer that bore none. */
export const WORDLESS = /\bHTTP \d{3}\b/;

/** Core's own sentence. Null for what this application says itself, which is for its log. */
export function saidByCore(refusal: Refusal): string | null {
  const payload = 'payload' in refusal ? coreErrorMessage(refusal.payload) : null;
  const said = payload ?? ((refusal.status ?? 0) >= 400 ? refusal.error : null) ?? '';
  return SENTENCE.test(said) && !WORDLESS.test(said) && said.length <= 500 ? said : null;
}

/** What a refusal says in the window's language, or Core says in its own; null where only a log would want it. */
export function saidInWords(refusal: Refusal, language: Language): string | null {
  const { error = '' } = refusal;
  const isRead = SENTENCE.test(error) && (language !== 'zh' || /\p{Script=Han}/u.test(error));
  return isRead ? error : saidByCore(refusal);
}
