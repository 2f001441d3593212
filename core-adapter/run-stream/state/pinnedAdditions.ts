/**
 * What a newer Core adds to events that the pinned contract knows. One table says of each addition how to notice it,
 * how to take it off before the pinned reading and how to put it back, so that no reading forgets one.
 */
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import {
  hasBillingSummaryEffort,
  restoreBillingSummaryEffort,
  withholdBillingSummaryEffort,
} from '../../account/billingEffort.ts';
import {
  hasContentDoneProjectPlacement,
  withholdContentDoneProjectPlacement,
} from '../../artifacts/assistantArtifactProjectPlacement.ts';
import {
  hasContentDoneAttachments,
  withholdContentDoneAttachments,
} from '../../conversation-facts/messages/assistantRunMessageAttachments.ts';
import { reportIgnoredFact } from '../../fact-forms/assistantRunDiagnostics.ts';
import { isTerminalEvent } from '../../fact-forms/assistantRunStatus.ts';
import {
  hasAssistantContentDoneFollowUps,
  hasAssistantRunCancelledExtras,
  hasAssistantRunFailureFacts,
  hasAssistantRunTerminalCompletion,
  restoreAssistantRunFailureFacts,
  withholdAssistantContentDoneFollowUps,
} from '../../fact-forms/assistantRunTerminalParts.ts';
import type { AssistantRunEvent } from '../../fact-forms/observation.ts';
import {
  hasAssistantRunSucceededFolderFacts,
  hasAssistantRunTerminalReply,
  withholdAssistantRunTerminalExtras,
} from '../../fact-forms/terminalExtras.ts';
import {
  type AssistantRouteDecider,
  type AssistantRouteSource,
  type AssistantRunPublicRouteRule,
  hasRouteDecisionDecider,
  hasRouteDecisionRouteRule,
  hasRouteDecisionSource,
  ROUTE_DECISION_EVENT,
  withholdRouteDecisionDecider,
  withholdRouteDecisionRouteRule,
  withholdRouteDecisionSource,
} from '../../run-step-facts/routeDecisionExtras.ts';

type Restore = (parsed: AssistantRunEvent) => AssistantRunEvent;

interface Addition {
  has: (event: unknown) => boolean;
  /** The event without the addition; who keeps the event restores it, who only checks it does not. */
  withhold: (event: unknown, keep: boolean) => { event: unknown; restore?: Restore };
}

const intoPayload =
  (facts: JsonRecord): Restore =>
  parsed => ({ ...parsed, payload: { ...parsed.payload, ...facts } });

/** What a route decision carries beside its pinned payload. */
export interface RouteDecisionAdditiveKeys {
  decider?: AssistantRouteDecider;
  routeRule?: AssistantRunPublicRouteRule;
  routeSource?: AssistantRouteSource;
}

export function withholdRouteDecisionAdditiveKeys<Event>(
  input: Event,
  report: boolean,
): { event: Event; held: RouteDecisionAdditiveKeys } {
  const { event: undecided, ...decider } = withholdRouteDecisionDecider(input);
  const { event, dropped, ...routeRule } = withholdRouteDecisionRouteRule(undecided);
  if (dropped && report) reportIgnoredFact(input, 'invalid_route_rule');
  return { event, held: { ...decider, ...routeRule } };
}

const routeDecision: Addition = {
  has: event => hasRouteDecisionRouteRule(event) || hasRouteDecisionSource(event) || hasRouteDecisionDecider(event),
  withhold(input, keep) {
    const { event: decided, ...source } = withholdRouteDecisionSource(input);
    const { event, held } = withholdRouteDecisionAdditiveKeys(decided, keep);
    return { event, restore: intoPayload({ ...held, ...source }) };
  },
};

const followUps: Addition = {
  has: hasAssistantContentDoneFollowUps,
  withhold(input) {
    const { event, ...held } = withholdAssistantContentDoneFollowUps(input);
    return { event, restore: intoPayload(held) };
  },
};

const attachments: Addition = {
  has: hasContentDoneAttachments,
  withhold(input, keep) {
    const { event, dropped, ...held } = withholdContentDoneAttachments(input);
    if (dropped > 0 && keep) reportIgnoredFact(input, 'invalid_message_attachment');
    return { event, restore: intoPayload(held) };
  },
};

const placement: Addition = {
  has: hasContentDoneProjectPlacement,
  withhold(input) {
    const { event, ...held } = withholdContentDoneProjectPlacement(input);
    return { event, restore: intoPayload(held) };
  },
};

const billing: Addition = {
  has: hasBillingSummaryEffort,
  withhold(input) {
    const { event, effort } = withholdBillingSummaryEffort(input);
    return { event, restore: parsed => restoreBillingSummaryEffort(parsed, effort) };
  },
};

const terminal: Addition = {
  has: event =>
    hasAssistantRunCancelledExtras(event) ||
    hasAssistantRunFailureFacts(event) ||
    hasAssistantRunTerminalReply(event) ||
    hasAssistantRunSucceededFolderFacts(event) ||
    hasAssistantRunTerminalCompletion(event),
  withhold(input, keep) {
    const { event, cancelled, failure, dropped, ...held } = withholdAssistantRunTerminalExtras(input);
    if (dropped && keep) reportIgnoredFact(input, 'invalid_terminal_reply');
    const restore = intoPayload({ ...cancelled, ...held });
    return { event, restore: parsed => restoreAssistantRunFailureFacts(restore(parsed), failure) };
  },
};

const ADDITIONS = new Map<unknown, readonly Addition[]>([
  [ROUTE_DECISION_EVENT, [routeDecision]],
  ['assistant_content_done', [followUps, attachments, placement]],
  ['billing_usage_committed', [billing]],
]);
const TERMINAL = [terminal];
const NONE: readonly Addition[] = [];

const additionsTo = (event: unknown): readonly Addition[] =>
  isTerminalEvent(event) ? TERMINAL : (isRecord(event) && ADDITIONS.get(event.type)) || NONE;

export const hasPinnedAdditions = (event: unknown): boolean => additionsTo(event).some(({ has }) => has(event));

/** The event without any addition, and the function that puts back onto the parsed event what read. */
export function withholdPinnedAdditions(input: unknown, keep: boolean): { event: unknown; restore: Restore } {
  let event = input;
  const restores: Restore[] = [];
  for (const { has, withhold } of additionsTo(input)) {
    if (!has(event)) continue;
    const { event: rest, restore } = withhold(event, keep);
    event = rest;
    if (restore) restores.push(restore);
  }
  return { event, restore: parsed => restores.reduce((kept, restore) => restore(kept), parsed) };
}
