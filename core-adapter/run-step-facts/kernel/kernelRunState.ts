/** Why a run of the agent kernel stopped, how it ended, what it has to do and what it proposes. */
import {
  ASSISTANT_RUN_KERNEL_CLARIFICATION_OPTIONS,
  ASSISTANT_RUN_KERNEL_CONFIRMATION_KINDS,
  ASSISTANT_RUN_KERNEL_END_STATES,
  ASSISTANT_RUN_KERNEL_PAUSE_REASONS,
  ASSISTANT_RUN_KERNEL_ROUTE_HANDOFF_PAUSE_PREFIX,
  ASSISTANT_RUN_KERNEL_TODO_STATUSES,
  KERNEL_PAUSE_REASON,
  KERNEL_ROUTE_HANDOFF_KEY,
  KERNEL_RUN_LIMITS,
} from '../../../core-contracts/run-step-facts/kernel/kernelRun.ts';
import { ASSISTANT_RUN_WEB_CRAWL_PAUSE_KIND } from '../../../core-contracts/run-step-facts/networkSession.ts';
import { from, isRecord, orNull, own, type Read, readable, record, to, where } from '../../../shared/reading/read.ts';
import { count, like, oneOf, text } from '../../../shared/reading/values.ts';
import { type Bilingual, items } from '../../fact-forms/forms.ts';
import { type AssistantRunWebCrawlTakeover, readAssistantRunWebCrawlTakeover } from '../networkSessionFacts.ts';
import { ASSISTANT_RUN_KERNEL_TEMPLATES, hasKernelPlaceholder, type KernelTemplates } from './kernelTemplates.ts';

const limits = KERNEL_RUN_LIMITS;

const plan = where(
  record({
    summary: text(limits.planSummary),
    steps: readable(text(limits.planStep), { look: limits.planSteps }),
  }),
  ({ steps }) => steps.length > 0,
);
export type AssistantRunKernelPlanProposal = Read<typeof plan>;
export const readAssistantRunKernelPlanProposal = orNull(plan);

const todoItem = record({ text: text(limits.todoText), status: oneOf(ASSISTANT_RUN_KERNEL_TODO_STATUSES) });
const todo = to(record({ items: readable(todoItem, { look: limits.todoItems }) }), ({ items: kept }) => ({
  items: kept,
  completed: kept.filter(({ status }) => status === 'completed').length,
  total: kept.length,
  current: kept.find(({ status }) => status === 'in_progress')?.text ?? null,
}));
export type AssistantRunKernelTodo = Read<typeof todo>;
export const readAssistantRunKernelTodo = orNull(todo);

const pauseReason = oneOf(ASSISTANT_RUN_KERNEL_PAUSE_REASONS);
const clarificationOptions = items(oneOf(ASSISTANT_RUN_KERNEL_CLARIFICATION_OPTIONS), { by: option => option });
const question = orNull(text(limits.question));
const confirmationKind = orNull(oneOf(ASSISTANT_RUN_KERNEL_CONFIRMATION_KINDS));
const requestSize = record({ requestBytes: orNull(count), limitBytes: orNull(count) });

export interface AssistantRunKernelPause {
  reason: (typeof ASSISTANT_RUN_KERNEL_PAUSE_REASONS)[number];
  options: (typeof ASSISTANT_RUN_KERNEL_CLARIFICATION_OPTIONS)[number][];
  question: string | null;
  confirmationKind: (typeof ASSISTANT_RUN_KERNEL_CONFIRMATION_KINDS)[number] | null;
  plan: AssistantRunKernelPlanProposal | null;
  /** Not even the smallest request to the model fits. */
  requestTooLarge?: Read<typeof requestSize>;
  webCrawl?: AssistantRunWebCrawlTakeover;
}

export function readAssistantRunKernelPause(value: unknown): AssistantRunKernelPause | null {
  if (!isRecord(value)) return null;
  const reason = pauseReason(value.reason === 'budget_confirmation' ? 'budget' : value.reason);
  if (!reason) return null;
  const detail = isRecord(value.detail) ? value.detail : value;
  const pause: AssistantRunKernelPause = { reason, options: [], question: null, confirmationKind: null, plan: null };
  switch (reason) {
    case 'clarification_required': {
      const options = clarificationOptions(detail.options) ?? [];
      pause.options = options.length > 0 ? options : [...ASSISTANT_RUN_KERNEL_CLARIFICATION_OPTIONS];
      pause.question = question(detail.question);
      break;
    }
    case 'confirmation_required':
      pause.confirmationKind = confirmationKind(detail.kind);
      if (pause.confirmationKind === 'plan') pause.plan = readAssistantRunKernelPlanProposal(detail);
      break;
    case 'context_capacity': {
      const size = detail.kind === 'request_too_large' ? requestSize(detail) : undefined;
      if (size) pause.requestTooLarge = size;
      break;
    }
    case 'user_input': {
      const isCrawl = detail.kind === ASSISTANT_RUN_WEB_CRAWL_PAUSE_KIND;
      const webCrawl = isCrawl ? readAssistantRunWebCrawlTakeover(detail.webCrawl) : null;
      if (webCrawl) pause.webCrawl = webCrawl;
      break;
    }
  }
  return pause;
}

const provenance = record({ provenance: oneOf(['model', 'system_template']) });
const closure = where(
  record({
    state: oneOf(ASSISTANT_RUN_KERNEL_END_STATES),
    pauseReason: orNull(like(KERNEL_PAUSE_REASON)),
    turns: count,
    toolCalls: count,
    toolResults: record({ ok: count, toolError: count, refused: count }),
    sideEffects: record({ succeeded: count, failed: count, unknown: count }),
    /** Whose words the reply holds. */
    replyProvenance: from(
      'reply',
      to(provenance, reply => reply.provenance),
    ),
  }),
  ({ state, pauseReason: why, toolCalls, toolResults: { ok, toolError, refused } }) =>
    (state === 'paused') === (why !== null) && ok + toolError + refused <= toolCalls,
);
export type AssistantRunKernelClosure = Read<typeof closure>;
export const readAssistantRunKernelClosure = orNull(closure);

/** The route to which a paused run hands its turn over. */
export function assistantRunKernelRouteHandoffKey(
  ended: Pick<AssistantRunKernelClosure, 'state' | 'pauseReason'> | null | undefined,
): string | null {
  const prefix = ASSISTANT_RUN_KERNEL_ROUTE_HANDOFF_PAUSE_PREFIX;
  if (ended?.state !== 'paused' || !ended.pauseReason?.startsWith(prefix)) return null;
  const key = ended.pauseReason.slice(prefix.length);
  return KERNEL_ROUTE_HANDOFF_KEY.test(key) ? key : null;
}

export const assistantRunKernelRouteHandoffTemplateKey = (key: string): string => `kernel.route_handoff.${key}`;

/** What the window says of such a hand-over. Words that would need a value say nothing. */
export function assistantRunKernelRouteHandoffStatusText(
  ended: Pick<AssistantRunKernelClosure, 'state' | 'pauseReason'> | null | undefined,
  language: keyof Bilingual,
  templates: KernelTemplates = ASSISTANT_RUN_KERNEL_TEMPLATES,
): string | null {
  const key = assistantRunKernelRouteHandoffKey(ended);
  const template = key === null ? undefined : own(templates, assistantRunKernelRouteHandoffTemplateKey(key));
  const words = isRecord(template) ? own(template, language) : undefined;
  return typeof words === 'string' && !hasKernelPlaceholder(words) ? words.trim() || null : null;
}
