/** The steps in which a run reports the tools that its agent calls: a step when a call starts, and one when it settles. */
import { ASSISTANT_RUN_BROWSER_DECISION_STEP_ID } from '../../core-contracts/run-step-facts/browser/browserDecision.ts';
import {
  ASSISTANT_RUN_REMOTE_ORIGIN_ACTORS,
  ASSISTANT_RUN_REMOTE_ORIGIN_SURFACES,
  ASSISTANT_RUN_TOOL_HOSTS,
  ASSISTANT_RUN_TOOL_LIMITS,
  ASSISTANT_RUN_TOOL_RELAYS,
  ASSISTANT_RUN_TOOL_STEP_IDS,
  ASSISTANT_RUN_TOOL_STEP_STATUSES,
} from '../../core-contracts/run-step-facts/toolStep.ts';
import {
  exact,
  from,
  ifReads,
  isRecord,
  type JsonRecord,
  optional,
  orNull,
  own,
  type Read,
  record,
  self,
  to,
} from '../../shared/reading/read.ts';
import { canonical, code, count, is, oneOf } from '../../shared/reading/values.ts';
import { readAssistantRunToolNextAction } from '../conversation-facts/progress/progressFacts.ts';
import {
  isAssistantRunStepFeedbackToolStepId,
  readStepFeedbackFact,
} from '../conversation-facts/progress/stepFeedback.ts';
import {
  readRunTimelineApprovalDecision,
  readRunTimelineFileFacts,
  readRunTimelineOrder,
  readRunTimelinePort,
  readRunTimelineTarget,
} from '../conversation-facts/timeline/runTimelineFacts.ts';
import { among } from '../fact-forms/forms.ts';
import { observation } from '../fact-forms/observation.ts';
import { toolCallId, unlessNull } from '../fact-forms/stepIds.ts';
import { readAssistantRunBrowserDecisionFacts } from './browser/browserDecisions.ts';
import { readAssistantRunBrowserActionFact } from './browser/browserFacts.ts';
import { readAssistantRunToolDataPolicy } from './toolDataPolicy.ts';
import {
  type AssistantRunToolCommandFact,
  type AssistantRunToolDeviceFact,
  approvalFacts,
  capabilityFacts,
  commandFacts,
  deviceFacts,
  readAssistantRunToolAppCounts,
  readAssistantRunToolDocumentFacts,
  readAssistantRunToolLayoutProbe,
  readAssistantRunToolPreviewProbe,
  readAssistantRunToolReadCoverage,
  readAssistantRunToolReadRange,
  readAssistantRunToolReasonCode,
  readAssistantRunToolScreenshotOutcome,
  webFacts,
} from './toolFacts.ts';

export { ASSISTANT_RUN_TOOL_STEP_FEEDBACK_KEYS } from '../conversation-facts/progress/stepFeedback.ts';

export type AssistantRunToolKind = 'command' | 'web' | 'desktop' | 'skill' | 'mcp' | 'memory' | 'app' | 'file';

/** The family that the row of a call is drawn as. */
export function assistantRunToolKind(
  stepId: string,
  {
    command,
    device,
  }: { command?: AssistantRunToolCommandFact | null; device?: AssistantRunToolDeviceFact | null } = {},
): AssistantRunToolKind {
  switch (stepId) {
    case 'tool.sandbox.run_check':
    case 'tool.project.run_command':
      return 'command';
    case 'tool.web.read_public':
      return 'web';
    case 'tool.device.request_action':
      return command || device?.capability === 'desktop.run_command' ? 'command' : 'desktop';
    case 'tool.skill.run':
      return 'skill';
    case 'tool.mcp.call':
      return 'mcp';
    case 'tool.memory.search':
    case 'tool.memory.save':
      return 'memory';
    default:
      if (stepId.startsWith('tool.browser.')) return 'web';
      return stepId.startsWith('tool.app.') ? 'app' : 'file';
  }
}

const remoteOrigin = exact({
  surface: oneOf(ASSISTANT_RUN_REMOTE_ORIGIN_SURFACES),
  viaRelay: is(true),
  actor: optional(oneOf(ASSISTANT_RUN_REMOTE_ORIGIN_ACTORS)),
});
/** Whether the call came from another device, through the relay. */
export const isAssistantRunRemoteOrigin = (payload: unknown): boolean =>
  isRecord(payload) && remoteOrigin(payload.origin) !== undefined;

const isBrowserStep = ({ stepId }: JsonRecord) => typeof stepId === 'string' && stepId.startsWith('tool.browser.');
const isSettled = ({ status }: JsonRecord) => status === 'completed' || status === 'failed';

/** A fact that is there when the step carries one that reads. */
const sent = <T>(read: (value: unknown) => T | null) => ifReads(unlessNull(read));
/** The same for a fact that only some steps can carry. */
const sentOn = <T>(carries: (step: JsonRecord) => boolean, key: string, read: (value: unknown) => T | null) =>
  ifReads(self(step => (carries(step) ? (read(own(step, key)) ?? undefined) : undefined)));

const identity = {
  stepId: oneOf(ASSISTANT_RUN_TOOL_STEP_IDS),
  toolCallId,
  status: oneOf(ASSISTANT_RUN_TOOL_STEP_STATUSES),
};

const toolStep = to(
  record({
    ...identity,
    order: orNull(count),
    resultCode: orNull(code(120)),
    publicTitle: orNull(canonical(ASSISTANT_RUN_TOOL_LIMITS.title)),
    publicDetail: orNull(canonical(ASSISTANT_RUN_TOOL_LIMITS.detail)),
    command: commandFacts,
    web: webFacts,
    device: deviceFacts,
    capability: capabilityFacts,
    approval: approvalFacts,
    app: readAssistantRunToolAppCounts,
    document: readAssistantRunToolDocumentFacts,
    remote: self(isAssistantRunRemoteOrigin),
    file: sent(readRunTimelineFileFacts),
    port: sent(readRunTimelinePort),
    approvalDecision: sent(readRunTimelineApprovalDecision),
    origin: ifReads(remoteOrigin),
    timeline: sent(readRunTimelineOrder),
    target: sent(readRunTimelineTarget),
    reasonCode: sent(readAssistantRunToolReasonCode),
    screenshot: sent(readAssistantRunToolScreenshotOutcome),
    previewProbe: sent(readAssistantRunToolPreviewProbe),
    readRange: sent(readAssistantRunToolReadRange),
    readEvidence: ifReads(from('readCoverage', unlessNull(readAssistantRunToolReadCoverage))),
    layoutProbe: sent(readAssistantRunToolLayoutProbe),
    nextAction: sent(readAssistantRunToolNextAction),
    feedback: sentOn(
      step => isAssistantRunStepFeedbackToolStepId(step.stepId) && isSettled(step),
      'feedback',
      readStepFeedbackFact,
    ),
    host: ifReads(oneOf(ASSISTANT_RUN_TOOL_HOSTS)),
    relay: ifReads(oneOf(ASSISTANT_RUN_TOOL_RELAYS)),
    dataPolicy: sent(readAssistantRunToolDataPolicy),
    browserAction: sentOn(isBrowserStep, 'browserAction', readAssistantRunBrowserActionFact),
    browserDecisions: sentOn(
      step => step.stepId === ASSISTANT_RUN_BROWSER_DECISION_STEP_ID && isSettled(step),
      'browserDecisions',
      readAssistantRunBrowserDecisionFacts,
    ),
  }),
  step => ({ ...step, kind: assistantRunToolKind(step.stepId, step) }),
);
export type AssistantRunToolStepView = Read<typeof toolStep>;

export const isAssistantRunToolStepId = among(ASSISTANT_RUN_TOOL_STEP_IDS);

export const readAssistantRunToolStep = (payload: unknown): AssistantRunToolStepView | null =>
  isRecord(payload) && payload.phase === 'tool' ? (toolStep(payload) ?? null) : null;

/** Every fact but the identity may fail, so the identity alone decides whether the event is kept. */
export const parseAssistantRunToolStepEvent = observation({
  stepIds: ASSISTANT_RUN_TOOL_STEP_IDS,
  phase: 'tool',
  payload: record(identity),
  result: 'same',
});

/** Whether Core carried the call out, or passed it on. */
export const assistantRunToolRelayedByCore = ({ host, relay }: Pick<AssistantRunToolStepView, 'host' | 'relay'>) =>
  host === 'core' || relay === 'core';
