/** Changes a bound folder at the Runner, and knows what became of it also when the answer was lost. */
import { type RunnerBinding, sanitizeRunnerBinding } from '../../../core-contracts/runner/binding.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { noteFound } from '../../shared/platform/lostAnswers.ts';
import { isUnanswered, type RequestOptions } from '../connection/rpcClient.ts';
import { type RunnerLink, requireConnection, soonConnected } from '../connection/runnerLink.ts';

export interface FolderChangeOptions {
  link: Pick<RunnerLink, 'current' | 'onConnected'>;
  timeoutMs: number;
  clock?: Clock;
}

/** What the methods that change a folder are given. */
interface FolderParams {
  rootId: string;
  path?: string;
  reason?: string;
}

interface Change extends Pick<RequestOptions, 'timeoutMs'> {
  /** By what the Runner says of the folder now; null when it has none. */
  isDone(now: RunnerBinding | null): boolean;
  /** The Runner did it after all, when whoever asked had been told that it hadn't. */
  onLate(answer: unknown): void;
}

export function createFolderChange({ link, timeoutMs, clock = systemClock }: FolderChangeOptions) {
  /** Its row in the Runner's list, null when there is none; undefined when the Runner doesn't tell. */
  async function rowOf(rootId: string): Promise<object | null | undefined> {
    const connection = await soonConnected(link, clock);
    const answer = await connection?.rpc.request('binding.list', {}, { timeoutMs }).catch(() => null);
    const listed = isRecord(answer) ? own(answer, 'bindings') : null;
    if (!Array.isArray(listed)) return undefined;
    const row = listed.find(one => isRecord(one) && own(one, 'rootId') === rootId);
    return row === undefined || own(row, 'state') === 'revoked' ? null : row;
  }

  /** Gives what the Runner answered, or what it says of the folder since. */
  return async (method: string, params: FolderParams, { isDone, onLate, ...options }: Change) => {
    let late: { answer: unknown } | null = null;
    let isTold = false;
    const take = (answer: unknown) => {
      late = { answer };
      if (isTold) onLate(answer);
    };
    try {
      return await requireConnection(link).rpc.request(method, params, { ...options, onLate: take });
    } catch (error) {
      if (!isUnanswered(error)) throw error;
      const row = await rowOf(params.rootId);
      const now = row && sanitizeRunnerBinding(row);
      const found = late as { answer: unknown } | null;
      // A newer Runner may say more of the folder than reads here: then nobody knows.
      const isUnknown = row === undefined || (row !== null && now === null);
      if (found || !isUnknown) noteFound();
      if (found) return found.answer;
      if (!isUnknown && isDone(now ?? null)) return row;
      isTold = true;
      throw error;
    }
  };
}
