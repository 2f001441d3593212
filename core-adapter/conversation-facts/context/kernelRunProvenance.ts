/** Where the texts of an agent kernel run come from, as Core recorded it. What contradicts itself counts as nothing. */
import { COMPACTION_ID } from '../../../core-contracts/conversation-facts/contextBudget.ts';
import {
  KERNEL_PROVENANCE_CARRYOVER_PARTS,
  KERNEL_PROVENANCE_LIMITS,
  KERNEL_PROVENANCE_SITES,
  KERNEL_PROVENANCE_SUMMARY_FIELD,
  KERNEL_RECORD_ID,
  KERNEL_RUN_PROVENANCE_RESPONSE_LIMITS,
  SKILL_USAGE_STAGES,
} from '../../../core-contracts/run-step-facts/kernel/kernelProvenance.ts';
import { KERNEL_PROVENANCE_ID } from '../../../core-contracts/run-step-facts/kernel/kernelReadPlane.ts';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import {
  exact,
  isRecord,
  list,
  nullable,
  type Read,
  type Reader,
  to,
  variants,
  where,
} from '../../../shared/reading/read.ts';
import { any, bool, code, count, digest, is, like, oneOf, text } from '../../../shared/reading/values.ts';
import { fullTime, tolerant } from '../../fact-forms/forms.ts';
import { toolCallId } from '../../fact-forms/stepIds.ts';
import {
  type AssistantContentProvenance,
  type AssistantMessageProvenance,
  messageProvenanceGaps,
  readContentProvenance,
  readMessageContentProvenance,
} from '../messages/contentProvenance.ts';
import { readSkillUsageStageRecord } from './skillUsage.ts';

/** Null for what is no id of a run. */
export const kernelRunProvenancePath = (runId: unknown): string | null =>
  runRoutes.kernelProvenance.pathOrNull({ runId });

const identifier = code(512);
const recordId = like(KERNEL_RECORD_ID);
const compactionId = like(COMPACTION_ID);
const target = variants('kind', {
  final_reply: exact({ kind: is('final_reply'), messageId: identifier, recordId: nullable(recordId) }),
  tool_result: exact({ kind: is('tool_result'), recordId, toolCallId }),
  compaction_summary: exact({ kind: is('compaction_summary'), recordId, compactionId }),
  compaction_carryover: exact({ kind: is('compaction_carryover'), recordId, compactionId }),
});
export type KernelProvenanceTarget = Read<typeof target>;

/** Whether the source that was named is one that content of this kind can have. */
const namesItsSource = (sent: unknown, read: AssistantContentProvenance) =>
  isRecord(sent) && (sent.sourceRef ?? null) === (read.sourceRef ?? null);

export interface KernelRecordText extends AssistantMessageProvenance {
  contentLength: number;
  /** Whether every character is accounted for. */
  complete: boolean;
}

const recordText: Reader<KernelRecordText> = value => {
  if (!isRecord(value) || value.v !== 1 || !Array.isArray(value.segments)) return undefined;
  const { segments } = value;
  const contentLength = count(value.contentLength);
  const complete = bool(value.complete);
  const contentDigest = digest(value.contentDigest);
  if (contentLength === undefined || complete === undefined || contentDigest === undefined) return undefined;
  const read: AssistantMessageProvenance | null =
    // Nothing may be registered for a text, which messages never say.
    segments.length === 0 ? { v: 1, segments: [], contentDigest } : readMessageContentProvenance(value, contentLength);
  if (!read?.segments.every((segment, at) => namesItsSource(segments[at], segment))) return undefined;
  const isComplete = messageProvenanceGaps(read, contentLength).length === 0;
  return complete === isComplete ? { ...read, contentLength, complete } : undefined;
};

const provenance: Reader<AssistantContentProvenance> = value => {
  const read = readContentProvenance(value);
  return read && namesItsSource(value, read) ? read : undefined;
};

const plainRecord = to(
  exact({
    v: is(1),
    provenanceId: like(KERNEL_PROVENANCE_ID),
    conversationId: identifier,
    runId: identifier,
    site: oneOf(KERNEL_PROVENANCE_SITES),
    createdAt: fullTime,
    target,
    text: nullable(recordText),
    entries: list(
      exact({ part: oneOf(KERNEL_PROVENANCE_CARRYOVER_PARTS), provenance }),
      KERNEL_PROVENANCE_LIMITS.entries,
    ),
  }),
  ({ v: _, ...record }) => record,
);
export type KernelContentProvenanceRecord = Read<typeof plainRecord>;
export type KernelProvenanceRecordIssue = keyof typeof rules;

/** Core's own rules, in its order. */
const rules = {
  carryover_by_parts: ({ target, text, entries }) =>
    target.kind !== 'compaction_carryover' || (text === null && entries.length > 0),
  carryover_deterministic: ({ target, entries }) =>
    target.kind !== 'compaction_carryover' ||
    entries.every(({ provenance: { kind, inputs } }) => kind === 'deterministic' && inputs.length > 0),
  text_target: ({ target, text, entries }) =>
    target.kind === 'compaction_carryover' || (text !== null && entries.length === 0),
  summary_model: ({ target }, segments) =>
    target.kind !== 'compaction_summary' ||
    segments.every(({ kind, field }) => kind === 'model' && field === KERNEL_PROVENANCE_SUMMARY_FIELD),
  tool_result_kinds: ({ target }, segments) =>
    target.kind !== 'tool_result' || segments.every(({ kind }) => kind === 'tool' || kind === 'system_template'),
  tool_result_call: ({ target }, segments) =>
    target.kind !== 'tool_result' ||
    segments.every(({ kind, toolCallId }) => kind !== 'tool' || toolCallId === target.toolCallId),
  reply_record_without_model: ({ target }, segments) =>
    target.kind !== 'final_reply' || target.recordId === null || segments.some(({ kind }) => kind === 'model'),
  reply_core_model_record: ({ target, site }, segments) =>
    target.kind !== 'final_reply' ||
    target.recordId !== null ||
    site !== 'core' ||
    segments.every(({ kind }) => kind !== 'model'),
  reply_kinds: ({ target }, segments) =>
    target.kind !== 'final_reply' || segments.every(({ kind }) => kind !== 'tool' && kind !== 'user'),
} satisfies Record<string, (record: KernelContentProvenanceRecord, segments: KernelRecordText['segments']) => boolean>;

/** The first rule that the record breaks; null when it agrees with itself. */
export function kernelProvenanceRecordIssueV1(
  record: KernelContentProvenanceRecord,
): KernelProvenanceRecordIssue | null {
  const segments = record.text?.segments ?? [];
  for (const [issue, holds] of Object.entries(rules)) {
    if (!holds(record, segments)) return issue as KernelProvenanceRecordIssue;
  }
  return null;
}

const contentRecord = where(plainRecord, record => kernelProvenanceRecordIssueV1(record) === null);
export const readKernelContentProvenanceRecord = tolerant(contentRecord);

const runProvenance = to(
  where(
    exact({
      v: is(1),
      runId: identifier,
      status: oneOf(['recorded', 'none']),
      records: list(any, KERNEL_PROVENANCE_LIMITS.records),
    }),
    ({ status, records }) => (status === 'none') === (records.length === 0),
  ),
  ({ runId, status, records: sent }) => {
    const records: KernelContentProvenanceRecord[] = [];
    // Core may repeat a record.
    const dropped = new Set<string>();
    for (const [at, one] of sent.entries()) {
      const read = contentRecord(one);
      if (read?.runId === runId) records.push(read);
      else dropped.add(isRecord(one) && typeof one.provenanceId === 'string' ? `id:${one.provenanceId}` : `at:${at}`);
    }
    return { runId, status, records, dropped: dropped.size };
  },
);
export type KernelRunProvenance = Read<typeof runProvenance>;
export const readKernelRunProvenance = tolerant(runProvenance);

const limits = KERNEL_RUN_PROVENANCE_RESPONSE_LIMITS;
const answer = variants('provenance', {
  none: to(exact({ ok: is(true), runId: identifier, provenance: is('none') }), ({ ok: _, ...none }) => none),
  recorded: to(
    exact({
      ok: is(true),
      runId: identifier,
      provenance: is('recorded'),
      record: runProvenance,
      skillUsage: exact({
        stages: list(any, limits.stages),
        highest: list(exact({ name: text(64), digest, stage: oneOf(SKILL_USAGE_STAGES) }), limits.skills),
        truncated: bool,
      }),
    }),
    ({ ok: _, skillUsage: { stages: sent, highest, truncated }, ...recorded }) => {
      const { record, runId } = recorded;
      if (record.runId !== runId || (record.status === 'none' && sent.length === 0)) return undefined;
      const stages = sent.map(readSkillUsageStageRecord).filter(one => one !== null);
      return { ...recorded, stages, highest, truncated, droppedStages: sent.length - stages.length };
    },
  ),
});
export type KernelRunProvenanceAnswer = Read<typeof answer>;
export const readKernelRunProvenanceResponse = tolerant(answer);
