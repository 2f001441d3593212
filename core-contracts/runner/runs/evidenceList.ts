/** The pictures that the Runner keeps, by the run that took them. */
interface EvidenceFacts {
  ref: string;
  bytes: number | null;
  capturedAt: string | number | null;
}

export interface RunEvidenceGroup<Evidence> {
  runId: string;
  count: number;
  bytes: number;
  /** When the newest was taken. */
  latestAt: string | null;
  refs: string[];
  items: Evidence[];
}

/** Of the items as the Runner lists them, newest first: so the run of the newest one stands first. */
export function localRunEvidenceList<Evidence extends EvidenceFacts, Usage extends object>(
  items: readonly { runId: string; evidence: Evidence }[],
  usage: Usage,
): { runs: RunEvidenceGroup<Evidence>[]; usage: Usage & { count: number } } {
  const runs = new Map<string, RunEvidenceGroup<Evidence>>();
  for (const { runId, evidence } of items) {
    const run = runs.get(runId) ?? { runId, count: 0, bytes: 0, latestAt: null, refs: [], items: [] };
    runs.set(runId, run);
    run.count++;
    run.bytes += evidence.bytes ?? 0;
    run.refs.push(evidence.ref);
    run.items.push(evidence);
    const at = evidence.capturedAt;
    if (typeof at === 'string' && at > (run.latestAt ?? '')) run.latestAt = at;
  }
  return { runs: [...runs.values()], usage: { ...usage, count: items.length } };
}
