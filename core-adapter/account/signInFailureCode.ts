/** Why a step of a sign-in failed, in the few codes for which the sign-in dialog has words. */
import { isRecord } from '../../shared/reading/read.ts';

export type SignInFailureCode =
  'signin_quota_exhausted' | 'signin_session_invalid' | 'signin_network' | 'signin_service_error';

export interface SignInFailure {
  code: SignInFailureCode;
  status?: number;
  /** Core had taken the credentials: it was a later step that failed. */
  afterCoreAccepted: boolean;
}

const QUOTA = /quota|credit|insufficient|payment_required|plan_limit|usage_limit/i;
const SESSION = /^auth_jwt|session|token_invalid|token_expired|token_revoked|unauthori[sz]ed/i;

/** Takes what was thrown, or a refusal as a record with its status and code. */
export function classifySignInFailure(error: unknown, afterCoreAccepted: boolean): SignInFailure {
  const { status, code } = isRecord(error) ? error : {};
  const http = typeof status === 'number' && Number.isFinite(status) && status > 0 ? status : undefined;
  return {
    code: failureCode(http, typeof code === 'string' ? code : ''),
    ...(http !== undefined && { status: http }),
    afterCoreAccepted,
  };
}

function failureCode(status: number | undefined, code: string): SignInFailureCode {
  // Before the session: Core refuses an empty account with 401 too.
  if (status === 402 || QUOTA.test(code)) return 'signin_quota_exhausted';
  if (status === 401 || status === 403 || SESSION.test(code)) return 'signin_session_invalid';
  return status === undefined ? 'signin_network' : 'signin_service_error';
}

class HttpStepError extends Error {
  readonly status: number;
  declare readonly code?: string;
  constructor(message: string, status: number, code?: unknown) {
    super(message);
    this.status = status;
    if (typeof code === 'string' && code !== '') this.code = code;
  }
}

/** A refused request of a sign-in, as `classifySignInFailure` reads it. */
export const httpStepError = (message: string, status: number, code?: unknown) =>
  new HttpStepError(message, status, code);

/** Of a sign-in that a later one, or a sign-out, has made void. */
export const SIGN_IN_OVERTAKEN_CODE = 'signin_overtaken';

/** The code of a refusal for which Core gave none. */
export function unclassifiedRefusalCode(status: number) {
  if (status === 429) return 'auth_rate_limited';
  if (status >= 500) return 'auth_service_error';
  if (status >= 400) return 'auth_refused';
  return 'auth_answer_invalid';
}
