/**
 * What this process could not read of a run, for the developer's panel: names and counts, never values. Nothing is
 * kept and nobody is told unless the collector is on.
 */
import { ifReads, type Read, readable, record, where } from '../../shared/reading/read.ts';
import { code, count, int, text } from '../../shared/reading/values.ts';
import { tolerant } from './forms.ts';

const MAX_DIAGNOSTICS = 200;
const MAX_DROPPED_KEYS = 32;

const diagnostic = record({
  event: text(160),
  reason: text(120),
  droppedKeys: ifReads(where(readable(code(80), { keep: MAX_DROPPED_KEYS }), keys => keys.length > 0)),
  runId: ifReads(text(512)),
  stepId: ifReads(text(160)),
  seq: ifReads(int()),
  issueCount: ifReads(count),
});
export type TimelineDiagnostic = Read<typeof diagnostic>;

/** Reads a diagnostic that another process kept. */
export const readTimelineDiagnostic = tolerant(diagnostic);

export interface TimelineDiagnosticReport {
  event?: unknown;
  reason?: unknown;
  droppedKeys?: readonly unknown[] | null | undefined;
  runId?: unknown;
  stepId?: unknown;
  seq?: unknown;
  issueCount?: unknown;
}

let enabled = false;
let kept: TimelineDiagnostic[] = [];
let version = 0;
const changeListeners = new Set<() => void>();
const reportListeners = new Set<(diagnostic: TimelineDiagnostic) => void>();

/** A listener may unsubscribe while it is called, and none can change what the collector does. */
function tell<Args extends unknown[]>(listeners: Set<(...args: Args) => void>, ...args: Args) {
  for (const listener of [...listeners]) {
    try {
      listener(...args);
    } catch {
      // A panel that fails must not cost the run that is being read.
    }
  }
}

function subscribe<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

function changed() {
  version++;
  tell(changeListeners);
}

export function setTimelineDiagnosticsEnabled(on: boolean): void {
  if (on === enabled) return;
  enabled = on;
  if (!on) kept = [];
  changed();
}

export const timelineDiagnosticsEnabled = (): boolean => enabled;

const named = (value: unknown): value is string => typeof value === 'string' && value !== '';

export function reportTimelineDiagnostic(report: TimelineDiagnosticReport): void {
  if (!enabled) return;
  const { droppedKeys, runId, stepId, seq, issueCount } = report;
  const entry: TimelineDiagnostic = {
    event: String(report.event ?? ''),
    reason: String(report.reason ?? ''),
    ...(Array.isArray(droppedKeys) &&
      droppedKeys.length > 0 && { droppedKeys: droppedKeys.slice(0, MAX_DROPPED_KEYS).map(String) }),
    ...(named(runId) && { runId }),
    ...(named(stepId) && { stepId }),
    ...(typeof seq === 'number' && { seq }),
    ...(typeof issueCount === 'number' && { issueCount }),
  };
  kept = [...kept, entry].slice(-MAX_DIAGNOSTICS);
  tell(reportListeners, entry);
  changed();
}

/** Everything kept; with a run, what concerns it and what names no run. */
export const listTimelineDiagnostics = (runId?: string): TimelineDiagnostic[] =>
  kept.filter(entry => !runId || entry.runId === undefined || entry.runId === runId);

export function clearTimelineDiagnostics(): void {
  kept = [];
  changed();
}

/** Calls the listener on every change; `timelineDiagnosticsVersion` tells one state from the next. */
export const subscribeTimelineDiagnostics = (listener: () => void): (() => void) =>
  subscribe(changeListeners, listener);
export const timelineDiagnosticsVersion = (): number => version;

/** Calls the listener with each diagnostic as it is kept. */
export const subscribeTimelineDiagnosticReports = (listener: (diagnostic: TimelineDiagnostic) => void): (() => void) =>
  subscribe(reportListeners, listener);
