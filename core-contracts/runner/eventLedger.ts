/** The Runner's numbered record of what happened, and how the application goes on reading where it stopped. */

export const RUNNER_EVENTS_CONSUMER = 'desktop';
/** The `mode` of a Runner that keeps a cursor for each consumer. */
export const RUNNER_EVENTS_CURSOR_MODE = 'cursor';
/** Ends the part of the record that was there before the subscription. */
export const RUNNER_EVENTS_REPLAYED_NOTIFICATION = 'events.replayed';
/** Carries one row. */
export const RUNNER_EVENT_NOTIFICATION = 'events.event'; // assumed
export const RUNNER_EVENTS_CURSOR_UNKNOWN_CODE = 'cursor_unknown';
export const RUNNER_EVENTS_CURSOR_UNKNOWN_REASONS = ['invalid', 'ledger_changed', 'beyond_head'] as const;
/** Acknowledged at once when this many rows are waiting for it, else after the delay. */
export const RUNNER_EVENTS_ACK_EVERY = 200;
export const RUNNER_EVENTS_ACK_DELAY_MS = 250;

export interface RunnerEventRow {
  sequence: number;
  eventId: string;
  kind: string;
  occurredAt: string;
  runId: string | null;
  commandId: string | null;
  /** Flat, or `{core, local}`. */
  payload: unknown;
}
