/** Changes a bound folder at the Runner, and knows what became of it also when the answer was lost. */
import { type RunnerBinding, sanitizeRunnerBinding } from '../../../core-contracts/runner/binding.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { noteFound } from '../../shared/platform/lostAnswers.ts';
import { isUnanswered, type RequestOptions } from '../connection/rpcClient.ts';
import { type RunnerLink, requireConnection, soonConnected } from '../connection/runnerLink.ts';

export interface FolderChangeOptions {
  link: Pick<RunnerLink, 'current' | 'onConnected'>;
  timeoutMs: number;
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

/** The folders that the Runner has, once it can be asked; null when it doesn't tell. */
export async function foldersAtRunner({ link, timeoutMs }: FolderChangeOptions): Promise<JsonRecord[] | null> {
  const connection = await soonConnected(link);
  const answer = await connection?.rpc.request('binding.list', {}, { timeoutMs }).catch(() => null);
  const listed = isRecord(answer) ? own(answer, 'bindings') : null;
  return Array.isArray(listed) ? listed.filter(isRecord).filter(row => own(row, 'state') !== 'revoked') : null;
}

export function createFolderChange(options: FolderChangeOptions) {
  const { link } = options;

  /** Gives what the Runner answered, or what it says of the folder since. */
  return async (method: string, params: FolderParams, { isDone, onLate, ...limits }: Change) => {
    let late: { answer: unknown } | null = null;
    let isTold = false;
    const take = (answer: unknown) => {
      late = { answer };
      if (isTold) onLate(answer);
    };
    try {
      return await requireConnection(link).rpc.request(method, params, { ...limits, onLate: take });
    } catch (error) {
      if (!isUnanswered(error)) throw error;
      const folders = await foldersAtRunner(options);
      const row = folders?.find(one => own(one, 'rootId') === params.rootId) ?? null;
      const now = row && sanitizeRunnerBinding(row);
      const found = late as { answer: unknown } | null;
      // A newer Runner may say more of the folder than reads here: then nobody knows.
      const isKnown = folders !== null && (row === null || now !== null);
      if (found || isKnown) noteFound();
      if (found) return found.answer;
      if (isKnown && isDone(now)) return row;
      isTold = true;
      throw error;
    }
  };
}
