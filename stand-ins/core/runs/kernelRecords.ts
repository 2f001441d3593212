/** What Core keeps of a run of its agent kernel beside the run's events, and tells to who asks for it. */
import { createHash } from 'node:crypto';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { idOf, isOver, type Run, routeDecision } from './run.ts';

export interface KernelRecords {
  toolCalls: JsonRecord[];
  /** The lines that the system says within the run. */
  reminders: JsonRecord[];
  /** Why it stopped before its end; the last one holds. */
  pause?: JsonRecord[];
}

/** Adds a row, or what came of a call to the row that it has. */
export function keepKernelRow(run: Run, of: keyof KernelRecords, row: JsonRecord, createdAt: string) {
  run.kernel ??= { toolCalls: [], reminders: [] };
  run.kernel[of] ??= [];
  const rows = run.kernel[of];
  const begun = of === 'toolCalls' ? rows.find(one => one['toolCallId'] === row['toolCallId']) : undefined;
  if (begun) Object.assign(begun, row);
  else rows.push({ ...row, createdAt, seq: run.run.lastSeq, ...(of === 'toolCalls' && { ordinal: rows.length + 1 }) });
}

/** Where the reply of such a run comes from: the model wrote all of it. */
export function kernelProvenance(run: Run) {
  const { runId, conversationId, assistantMessageId: messageId } = run.run;
  const done = run.kernel && run.events.find(one => one.type === 'assistant_content_done');
  if (!done) return { runId, provenance: 'none' };
  const content = String(done.payload['content']);
  const { length } = content;
  const recordId = idOf(runId, 'model_answer', 'reply');
  const reply = {
    v: 1,
    provenanceId: idOf(runId, 'provenance', 'reply'),
    conversationId,
    runId,
    site: 'core',
    createdAt: done.createdAt,
    entries: [],
    target: { kind: 'final_reply', messageId, recordId },
    text: {
      v: 1,
      segments: [{ kind: 'model', callId: recordId, range: [0, length] }],
      contentLength: length,
      complete: true,
      contentDigest: createHash('sha256').update(content).digest('hex'),
    },
  };
  const record = { v: 1, runId, status: 'recorded', records: [reply] };
  return { runId, provenance: 'recorded', record, skillUsage: { stages: [], highest: [], truncated: false } };
}

export function kernelReadPlane(run: Run) {
  const { toolCalls, reminders, pause } = run.kernel ?? { toolCalls: [], reminders: [] };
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
    runId: run.run.runId,
    kernel,
    terminal,
    toolCalls,
    reminders,
    provenance: kernelProvenance(run).provenance,
    ...(kernel && terminal && { closure }),
    ...(pause && { pause: pause.at(-1) }),
  };
}
