/**
 * What the sign-up screen asks of Core. It goes around the hub's requests: their pause after a 429 belongs to whoever is
 * signed in, and must not come from the limits for strangers.
 */
import {
  parseBetaPolicy,
  parseSignupEmailCodeAnswer,
  type SignupEmailCodeAnswer,
} from '../../../core-adapter/account/signupAnswers.ts';
import type { Fetch } from '../../../core-adapter/core-access/clientContractFetch.ts';
import { baseAddress } from '../../../core-adapter/core-access/coreEndpoints.ts';
import type { BetaPolicy } from '../../../core-contracts/account/answers.ts';
import { authRoutes } from '../../../core-contracts/account/routes.ts';
import { boundedText } from '../../../shared/boundedBody.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { parsedJson } from '../../../shared/json.ts';
import { signupEmailInput } from '../../../window-contract/requests/credentialInputs.ts';

export const SIGNUP_EMAIL_CODE_CORE_PATH = authRoutes.signupEmailCode.path();
export const BETA_POLICY_CORE_PATH = authRoutes.betaPolicy.path();
const TIMEOUT_MS = 10_000;

export interface SignupRequestOptions {
  coreBaseUrl: string;
  fetch: Fetch;
  clock?: Clock;
}

export async function requestDesktopSignupEmailCode(
  email: unknown,
  options: SignupRequestOptions,
): Promise<SignupEmailCodeAnswer> {
  const address = signupEmailInput(email);
  if (address === null) return { success: false, status: 400, code: 'signup_email_invalid' };
  try {
    const { status, body, headers } = await ask(SIGNUP_EMAIL_CODE_CORE_PATH, options, { email: address });
    return parseSignupEmailCodeAnswer(status, body, headers.get('retry-after'));
  } catch {
    return { success: false, status: 0, code: 'network_unreachable' };
  }
}

/** Null when Core does not say. */
export async function readDesktopBetaPolicy(options: SignupRequestOptions): Promise<BetaPolicy | null> {
  try {
    const { ok, body } = await ask(BETA_POLICY_CORE_PATH, options);
    return ok ? parseBetaPolicy(body) : null;
  } catch {
    return null;
  }
}

async function ask(path: string, { coreBaseUrl, fetch, clock = systemClock }: SignupRequestOptions, sent?: object) {
  const abort = new AbortController();
  const stopTimer = clock.after(TIMEOUT_MS, () => abort.abort());
  try {
    const response = await fetch(baseAddress(coreBaseUrl) + path, {
      method: sent ? 'POST' : 'GET',
      headers: { Accept: 'application/json', ...(sent && { 'Content-Type': 'application/json' }) },
      ...(sent && { body: JSON.stringify(sent) }),
      redirect: 'error',
      signal: abort.signal,
    });
    const { ok, status, headers } = response;
    return { ok, status, headers, body: parsedJson(await boundedText(response)) ?? {} };
  } finally {
    stopTimer();
  }
}
