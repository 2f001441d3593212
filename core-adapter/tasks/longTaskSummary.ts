/** What is worth knowing when a long task is taken up again, and when a long conversation is shortened. */
import type { Bilingual } from '../../shared/bilingual.ts';
import type { AssistantAgentTaskStep, AssistantAgentTaskView } from '../run-step-facts/agent-task/agentTaskState.ts';
import { CONTINUED } from '../run-step-facts/agent-task/agentTaskState.ts';
import { type AgentTaskHealth, deriveAgentTaskDeadline, deriveAgentTaskHealth } from './longTaskHealth.ts';
import { inStepOrder } from './longTaskLoops.ts';

export function compactLongTaskText(value: unknown, limit = 200): string {
  const text = String(value ?? '')
    .replace(/```[\s\S]*?(?:```|$)/g, '[code block]')
    .replace(/data:[\w.+/-]+(?:;[\w.=+-]+)*;base64,[A-Za-z0-9+/=]+/g, '[binary artifact]')
    .replace(/(?:<!doctype html[^>]*>\s*)?<html[\s\S]*?<\/html\s*>/gi, '[html artifact]')
    .replace(/\s+/g, ' ')
    .trim();
  return text.length <= limit ? text : `${text.slice(0, Math.max(1, limit - 1)).trim()}…`;
}

type Language = 'en' | 'zh';
const inLanguage = (words: Bilingual | null | undefined, language: Language) => words?.[language] ?? null;

export interface BriefedStep {
  stepKey: string;
  ordinal: number;
  title: string;
  attempt: number;
  failureCode: string | null;
  reflection: string | null;
  decision: string | null;
}

export interface BriefingOptions {
  now: number;
  language?: Language;
  /** Where it is known already. */
  health?: Pick<AgentTaskHealth, 'stepsTotal' | 'stepsDone' | 'stepsFailed' | 'recommendedAction'>;
}

export function buildAgentTaskResumeBriefing(task: AssistantAgentTaskView, options: BriefingOptions) {
  const { now, language = 'en' } = options;
  const health = options.health ?? deriveAgentTaskHealth(task, { now, heardAt: null });
  const { stepsTotal, stepsDone, stepsFailed, recommendedAction } = health;
  const { reflections = [], pause, budget, remainingExtensionCredits, terminalCode, continuable } = task;

  function briefed({ stepKey, ordinal, title, attempt, failureCode }: AssistantAgentTaskStep): BriefedStep {
    const own = reflections.filter(one => one.stepKey === stepKey);
    const reflection = own.find(one => one.attempt === attempt) ?? own.at(-1);
    const { detail, title: said, reason, decision = null } = reflection ?? {};
    const words = inLanguage(detail, language) ?? inLanguage(said, language) ?? reason;
    return {
      stepKey,
      ordinal: ordinal ?? 0,
      title: title || stepKey,
      attempt: attempt ?? 1,
      failureCode,
      decision,
      reflection: words ? compactLongTaskText(words) : null,
    };
  }
  const steps = inStepOrder(task.steps);
  // An attempt that ended a stretch of rounds and went on did not fail.
  const hasFailed = ({ lifecycle, failureCode }: AssistantAgentTaskStep) =>
    (lifecycle === 'failed' || lifecycle === 'interrupted') && failureCode !== CONTINUED;
  const asks = pause?.reason === 'clarification_required' ? pause : null;
  const question = asks && (asks.clarification?.question ?? inLanguage(asks.detail, language));
  const deadline = deriveAgentTaskDeadline(task, now);
  return {
    stepsTotal,
    stepsDone,
    stepsFailed,
    terminalCode,
    continuable,
    recommendedAction,
    completed: steps
      .filter(({ lifecycle }) => lifecycle === 'succeeded')
      .slice(-3)
      .map(briefed),
    didNotWork: steps.filter(hasFailed).slice(-4).map(briefed),
    openQuestion: question ? compactLongTaskText(question, 240) : null,
    summary: task.summary ? compactLongTaskText(task.summary, 240) : null,
    budget: budget && { ...budget, remainingExtensionCredits },
    deadline: deadline && { at: deadline.at, passed: deadline.passed },
  };
}

export interface LongTaskMessage {
  role: string;
  content: string;
  status?: string;
}

/** The user sets a bound, or decides. */
const CONSTRAINT =
  /\b(?:must|never|always|only|don['’]?t|do not|avoid|instead|prefer|use|keep|without|no longer|make sure|decided?|let['’]?s|we(?:['’]ll| will))\b|必须|不要|别|只能|只用|不能|改用|保持|决定|一定|优先|避免|就用/i;

const lastOf = (texts: readonly string[], limit: number) => [...new Set(texts.filter(Boolean))].slice(-limit);

export const extractLongTaskDecisions = (messages: readonly LongTaskMessage[], limit = 5): string[] =>
  lastOf(
    messages
      .filter(({ role }) => role === 'user')
      .slice(1)
      .map(({ content }) => compactLongTaskText(content, 160))
      .filter(text => CONSTRAINT.test(text)),
    limit,
  );

export const extractLongTaskFailures = (messages: readonly LongTaskMessage[], limit = 4): string[] =>
  lastOf(
    messages
      .filter(({ role, status }) => role === 'assistant' && status === 'error')
      .map(({ content }) => compactLongTaskText(content, 160)),
    limit,
  );

export interface StrategicSummaryInput {
  olderTurns: readonly LongTaskMessage[];
  goal?: string;
  decisions?: readonly string[];
  failures?: readonly string[];
  previousSummary?: string;
  limit?: number;
  compact?: (value: unknown, limit?: number) => string;
  format?: (turn: LongTaskMessage) => string;
}

const TOLD: ReadonlySet<string> = new Set(['user', 'assistant', 'system', 'tool']);
const EARLIER = 'Earlier turns:';

/** Older turns cut to a length: what the user wants, forbids and has seen fail stays whole. */
export function buildStrategicContextSummary(input: StrategicSummaryInput): string {
  const { olderTurns: turns, compact = compactLongTaskText, previousSummary } = input;
  const { format = turn => `- ${turn.role}: ${compact(turn.content, 360)}` } = input;
  const limit = Math.max(400, input.limit ?? 5_200);
  const goal = compact(input.goal || turns.find(({ role }) => role === 'user')?.content, 360);
  const decisions = lastOf([...(input.decisions ?? []), ...extractLongTaskDecisions(turns, 6)], 6);
  const failures = lastOf([...(input.failures ?? []), ...extractLongTaskFailures(turns, 4)], 4);
  const listed = (heading: string, items: readonly string[]) =>
    items.length > 0 ? [heading, ...items.map(item => `- ${item}`)] : [];
  const previous = compact(previousSummary, 900);
  const head = [
    'Session summary (strategic compaction — goal, constraints and failures preserved):',
    ...(goal ? [`Task goal: ${goal}`] : []),
    ...listed('Constraints / decisions:', decisions),
    ...listed('Did not work (do not repeat as-is):', failures),
    ...(previous ? [`Previous summary: ${previous}`] : []),
  ];
  let room = limit - head.join('\n').length - EARLIER.length - 2;
  const kept: string[] = [];
  const lines = turns.filter(({ role }) => TOLD.has(role)).map(format);
  for (const line of lines.filter(text => text.trim().length > 4).reverse()) {
    room -= line.length + 1;
    if (room < 0) break;
    kept.unshift(line);
  }
  return [...head, ...(kept.length > 0 ? [EARLIER, ...kept] : [])].join('\n').slice(0, limit);
}
