/** The tool calls of a run as the window lists them: one row for a call, however often the run reported it. */
import {
  ASSISTANT_RUN_COMMAND_OUTCOME_CODES,
  ASSISTANT_RUN_TOOL_SETTLED_RANK,
  ASSISTANT_RUN_TOOL_STEP_STATUS_RANKS,
} from '../../core-contracts/run-step-facts/toolStep.ts';
import { orNull } from '../../shared/reading/read.ts';
import { oneOf } from '../../shared/reading/values.ts';
import { keptKeys } from '../fact-forms/forms.ts';
import { stepRows } from '../fact-forms/stepRows.ts';
import { type AssistantRunToolStepView, assistantRunToolKind, readAssistantRunToolStep } from './toolStepFacts.ts';

/** What a later fact does not repeat stays true of the call. */
const TIMELINE_FIELDS = [
  'file',
  'port',
  'approvalDecision',
  'origin',
  'timeline',
  'target',
  'reasonCode',
  'screenshot',
  'previewProbe',
  'readRange',
  'readEvidence',
  'layoutProbe',
  'nextAction',
  'feedback',
  'host',
  'relay',
  'dataPolicy',
  'browserAction',
  'browserDecisions',
] as const satisfies readonly (keyof AssistantRunToolStepView)[];

export interface AssistantRunToolActivity extends AssistantRunToolStepView {
  /** When the first and the latest fact of the call were written, in milliseconds since the epoch. */
  startedAt: number | null;
  updatedAt: number | null;
  settled: boolean;
}

const rankOf = ({ status }: AssistantRunToolStepView) => ASSISTANT_RUN_TOOL_STEP_STATUS_RANKS[status];

const isNewer = (view: AssistantRunToolStepView, held: AssistantRunToolStepView) =>
  view.order !== null && held.order !== null ? view.order >= held.order : rankOf(view) >= rankOf(held);

/** The winning fact of a call, with what only the other one told. */
const joined = (winner: AssistantRunToolStepView, other: AssistantRunToolStepView): AssistantRunToolStepView => ({
  ...(keptKeys({ ...other }, TIMELINE_FIELDS) as Pick<AssistantRunToolStepView, (typeof TIMELINE_FIELDS)[number]>),
  ...winner,
  command: winner.command ?? other.command,
  web: winner.web ?? other.web,
  device: winner.device ?? other.device,
  capability: winner.capability ?? other.capability,
  app: winner.app ?? other.app,
  remote: winner.remote || other.remote,
});

function timeOf({ createdAt }: Record<string, unknown>): number | null {
  const at = typeof createdAt === 'string' ? Date.parse(createdAt) : Number.NaN;
  return Number.isFinite(at) ? at : null;
}

const chosen = (choose: (...of: number[]) => number, left: number | null, right: number | null) =>
  left === null ? right : right === null ? left : choose(left, right);

interface Call {
  view: AssistantRunToolStepView;
  firstOrder: number | null;
  startedAt: number | null;
  updatedAt: number | null;
}

/** Calls without an order of Core's keep their places; the others share the places left in their order. */
function inOrder(calls: readonly Call[]): Call[] {
  const ordered = calls.filter(call => call.firstOrder !== null).sort((a, b) => a.firstOrder! - b.firstOrder!);
  let next = 0;
  return calls.map(call => (call.firstOrder === null ? call : ordered[next++]!));
}

/** The calls of one run, or with null of all runs. */
export function summarizeAssistantRunToolSteps(
  runId: string | null,
  events: readonly unknown[],
): AssistantRunToolActivity[] {
  const calls = new Map<string, Call>();
  for (const { view, event } of stepRows(events, { runId, read: readAssistantRunToolStep })) {
    const at = timeOf(event);
    const call = calls.get(view.toolCallId);
    if (!call) {
      calls.set(view.toolCallId, { view, firstOrder: view.order, startedAt: at, updatedAt: at });
      continue;
    }
    if (isNewer(view, call.view)) {
      const merged = joined(view, call.view);
      call.view = { ...merged, kind: assistantRunToolKind(merged.stepId, merged) };
    } else call.view = joined(call.view, view);
    call.firstOrder = chosen(Math.min, call.firstOrder, view.order);
    call.startedAt = chosen(Math.min, call.startedAt, at);
    call.updatedAt = chosen(Math.max, call.updatedAt, at);
  }
  return inOrder([...calls.values()]).map(({ view, startedAt, updatedAt }) => ({
    ...view,
    startedAt,
    updatedAt,
    settled: rankOf(view) === ASSISTANT_RUN_TOOL_SETTLED_RANK,
  }));
}

const outcomeCode = orNull(oneOf(ASSISTANT_RUN_COMMAND_OUTCOME_CODES));

export interface AssistantRunCommandOutcome {
  code: (typeof ASSISTANT_RUN_COMMAND_OUTCOME_CODES)[number];
  exitCode: number | null;
  signal: string | null;
}

/** How a command ended that did not end well; null for any other result. */
export function assistantRunCommandOutcome({
  resultCode,
  command,
}: Pick<AssistantRunToolStepView, 'resultCode' | 'command'>): AssistantRunCommandOutcome | null {
  const code = outcomeCode(resultCode);
  if (code === null) return null;
  const ran = code === 'command_spawn_failed' ? null : command;
  return { code, exitCode: ran?.exitCode ?? null, signal: ran?.signal ?? null };
}
