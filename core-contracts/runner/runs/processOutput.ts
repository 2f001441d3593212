/** What the commands of a run print, and how they stand. */
import {
  isRecord,
  list,
  nullable,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  where,
} from '../../../shared/reading/read.ts';
import { bool, int, like, object, oneOf, text } from '../../../shared/reading/values.ts';
import { hexId } from '../../ids.ts';
import { runnerId } from '../forms.ts';

export const LOCAL_RUN_PANEL_LIMITS = {
  chunkChars: 8_192,
  batchChunks: 64,
  batchMs: 100,
  authorizedRuns: 32,
  /** Of a command that is put on a terminal's prompt. */
  commandChars: 300,
} as const;

const processId = like(hexId('runner_process'));
const stream = oneOf(['stdout', 'stderr']);

/** The end of an output, without what would move a cursor. */
export function outputText(value: unknown, max: number): string | null {
  if (typeof value !== 'string') return null;
  const clean = value.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, '');
  return clean === '' ? null : clean.slice(-max);
}
const tail: Reader<string> = value => outputText(value, LOCAL_RUN_PANEL_LIMITS.chunkChars) ?? undefined;

const chunk = record({ processId, stream, text: tail });
export type ProcessOutputChunk = Read<typeof chunk>;
/** What a run printed since the last event, oldest first. */
export interface LocalProcessOutputEvent {
  runId: string;
  chunks: ProcessOutputChunk[];
}

/** Of one row of the Runner's ledger. */
export function readProcessOutputRow(value: unknown): { runId: string; chunk: ProcessOutputChunk } | null {
  const row = object(value) ?? {};
  const runId = runnerId(own(row, 'runId'));
  const printed = own(row, 'kind') === 'process.output' ? chunk(own(row, 'payload')) : undefined;
  return runId && printed ? { runId, chunk: printed } : null;
}

/** For pages, of what they were sent. */
export function sanitizeProcessOutputEvent(value: unknown): LocalProcessOutputEvent | null {
  if (!isRecord(value)) return null;
  const runId = runnerId(own(value, 'runId'));
  const sent = own(value, 'chunks');
  const chunks = Array.isArray(sent) ? readable(chunk)(sent.slice(-LOCAL_RUN_PANEL_LIMITS.batchChunks)) : undefined;
  return runId && chunks && chunks.length > 0 ? { runId, chunks } : null;
}

const output = text(2_048, 0);
const process = where(
  record({
    processId,
    commandId: runnerId,
    state: oneOf([
      'running',
      'exited',
      'cancelled',
      'timed_out',
      'spawn_failed',
      'network_violation',
      'outcome_unknown',
      'killed_on_recovery',
      'lost',
    ]),
    exitCode: nullable(int(-1, 255)),
    signal: nullable(like(/^SIG[A-Z0-9]{1,12}$/)),
    stdout: output,
    stderr: output,
    truncated: bool,
  }),
  ({ state, exitCode, signal }) => state !== 'running' || (exitCode === null && signal === null),
);
const processView = record({ processes: list(process, 8), truncated: bool });
/** The processes of a run. One bad entry makes the whole view unreadable. */
export type LocalRunProcessView = Read<typeof processView>;
export const sanitizeLocalRunProcessView = orNull(processView);
