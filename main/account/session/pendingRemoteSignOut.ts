/**
 * Signing out never waits for Core. What Core has not heard of yet is owed to it: kept over restarts, and sent as soon as
 * Core answers.
 */
import { type Cancel, type Clock, systemClock } from '../../../shared/clock.ts';
import { parsedJson } from '../../../shared/json.ts';
import type { Log } from '../../../shared/log.ts';
import type { Secrets } from '../../shared/stores/secrets.ts';

export const PENDING_SIGN_OUT_MAX = 5;
const PENDING_SIGN_OUT_SECRET = 'stab1PendingSignOut';
/** The network can be there while Core is not. */
const RETRY_MS = { first: 15_000, max: 300_000 };

export interface PendingRemoteSignOutOptions {
  /** The tokens whose sign-out is owed, oldest first. */
  store: { read(): string[]; write(tokens: string[]): void };
  /** With `retry`, or a rejection, the token stays. */
  revoke(token: string): Promise<'done' | 'retry'>;
  log: Pick<Log, 'info'>;
  clock?: Clock;
}

export type PendingRemoteSignOut = ReturnType<typeof createPendingRemoteSignOut>;

export function createPendingRemoteSignOut({ store, revoke, log, clock = systemClock }: PendingRemoteSignOutOptions) {
  let flushing: Promise<number> | null = null;
  let retryMs = RETRY_MS.first;
  let stopRetry: Cancel = () => {};
  let stopped = false;

  const pending = () => store.read().length;

  function retryLater(): void {
    stopRetry();
    if (!stopped) stopRetry = clock.after(retryMs, () => void flush());
  }

  function enqueue(token: string): void {
    if (token === '') return;
    const tokens = [...store.read().filter(one => one !== token), token].slice(-PENDING_SIGN_OUT_MAX);
    store.write(tokens);
    log.info(`Sign-out: Core revocation queued (${tokens.length} pending); it is sent when the network is back.`);
    retryMs = RETRY_MS.first;
    retryLater();
  }

  /** Answers how many are left. Whoever asks while it runs gets its answer. */
  function flush(): Promise<number> {
    flushing ??= send().finally(() => {
      flushing = null;
    });
    return flushing;
  }

  async function send(): Promise<number> {
    stopRetry();
    let sent = 0;
    const asked = new Set<string>();
    // Looked up anew each time: whoever queues one while this runs, and then waits for it, means that one too.
    const next = () => store.read().find(token => !asked.has(token));
    for (let token = next(); token !== undefined; token = next()) {
      asked.add(token);
      if ((await revoke(token).catch(() => 'retry')) === 'retry') continue;
      store.write(store.read().filter(one => one !== token));
      sent++;
    }
    const left = pending();
    if (sent > 0) log.info(`Sign-out: ${sent} queued Core revocation(s) sent; ${left} left.`);
    if (left > 0) {
      retryLater();
      retryMs = Math.min(retryMs * 2, RETRY_MS.max);
    }
    return left;
  }

  return {
    enqueue,
    /** How many are owed. */
    pending,
    flush,
    /** Tries no more by itself. */
    stop(): void {
      stopped = true;
      stopRetry();
    },
  };
}

/** Only ever encrypted on the disk; without the system's encryption they last as long as the process. */
export const storedSignOuts = (
  secrets: Pick<Secrets, 'getStoredSecret' | 'setStoredSecret'>,
): PendingRemoteSignOutOptions['store'] => ({
  read() {
    const tokens = parsedJson(secrets.getStoredSecret(PENDING_SIGN_OUT_SECRET));
    return Array.isArray(tokens) ? tokens.filter(token => typeof token === 'string' && token !== '') : [];
  },
  write: tokens => secrets.setStoredSecret(PENDING_SIGN_OUT_SECRET, tokens.length > 0 ? JSON.stringify(tokens) : ''),
});
