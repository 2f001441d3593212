/** What the account has used of its credits, and what is left of them. */
import {
  type AccountBilling,
  AccountBillingParseError,
  parseAccountBillingProjection,
} from '../../../core-adapter/account/accountBilling.ts';
import { normalizeProductTierValue } from '../../../core-adapter/account/userRecord.ts';
import { accountRoutes } from '../../../core-contracts/account/routes.ts';
import type { Clock } from '../../../shared/clock.ts';
import { amount, firstGiven } from '../../../shared/reading/loose.ts';
import { isRecord, type JsonRecord, own, type Reader, record, to } from '../../../shared/reading/read.ts';
import { is, number, object, text } from '../../../shared/reading/values.ts';
import type { CreditUsageEntry, TokenUsageSummary } from '../../../window-contract/requests/accountPages.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import type { AccountSession } from '../session/session.ts';
import { createAccountCalls, refusalFor } from './accountCalls.ts';

const TRANSACTIONS = 200;

export interface TokenUsageOptions {
  session: Pick<AccountSession, 'token' | 'holds'>;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  bffBaseUrl: string;
  clock: Pick<Clock, 'now'>;
}

export function createTokenUsage(options: TokenUsageOptions) {
  const { session, bffBaseUrl, clock } = options;
  const ask = createAccountCalls(options);

  return async function handleAuthGetTokenUsage() {
    const token = session.token();
    if (token === '') return refusalFor('Sign in to view token usage.');
    /** The body of a 2xx, else undefined. */
    const read = async (path: string) => {
      try {
        const { ok, data } = await ask(bffBaseUrl + path, { token });
        return ok ? data : undefined;
      } catch {
        return undefined;
      }
    };
    const [balance, rate, transactions] = await Promise.all([
      read(accountRoutes.creditBalance.path()),
      read(accountRoutes.rateStatus.path()),
      read(accountRoutes.creditTransactions.path({ limit: TRANSACTIONS })),
    ]);
    if (balance === undefined) return refusalFor('VeskBrell credit balance is unavailable.');
    if (transactions === undefined) return refusalFor('VeskBrell credit activity is unavailable.');
    const activity = parseCanonicalCreditUsageActivity(transactions);
    return { success: true, usage: buildTokenUsageSummary({ balance, rate, activity, now: clock.now() }) };
  };
}

const trimmed = to(text(), sent => sent.trim() || undefined);
const usageEntry: Reader<CreditUsageEntry> = record({
  id: trimmed,
  amount: number(),
  balanceAfter: number(),
  type: is('usage'),
  description: text(Number.POSITIVE_INFINITY, 0),
  metadata: object,
  createdAt: to(trimmed, sent => (Number.isNaN(Date.parse(sent)) ? undefined : sent)),
});

/** The charges among the account's transactions. One that does not read fails them all: a sum must not be short. */
export function parseCanonicalCreditUsageActivity(answer: unknown): CreditUsageEntry[] {
  const transactions = isRecord(answer) && answer['ok'] === true ? answer['transactions'] : null;
  if (!Array.isArray(transactions)) throw new Error('VeskBrell credit activity response is invalid.');
  return transactions.flatMap(sent => {
    if (isRecord(sent) && sent['type'] !== 'usage') return [];
    const entry = usageEntry(sent);
    if (!entry) throw new Error('VeskBrell credit activity entry is invalid.');
    return [entry];
  });
}

/** What Core works out for the account, as it comes with the balance; null when it does not read. */
export function coreAccountBillingFromBalance(balance: unknown): AccountBilling | null {
  const billing = isRecord(balance) ? own(balance, 'accountBilling') : null;
  if (billing === undefined || billing === null) return null;
  try {
    return parseAccountBillingProjection(billing);
  } catch (error) {
    if (error instanceof AccountBillingParseError) return null;
    throw error;
  }
}

const PROVIDED = '由 VeskBrell 提供';
const givenIn = (record: JsonRecord, ...keys: string[]) => firstGiven(keys)(record);

export function buildTokenUsageSummary(of: {
  balance: unknown;
  rate: unknown;
  activity: CreditUsageEntry[];
  now: number;
}): TokenUsageSummary {
  const balance = isRecord(of.balance) ? of.balance : {};
  const rate = isRecord(of.rate) ? of.rate : {};
  const { plan, quota, packs } = coreAccountBillingFromBalance(balance) ?? {};
  const used = ['total_used', 'totalUsed', 'total_consumed', 'totalConsumed'];
  const totalPurchased = amount(givenIn(balance, 'total_purchased', 'totalPurchased')) ?? 0;
  const totalUsed = amount(givenIn(balance, ...used) ?? givenIn(rate, ...used, 'used')) ?? 0;
  const tier = [own(balance, 'tier'), own(rate, 'tier')].find(Boolean) ?? 'free';
  const row = (
    label: string,
    span: { limit: number; used: number; remaining: number } | undefined,
    resetLabel: string,
  ) => ({
    label,
    limit: span?.limit ?? null,
    used: span?.used ?? 0,
    remaining: span?.remaining ?? null,
    resetLabel,
  });
  const windowReset = quota?.window.resetAt ? `${quota.window.resetAt} 重置` : '下一次结算开始计时';
  return {
    ok: true,
    unit: 'tokens',
    source: 'cloud',
    updatedAt: new Date(of.now).toISOString(),
    tier: plan?.planId ?? normalizeProductTierValue(tier),
    balance: amount(givenIn(balance, 'balance') ?? givenIn(rate, 'balance', 'remaining')) ?? 0,
    totalPurchased,
    totalUsed,
    plan: {
      ...row('套餐额度', undefined, quota ? '套餐按 5 小时窗口与每周额度计' : PROVIDED),
      used: totalUsed,
    },
    weekly: row('周额度', quota?.week, quota ? `${quota.week.resetAt} 重置（UTC 周一）` : PROVIDED),
    fiveHour: row('5 小时额度', quota?.window, quota ? windowReset : PROVIDED),
    extra: {
      ...row('credit 包', undefined, '套餐额度用尽后按到期先后使用'),
      limit: packs ? null : totalPurchased,
      remaining: packs?.balance ?? null,
    },
    activity: of.activity,
  };
}
