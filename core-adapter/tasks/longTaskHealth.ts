/** How a long run or task is doing: its phase, its budget, its deadline, and how soon it is worth looking again. */
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import type { AssistantAgentTaskView } from '../run-step-facts/agent-task/agentTaskState.ts';
import { type AgentStepLoop, detectRepeatedAgentSteps } from './longTaskLoops.ts';

export const LONG_TASK_POLL_BASE_MS = 4_000;
export const LONG_TASK_POLL_MAX_MS = 30_000;
export const LONG_TASK_POLL_WAITING_MS = 15_000;
export const LONG_TASK_POLL_STALE_MS = 60_000;
export const LONG_TASK_DEADLINE_SOON_MS = 300_000;
/** A task of which nothing was heard for so long is stuck. */
export const LONG_TASK_STALE_AFTER_MS = 600_000;

export type LongTaskPhase = 'pending' | 'running' | 'waiting' | 'stale' | 'completed' | 'failed' | 'stopped';
const TERMINAL: ReadonlySet<LongTaskPhase> = new Set(['completed', 'failed', 'stopped']);
const isLongTaskTerminal = (phase: LongTaskPhase): boolean => TERMINAL.has(phase);

const BOARDS: Partial<Record<string, 'ready' | 'running' | 'done'>> = {
  pending: 'ready',
  running: 'running',
  completed: 'done',
  stopped: 'done',
};
export const longTaskBoardFromPhase = (phase: string) =>
  (Object.hasOwn(BOARDS, phase) ? BOARDS[phase] : undefined) ?? 'blocked';

const STATUSES: readonly (readonly [LongTaskPhase, readonly string[]])[] = [
  ['pending', ['pending', 'queued', 'created', 'scheduled', 'ready']],
  ['running', ['running', 'active', 'in_progress', 'started', 'processing']],
  [
    'waiting',
    ['waiting', 'waiting_user', 'awaiting_confirmation', 'awaiting_budget_confirmation', 'paused', 'blocked'],
  ],
  ['stale', ['stale', 'stalled', 'unresponsive', 'lost']],
  ['completed', ['completed', 'succeeded', 'done', 'finished', 'success']],
  ['failed', ['failed', 'error', 'timed_out', 'timeout', 'budget_exhausted', 'expired']],
  ['stopped', ['cancelled', 'canceled', 'stopped', 'aborted']],
];

export function longTaskPhaseFromRunStatus(status: unknown, terminal: boolean): LongTaskPhase {
  const word = String(status ?? '')
    .trim()
    .toLowerCase();
  const known = STATUSES.find(([, words]) => words.includes(word));
  return known?.[0] ?? (terminal ? 'completed' : word === '' ? 'pending' : 'running');
}

const STATES: Partial<Record<string, LongTaskPhase>> = {
  awaiting_confirmation: 'waiting',
  awaiting_budget_confirmation: 'waiting',
  succeeded: 'completed',
  failed: 'failed',
  timed_out: 'failed',
  budget_exhausted: 'failed',
  cancelled: 'stopped',
  canceled: 'stopped',
  '': 'pending',
};
export function longTaskPhaseFromAgentState(state: string, pause: unknown): LongTaskPhase {
  if (state === 'active') return pause ? 'waiting' : 'running';
  return (Object.hasOwn(STATES, state) ? STATES[state] : undefined) ?? 'running';
}

const instant = (value: unknown): number | null => {
  const at = typeof value === 'number' ? value : typeof value === 'string' ? Date.parse(value) : Number.NaN;
  return Number.isFinite(at) ? at : null;
};
const recordAt = (holder: JsonRecord, key: string): JsonRecord => {
  const value = own(holder, key);
  return isRecord(value) ? value : {};
};

/** When anything was last heard of a run; null when none of its times reads. */
export function longTaskRunLastActivityAt(run: JsonRecord): number | null {
  const metadata = recordAt(run, 'metadata');
  const events = own(run, 'events');
  const heartbeat = ['lastHeartbeatAt', 'last_heartbeat_at', 'heartbeatAt', 'heartbeat_at']
    .map(key => own(metadata, key))
    .find(value => value !== undefined && value !== null);
  const times = [
    own(run, 'updatedAt'),
    own(run, 'createdAt'),
    ...(Array.isArray(events) ? events.map(event => (isRecord(event) ? own(event, 'createdAt') : null)) : []),
    heartbeat,
  ].flatMap(value => instant(value) ?? []);
  return times.length === 0 ? null : times.reduce((newest, time) => Math.max(newest, time));
}

export interface PolledHealth {
  terminal: boolean;
  stale: boolean;
  waiting: boolean;
}

/** 0 when there is nothing more to look at. */
export function nextLongTaskPollDelayMs({ terminal, stale, waiting }: PolledHealth, unchangedTicks = 0): number {
  if (terminal) return 0;
  if (stale) return LONG_TASK_POLL_STALE_MS;
  if (waiting) return LONG_TASK_POLL_WAITING_MS;
  const ticks = Math.max(0, Math.trunc(unchangedTicks) || 0);
  const delay = Math.round((LONG_TASK_POLL_BASE_MS * 1.5 ** ticks) / 500) * 500;
  return Math.min(delay, LONG_TASK_POLL_MAX_MS);
}

export const LONG_TASK_BUDGET_ALERT_STEPS = [0.5, 0.75, 0.9] as const;
export type LongTaskBudgetState = 'unconfigured' | 'normal' | 'alert50' | 'alert75' | 'alert90' | 'over';

export function classifyLongTaskBudgetState(ratio: number, configured: boolean): LongTaskBudgetState {
  const [first, second, third] = LONG_TASK_BUDGET_ALERT_STEPS;
  if (!configured) return 'unconfigured';
  if (ratio >= 1) return 'over';
  if (ratio >= third) return 'alert90';
  if (ratio >= second) return 'alert75';
  return ratio >= first ? 'alert50' : 'normal';
}

const SIGNALS = {
  over: ['budgetOver', 3, (percent: number) => `Budget exhausted (${percent}%).`],
  alert90: ['budget90', 3, (percent: number) => `Budget ${percent}% used. Nearly exhausted.`],
  alert75: ['budget75', 2, (percent: number) => `Budget ${percent}% used. Consider wrapping up.`],
  alert50: ['budget50', 1, (percent: number) => `Budget ${percent}% used.`],
} as const;

export function budgetSignal({ state, ratio }: { state: LongTaskBudgetState; ratio: number }) {
  if (state === 'unconfigured' || state === 'normal') return null;
  const [code, severity, text] = SIGNALS[state];
  const percent = Math.round(ratio * 100);
  return { code, severity, message: text(percent), params: { percent } };
}

export interface BudgetDimension {
  used: number;
  limit: number;
  ratio: number;
}

const words = (text: string) => text.split(' ');
const DIMENSIONS = {
  tokens: [
    words('tokensUsed tokens_used usedTokens used_tokens totalTokens total_tokens'),
    words('tokenBudget token_budget maxTokens max_tokens tokenLimit token_limit'),
  ],
  cost: [
    words('costUsd cost_usd totalCostUsd total_cost_usd'),
    words('costBudgetUsd cost_budget_usd maxCostUsd max_cost_usd budgetUsd budget_usd'),
  ],
  iterations: [
    words('iteration iterations currentIteration current_iteration step steps'),
    words('maxIterations max_iterations iterationBudget iteration_budget maxSteps max_steps'),
  ],
} as const;

const numberIn = (source: JsonRecord, keys: readonly string[]): number | null => {
  for (const key of keys) {
    const value = own(source, key);
    const found = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
    if (typeof found === 'number' && Number.isFinite(found)) return found;
  }
  return null;
};
/** Without a limit there is nothing to measure; nothing used yet counts as 0. */
const dimension = (used: number | null, limit: number | null): BudgetDimension | null =>
  limit !== null && limit > 0 ? { used: used ?? 0, limit, ratio: Math.max(0, used ?? 0) / limit } : null;

/** How much of what a run may use it has used; the fullest of its measures decides. */
export function deriveRunBudget(run: JsonRecord & { terminal?: boolean }, now: number) {
  const source = { ...recordAt(run, 'budget'), ...recordAt(run, 'usage'), ...recordAt(run, 'metadata') };
  const [tokens, cost, iterations] = Object.values(DIMENSIONS).map(([used, limit]) =>
    dimension(numberIn(source, used), numberIn(source, limit)),
  );
  const begun = instant(own(run, 'createdAt') ?? own(source, 'startedAt') ?? own(source, 'started_at'));
  const seconds = numberIn(source, words('maxDurationSec max_duration_sec maxDurationSeconds max_duration_seconds'));
  const mostMs = numberIn(source, words('maxDurationMs max_duration_ms')) ?? (seconds === null ? null : seconds * 1000);
  const elapsed = own(run, 'terminal') === true || begun === null ? null : dimension(now - begun, mostMs);
  const dimensions = { tokens: tokens ?? null, cost: cost ?? null, iterations: iterations ?? null, elapsed };
  const ratios = Object.values(dimensions).flatMap(one => one?.ratio ?? []);
  const ratio = Math.max(0, ...ratios);
  return { ...dimensions, ratio, state: classifyLongTaskBudgetState(ratio, ratios.length > 0) };
}

type Deadlined = Pick<AssistantAgentTaskView, 'deadlineAt' | 'maxDurationSeconds'>;

export function deriveAgentTaskDeadline({ deadlineAt, maxDurationSeconds }: Deadlined, now: number) {
  const at = instant(deadlineAt);
  if (at === null) return null;
  const remainingMs = at - now;
  const wholeMs = (maxDurationSeconds ?? 0) * 1000;
  const ratio = wholeMs > 0 ? Math.min(1, Math.max(0, 1 - remainingMs / wholeMs)) : null;
  const soonMs = Math.max(LONG_TASK_DEADLINE_SOON_MS, wholeMs / 10);
  return { at, remainingMs, ratio, soon: remainingMs > 0 && remainingMs <= soonMs, passed: remainingMs <= 0 };
}

/** What would help a task most. */
export type RecommendedTaskAction = 'none' | 'answer' | 'extend_budget' | 'review' | 'continue';

export interface AgentTaskHealth extends PolledHealth {
  phase: LongTaskPhase;
  stepsTotal: number;
  stepsDone: number;
  stepsFailed: number;
  budget: { ratio: number; state: LongTaskBudgetState };
  /** It does the same again and again. */
  loop: AgentStepLoop | null;
  recommendedAction: RecommendedTaskAction;
}

const DONE: ReadonlySet<string> = new Set(['succeeded', 'carried']);

/** `heardAt`: when anything was last heard of the task. */
export function deriveAgentTaskHealth(
  task: Pick<AssistantAgentTaskView, 'state' | 'pause' | 'steps' | 'stepCount' | 'budget' | 'continuable'>,
  { now, heardAt }: { now: number; heardAt: number | null },
): AgentTaskHealth {
  const { state, pause = null, steps, stepCount, continuable } = task;
  const own = longTaskPhaseFromAgentState(state, pause);
  const stale = own === 'running' && heardAt !== null && now - heardAt > LONG_TASK_STALE_AFTER_MS;
  const phase = stale ? 'stale' : own;
  const terminal = isLongTaskTerminal(phase);
  const { limitCredits = 0, spentCredits = 0 } = task.budget ?? {};
  const ratio = limitCredits > 0 ? spentCredits / limitCredits : 0;
  const loop = terminal ? null : detectRepeatedAgentSteps(steps);
  const action = (): RecommendedTaskAction => {
    if (state === 'awaiting_budget_confirmation') return 'extend_budget';
    if (phase === 'waiting') return 'answer';
    if (stale || loop) return 'review';
    return terminal && phase !== 'completed' && continuable === true ? 'continue' : 'none';
  };
  return {
    phase,
    terminal,
    stale,
    waiting: phase === 'waiting',
    loop,
    recommendedAction: action(),
    stepsTotal: Math.max(stepCount, steps.length),
    stepsDone: steps.filter(({ lifecycle }) => DONE.has(lifecycle)).length,
    stepsFailed: steps.filter(({ lifecycle }) => lifecycle === 'failed').length,
    budget: { ratio, state: classifyLongTaskBudgetState(ratio, limitCredits > 0) },
  };
}
