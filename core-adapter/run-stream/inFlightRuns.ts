/** The runs that this computer has started and that may have to be stopped, also before Core is known to have them. */
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';

export interface AttachmentReference {
  attachmentId: string;
  contentHash: string;
}

export interface AssistantRunCancelTarget {
  /** The conversation. */
  sessionId: string;
  runId: string;
  clientMessageId: string;
  /** Who was signed in. */
  ownerKey?: string;
  /** Attachments that Core has only because of this send. They go when the run never came to be. */
  newlyRegisteredRefs?: AttachmentReference[];
}

const trimmed = (value: unknown): string => String(value ?? '').trim();

function canonicalTarget(sent: AssistantRunCancelTarget): AssistantRunCancelTarget {
  const [sessionId, runId, clientMessageId] = [sent.sessionId, sent.runId, sent.clientMessageId].map(trimmed);
  if (!sessionId || !runId || !clientMessageId) throw new Error('Assistant Run in-flight identity is incomplete.');
  const ownerKey = trimmed(sent.ownerKey);
  const newlyRegisteredRefs = (sent.newlyRegisteredRefs ?? []).map(reference => ({
    attachmentId: trimmed(reference?.attachmentId),
    contentHash: trimmed(reference?.contentHash),
  }));
  if (newlyRegisteredRefs.some(({ attachmentId, contentHash }) => !attachmentId || !contentHash)) {
    throw new Error('Assistant Run attachment cleanup identity is incomplete.');
  }
  return {
    sessionId,
    runId,
    clientMessageId,
    ...(ownerKey && { ownerKey }),
    ...(newlyRegisteredRefs.length > 0 && { newlyRegisteredRefs }),
  };
}

const pairOf = (sessionId: string, runId: string) => JSON.stringify([sessionId, runId]);

export class AssistantRunInFlightRegistry {
  readonly #targets = new Map<string, AssistantRunCancelTarget>();

  /** A target that is entered again is replaced whole. */
  begin(target: AssistantRunCancelTarget): AssistantRunCancelTarget {
    const canonical = canonicalTarget(target);
    this.#targets.set(pairOf(canonical.sessionId, canonical.runId), canonical);
    return structuredClone(canonical);
  }

  acknowledge(sessionId: string, runId: string): void {
    this.#targets.delete(pairOf(sessionId, runId));
  }

  /** Of one owner, or of every owner when none is named. */
  clearSession(sessionId: string, ownerKey?: string | null): void {
    for (const target of this.#of(ownerKey, sessionId)) this.acknowledge(target.sessionId, target.runId);
  }

  clear(): void {
    this.#targets.clear();
  }

  forSession(sessionId: string, ownerKey?: string | null): AssistantRunCancelTarget[] {
    return structuredClone(this.#of(ownerKey, sessionId));
  }

  all(ownerKey?: string | null): AssistantRunCancelTarget[] {
    return structuredClone(this.#of(ownerKey));
  }

  #of(ownerKey: string | null | undefined, sessionId?: string): AssistantRunCancelTarget[] {
    const owner = trimmed(ownerKey);
    const session = sessionId === undefined ? null : trimmed(sessionId);
    return [...this.#targets.values()].filter(
      target => (session === null || target.sessionId === session) && (!owner || target.ownerKey === owner),
    );
  }
}

/** One target for each run: what only the registry knows of it is added to what the conversation's state knows. */
export function mergeAssistantRunCancelTargets(
  durablePending: readonly AssistantRunCancelTarget[],
  inFlight: readonly AssistantRunCancelTarget[],
): AssistantRunCancelTarget[] {
  const merged = new Map<string, AssistantRunCancelTarget>();
  for (const target of [...durablePending, ...inFlight].map(canonicalTarget)) {
    const pair = pairOf(target.sessionId, target.runId);
    const { ownerKey, newlyRegisteredRefs } = target;
    const held = merged.get(pair);
    merged.set(
      pair,
      held ? { ...held, ...(ownerKey && { ownerKey }), ...(newlyRegisteredRefs && { newlyRegisteredRefs }) } : target,
    );
  }
  return [...merged.values()];
}

export interface AssistantRunCancelResult {
  sessionId: string;
  runId: string;
  success: boolean;
  cancelled: boolean;
  error?: string;
}
export interface AssistantRunCancelSettlement {
  success: boolean;
  /** How many runs were stopped. */
  cancelled: number;
  results: AssistantRunCancelResult[];
}

/** One after another, and on to the next when one fails. */
export async function settleAssistantRunCancellations(
  targets: readonly AssistantRunCancelTarget[],
  cancel: (target: AssistantRunCancelTarget) => Promise<unknown>,
): Promise<AssistantRunCancelSettlement> {
  const results: AssistantRunCancelResult[] = [];
  for (const target of [...targets]) {
    const { sessionId, runId } = target;
    try {
      const answer = await cancel(target);
      const cancelled = isRecord(answer) && own(answer as JsonRecord, 'cancelled') === true;
      results.push({ sessionId, runId, success: true, cancelled });
    } catch (failure) {
      const error = failure instanceof Error ? failure.message : 'Core run cancellation failed.';
      results.push({ sessionId, runId, success: false, cancelled: false, error });
    }
  }
  return {
    success: results.every(({ success }) => success),
    cancelled: results.filter(({ cancelled }) => cancelled).length,
    results,
  };
}

/** For what must not go on while a run does. */
export function requireSuccessfulAssistantRunCancellations({ success, results }: AssistantRunCancelSettlement): void {
  if (success) return;
  const reason = results.find(result => !result.success)?.error;
  throw new Error(`A running answer could not be stopped${reason ? `: ${reason}` : '.'}`);
}
