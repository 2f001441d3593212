/** What Core answers around signing in, where its contract leaves the shape open. */ // assumed
import { or, orNull, type Read, record, rows } from '../../shared/reading/read.ts';
import { bool, count, is, line, time } from '../../shared/reading/values.ts';

/** A code to sign up with is on its way to the address. */
export const SignupEmailCodeSent = record({ ok: is(true), expiresAt: time, resendAfterSeconds: count });

/** Who may open an account now, and what it takes. */
export const BetaPolicy = record({ signupOpen: bool, inviteRequired: bool, emailCodeRequired: bool });
export type BetaPolicy = Read<typeof BetaPolicy>;
export const BetaPolicyAnswer = record({ ok: is(true), policy: BetaPolicy });

/** One device on which the account is signed in. None may be hidden, since its owner may want to end it. */
export const AccountSession = record({
  sessionId: line(128),
  /** The session that asks. */
  current: or(bool, false),
  deviceModel: orNull(line(128)),
  productForm: or(line(128), ''),
  lastSeenAt: orNull(time),
});
export type AccountSession = Read<typeof AccountSession>;
export const AccountSessionsAnswer = record({ ok: is(true), sessions: rows(AccountSession) });
