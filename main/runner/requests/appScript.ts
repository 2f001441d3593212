/** Runs a script of a desktop step in the Runner, under its sandbox and nowhere else. */
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { int } from '../../../shared/reading/values.ts';
import { hostError } from '../connection/hostError.ts';
import { type RunnerLink, requireConnection } from '../connection/runnerLink.ts';

const DEFAULT_TIMEOUT_MS = 120_000;
/** For what the Runner does before and after the script. */
const MARGIN_MS = 30_000;
const wholeNumber = int(Number.MIN_SAFE_INTEGER);

export interface AppScriptOptions {
  link: Pick<RunnerLink, 'current'>;
  isRunning(): boolean;
}

export const createAppScripts =
  ({ link, isRunning }: AppScriptOptions) =>
  async (params: JsonRecord): Promise<unknown> => {
    const { rpc, hello } = requireConnection(link);
    if (!isRunning()) throw hostError('runner_unavailable');
    if (hello.hostCapability !== 'host') throw hostError('runner_capability_required');
    const timeoutMs = (wholeNumber(params['timeoutMs']) ?? DEFAULT_TIMEOUT_MS) + MARGIN_MS;
    return rpc.request('appScript.run', params, { timeoutMs });
  };
