import { coreErrorMessage } from '../../shared/coreErrorBody.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';

const SENTENCE = /\S\s+\S|\p{Script=Han}{2}/u;
/** Our own words for an answer that bore none. */
const WORDLESS = /\bHTTP \d{3}\b/;

/** Core's own sentence. Null for what this application says itself, which is for its log. */
export function saidByCore(refusal: Refusal): string | null {
  const payload = 'payload' in refusal ? coreErrorMessage(refusal.payload) : null;
  const said = payload ?? ((refusal.status ?? 0) >= 400 ? refusal.error : null) ?? '';
  return SENTENCE.test(said) && !WORDLESS.test(said) && said.length <= 500 ? said : null;
}
