/** What Core answers to somebody who has no account yet. */
import { type BetaPolicy, BetaPolicyAnswer, SignupEmailCodeSent } from '../../core-contracts/account/answers.ts';
import { coreErrorCode, coreErrorMessage } from '../../shared/coreErrorBody.ts';
import { parseRetryAfterMs } from '../../shared/retryAfter.ts';
import { unclassifiedRefusalCode } from './signInFailureCode.ts';

export type SignupEmailCodeAnswer =
  | { success: true; status: number; expiresAt: string; resendAfterSeconds: number }
  | { success: false; status: number; code: string; error?: string; retryAfterMs?: number };

export function parseSignupEmailCodeAnswer(
  status: number,
  body: unknown,
  retryAfter: string | null,
): SignupEmailCodeAnswer {
  const sent = status >= 200 && status < 300 ? SignupEmailCodeSent(body) : undefined;
  if (sent) {
    const { expiresAt, resendAfterSeconds } = sent;
    return { success: true, status, expiresAt, resendAfterSeconds };
  }
  const error = coreErrorMessage(body);
  const retryAfterMs = parseRetryAfterMs(retryAfter);
  return {
    success: false,
    status,
    code: coreErrorCode(body) ?? unclassifiedRefusalCode(status),
    ...(error !== null && { error }),
    ...(retryAfterMs !== null && { retryAfterMs }),
  };
}

export const parseBetaPolicy = (body: unknown): BetaPolicy | null => BetaPolicyAnswer(body)?.policy ?? null;
