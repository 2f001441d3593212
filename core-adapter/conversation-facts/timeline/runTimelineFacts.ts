/** Small facts that the steps of a run carry for its timeline. One bad field costs that field, never the fact. */

import {
  AGENT_RUN_PLAN_STEPS_LIMITS,
  AGENT_RUN_VERIFICATION_LIMITS,
  ASSISTANT_RUN_TOOL_RESULT_SUMMARY_MAX,
  RUN_TIMELINE_APPROVAL_RESULTS,
  RUN_TIMELINE_APPROVAL_SURFACES,
  RUN_TIMELINE_CONFIRMATION_KINDS,
  RUN_TIMELINE_EVIDENCE_LIMITS,
  RUN_TIMELINE_FILE_OPS,
  RUN_TIMELINE_LINE_LIMIT,
  RUN_TIMELINE_SOURCE_SEQ_SPACES,
  RUN_TIMELINE_TARGET_KINDS,
} from '../../../core-contracts/factValues.ts';
import { PREVIEW_SESSION_ID } from '../../../core-contracts/run-step-facts/projectFolder.ts';
import {
  either,
  exact,
  from,
  ifReads,
  orNull,
  type Read,
  readable,
  record,
  self,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { bool, canonical, code, digest, int, like, oneOf, time } from '../../../shared/reading/values.ts';
import {
  type Bilingual,
  bilingual,
  byteCount,
  digestOrLocalRevision,
  duration,
  flag,
  sequence,
  stepKey,
  tolerant,
} from '../../fact-forms/forms.ts';
import { readStepEnvelope } from '../../fact-forms/observation.ts';
import { runnerApprovalId, runnerProcessId, toolCallId } from '../../fact-forms/stepIds.ts';

export { RUN_TIMELINE_CONFIRMATION_LINK_KEYS } from '../../../core-contracts/factValues.ts';

/** Where a fact stands among facts that are counted elsewhere; it never changes a run's state. */
const sourceSeq = record({ space: oneOf(RUN_TIMELINE_SOURCE_SEQ_SPACES), seq: sequence });
export const timelineOrder = record({ occurredAt: time, startedAt: orNull(time), sourceSeq: orNull(sourceSeq) });
export type RunTimelineOrder = Read<typeof timelineOrder>;

/** What a step says of itself in the timeline. */
export const stepTitle = orNull(bilingual(120));
export const stepInTimeline = { localizedDetail: orNull(bilingual(200)), timeline: orNull(timelineOrder) };
/** The place of a step in its task. */
export const stepOrder = int(1, 100_000_000);

const lines = orNull(int(0, RUN_TIMELINE_LINE_LIMIT));
const fileFacts = record({
  op: oneOf(RUN_TIMELINE_FILE_OPS),
  bytes: orNull(byteCount),
  addedLines: lines,
  removedLines: lines,
  patchDigest: orNull(digest),
  outsideRoot: flag,
  affectsRun: ifReads(bool),
});
export type RunTimelineFileFacts = Read<typeof fileFacts>;

const commandOutput = where(
  record({
    lines: orNull(from('outputLines', int(0, 100_000_000))),
    bytes: orNull(from('outputBytes', byteCount)),
    truncated: self(({ outputTruncated }) => outputTruncated === true),
    processId: orNull(runnerProcessId),
  }),
  output => output.lines !== null || output.bytes !== null || output.processId !== null,
);
export type RunTimelineCommandOutput = Read<typeof commandOutput>;

const portNumber = int(1, 65_535);
const port = either(
  record({
    port: portNumber,
    processId: orNull(runnerProcessId),
    previewId: orNull(like(PREVIEW_SESSION_ID)),
  }),
  to(portNumber, number => ({ port: number, processId: null, previewId: null })),
);
export type RunTimelinePort = Read<typeof port>;

const approvalDecision = record({
  approvalId: runnerApprovalId,
  result: oneOf(RUN_TIMELINE_APPROVAL_RESULTS),
  surface: orNull(oneOf(RUN_TIMELINE_APPROVAL_SURFACES)),
  at: orNull(time),
});
export type RunTimelineApprovalDecision = Read<typeof approvalDecision>;

const planStep = record({ stepKey, title: canonical(AGENT_RUN_PLAN_STEPS_LIMITS.title), titleDigest: ifReads(digest) });
const planSteps = where(
  readable(planStep, {
    look: 2 * AGENT_RUN_PLAN_STEPS_LIMITS.steps,
    keep: AGENT_RUN_PLAN_STEPS_LIMITS.steps,
    by: step => step.stepKey,
  }),
  steps => steps.length > 0,
);
export type AgentRunPlanStep = Read<typeof planStep>;

export const checkResult = record({
  stepKey,
  command: orNull(canonical(AGENT_RUN_VERIFICATION_LIMITS.command)),
  cwd: orNull(canonical(AGENT_RUN_VERIFICATION_LIMITS.cwd)),
  expectExit: orNull(int(0, 255)),
  met: bool,
  ran: flag,
  exitCode: orNull(int(-1, 255)),
  timedOut: flag,
  durationMs: orNull(duration),
});
export type AgentRunCheckResult = Read<typeof checkResult>;

const webPage = where(
  record({
    title: orNull(canonical(RUN_TIMELINE_EVIDENCE_LIMITS.title)),
    finalUrl: orNull(where(canonical(300), url => /^https?:\/\//i.test(url))),
    action: orNull(code(80)),
    totalMs: orNull(duration),
  }),
  page => Object.values(page).some(value => value !== null),
);
export type RunTimelineWebPage = Read<typeof webPage>;

const target = record({
  kind: oneOf(RUN_TIMELINE_TARGET_KINDS),
  label: canonical(RUN_TIMELINE_EVIDENCE_LIMITS.label),
  labelDigest: orNull(digestOrLocalRevision),
  // Tells a digest of a form this build does not know from no digest at all.
  labelDigestUnread: ifReads(
    self(({ labelDigest }) =>
      typeof labelDigest === 'string' && digestOrLocalRevision(labelDigest) === undefined ? (true as const) : undefined,
    ),
  ),
});
export type RunTimelineTarget = Read<typeof target>;

const confirmationLink = record({
  kind: orNull(oneOf(RUN_TIMELINE_CONFIRMATION_KINDS)),
  toolCallId,
  toolStepId: orNull(like(/^tool\.[A-Za-z0-9_.]{1,100}$/)),
  confirmationId: orNull(code(160)),
});
export type RunTimelineConfirmationLink = Read<typeof confirmationLink>;

const summaryLine = canonical(ASSISTANT_RUN_TOOL_RESULT_SUMMARY_MAX);
const resultSummary = record({ resultSummary: exact({ zh: summaryLine, en: summaryLine }) });

/** Whether this is the event of a step: its eight keys and no others. */
export const validEnvelope = (input: unknown): boolean => readStepEnvelope(input, { keys: 'exact' }) !== null;

export const readRunTimelineOrder = tolerant(timelineOrder);
export const readRunTimelineFileFacts = tolerant(fileFacts);
/** What Core says of a command's output; nothing is counted from the tails that the step also carries. */
export const readRunTimelineCommandOutput = tolerant(commandOutput);
/** The port that a process, a preview or a restart opened. */
export const readRunTimelinePort = tolerant(port);
export const readRunTimelineApprovalDecision = tolerant(approvalDecision);
export const readAgentRunPlanSteps = tolerant(planSteps);
export const readAgentRunCheckResult = tolerant(checkResult);
/** The page that a browsing step left. */
export const readRunTimelineWebPage = tolerant(webPage);
/** What a step looked at. */
export const readRunTimelineTarget = tolerant(target);
/** The tool call whose confirmation a stopped step waits for. */
export const readRunTimelineConfirmationLink = tolerant(confirmationLink);
/** What a tool call came to, in one line. */
export const readAssistantRunToolResultSummary = (payload: unknown): Bilingual | null =>
  resultSummary(payload)?.resultSummary ?? null;
