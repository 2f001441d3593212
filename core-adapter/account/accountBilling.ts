/** Plan, quota, credit packs, charges and subscriptions, as Core works them out for the account. */
import {
  CREDIT_LOT_SOURCES,
  SUBSCRIPTION_CONFLICT_REASONS,
  SUBSCRIPTION_REF,
  TASK_KINDS,
} from '../../core-contracts/account/billing.ts';
import { MODEL_TIERS, PLAN_ID } from '../../core-contracts/account/quota.ts';
import {
  exact,
  type Issue,
  isRecord,
  issuePlace,
  type JsonRecord,
  list,
  nullable,
  optional,
  orNull,
  own,
  present,
  type Read,
  type Reader,
  record,
  strict,
  where,
} from '../../shared/reading/read.ts';
import { bool, code, count, id, int, like, number, oneOf, text, time } from '../../shared/reading/values.ts';

/** Names the place in the answer that does not read, never what stands there. */
export class AccountBillingParseError extends Error {
  override readonly name = 'AccountBillingParseError';
  readonly path: string;

  constructor(path: string) {
    super(`The account's billing cannot be read at ${path}.`);
    this.path = path;
  }
}

const reason = nullable(code(120));
const usd = number(0);
const planId = like(PLAN_ID);
const modelTier = oneOf(MODEL_TIERS);
/** A number of which Core says whether it knows it. */
const known = where(exact({ known: bool, value: nullable(count) }), it => it.known === (it.value !== null));

const span = { limit: count, used: count, remaining: count };
const addsUp = (of: { limit: number; used: number; remaining: number }) =>
  of.remaining === Math.max(0, of.limit - of.used);
const quota = where(
  exact({
    window: exact({ hours: int(1), ...span, startedAt: nullable(time), resetAt: nullable(time) }),
    week: exact({ ...span, startsAt: time, resetAt: time }),
    planRemaining: count,
    /** The least that a run needs to be admitted. */
    minimumRunCredits: count,
  }),
  ({ window, week, planRemaining }) =>
    addsUp(window) && addsUp(week) && planRemaining === Math.min(window.remaining, week.remaining),
);

const lot = exact({
  entryId: id('credit_entry'),
  source: oneOf(CREDIT_LOT_SOURCES),
  granted: count,
  remaining: count,
  expiresAt: nullable(time),
});
const offer = exact({ packageId: planId, credits: count, priceUsd: nullable(usd), validityMonths: nullable(count) });
const packs = exact({
  balance: int(),
  nextExpiryAt: nullable(time),
  checkoutAvailable: bool,
  checkoutUnavailableReason: reason,
  lots: list(lot, 20),
  catalog: list(offer, 20),
});

const settlement = exact({
  runId: text(),
  subject: oneOf(['run', 'interrupted_attempt']),
  attemptGeneration: nullable(int(1)),
  modelTier: nullable(modelTier),
  model: nullable(text(200)),
  credits: count,
  planCredits: known,
  packCredits: known,
  providerCostMicroUsd: known,
  chargeBasis: present(orNull(code(120))),
  settledAt: nullable(time),
  taskKind: optional(nullable(oneOf(TASK_KINDS))),
});
const settlements = list(settlement, 20);

const subscriptionRef = nullable(like(SUBSCRIPTION_REF));
const conflict = exact({
  reason: oneOf(SUBSCRIPTION_CONFLICT_REASONS),
  subscriptionRef,
  count: int(1),
  since: time,
});
const option = exact({
  planId,
  interval: oneOf(['month', 'year']),
  priceUsd: usd,
  windowCredits: count,
  weekCredits: count,
  modelTiers: list(modelTier, 5),
  priorityQueue: bool,
  checkoutConfigured: bool,
});
const subscriptions = where(
  exact({
    checkoutAvailable: bool,
    portalAvailable: bool,
    checkoutUnavailableReason: reason,
    portalUnavailableReason: reason,
    options: list(option, 12),
    currentSubscriptionRef: optional(subscriptionRef),
    subscriptionConflict: optional(nullable(conflict)),
  }),
  it =>
    it.checkoutAvailable === (it.checkoutUnavailableReason === null) &&
    it.portalAvailable === (it.portalUnavailableReason === null),
);

// Core may add to the records from here on: what they say stays true without it.
const date = orNull(text(64));
const reconciliationEntry = record({
  state: code(120),
  reasonCode: orNull(code(120)),
  runId: text(),
  attemptGeneration: orNull(int(1)),
  settledAt: date,
  createdAt: date,
});
const planShape = { planId: nullable(planId), name: orNull(text(120)) };
const reconciliationShape = { pending: count, unverifiable: count, entries: list(reconciliationEntry) };
const projectionShape = {
  plan: record(planShape),
  quota,
  packs,
  recentSettlements: settlements,
  subscriptions,
  reconciliation: record(reconciliationShape),
};
const projection = record(projectionShape);
export type AccountBilling = Read<typeof projection>;

const LIST_OF_PACKS = /^packs\.(?:lots|catalog)$/;
const parser = <T>(read: Reader<T>, root: string) =>
  strict(read, (issue: Issue) => {
    const path = issuePlace(issue, root);
    // A list that is none, or too long, is a fault of the packs as a whole.
    return new AccountBillingParseError(issue.code === 'invalid' && LIST_OF_PACKS.test(path) ? 'packs' : path);
  });

export const knownNumber = (value: unknown, path: string) => parser(known, path)(value);
export const parseQuota = parser(quota, 'quota');
export const parsePacks = parser(packs, 'packs');
export const parseSettlements = parser(settlements, 'recentSettlements');
export const parseSubscriptionConflict = parser(conflict, 'subscriptions.subscriptionConflict');
export const parseSubscriptions = parser(subscriptions, 'subscriptions');
const parseProjection = parser(projection, '');

/** Hears of a key that this version does not know, by its place. */
export type IgnoredKeyObserver = (path: string) => void;

/** The projection itself, as it also stands in the answer about the balance. */
export function parseAccountBillingProjection(value: unknown, onIgnoredKey?: IgnoredKeyObserver): AccountBilling {
  if (!isRecord(value)) throw new AccountBillingParseError('accountBilling');
  const billing = parseProjection(value);
  if (onIgnoredKey) {
    for (const path of ignoredKeys(value)) {
      try {
        onIgnoredKey(path);
      } catch {
        // Who listens does not decide what reads.
      }
    }
  }
  return billing;
}

const ignoredKeys = (sent: JsonRecord): string[] => [
  ...further(sent, projectionShape),
  ...further(sent['plan'], planShape, 'plan.'),
  ...further(sent['reconciliation'], reconciliationShape, 'reconciliation.'),
];
const further = (sent: unknown, shape: object, at = '') =>
  Object.keys(sent as object)
    .filter(key => !Object.hasOwn(shape, key))
    .map(key => at + key);

/** Core's answer for the page of plan and credits. */
export function parseAccountBillingResponse(answer: unknown, onIgnoredKey?: IgnoredKeyObserver): AccountBilling {
  if (!isRecord(answer) || answer.ok !== true) throw new AccountBillingParseError('ok');
  return parseAccountBillingProjection(own(answer, 'accountBilling'), onIgnoredKey);
}
