/** How a run stands to others and what else a newer Core adds to its record; the pinned run does not know these keys. */
import {
  ASSISTANT_RUN_DEVICE_SUMMARY_MAX_LENGTH,
  ASSISTANT_RUN_THINKING_SUMMARIES_KEY,
} from '../../../core-contracts/assistant-run/terminal.ts';
import { withhold } from '../../../shared/reading/pinned.ts';
import {
  exact,
  isRecord,
  type JsonRecord,
  nullable,
  orNull,
  type Read,
  type Reader,
} from '../../../shared/reading/read.ts';
import { canonical, code, text, time } from '../../../shared/reading/values.ts';
import {
  type AssistantRunDeviceLocalAttachment,
  readAssistantRunDeviceLocalAttachments,
} from '../../attachments/deviceLocalAttachments.ts';
import { type AssistantRunThinkingSummary, readAssistantRunThinkingSummaries } from './thinkingSummaries.ts';

const runId = canonical(512);
const thinkingSummaries: Reader<AssistantRunThinkingSummary[]> = value =>
  readAssistantRunThinkingSummaries(value) ?? undefined;
const deviceLocalAttachments: Reader<AssistantRunDeviceLocalAttachment[]> = value =>
  readAssistantRunDeviceLocalAttachments(value) ?? undefined;

const relation = {
  supersedesRunId: runId,
  supersedesReason: code(120),
  supersededByRunId: runId,
  attemptOf: runId,
  cancelSource: code(64),
  deviceLocalAttachments,
  [ASSISTANT_RUN_THINKING_SUMMARIES_KEY]: thinkingSummaries,
};
const LINEAGE = ['supersedesRunId', 'supersededByRunId', 'attemptOf'] as const;

export type AssistantRunRelation = { -readonly [K in keyof typeof relation]?: Read<(typeof relation)[K]> };

/** The run as the pinned contract knows it, and what stood beside that; null when nothing usable did. */
export function withholdAssistantRunRelation(run: JsonRecord): {
  run: JsonRecord;
  relation: AssistantRunRelation | null;
} {
  const { rest, held } = withhold(run, relation);
  // No run follows itself.
  for (const key of LINEAGE) if (held[key] === run.runId) delete held[key];
  return { run: rest, relation: Object.keys(held).length > 0 ? held : null };
}

/** The same for the run of an answer. */
export function withholdAssistantRunResponseRelation(body: unknown): {
  body: unknown;
  relation: AssistantRunRelation | null;
} {
  if (!isRecord(body) || !isRecord(body.run)) return { body, relation: null };
  const { run, relation } = withholdAssistantRunRelation(body.run);
  return { body: run === body.run ? body : { ...body, run }, relation };
}

const deviceSummary = exact({
  text: nullable(text(ASSISTANT_RUN_DEVICE_SUMMARY_MAX_LENGTH)),
  state: code(120),
  terminalCode: nullable(code(120)),
  reportedAt: time,
});
export type AssistantRunDeviceSummaryAfterStop = Read<typeof deviceSummary>;

/** What a device still reported of a run that the user had stopped. */
export const readAssistantRunDeviceSummaryAfterStop = orNull(deviceSummary);
