/** Finds where the order of a run's facts contradicts itself. */
import {
  ASSISTANT_RUN_TOOL_STEP_STATUS_RANKS,
  type AssistantRunToolStepStatus,
} from '../../../core-contracts/run-step-facts/toolStep.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { sequenceOf, typeOf } from '../../fact-forms/forms.ts';

export type TimelineAnomalyCode =
  | 'seq_missing'
  | 'seq_duplicate'
  | 'seq_regressed'
  | 'time_contradicts_seq'
  | 'source_seq_contradicts_seq'
  | 'occurred_at_contradicts_seq'
  | 'status_regressed';

export interface TimelineAnomaly {
  code: TimelineAnomalyCode;
  eventId: string | null;
  seq: number | null;
  /** For developers. */
  detail: string;
}

/** The value that came with the highest sequence so far. */
interface Mark {
  seq: number;
  value: number;
}

/** The mark that a fact with a higher sequence and a lower value contradicts, and the mark from here on. */
const against = (mark: Mark | undefined, seq: number, value: number) => ({
  contradicted: mark && seq > mark.seq && value < mark.value ? mark : null,
  next: !mark || seq > mark.seq ? { seq, value } : mark,
});

const timeOf = (value: unknown) => (typeof value === 'string' ? Date.parse(value) : Number.NaN);

export function detectTimelineAnomalies(facts: readonly unknown[]): TimelineAnomaly[] {
  const anomalies: TimelineAnomaly[] = [];
  const seen = new Set<number>();
  let highest = Number.NEGATIVE_INFINITY;
  let latest: Mark | undefined;
  let occurred: Mark | undefined;
  const sources = new Map<string, Mark>();
  const statuses = new Map<string, AssistantRunToolStepStatus>();

  for (const fact of facts) {
    if (!isRecord(fact)) continue;
    const seq = sequenceOf(fact);
    const payload = isRecord(fact.payload) ? fact.payload : {};
    const note = (code: TimelineAnomalyCode, detail: string) =>
      anomalies.push({ code, eventId: typeof fact.eventId === 'string' ? fact.eventId : null, seq, detail });

    if (seq === null) note('seq_missing', typeOf(fact) ?? '');
    else {
      if (seen.has(seq)) note('seq_duplicate', `seq ${seq}`);
      else if (seq < highest) note('seq_regressed', `${highest} → ${seq}`);
      seen.add(seq);
      highest = Math.max(highest, seq);

      const createdAt = timeOf(fact.createdAt);
      if (!Number.isNaN(createdAt)) {
        const { contradicted, next } = against(latest, seq, createdAt);
        latest = next;
        if (contradicted) {
          note(
            'time_contradicts_seq',
            `seq ${contradicted.seq} → ${seq}, ${contradicted.value - createdAt} ms earlier`,
          );
        }
      }

      const timeline = isRecord(payload.timeline) ? payload.timeline : {};
      const source = isRecord(timeline.sourceSeq) ? timeline.sourceSeq : {};
      if (typeof source.space === 'string' && Number.isSafeInteger(source.seq)) {
        const number = source.seq as number;
        const { contradicted, next } = against(sources.get(source.space), seq, number);
        sources.set(source.space, next);
        if (contradicted) {
          note(
            'source_seq_contradicts_seq',
            `${source.space} ${contradicted.value} → ${number} (seq ${contradicted.seq} → ${seq})`,
          );
        }
      }

      const occurredAt = timeOf(timeline.occurredAt);
      if (!Number.isNaN(occurredAt)) {
        const { contradicted, next } = against(occurred, seq, occurredAt);
        occurred = next;
        if (contradicted) {
          note(
            'occurred_at_contradicts_seq',
            `occurredAt ${contradicted.value - occurredAt} ms earlier (seq ${contradicted.seq} → ${seq})`,
          );
        }
      }
    }

    const { toolCallId } = payload;
    if (typeof toolCallId === 'string' && typeof payload.status === 'string') {
      const rank = own(ASSISTANT_RUN_TOOL_STEP_STATUS_RANKS, payload.status);
      if (typeof rank !== 'number') continue;
      const held = statuses.get(toolCallId);
      if (held && ASSISTANT_RUN_TOOL_STEP_STATUS_RANKS[held] > rank)
        note('status_regressed', `${toolCallId}: ${held} → ${payload.status}`);
      else statuses.set(toolCallId, payload.status as AssistantRunToolStepStatus);
    }
  }
  return anomalies;
}
