import { PROGRESS_STEP_EVENT } from '../../core-contracts/assistant-run/envelope.ts';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import { sequenceOf, typeOf } from './forms.ts';

export interface StepRow<View> {
  view: View;
  /** The event as it was given: a durable event, or the chat's projection of one. */
  event: JsonRecord;
  /** The place among the given events of the run. */
  index: number;
  seq: number | null;
}

export interface StepRowRules<View> {
  /** Only rows of this run, and those that name none; without it the rows of every run. */
  runId?: string | null | undefined;
  /** The view of a step's payload; null or `undefined` leaves the row out. */
  read(payload: unknown): View | null | undefined;
}

/** The steps of a run that `read` knows, in the order in which they happened as far as every one of them tells it. */
export function stepRows<View>(events: readonly unknown[], { runId, read }: StepRowRules<View>): StepRow<View>[] {
  const rows: StepRow<View>[] = [];
  let index = -1;
  for (const event of events) {
    if (!isRecord(event) || (typeof runId === 'string' && typeof event.runId === 'string' && event.runId !== runId)) {
      continue;
    }
    index++;
    if (typeOf(event) !== PROGRESS_STEP_EVENT) continue;
    const view = read(event.payload);
    if (view !== null && view !== undefined) rows.push({ view, event, index, seq: sequenceOf(event) });
  }
  return rows.every(row => row.seq !== null) ? rows.sort((a, b) => Number(a.seq) - Number(b.seq)) : rows;
}
