/** The requests to Core behind the pages about the account. */
import type { Method } from '../../../core-contracts/routes.ts';
import { coreErrorMessage } from '../../../shared/coreErrorBody.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import type { AccountSession } from '../session/session.ts';

export interface AccountCall {
  /** Empty when signed out. */
  token: string;
  method?: Method;
  body?: unknown;
  headers?: Record<string, string>;
  timeoutMs?: number;
  /** What is said when the answer comes for somebody who is not signed in any more. */
  stale?: string;
}
export type AskCore = (url: string, call: AccountCall) => Promise<JsonAnswer>;

/** What Core tells somebody counts only while they are signed in: nobody sees another account's, or pays for it. */
export function createAccountCalls(options: {
  session: Pick<AccountSession, 'holds'>;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
}): AskCore {
  const { session, fetchJson } = options;
  return async (url, { token, method = 'GET', body, headers, timeoutMs = 10_000, stale }) => {
    const answer = await fetchJson(url, {
      method,
      headers: {
        Accept: 'application/json',
        ...(token !== '' && { Authorization: `Bearer ${token}` }),
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
        ...headers,
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      timeoutMs,
    });
    if (answer.ok && token !== '' && !session.holds(token)) {
      throw new Error(stale ?? 'The signed-in account has changed.');
    }
    return answer;
  };
}

export const refusalFor = (error: string): Refusal => ({ success: false, error });

/** A 2xx can also be a refusal. */
export const hasSucceeded = ({ ok, data }: JsonAnswer): boolean => ok && !(isRecord(data) && own(data, 'ok') === false);

/** Core's own words for a refusal, else these. */
export function refusalOf({ data, status }: JsonAnswer, otherwise: string): Refusal {
  const said = coreErrorMessage(data);
  // The status tells that these are Core's.
  return said === null ? refusalFor(otherwise) : { ...refusalFor(said), status };
}
