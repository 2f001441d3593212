/** The end of a signed-in session, heard by everything that was allowed, kept or asked under it. */
import type { Log } from '../../../shared/log.ts';
import { SESSION_ENDED } from '../../shared/platform/logTail.ts';

/** Signing out, clearing all data and a session that Core ended are all a `logout`. */
export type SessionEndReason = 'logout' | 'account_switch';
export type SessionEndListener = (reason: SessionEndReason) => unknown;

export function createSessionEnd(log: Pick<Log, 'info' | 'warn'>) {
  const listeners = new Set<SessionEndListener>();
  let session = new AbortController();
  return {
    onSessionEnded(listener: SessionEndListener): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    /** Aborts when the session that is there now ends. */
    sessionSignal: (): AbortSignal => session.signal,
    /** Resolves when all listeners are done: only then may the next account's token be stored. */
    async notifySessionEnded(reason: SessionEndReason): Promise<void> {
      const ended = session;
      session = new AbortController();
      ended.abort(reason);
      const work = [...listeners].map(async listener => {
        try {
          await listener(reason);
        } catch (error) {
          log.warn('A listener to the end of the session failed.', error);
        }
      });
      await Promise.all(work);
      log.info(SESSION_ENDED);
    },
  };
}
