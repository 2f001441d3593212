/** What was left out of a run because this build cannot read it: names only, never a value. */
import { isRecord, own } from '../../shared/reading/read.ts';
import { reportTimelineDiagnostic } from './timelineDiagnostics.ts';

export interface AssistantRunDiagnostic {
  code: 'assistant_run_fact_ignored' | 'assistant_run_frame_ignored';
  reason: string;
  type: string;
  stepId: string | null;
  runId: string | null;
  /** The place of a dropped key. */
  key?: string;
}

type Sink = (diagnostic: AssistantRunDiagnostic) => void;
let sink: Sink | null = null;
const told = new Set<string>();

/** Where diagnostics go; the function that comes back takes the sink away again. */
export function installAssistantRunDiagnosticsSink(next: Sink): () => void {
  sink = next;
  return () => {
    if (sink === next) sink = null;
  };
}

/** Tells each distinct diagnostic once in the life of the process. */
export function reportAssistantRunDiagnostic(diagnostic: AssistantRunDiagnostic): void {
  if (!sink) return;
  const { code, reason, type, stepId, key } = diagnostic;
  const name = JSON.stringify([code, reason, type, stepId ?? '', key ?? '']);
  if (told.has(name)) return;
  told.add(name);
  try {
    sink(diagnostic);
  } catch {
    // Who listens does not decide what a run keeps.
  }
}

const textOf = (value: unknown): string | null => (typeof value === 'string' ? value : null);

function placeOf(event: unknown) {
  const { type, runId, payload, seq } = isRecord(event) ? event : {};
  const stepId = isRecord(payload) ? textOf(own(payload, 'stepId')) : null;
  return { type: textOf(type) ?? '', stepId, runId: textOf(runId), seq };
}

/** Tells that a fact, or a part of it, was left out. */
export function reportIgnoredFact(event: unknown, reason: string): void {
  const { type, stepId, runId } = placeOf(event);
  reportAssistantRunDiagnostic({ code: 'assistant_run_fact_ignored', reason, type, stepId, runId });
}

/** Tells which keys of a newer Core were dropped, named by their paths from the record that was read. */
export function reportDroppedKeys(event: unknown, paths: readonly string[]): void {
  if (paths.length === 0) return;
  const reason = 'unknown_keys_dropped';
  const { type, stepId, runId, seq } = placeOf(event);
  for (const path of paths) {
    const key = `$.${path}`;
    reportAssistantRunDiagnostic({ code: 'assistant_run_fact_ignored', reason, type, stepId, runId, key });
  }
  reportTimelineDiagnostic({ event: stepId ?? type, reason, droppedKeys: paths.toSorted(), runId, stepId, seq });
}
