/**
 * What a newer Core adds to the payload of a route decision. The pinned payload refuses these keys, so each is taken
 * off before that reading and put back after it.
 */
import { ID_FORMS } from '../../core-contracts/ids.ts';
import {
  ASSISTANT_LOCAL_REFERENCE_ROUTE_OUTCOMES,
  ASSISTANT_ROUTE_STATE_COUNT_LIMITS,
  ASSISTANT_RUN_PUBLIC_ROUTE_RULE_TABLE,
  ASSISTANT_RUN_ROUTE_RULES_MODEL,
  type AssistantRunPublicRouteRuleName,
  type AssistantRunPublicRouteRuleOutcome,
} from '../../core-contracts/run-step-facts/routeDecision.ts';
import {
  asSent,
  exact,
  isRecord,
  type JsonRecord,
  nullable,
  optional,
  orNull,
  own,
  type Read,
  where,
} from '../../shared/reading/read.ts';
import { bool, code, int, is, like, number, oneOf } from '../../shared/reading/values.ts';
import { ASSISTANT_RUN_PUBLIC_ROUTE_RULE_TEXT } from './routeRuleTexts.ts';

export const ROUTE_DECISION_EVENT = 'route_decision';

const limits = ASSISTANT_ROUTE_STATE_COUNT_LIMITS;
const state = exact({
  projectBound: bool,
  projectFileCount: nullable(int(0, 100_000)),
  conversationArtifacts: int(0, 5),
  latestWebPage: bool,
  localFolderRefs: optional(int(0, limits.localFolderRefs)),
  attachments: optional(int(0, limits.attachments)),
  attachmentTextChars: optional(int(0, limits.attachmentTextChars)),
});

const shadow = exact({
  decider: is('jev'),
  route: nullable(code(64)),
  confidence: nullable(number(0, 1)),
  latencyMs: int(0, 600_000),
  agree: nullable(bool),
  errorCode: nullable(code(160)),
});

const decider = where(
  exact({
    mode: oneOf(['shadow', 'jev']),
    primary: oneOf(['llm', 'jev']),
    fallbackReason: nullable(code(160)),
    shadow: nullable(shadow),
    state: optional(state),
  }),
  ({ mode, primary, fallbackReason }) =>
    // Only a model that stands in for the chosen decider has a reason for it.
    primary === 'jev' ? mode === 'jev' && fallbackReason === null : (mode === 'jev') === (fallbackReason !== null),
);

export type AssistantRouteDecider = Read<typeof decider>;

/** The observation of who decided, as it came, or null. */
export const parseAssistantRouteDecider = orNull(asSent(decider)) as (value: unknown) => AssistantRouteDecider | null;

export interface AssistantRunPublicRouteRule {
  rule: AssistantRunPublicRouteRuleName;
  outcome: AssistantRunPublicRouteRuleOutcome;
  reason: string | null;
}

export function readAssistantRunPublicRouteRule(value: unknown): AssistantRunPublicRouteRule | null {
  if (!isRecord(value) || Object.keys(value).length !== 3 || !Object.hasOwn(value, 'reason')) return null;
  const { rule, outcome, reason } = value;
  if (typeof rule !== 'string' || typeof outcome !== 'string') return null;
  const outcomes = own(ASSISTANT_RUN_PUBLIC_ROUTE_RULE_TABLE, rule);
  const reasons = isRecord(outcomes) ? own(outcomes, outcome) : undefined;
  if (!Array.isArray(reasons) || !reasons.includes(reason)) return null;
  return { rule, outcome, reason } as AssistantRunPublicRouteRule;
}

/** Core's own record of a rule, with the route that it moved away from. */
export type AssistantRouteRule =
  | { rule: 'bound_project_generation'; outcome: 'override'; from: string }
  | { rule: 'bound_project_generation'; outcome: 'kept'; reason: string }
  | { rule: 'bound_folder_file_ops'; outcome: 'override' | 'folder_required'; from: string }
  | {
      rule: 'local_reference_routing';
      outcome: keyof typeof ASSISTANT_LOCAL_REFERENCE_ROUTE_OUTCOMES;
      from: string;
      reason: string;
    }
  | { rule: 'followup_resume'; outcome: 'resume'; from: string; resumedRunId: string };

const name = code(120);
const runId = like(ID_FORMS.runId);

export function readAssistantRouteRule(value: unknown): AssistantRouteRule | null {
  if (!isRecord(value)) return null;
  const { rule, outcome } = value;
  const from = name(value.from);
  const reason = name(value.reason);
  switch (rule) {
    case 'bound_project_generation':
      if (outcome === 'override' && from !== undefined) return { rule, outcome, from };
      return outcome === 'kept' && reason !== undefined ? { rule, outcome, reason } : null;
    case 'bound_folder_file_ops':
      return (outcome === 'override' || outcome === 'folder_required') && from !== undefined
        ? { rule, outcome, from }
        : null;
    case 'local_reference_routing': {
      const reasons = typeof outcome === 'string' ? own(ASSISTANT_LOCAL_REFERENCE_ROUTE_OUTCOMES, outcome) : undefined;
      if (from === undefined || reason === undefined || !Array.isArray(reasons) || !reasons.includes(reason))
        return null;
      return { rule, outcome: outcome as keyof typeof ASSISTANT_LOCAL_REFERENCE_ROUTE_OUTCOMES, from, reason };
    }
    case 'followup_resume': {
      const resumedRunId = runId(value.resumedRunId);
      return outcome === 'resume' && from !== undefined && resumedRunId !== undefined
        ? { rule, outcome, from, resumedRunId }
        : null;
    }
    default:
      return null;
  }
}

/** The deliverable stays in the artifact library: no folder write, and no "add to project". */
export const isAssistantRunLibraryRouteRule = (
  rule: { rule: string; reason: string | null } | null | undefined,
): boolean => rule?.rule === 'single_file_mode' && typeof rule.reason === 'string' && rule.reason.endsWith('_library');

/** The line that opens a run whose route this rule shaped. */
export function assistantRunPublicRouteRuleText(
  rule: AssistantRunPublicRouteRule | null | undefined,
  locale: string,
): string | null {
  if (!rule) return null;
  const key = `${rule.rule}:${rule.outcome}:${rule.reason ?? ''}`;
  if (!Object.hasOwn(ASSISTANT_RUN_PUBLIC_ROUTE_RULE_TEXT, key)) return null;
  return ASSISTANT_RUN_PUBLIC_ROUTE_RULE_TEXT[key]![locale.toLowerCase().startsWith('zh') ? 'zh' : 'en'];
}

/** Whether Core's rules decided alone, without asking a model. */
export const isAssistantRunRouteDecidedByRules = (payload: unknown): boolean =>
  isRecord(payload) && payload.model === ASSISTANT_RUN_ROUTE_RULES_MODEL;

/** The payload of a route decision that has this key of its own. */
function payloadWith(event: unknown, key: string): JsonRecord | null {
  if (!isRecord(event) || event.type !== ROUTE_DECISION_EVENT || !isRecord(event.payload)) return null;
  return Object.hasOwn(event.payload, key) ? event.payload : null;
}

function withoutKey<Event>(event: Event, payload: JsonRecord, key: string): Event {
  const { [key]: _, ...rest } = payload;
  return { ...event, payload: rest };
}

export const hasRouteDecisionDecider = (event: unknown): boolean => payloadWith(event, 'decider') !== null;
export const hasRouteDecisionRouteRule = (event: unknown): boolean => payloadWith(event, 'routeRule') !== null;
export const hasRouteDecisionSource = (event: unknown): boolean => payloadWith(event, 'routeSource') !== null;

export function dropInvalidRouteDecisionDecider<Event>(event: Event): { event: Event; dropped: boolean } {
  const payload = payloadWith(event, 'decider');
  if (!payload || parseAssistantRouteDecider(payload.decider)) return { event, dropped: false };
  return { event: withoutKey(event, payload, 'decider'), dropped: true };
}

/** An observation that does not read stays where it is: dropping it is told, and so another step's work. */
export function withholdRouteDecisionDecider<Event>(event: Event): { event: Event; decider?: AssistantRouteDecider } {
  const payload = payloadWith(event, 'decider');
  const held = payload && parseAssistantRouteDecider(payload.decider);
  return payload && held ? { event: withoutKey(event, payload, 'decider'), decider: held } : { event };
}

export function withholdRouteDecisionRouteRule<Event>(event: Event): {
  event: Event;
  routeRule?: AssistantRunPublicRouteRule;
  dropped?: true;
} {
  const payload = payloadWith(event, 'routeRule');
  if (!payload) return { event };
  const routeRule = readAssistantRunPublicRouteRule(payload.routeRule);
  const rest = withoutKey(event, payload, 'routeRule');
  return routeRule ? { event: rest, routeRule } : { event: rest, dropped: true };
}

export type AssistantRouteSource = 'capability_hint';

/** Throws for a source that Core does not know: the decision as a whole cannot be trusted then. */
export function withholdRouteDecisionSource<Event>(event: Event): { event: Event; routeSource?: AssistantRouteSource } {
  const payload = payloadWith(event, 'routeSource');
  if (!payload) return { event };
  if (payload.routeSource !== 'capability_hint') throw new SyntaxError('Assistant route source is invalid.');
  return { event: withoutKey(event, payload, 'routeSource'), routeSource: 'capability_hint' };
}

export function restoreRouteDecisionSource<Event extends { payload: object }>(
  event: Event,
  routeSource: AssistantRouteSource | undefined,
): Event {
  return routeSource ? { ...event, payload: { ...event.payload, routeSource } } : event;
}

/** The observation that a route decision kept, of its event or of its payload. */
export function assistantRouteDeciderOf(decision: unknown): AssistantRouteDecider | null {
  const payload = isRecord(decision) && isRecord(decision.payload) ? decision.payload : decision;
  return isRecord(payload) ? parseAssistantRouteDecider(own(payload, 'decider')) : null;
}
