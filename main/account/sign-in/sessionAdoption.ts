/** The last steps of every sign-in: its token becomes the session, or nothing of it stays. */
import { httpStepError, SIGN_IN_OVERTAKEN_CODE } from '../../../core-adapter/account/signInFailureCode.ts';
import type { UserRecord } from '../../../core-adapter/account/userRecord.ts';
import type { ProductContextHolder } from '../session/productContext.ts';
import type { AccountSession, Decision } from '../session/session.ts';
import type { SessionEndReason } from '../session/sessionEndSignal.ts';
import { sameAccount } from './accountSwitch.ts';

/** The person has signed in otherwise, or out, while this sign-in waited for Core. */
export class SignInOvertaken extends Error {
  readonly code = SIGN_IN_OVERTAKEN_CODE;
  constructor() {
    super('A later sign-in or sign-out took the place of this one.');
  }
}

export interface SessionAdoptionOptions {
  session: AccountSession;
  productContext: ProductContextHolder;
  /** Throws only when this computer belongs to another account. */
  registerDesktopDevice(token: string): Promise<void>;
  notifySessionEnded(reason: SessionEndReason): Promise<void>;
  /** Resolves when all that was allowed under the sessions before has ended. */
  earlierEndsHeard(): Promise<unknown>;
  /**
   * Has Core end the session of a token, and before the next registration at the latest: until then this computer
   * belongs to its account.
   */
  queueSignOut(token: string): void;
}

export interface NewSession {
  token: string;
  user: UserRecord | null;
  decision: Decision;
}

export type SessionAdoption = ReturnType<typeof createSessionAdoption>;

export function createSessionAdoption(options: SessionAdoptionOptions) {
  const { session, productContext, registerDesktopDevice, notifySessionEnded, earlierEndsHeard, queueSignOut } =
    options;

  /** A token came too late to be stored, but Core has opened a session for it. Gives the error to throw. */
  function discard(token: string): SignInOvertaken {
    queueSignOut(token);
    return new SignInOvertaken();
  }

  /** Stores the token. Another account's session ends first, with all that was allowed under it. */
  async function store({ token, user, decision }: NewSession): Promise<void> {
    if (!decision.settle()) throw discard(token);
    const previous = session.token();
    // A session that the person is leaving is over, even when they come back to the same account.
    const isOther = !sameAccount(session.user(), user);
    const switching = previous !== '' && (session.signOutInFlight || isOther);
    if (switching) {
      // First: the page is still that of the one before, and what it asks for must never be done in the next one's name.
      session.forget();
      queueSignOut(previous);
      productContext.clearProductContext();
      if (isOther) productContext.tellWindow(null, { productContext: null });
      await notifySessionEnded('account_switch');
    } else await earlierEndsHeard();
    if (!decision.stands()) throw discard(token);
    session.begin(decision, { token, user });
  }

  /** Makes the stored token a session that works: this computer is known to Core, and so is the place of work. */
  async function complete(
    { token, decision }: NewSession,
    readUser?: (token: string) => Promise<UserRecord | null>,
  ): Promise<UserRecord | null> {
    const still = async <T>(step: Promise<T>): Promise<T> => {
      const result = await step;
      // While a sign-out waits for Core, the token is still there.
      if (!session.holds(token) || !decision.stands()) throw httpStepError('VeskBrell has ended this sign-in.', 401);
      return result;
    };
    try {
      await still(registerDesktopDevice(token));
      const user = readUser ? await still(readUser(token)) : null;
      await still(productContext.refreshProductContext(token));
      if (user) session.updateUser(token, user);
      session.entered(token);
      return session.user();
    } catch (error) {
      // Whatever went wrong, the answers were for a session that is no longer wanted.
      throw decision.stands() ? error : new SignInOvertaken();
    }
  }

  /** Signs out again after a failed step, unless another session has begun. `told` goes to the window. */
  async function rollBack({ token }: NewSession, told: object): Promise<void> {
    if (!session.holds(token)) return;
    session.forget();
    queueSignOut(token);
    productContext.clearProductContext();
    productContext.tellWindow(null, told);
    await notifySessionEnded('logout');
  }

  return { store, complete, rollBack, discard };
}
