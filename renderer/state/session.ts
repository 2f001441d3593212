/** Who is signed in, as the main process tells it. No token ever comes here. */
import type { AuthSessionInvalidation } from '../../core-adapter/account/authSessionFailure.ts';
import { sameProductContextBinding } from '../../core-adapter/core-access/productContext.ts';
import { withFields } from '../../shared/json.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { AuthUpdate, SignedIn, SignInAnswer } from '../../window-contract/requests/account.ts';
import { ask, isRefusal, type Refusal, settled } from './bridge.ts';
import { createStore } from './createStore.ts';

export interface Session {
  phase: 'starting' | 'signedOut' | 'signedIn';
  /** Signed out, it may still be known who was here last. */
  user: SignedIn['user'];
  /** Core's word on where the person works; null until it is known. */
  productContext: SignedIn['productContext'];
  productContextFacts: SignedIn['productContextFacts'] | null;
  /** A sign-out is under way, which may take some seconds. */
  isLeaving: boolean;
  /** Why Core ended the last session; null when the person did. */
  ended: AuthSessionInvalidation | null;
  /** The last sign-in in the browser that came back without success. */
  failure: { error: string; count: number } | null;
}

const SIGNED_OUT = { phase: 'signedOut', user: null, productContext: null, productContextFacts: null } as const;

/** Core may not have told who it is: then by their context, so that no two of them share what is kept. */
const accountOf = ({ user, productContext }: Session): string =>
  String(user?.id ?? user?.email ?? productContext?.contextId ?? 'unknown');

const isAnother = (left: unknown, right: unknown) => left !== undefined && right !== undefined && left !== right;

/** By the same rule the main process lets go of runs. The context is read after the sign-in: becoming known is no change. */
const isSamePerson = (held: Session, { user, productContext }: Partial<SignedIn>): boolean =>
  held.phase === 'signedIn' &&
  !isAnother(held.user?.id, user?.id) &&
  (!held.productContext || !productContext || sameProductContextBinding(held.productContext, productContext));

export interface SessionOptions {
  api: Pick<WindowApi, 'on' | 'auth' | 'app'>;
  /** The page before this one belonged to somebody whose session has ended: why, where Core has said so. */
  ended: Session['ended'];
  /**
   * This page belonged to whoever has just left, or works elsewhere now: another one takes its place. `goesOn`: the account
   * that did not want to leave.
   */
  beginAnew(ended: Session['ended'], goesOn: string | null): void;
}

export function createSession({ api, ended: endedBefore, beginAnew }: SessionOptions) {
  const store = createStore<Session>({
    ...SIGNED_OUT,
    phase: 'starting',
    isLeaving: false,
    ended: endedBefore,
    failure: null,
  });
  /** What comes now is for the page that follows. */
  let isOver = false;
  /** Counts what was heard, so that an older answer cannot undo it. */
  let heard = 0;
  let failures = 0;

  function leave(ended: Session['ended'], isBack = ended !== null) {
    const account = accountOf(store.get());
    isOver = true;
    store.set(held => ({ ...held, ...SIGNED_OUT, phase: 'starting' }));
    beginAnew(ended, isBack ? account : null);
  }

  function signedIn(told: Partial<SignedIn>) {
    heard++;
    const before = store.get();
    const isIn = before.phase === 'signedIn';
    if (isOver) return;
    if (isIn && !isSamePerson(before, told)) return leave(null, !isAnother(before.user?.id, told.user?.id));
    store.set(held =>
      withFields<Session>(held, {
        phase: 'signedIn',
        user: told.user ?? (isIn ? held.user : null),
        productContext: told.productContext ?? held.productContext,
        productContextFacts: told.productContextFacts ?? held.productContextFacts,
        ended: null,
        failure: null,
      }),
    );
  }

  function signedOut(ended: Session['ended'] = null) {
    heard++;
    const { phase } = store.get();
    if (isOver) return;
    if (phase === 'signedIn') return leave(ended);
    store.set(held => ({
      ...held,
      ...SIGNED_OUT,
      isLeaving: false,
      // A failed attempt to sign in again says nothing about the end of the session before.
      ended: ended ?? held.ended,
    }));
  }

  function updated(told: AuthUpdate) {
    if (told.user || told.productContext) signedIn(told);
    else signedOut(told.sessionInvalid);
    const { error } = told;
    if (error) store.set(held => ({ ...held, failure: { error, count: ++failures } }));
  }

  async function entered(answer: Promise<SignInAnswer>): Promise<SignInAnswer | Refusal> {
    const before = heard;
    const given = await ask(answer);
    // As a rule the event has told it already, and more.
    if (!isRefusal(given) && heard === before) signedIn(given);
    return given;
  }

  return {
    get: store.get,
    subscribe: store.subscribe,

    start(): () => void {
      const stop = api.on('auth:updated', updated);
      const before = heard;
      Promise.all([ask(api.app.getState()), ask(api.auth.getUser())]).then(([state, known]) => {
        if (heard !== before) return;
        const isSignedIn = !isRefusal(state) && state.accountSummary.mode === 'authenticated';
        if (isSignedIn) return signedIn(isRefusal(known) ? {} : known);
        signedOut();
        if (!isRefusal(known)) store.set(held => withFields<Session>(held, { user: known.user }));
      });
      return stop;
    },

    /**
     * Once somebody is signed in, who stays for as long as the page: `account` names what is kept for them alone, such as
     * drafts and places. Who comes later hears it too, when the module that asks has run to its end.
     */
    onSignedIn(listener: (account: string) => void): void {
      const known = store.get();
      if (known.phase === 'signedIn') {
        queueMicrotask(() => listener(accountOf(known)));
        return;
      }
      const stop = store.subscribe(() => {
        const now = store.get();
        if (now.phase !== 'signedIn') return;
        stop();
        listener(accountOf(now));
      });
    },

    /** Asks again. The main process answers from memory, and takes it as a sign that somebody is here. */
    async refresh(): Promise<void> {
      if (store.get().phase !== 'signedIn') return;
      const before = heard;
      const known = await ask(api.auth.getUser());
      if (heard === before && !isRefusal(known) && known.user) signedIn(known);
    },

    signIn: (username: string, password: string) => entered(api.auth.login(username, password)),
    /** Where its answer was lost, the account may be there: then its owner gets in. */
    register: (registration: Parameters<WindowApi['auth']['register']>[0]) =>
      settled(entered(api.auth.register(registration)), async () => {
        const known = await entered(api.auth.login(registration.email, registration.password));
        if (!isRefusal(known)) return known;
        return known.code === 'auth_credentials_invalid' ? false : null;
      }),

    /** Takes some seconds when Core does not answer, and always succeeds. */
    async signOut(): Promise<void> {
      store.set(held => ({ ...held, isLeaving: true }));
      await ask(api.auth.logout());
      signedOut();
    },
  };
}

export type SessionStore = ReturnType<typeof createSession>;
