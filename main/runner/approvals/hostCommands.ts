/** Commands of this application run through the Runner, or not at all: nothing starts them in its place. */
import { LOCAL_FULL_ACCESS_PER_TASK_FEATURE } from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import { hostError } from '../connection/hostError.ts';
import { hasFeature, type RunnerConnection, type RunnerLink } from '../connection/runnerLink.ts';
import { type ProcessRunParams, sanitizeProcessRunInput } from './processRunInput.ts';
import type { LocalTaskScopeHost } from './taskScopeHost.ts';

/** In the Runner's hello. An older Runner would ignore what it doesn't know, and run the command elsewhere. */
export const PROCESS_RUN_FEATURES = {
  run: 'process.run.v1',
  homeAccess: 'process.run.home_access.v1',
  homeScope: 'process.run.home_scope.v1',
  network: 'process.run.network.v1',
  privileged: 'process.run.privileged.v1',
} as const; // assumed, but the first

export interface HostCommandsOptions {
  link: Pick<RunnerLink, 'current'>;
  /** Connected, and healthy. */
  isRunning(): boolean;
  scopes: Pick<LocalTaskScopeHost, 'hostTaskStarted'>;
  timings: { healthTimeoutMs: number };
}

export function createHostCommands({ link, isRunning, scopes, timings }: HostCommandsOptions) {
  /** Only the Runner says whether the task may leave the sandbox; when it doesn't answer, the command stays in it. */
  async function isUnderGrant(
    connection: RunnerConnection,
    { taskRunId: runId, rootId, ...request }: ProcessRunParams,
  ) {
    if (request.privilegedChatCommands || !runId || !rootId) return false;
    if (!hasFeature(connection, LOCAL_FULL_ACCESS_PER_TASK_FEATURE)) return false;
    const options = { timeoutMs: timings.healthTimeoutMs };
    const answer = await connection.rpc.request('fullAccess.status', { runId, rootId }, options).catch(() => null);
    return own(object(answer) ?? {}, 'state') === 'granted';
  }

  /** Throws an error with a code. What the Runner answers is passed on unread. */
  return async function runHostCommand(input: unknown): Promise<unknown> {
    const given = isRecord(input) ? input : {};
    const connection = link.current();
    if (!connection || connection.rpc.closed || !isRunning()) throw hostError('runner_unavailable');
    if (connection.hello.hostCapability !== 'host') throw hostError('runner_capability_required');
    const needs: [needed: boolean, feature: string, code: string][] = [
      [true, PROCESS_RUN_FEATURES.run, 'runner_process_run_unsupported'],
      [(given['homeAccess'] ?? null) !== null, PROCESS_RUN_FEATURES.homeAccess, 'runner_home_access_unsupported'],
      [
        (given['homeCwd'] ?? null) !== null && (given['homeAccess'] ?? null) === null,
        PROCESS_RUN_FEATURES.homeScope,
        'runner_home_scope_unsupported',
      ],
      [given['network'] === true, PROCESS_RUN_FEATURES.network, 'runner_network_unsupported'],
      [
        given['privilegedChatCommands'] === true,
        PROCESS_RUN_FEATURES.privileged,
        'runner_privileged_commands_unsupported',
      ],
    ];
    for (const [needed, feature, code] of needs) if (needed && !hasFeature(connection, feature)) throw hostError(code);
    const request = sanitizeProcessRunInput(input);
    if (!request) throw hostError('runner_command_invalid');
    if (request.taskRunId) scopes.hostTaskStarted(request.taskRunId);
    const underRunGrant = await isUnderGrant(connection, request);
    return connection.rpc.request(
      'process.run',
      { ...request, ...(underRunGrant && { underRunGrant }) },
      {
        timeoutMs: (request.timeoutMs ?? 600_000) + 15_000,
        waitForAdministrator: request.privilegedChatCommands === true,
      },
    );
  };
}
