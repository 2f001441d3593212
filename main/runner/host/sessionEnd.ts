/** Tells the Runner that the session is over under which it was given its authority, also when it can't hear it yet. */
import type { Log } from '../../../shared/log.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import type { SessionEndReason } from '../../account/session/sessionEndSignal.ts';
import { codeOfFailure } from '../connection/hostError.ts';
import type { RunnerConnection, RunnerLink } from '../connection/runnerLink.ts';
import type { LocalRunnerHostStore } from '../folders/hostStore.ts';

const REASONS: readonly SessionEndReason[] = ['logout', 'account_switch'];
export type SessionEndAnswer = { ended: true; counts: Record<string, number> } | { ended: false; deferred?: true };

export interface RunnerSessionEndOptions {
  link: Pick<RunnerLink, 'current'>;
  /** Keeps an end that nobody heard: the Runner may outlive this process, with all that the old account gave it. */
  store: Pick<LocalRunnerHostStore, 'get' | 'set'>;
  timings: { healthTimeoutMs: number };
  log: Pick<Log, 'info' | 'warn'>;
}

const KEPT = 'pendingSessionEnd';
const isUnsupported = (code: string) => ['runner_method_unsupported', 'rpc_method_not_found'].includes(code);

export function createRunnerSessionEnd({ link, store, timings, log }: RunnerSessionEndOptions) {
  const remember = (reason: SessionEndReason | null) => {
    if ((store.get(KEPT) ?? null) !== reason) store.set(KEPT, reason);
  };

  /** Twice at most. A later try could end what the next session was given. */
  async function tell(
    reason: SessionEndReason,
    connection: RunnerConnection | null,
    attempt = 1,
  ): Promise<SessionEndAnswer> {
    remember(reason);
    if (!connection || connection.rpc.closed) return { ended: false, deferred: true };
    try {
      const { healthTimeoutMs: timeoutMs } = timings;
      const answer = await connection.rpc.request('identity.sessionEnded', { reason }, { timeoutMs });
      remember(null);
      const told = Object.entries(isRecord(answer) ? answer : {}).filter(([, count]) => typeof count === 'number');
      const named = told.map(([name, count]) => `${name} ${count}`).join(', ') || 'no counts';
      log.info(`Local Runner ended the ${reason} session's authority (${named}).`);
      return { ended: true, counts: Object.fromEntries(told) as Record<string, number> };
    } catch (error) {
      const code = codeOfFailure(error, 'session_end_failed');
      if (!isUnsupported(code) && attempt === 1) return tell(reason, link.current(), 2);
      // What a connection took with it is told to the next one.
      if (code === 'runner_disconnected') return { ended: false, deferred: true };
      remember(null);
      log.warn(
        isUnsupported(code)
          ? 'Local Runner predates identity.sessionEnded; only the waiting approvals were voided.'
          : `Local Runner could not end the session's authority: ${code}.`,
      );
      return { ended: false };
    }
  }

  return {
    /** Never fails. Wait for it before another account's token is stored. */
    endIdentitySession: (reason: SessionEndReason) => tell(reason, link.current()),
    /** Comes before anything else that is said on a new connection. */
    async deliver(connection: RunnerConnection): Promise<void> {
      const reason = REASONS.find(one => one === store.get(KEPT));
      if (reason) await tell(reason, connection);
    },
  };
}
