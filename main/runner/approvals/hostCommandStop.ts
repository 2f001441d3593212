/** Ends commands that the Runner runs for a desktop step: who asked for one waits for its end, and learns its id from a row. */
import { isOpaqueRunnerId } from '../../../core-contracts/runner/forms.ts';
import { BoundedMap } from '../../../shared/boundedMap.ts';
import type { Log } from '../../../shared/log.ts';
import { own } from '../../../shared/reading/read.ts';
import type { RowHandlers } from '../connection/eventIntake.ts';
import { codeOfFailure } from '../connection/hostError.ts';
import type { RunnerLink } from '../connection/runnerLink.ts';

const MAX_STEPS = 64;
const TIMEOUT_MS = 45_000;

export function createHostCommandStop({ link, log }: { link: Pick<RunnerLink, 'current'>; log: Pick<Log, 'warn'> }) {
  /** The command of each step. */
  const commands = new BoundedMap<string, string>(MAX_STEPS);
  /** Stopped before the Runner had told which command it is. */
  const stopped = new BoundedMap<string, true>(MAX_STEPS);

  async function stop(commandId: string) {
    try {
      await link.current()?.rpc.request('process.stop', { commandId }, { timeoutMs: TIMEOUT_MS });
    } catch (error) {
      log.warn(`The command ${commandId} of a desktop step could not be stopped (${codeOfFailure(error, 'error')}).`);
    }
  }

  const rows: RowHandlers = {
    'process.*'({ commandId, payload }, { isHistory }) {
      const step = own(payload, 'taskRunId');
      if (isHistory || commandId === null || !isOpaqueRunnerId(step) || commands.get(step) === commandId) return;
      commands.set(step, commandId);
      if (stopped.delete(step)) void stop(commandId);
    }, // assumed
  };

  return {
    rows,
    /** By the id with which the step asked for it. */
    stopHostCommand(taskRunId: string): void {
      const commandId = commands.get(taskRunId);
      if (commandId === undefined) stopped.set(taskRunId, true);
      else void stop(commandId);
    },
  };
}
