/**
 * Who is signed in on this computer. Sign-ins and sign-outs overlap and wait for Core, so whoever changes the session
 * says when the person decided it: what was decided last stands, whichever answer comes last.
 */
import { createHash } from 'node:crypto';
import { accountIdOf, type UserRecord, userRecordOf } from '../../../core-adapter/account/userRecord.ts';
import type { KeyValueStore } from '../../shared/stores/keyValueStore.ts';
import type { Secrets } from '../../shared/stores/secrets.ts';

/** Something that the person decided about the session, at the moment when they did. */
export interface Decision {
  /** False as soon as something that they decided later has taken effect. */
  stands(): boolean;
  /** Lets it take effect: nothing decided earlier will any more. False, and nothing happens, when it comes too late. */
  settle(): boolean;
}

export interface AccountSessionOptions {
  secrets: Pick<Secrets, 'getStoredSecret' | 'setStoredSecret' | 'clearStoredSecret'>;
  store: Pick<KeyValueStore, 'get' | 'set' | 'delete'>;
  lifetime: { generation: number };
  /** The session of this token is gone, and with it goes what was kept for it elsewhere. */
  onForgotten(token: string): void;
}

/** Set from the moment when the person signs out until nothing of the session is left. */
const LEAVING = 'signOutBegun';

export type AccountSession = ReturnType<typeof createAccountSession>;

export function createAccountSession({ secrets, store, lifetime, onForgotten }: AccountSessionOptions) {
  let decided = 0;
  let settled = 0;
  let signOuts = 0;
  let isEntering = false;

  const token = () => secrets.getStoredSecret('userToken');
  /** Whether this is still the stored token. To be asked after every wait, before anything is kept, told or undone. */
  const holds = (presented: string) => presented !== '' && presented === token();
  const keepUser = (user: UserRecord | null) => (user ? store.set('userInfo', user) : store.delete('userInfo'));

  return {
    /** While a sign-out runs, Core may refuse its own requests: that ends nothing. */
    get signOutInFlight(): boolean {
      return signOuts > 0;
    },
    async whileSigningOut<T>(work: () => Promise<T>): Promise<T> {
      signOuts++;
      try {
        return await work();
      } finally {
        signOuts--;
      }
    },
    /** The token is stored, and the rest of the sign-in may still fail: until then nobody is in. */
    get signInInFlight(): boolean {
      return isEntering;
    },
    /** Of the sign-in of this token, unless another session has begun. */
    entered(presented: string): void {
      if (holds(presented)) isEntering = false;
    },
    /** Empty when signed out. */
    token,
    holds,
    /** As stored, whoever is signed in. */
    user: () => userRecordOf(store.get('userInfo')),
    /** Names what is kept for this account alone: the same offline and after a restart. Null when signed out. */
    accountOwnerKey(purpose: string): string | null {
      const account = accountIdOf(store.get('userInfo'));
      if (account === '' || token() === '') return null;
      return createHash('sha256').update(`${purpose}:${account}`).digest('hex');
    },

    decide(): Decision {
      const order = ++decided;
      const stands = () => order >= settled;
      return {
        stands,
        settle() {
          if (!stands()) return false;
          settled = order;
          return true;
        },
      };
    },

    /** Signs in, in place of whoever was. False, and nothing changes, when the person has decided otherwise since. */
    begin(decision: Decision, signedIn: { token: string; user: UserRecord | null }): boolean {
      if (!decision.settle()) return false;
      // First: a registration that failed for the account before must not hold up this one's.
      lifetime.generation += 1;
      isEntering = true;
      secrets.setStoredSecret('userToken', signedIn.token);
      keepUser(signedIn.user);
      store.delete(LEAVING);
      return true;
    },

    /**
     * The person signs out, and Core may take its time to hear of it. Whoever quits meanwhile must not come back signed in.
     * False, and nothing changes, when they have decided otherwise since.
     */
    leave(decision: Decision): boolean {
      if (!decision.settle()) return false;
      if (token() !== '') store.set(LEAVING, true);
      return true;
    },
    /** At a start: the last run ended in the middle of a sign-out. */
    wasLeaving: () => store.get(LEAVING) === true,

    /** Keeps what Core says of the user. False, and nothing changes, when another session has begun or none is left. */
    updateUser(presented: string, user: UserRecord): boolean {
      if (!holds(presented)) return false;
      keepUser(user);
      return true;
    },

    /** Removes every stored trace. Whoever calls it has asked whether the session is still the one that they mean. */
    forget(): void {
      const forgotten = token();
      isEntering = false;
      secrets.clearStoredSecret('userToken');
      secrets.clearStoredSecret('desktopDeviceToken');
      store.delete('userInfo');
      store.delete(LEAVING);
      onForgotten(forgotten);
    },
  };
}
