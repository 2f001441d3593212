/** Why a sign-in or registration was refused: in our words, and beside the field where it can be mended. */
import type { SignInFailureCode } from '../../core-adapter/account/signInFailureCode.ts';
import type { SignInRefusalCode } from '../../core-contracts/account/refusals.ts';
import { DESKTOP_DEVICE_OWNER_CONFLICT_CODE } from '../../core-contracts/device-node/values.ts';
import { WORDLESS_REFUSALS } from '../../window-contract/requests/account.ts';
import type { Refusal } from '../state/bridge.ts';
import type { signInWords } from './signInWords.ts';

export type Field = 'email' | 'password' | 'inviteCode' | 'emailCode';
type Explained = readonly [words: keyof typeof signInWords, field?: Field];

export interface Problem {
  words: keyof typeof signInWords;
  /** Core's own sentence, for which we have none. */
  said?: string;
  /** None: it concerns the whole form. */
  field: Field | null;
  /** For who has to tell it to support; null where the words say it all. */
  code: string | null;
}

const EXPLAINED: Readonly<Record<SignInRefusalCode | SignInFailureCode, Explained>> = {
  auth_credentials_invalid: ['wrongPassword', 'password'],
  auth_account_disabled: ['accountDisabled'],
  signup_closed: ['closed'],
  signup_email_invalid: ['needEmail', 'email'],
  signup_email_taken: ['emailTaken', 'email'],
  signup_password_weak: ['passwordShort', 'password'],
  signup_email_code_invalid: ['codeWrong', 'emailCode'],
  signup_email_code_expired: ['codeExpired', 'emailCode'],
  signup_invite_invalid: ['inviteWrong', 'inviteCode'],
  signin_quota_exhausted: ['quota'],
  signin_session_invalid: ['notCompleted'],
  signin_network: ['network'],
  signin_service_error: ['serviceError'],
};
const OTHERS: Readonly<Record<string, Explained>> = {
  [DESKTOP_DEVICE_OWNER_CONFLICT_CODE]: ['otherOwner'],
  network_unreachable: ['network'],
  auth_rate_limited: ['tooMany'],
};

export const problem = (words: Problem['words'], field: Field | null = null): Problem => ({ words, field, code: null });

const WORDLESS: ReadonlySet<string> = new Set(Object.values(WORDLESS_REFUSALS));

export function explainRefusal({ code = '', status = 0, error = '' }: Refusal): Problem {
  const known = { ...EXPLAINED, ...OTHERS }[code];
  if (known) return problem(...known);
  const isRefused = status >= 400 && status < 500;
  const words = status === 429 ? 'tooMany' : isRefused ? 'refused' : 'serviceError';
  const said = status > 0 && error !== '' && !WORDLESS.has(error) ? { said: error } : {};
  return { words, ...said, field: null, code: code || (status ? `HTTP ${status}` : null) };
}
