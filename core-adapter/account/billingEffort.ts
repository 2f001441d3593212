/**
 * Two facts that a newer Core adds to what a run was charged. The pinned summary refuses them, so they are taken off
 * before it is read and put back after.
 */
import { VESKBRELL_EFFORT_TIERS } from '../../core-contracts/account/effortTiers.ts';
import { AssistantRunDurableEventV1 } from '../../core-contracts/assistant-run/events.ts';
import { withhold } from '../../shared/reading/pinned.ts';
import { ifReads, isRecord, type JsonRecord, type Read, record } from '../../shared/reading/read.ts';
import { count, oneOf } from '../../shared/reading/values.ts';
import { safeParsePinnedForwardCompatible } from '../fact-forms/pinnedParse.ts';

const facts = { reasoningTokens: count, effortTier: oneOf(VESKBRELL_EFFORT_TIERS) };
const effort = record({ reasoningTokens: ifReads(facts.reasoningTokens), effortTier: ifReads(facts.effortTier) });

export const ASSISTANT_BILLING_SUMMARY_ADDITIVE_KEYS = ['reasoningTokens', 'effortTier'] as const;
export type AssistantBillingEffort = Read<typeof effort>;

const BILLING_EVENT = 'billing_usage_committed';
type BillingEvent = Extract<AssistantRunDurableEventV1, { type: typeof BILLING_EVENT }>;

export const parseAssistantBillingEffort = (summary: unknown): AssistantBillingEffort => effort(summary) ?? {};

function summaryOf(event: unknown): JsonRecord | null {
  if (!isRecord(event) || event.type !== BILLING_EVENT || !isRecord(event.payload)) return null;
  return isRecord(event.payload.billingSummary) ? event.payload.billingSummary : null;
}

/** Whether the summary has one of the facts, readable or not. */
export function hasBillingSummaryEffort(event: unknown): boolean {
  const summary = summaryOf(event);
  return summary !== null && ASSISTANT_BILLING_SUMMARY_ADDITIVE_KEYS.some(key => Object.hasOwn(summary, key));
}

const withSummary = <Event>(event: Event, billingSummary: object): Event => ({
  ...event,
  payload: { ...(event as { payload: object }).payload, billingSummary },
});

export function withholdBillingSummaryEffort<Event>(event: Event): { event: Event; effort?: AssistantBillingEffort } {
  const summary = summaryOf(event);
  if (!summary) return { event };
  const { rest, held } = withhold(summary, facts);
  if (rest === summary) return { event };
  return { event: withSummary(event, rest), ...(Object.keys(held).length > 0 ? { effort: held } : {}) };
}

export function restoreBillingSummaryEffort<Event>(parsed: Event, effort: AssistantBillingEffort | undefined): Event {
  const summary = summaryOf(parsed);
  return effort && summary ? withSummary(parsed, { ...summary, ...effort }) : parsed;
}

export function parseAssistantRunBillingCommittedEvent(event: unknown): BillingEvent | null {
  if (!isRecord(event) || event.type !== BILLING_EVENT) return null;
  const { event: pinned, effort } = withholdBillingSummaryEffort(event);
  const { data } = safeParsePinnedForwardCompatible(AssistantRunDurableEventV1, pinned);
  return data?.type === BILLING_EVENT ? restoreBillingSummaryEffort(data, effort) : null;
}

/** The facts of the newest charge of a run; null when it has none. */
export function latestAssistantBillingEffort(runId: string, events: readonly unknown[]): AssistantBillingEffort | null {
  let newest: BillingEvent | null = null;
  for (const event of events) {
    if (!isRecord(event) || event.runId !== runId || typeof event.seq !== 'number') continue;
    if (newest && event.seq <= newest.seq) continue;
    newest = parseAssistantRunBillingCommittedEvent(event) ?? newest;
  }
  return newest && parseAssistantBillingEffort(newest.payload.billingSummary);
}
