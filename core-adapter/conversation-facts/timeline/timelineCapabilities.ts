/** Which of the timeline's capabilities a run used, judged by the facts that it left. */
import { PROGRESS_STEP_EVENT } from '../../../core-contracts/assistant-run/envelope.ts';
import { ASSISTANT_RUN_COMMENTARY_EVENT_TYPE } from '../../../core-contracts/conversation-facts/commentary.ts';
import { ASSISTANT_USER_INTERJECTION_EVENT_TYPE } from '../../../core-contracts/conversation-facts/fullDuplex.ts';
import {
  ASSISTANT_RUN_AGENT_VERIFICATION_STEP_ID,
  ASSISTANT_RUN_ATTACHMENT_READ_STEP_ID,
  ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_STEP_ID,
  ASSISTANT_RUN_CLOUD_PARSE_CONSENT_REQUIRED_STEP_ID,
  ASSISTANT_RUN_CONCLUSION_VERIFIED_STEP_ID,
  ASSISTANT_RUN_CONTEXT_ASSEMBLED_STEP_ID,
  ASSISTANT_RUN_CONTEXT_COMPACTED_STEP_ID,
  ASSISTANT_RUN_CONTEXT_GROUNDING_STEP_ID,
  ASSISTANT_RUN_CONTEXT_SKILLS_STEP_ID,
  ASSISTANT_RUN_DESKTOP_STEP_REFUSED_STEP_ID,
  ASSISTANT_RUN_DOCUMENT_PARSED_STEP_ID,
  ASSISTANT_RUN_IMAGE_DELEGATED_STEP_ID,
  ASSISTANT_RUN_INCIDENT_STEP_ID,
  ASSISTANT_RUN_MEMORY_PROPOSAL_STEP_ID,
  ASSISTANT_RUN_MODEL_CALL_RETRIED_STEP_ID,
  ASSISTANT_RUN_MODEL_CALL_STEP_ID,
  ASSISTANT_RUN_MODEL_ROUTED_STEP_ID,
  ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID,
  ASSISTANT_RUN_MODEL_STEP_BLOCKED_STEP_ID,
  ASSISTANT_RUN_MODEL_SUBSTITUTED_STEP_ID,
  ASSISTANT_RUN_PROGRESS_STALLED_STEP_ID,
  ASSISTANT_RUN_RECOVERY_LINKED_STEP_ID,
  ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_STEP_ID,
  ASSISTANT_RUN_SCREENSHOT_STEP_ID,
  ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID,
  ASSISTANT_RUN_TERMINAL_COST_STEP_ID,
  ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID,
  ASSISTANT_RUN_WAITING_USER_STEP_ID,
  ASSISTANT_RUN_WEB_SEARCH_STEP_ID,
  CONTENT_PROVENANCE_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
import { ASSISTANT_RUN_COMMAND_OUTCOME_CODES } from '../../../core-contracts/run-step-facts/toolStep.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { sequenceOf, typeOf } from '../../fact-forms/forms.ts';

export interface CapabilityFact {
  type: string | null;
  stepId: string | null;
  payload: Record<string, unknown>;
  seq: number | null;
}

type FactTest = (fact: CapabilityFact) => boolean;

export interface CapabilityRow {
  id: string;
  capability: string;
  /** Whether the capability shows in the timeline. */
  inTimeline: boolean;
  matches: FactTest;
  /** Whether the capability should have run, judged by all facts of the run. */
  expected?: (facts: readonly CapabilityFact[]) => boolean;
}

export interface ReconciledCapability {
  id: string;
  capability: string;
  inTimeline: boolean;
  state: 'hit' | 'expected_missing' | 'not_triggered';
  /** The first facts that prove it, such as `model.call#12`. */
  facts: string[];
}

const DEEPEST = 4;
const SHOWN_FACTS = 8;

/** Whether a record within the value has the key, with this value where one is expected. */
export function deepHas(value: unknown, key: string, expected?: unknown): boolean {
  const within = (value: unknown, depth: number): boolean => {
    if (depth > DEEPEST || typeof value !== 'object' || value === null) return false;
    if (isRecord(value) && Object.hasOwn(value, key)) {
      const found = value[key];
      if (expected === undefined ? found !== null && found !== undefined : found === expected) return true;
    }
    return Object.values(value).some(item => within(item, depth + 1));
  };
  return within(value, 0);
}

function capabilityFact(event: unknown): CapabilityFact {
  const fact = isRecord(event) ? event : {};
  const payload = isRecord(fact.payload) ? fact.payload : {};
  const stepId = own(payload, 'stepId');
  return { type: typeOf(fact), stepId: typeof stepId === 'string' ? stepId : null, payload, seq: sequenceOf(fact) };
}

const stepIs =
  (...ids: string[]): FactTest =>
  ({ stepId }) =>
    stepId !== null && ids.includes(stepId);
const typeIs =
  (...types: string[]): FactTest =>
  ({ type }) =>
    type !== null && types.includes(type);
const resultIs =
  (...codes: string[]): FactTest =>
  ({ payload }) =>
    codes.includes((payload.resultCode ?? payload.failureCode) as string);
/** For what leaves no durable fact. */
const never: FactTest = () => false;
const carries =
  (key: string): FactTest =>
  ({ type, payload }) =>
    type === PROGRESS_STEP_EVENT && deepHas(payload, key);
const both =
  (first: FactTest, second: FactTest): FactTest =>
  fact =>
    first(fact) && second(fact);

const hasAgentSteps = (facts: readonly CapabilityFact[]) =>
  facts.some(({ stepId }) => stepId?.startsWith('agent.step.') === true);
const some = (test: FactTest) => (facts: readonly CapabilityFact[]) => facts.some(test);

type Expected = NonNullable<CapabilityRow['expected']>;
const shown = (id: string, capability: string, matches: FactTest, expected?: Expected): CapabilityRow => ({
  id,
  capability,
  inTimeline: true,
  matches,
  ...(expected && { expected }),
});
const hidden = (...row: Parameters<typeof shown>): CapabilityRow => ({ ...shown(...row), inTimeline: false });

const planned = both(stepIs('agent.step.completed'), carries('planSteps'));
const executing = some(typeIs('route_decision'));

export const RUN_TIMELINE_CAPABILITY_MATRIX: readonly CapabilityRow[] = [
  hidden('route', 'Route decision', typeIs('route_decision'), some(typeIs('run_succeeded'))),
  hidden('context', 'Context assembled', stepIs(ASSISTANT_RUN_CONTEXT_ASSEMBLED_STEP_ID), executing),
  hidden('compaction', 'Context compacted', stepIs(ASSISTANT_RUN_CONTEXT_COMPACTED_STEP_ID)),
  hidden('grounding', 'Memory and retrieval', stepIs(ASSISTANT_RUN_CONTEXT_GROUNDING_STEP_ID)),
  hidden('skills', 'Skills in the context', stepIs(ASSISTANT_RUN_CONTEXT_SKILLS_STEP_ID)),
  hidden('model_call', 'Model calls', stepIs(ASSISTANT_RUN_MODEL_CALL_STEP_ID), hasAgentSteps),
  hidden('model_snapshot', "The run's model policy", stepIs(ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID)),
  hidden('model_used', 'Model of a step', stepIs(ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID)),
  hidden('provenance', 'Provenance of the content', stepIs(CONTENT_PROVENANCE_STEP_ID)),
  hidden('live_output', 'Live model output', never),
  shown('model_retried', 'Model call retried', stepIs(ASSISTANT_RUN_MODEL_CALL_RETRIED_STEP_ID)),
  shown('model_substituted', 'Model substituted', stepIs(ASSISTANT_RUN_MODEL_SUBSTITUTED_STEP_ID)),
  shown('model_blocked', 'Step blocked by the model policy', stepIs(ASSISTANT_RUN_MODEL_STEP_BLOCKED_STEP_ID)),
  shown(
    'model_delegated',
    'Model delegated',
    stepIs(ASSISTANT_RUN_MODEL_ROUTED_STEP_ID, ASSISTANT_RUN_IMAGE_DELEGATED_STEP_ID),
  ),
  shown('commentary', 'Commentary', typeIs(ASSISTANT_RUN_COMMENTARY_EVENT_TYPE)),
  shown('interjection', 'Interjections of the user', typeIs(ASSISTANT_USER_INTERJECTION_EVENT_TYPE)),
  shown(
    'agent_steps',
    'Steps of the agent',
    stepIs('agent.step.started', 'agent.step.completed', 'agent.step.failed'),
    some(stepIs('agent.task.started')),
  ),
  shown('agent_plan', "Titles of the plan's steps", planned, hasAgentSteps),
  shown('agent_reflection', 'Reflections', stepIs('agent.task.reflected')),
  shown(
    'agent_verification',
    'Acceptance checks',
    stepIs(ASSISTANT_RUN_AGENT_VERIFICATION_STEP_ID),
    some(stepIs('agent.task.finished')),
  ),
  shown(
    'agent_budget',
    'Budget of the task',
    stepIs('agent.task.budget_confirmation_required', 'agent.task.budget_extended'),
  ),
  shown(
    'agent_pause',
    'Pauses and questions',
    stepIs('agent.task.paused', 'agent.task.clarification_answered'),
    some(stepIs('agent.task.clarification_answered')),
  ),
  shown('agent_delivery', 'What was delivered', both(stepIs('agent.task.finished'), carries('delivery'))),
  shown('stalled', 'Stalled progress', stepIs(ASSISTANT_RUN_PROGRESS_STALLED_STEP_ID)),
  shown('recovery', 'Failure made good', stepIs(ASSISTANT_RUN_RECOVERY_LINKED_STEP_ID)),
  shown('incident', 'Repeated trouble in one row', stepIs(ASSISTANT_RUN_INCIDENT_STEP_ID)),
  shown(
    'waiting_user',
    'Waiting for the user',
    stepIs(ASSISTANT_RUN_WAITING_USER_STEP_ID),
    some(stepIs(ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID)),
  ),
  shown('background_task', 'Background task controlled', stepIs(ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_STEP_ID)),
  shown('cloud_parse', 'Question about a cloud parse', stepIs(ASSISTANT_RUN_CLOUD_PARSE_CONSENT_REQUIRED_STEP_ID)),
  shown(
    'documents',
    'Attached documents',
    stepIs(
      ASSISTANT_RUN_DOCUMENT_PARSED_STEP_ID,
      ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_STEP_ID,
      ASSISTANT_RUN_ATTACHMENT_READ_STEP_ID,
    ),
  ),
  shown('conclusion', 'Conclusion checked against its sources', stepIs(ASSISTANT_RUN_CONCLUSION_VERIFIED_STEP_ID)),
  shown('web_search', 'Web search', stepIs(ASSISTANT_RUN_WEB_SEARCH_STEP_ID)),
  shown('web_page', 'Public web pages', stepIs('tool.web.read_public')),
  shown('screenshots', 'Screenshots', stepIs(ASSISTANT_RUN_SCREENSHOT_STEP_ID)),
  shown('files', 'File changes', carries('file'), some(stepIs('tool.project.write_file', 'tool.project.file_batch'))),
  shown('commands', 'Commands', stepIs('tool.project.run_command', 'tool.sandbox.run_check')),
  shown('command_failures', 'Commands that failed', resultIs(...ASSISTANT_RUN_COMMAND_OUTCOME_CODES)),
  shown('approvals', 'Decisions of the user', carries('approvalDecision')),
  shown('confirmations', 'Step stopped for a confirmation', carries('confirmation')),
  shown('previews', 'Previews', stepIs('preview.ready', 'tool.app.preview.start', 'tool.app.preview.open_file')),
  shown('desktop_refused', 'Desktop step refused', stepIs(ASSISTANT_RUN_DESKTOP_STEP_REFUSED_STEP_ID)),
  shown('ui_components', 'Components in the reply', stepIs('turn.ui_component', 'ui_component.rejected')),
  shown('memory', 'Proposals for the memory', stepIs(ASSISTANT_RUN_MEMORY_PROPOSAL_STEP_ID)),
  shown(
    'terminal_cost',
    'Cost of a stopped run',
    stepIs(ASSISTANT_RUN_TERMINAL_COST_STEP_ID),
    some(typeIs('run_cancelled')),
  ),
  hidden('order', 'Time and place of a fact', carries('timeline'), hasAgentSteps),
];

export function reconcileRunTimelineCapabilities(
  events: readonly unknown[],
  matrix = RUN_TIMELINE_CAPABILITY_MATRIX,
): ReconciledCapability[] {
  const facts = events.map(capabilityFact).filter(fact => fact.type);
  return matrix.map(({ id, capability, inTimeline, matches, expected }) => {
    const hits = facts.filter(fact => {
      try {
        return matches(fact);
      } catch {
        return false;
      }
    });
    const state = hits.length > 0 ? 'hit' : expected?.(facts) ? 'expected_missing' : 'not_triggered';
    const named = hits
      .slice(0, SHOWN_FACTS)
      .map(({ stepId, type, seq }) => (stepId ?? type) + (seq === null ? '' : `#${seq}`));
    return { id, capability, inTimeline, state, facts: named };
  });
}

export interface ExpectedFact {
  field: string;
  /** Where it comes from, for developers. */
  source: string;
}

export const RUN_TIMELINE_EXPECTED_FACTS: Readonly<Record<string, readonly ExpectedFact[]>> = {
  command: [
    { field: 'durationMs', source: 'tool.* durationMs (A9)' },
    { field: 'exitCode', source: 'command.exitCode (A9)' },
  ],
  file: [{ field: 'bytes', source: 'agent.tool.step.detail.bytes → publicDetail (A11)' }],
  observe: [
    { field: 'count', source: 'Core app.count (A16, PR-1)' },
    { field: 'bytes', source: 'Core app.bytes / capability.resultBytes (A16)' },
  ],
  step: [{ field: 'durationMs', source: 'agent.step.completed.durationMs (A4)' }],
  browse: [{ field: 'httpStatus', source: 'tool.web.read_public web.httpStatus (A12)' }],
};

/** What a finished entry of the timeline should carry and does not. */
export function missingTimelineFacts(kind: string, facts: unknown, finished: boolean): readonly ExpectedFact[] {
  if (!finished || !Object.hasOwn(RUN_TIMELINE_EXPECTED_FACTS, kind)) return [];
  const held = isRecord(facts) ? facts : {};
  return (RUN_TIMELINE_EXPECTED_FACTS[kind] ?? []).filter(({ field }) => (own(held, field) ?? null) === null);
}
