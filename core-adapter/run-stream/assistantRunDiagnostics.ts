/** What was left out of a run because this build cannot read it: names only, never a value. */
import { isRecord, own } from '../../shared/reading/read.ts';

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

/** Tells that a fact, or a part of it, was left out. */
export function reportIgnoredFact(event: unknown, reason: string, key?: string): void {
  const { type, runId, payload } = isRecord(event) ? event : {};
  reportAssistantRunDiagnostic({
    code: 'assistant_run_fact_ignored',
    reason,
    type: textOf(type) ?? '',
    stepId: isRecord(payload) ? textOf(own(payload, 'stepId')) : null,
    runId: textOf(runId),
    ...(key === undefined ? {} : { key }),
  });
}
