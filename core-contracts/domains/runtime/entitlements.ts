/** What a user has left and may use, as the gateway reports it. */
import { amountOf, firstGiven, firstUsable, isFilled, recordOf, words } from '../../../shared/reading/loose.ts';
import { members, raw } from '../../../shared/reading/members.ts';

export const ENTITLEMENT_SNAPSHOT_VERSION = 'entitlement_snapshot.v1'; // assumed
const GATEWAY = 'gateway-v4';

const source = (value: unknown, fallback: string) => words(value) ?? fallback;

const balance = members({
  userId: 'userId',
  source: 'source',
  balance: amountOf('balance credits remaining'),
  totalPurchased: amountOf('totalPurchased purchased'),
  totalUsed: amountOf('totalUsed totalConsumed used'),
  tier: firstUsable('tier plan', words, 'free'),
  currency: 'currency',
  updatedAt: 'updatedAt',
  raw,
});

/** Amounts that cannot be read are zero. */
export function normalizeCreditBalanceSnapshot(value: unknown, fallbackUserId = '', fallbackSource = GATEWAY) {
  const got = balance(value);
  const userId = got.userId ?? fallbackUserId;
  return {
    ...got,
    ...(userId !== '' && { userId }),
    source: source(got.source, fallbackSource),
    balance: got.balance ?? 0,
    totalPurchased: got.totalPurchased ?? 0,
    totalUsed: got.totalUsed ?? 0,
  };
}

const rateLimit = members({
  limit: amountOf('limit'),
  remaining: amountOf('remaining'),
  used: amountOf('used'),
  requestsPerMinute: amountOf('requestsPerMinute rpm rate_limit_rpm'),
  requestsPerHour: amountOf('requestsPerHour rph rate_limit_rph'),
});

const snapshot = members({
  userId: 'userId',
  source: 'source',
  factsSource: firstGiven('factsSource'),
  tier: 'tier plan',
  used: amountOf('used totalUsed'),
  remaining: amountOf('remaining'),
  limit: amountOf('limit'),
  rateLimit: firstGiven('rateLimit', rateLimit),
  limits: firstGiven('limits', recordOf),
  features: firstGiven('features', recordOf),
  modelCosts: firstGiven('modelCosts', recordOf),
  generatedAt: 'generatedAt',
});

const embedded = firstGiven('entitlementSnapshot');
const credits = firstGiven('credits creditBalance');

/** What an embedded snapshot says counts before the record around it. */
export function normalizeEntitlementSnapshot(value: unknown, fallbackUserId = '', fallbackSource = GATEWAY) {
  const root = recordOf(value);
  const inner = embedded(root);
  const record = isFilled(inner) ? { ...root, ...inner } : root;
  const creditBalance = normalizeCreditBalanceSnapshot(credits(record) ?? record, fallbackUserId, fallbackSource);
  const got = snapshot(record);
  const userId = got.userId ?? creditBalance.userId;
  const from = source(got.source, fallbackSource);
  const used = got.used ?? creditBalance.totalUsed;
  const remaining = got.remaining ?? creditBalance.balance;
  return {
    version: ENTITLEMENT_SNAPSHOT_VERSION,
    ...(userId !== undefined && { userId }),
    source: from,
    factsSource: source(got.factsSource, from),
    tier: got.tier ?? creditBalance.tier,
    credits: creditBalance,
    creditBalance,
    rateLimit: { limit: got.limit ?? remaining, remaining, used, ...got.rateLimit },
    limits: got.limits,
    features: got.features,
    modelCosts: got.modelCosts,
    ...(got.generatedAt !== undefined && { generatedAt: got.generatedAt }),
    raw: record,
  };
}
export type EntitlementSnapshot = ReturnType<typeof normalizeEntitlementSnapshot>;
