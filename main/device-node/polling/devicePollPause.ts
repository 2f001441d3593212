/** When the device's poll keeps still, and what keeps it going although nobody looks. */

export interface DevicePollPauseFacts {
  /** The main window is hidden or minimised. */
  hidden: boolean;
  /** A confirmed command still waits for this device. */
  pendingCommands: boolean;
  vaultRecent: boolean;
  /** Core runs something that acts on this computer. */
  desktopRunInProgress: boolean;
  runStartedWhileHidden: boolean;
  signedIn: boolean;
}

export type DevicePollPauseReason = 'hidden' | 'signed-out';

export function deviceNodePollPauseReasonOf(facts: DevicePollPauseFacts): DevicePollPauseReason | null {
  const needed =
    facts.pendingCommands || facts.vaultRecent || facts.desktopRunInProgress || facts.runStartedWhileHidden;
  if (facts.hidden && !needed) return 'hidden';
  return facts.signedIn ? null : 'signed-out';
}

export const TERMINAL_RUN_STATUSES: readonly string[] = Object.freeze([
  'succeeded',
  'failed',
  'cancelled',
  'canceled',
  'expired',
  'completed',
  'timed_out',
]);

export const runStatusIsTerminal = (status: unknown): boolean =>
  typeof status === 'string' && TERMINAL_RUN_STATUSES.includes(status.trim().toLowerCase());

/** Remembers that a run was started while the window was hidden: it may need this device before anybody looks again. */
export class RunStartWhileHidden {
  #open = false;
  #runIds = new Set<string>();
  /** Starts whose run has no id yet. */
  #unanswered = 0;
  /** Core has spoken of a desktop run since; from then on the end of that run is the end of this. */
  #reachedCore = false;

  active(): boolean {
    return this.#open;
  }

  noteStart(hidden: boolean, runId?: string): void {
    if (!hidden) return;
    this.#open = true;
    this.#reachedCore = false;
    if (runId) this.#runIds.add(runId);
    else this.#unanswered++;
  }

  noteRunId(runId: unknown): void {
    if (!this.#open || typeof runId !== 'string' || runId === '') return;
    this.#runIds.add(runId);
    this.#answered();
  }

  /** A start in the hidden window came to nothing. The others still count. */
  noteFailedStart(): void {
    this.#answered();
    this.#closeWhenNoneIsLeft();
  }

  noteRunStatus(runId: unknown, status: unknown): void {
    if (!runStatusIsTerminal(status) || !this.#runIds.delete(runId as string)) return;
    this.#closeWhenNoneIsLeft();
  }

  noteCoreClaim(desktopRunInProgress: boolean): void {
    if (!this.#open) return;
    if (desktopRunInProgress) this.#reachedCore = true;
    else if (this.#reachedCore) this.close();
  }

  close(): void {
    this.#open = false;
    this.#reachedCore = false;
    this.#unanswered = 0;
    this.#runIds.clear();
  }

  #answered() {
    this.#unanswered = Math.max(0, this.#unanswered - 1);
  }

  #closeWhenNoneIsLeft() {
    if (this.#runIds.size === 0 && this.#unanswered === 0) this.close();
  }
}
