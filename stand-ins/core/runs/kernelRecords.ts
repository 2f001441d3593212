/** What Core keeps of a run of its agent kernel beside the run's events, and tells to who asks for it. */
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { isOver, type Run, routeDecision } from './run.ts';

export interface KernelRecords {
  toolCalls: JsonRecord[];
  /** The lines that the system says within the run. */
  reminders: JsonRecord[];
}

/** Adds a row, or what came of a call to the row that it has. */
export function keepKernelRow(run: Run, of: keyof KernelRecords, row: JsonRecord, createdAt: string) {
  run.kernel ??= { toolCalls: [], reminders: [] };
  const rows = run.kernel[of];
  const begun = of === 'toolCalls' ? rows.find(one => one['toolCallId'] === row['toolCallId']) : undefined;
  if (begun) Object.assign(begun, row);
  else rows.push({ ...row, createdAt, seq: run.run.lastSeq, ...(of === 'toolCalls' && { ordinal: rows.length + 1 }) });
}

export function kernelReadPlane(run: Run) {
  const { toolCalls, reminders } = run.kernel ?? { toolCalls: [], reminders: [] };
  const kernel = routeDecision(run)?.['route'] === 'kernel';
  const terminal = isOver(run.run);
  const count = (key: string, value: string) => toolCalls.filter(one => one[key] === value).length;
  const closure = {
    state: run.run.status,
    turns: run.calls.length,
    toolCalls: toolCalls.length,
    toolResults: {
      ok: count('resultOutcome', 'ok'),
      toolError: count('resultOutcome', 'tool_error'),
      refused: count('resultOutcome', 'refused'),
    },
    sideEffects: {
      succeeded: count('sideEffectOutcome', 'succeeded'),
      failed: count('sideEffectOutcome', 'failed'),
      unknown: count('sideEffectOutcome', 'unknown'),
    },
    reply: { provenance: 'model' },
  };
  return {
    ...{ runId: run.run.runId, kernel, terminal, toolCalls, reminders, provenance: 'none' },
    ...(kernel && terminal && { closure }),
  };
}
