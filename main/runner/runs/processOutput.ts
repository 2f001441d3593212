/** What the commands of a run print, for whom Core named as its owner. It is kept nowhere, and in no log. */
import { LOCAL_RUNNER_EVENT_CHANNELS } from '../../../core-contracts/runner/runs/eventChannels.ts';
import {
  LOCAL_RUN_PANEL_LIMITS,
  type LocalProcessOutputEvent,
  type ProcessOutputChunk,
  readProcessOutputRow,
} from '../../../core-contracts/runner/runs/processOutput.ts';
import { BoundedMap } from '../../../shared/boundedMap.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';

export interface ProcessOutputOptions {
  ownerKey(): string | null;
  emit(channel: string, payload: unknown): void;
  clock?: Clock;
}

export type ProcessOutput = ReturnType<typeof createProcessOutput>;

export function createProcessOutput({ ownerKey, emit, clock = systemClock }: ProcessOutputOptions) {
  const { authorizedRuns, batchChunks, batchMs } = LOCAL_RUN_PANEL_LIMITS;
  const owners = new BoundedMap<string, string>(authorizedRuns);
  const batches = new Map<string, ProcessOutputChunk[]>();

  function isAuthorized(runId: string): boolean {
    const owner = ownerKey();
    return owner !== null && owners.get(runId) === owner;
  }

  function send(runId: string) {
    const chunks = batches.get(runId);
    batches.delete(runId);
    // Somebody else may have signed in since it was printed.
    if (!chunks || !isAuthorized(runId)) return;
    emit(LOCAL_RUNNER_EVENT_CHANNELS.processOutput, { runId, chunks } satisfies LocalProcessOutputEvent);
  }

  return {
    /** Before a page is told what the run has printed in all: what is in there may not come once more behind it. */
    sendWaitingOutput: send,

    authorizeRunOutput: (runId: string, owner: string): void => void owners.set(runId, owner),

    forwardProcessOutput(row: unknown): void {
      const printed = readProcessOutputRow(row);
      if (!printed || !isAuthorized(printed.runId)) return;
      const { runId, chunk } = printed;
      const waiting = batches.get(runId);
      if (waiting) {
        waiting.push(chunk);
        if (waiting.length > batchChunks) waiting.shift();
        return;
      }
      batches.set(runId, [chunk]);
      clock.after(batchMs, () => send(runId));
    },
  };
}
