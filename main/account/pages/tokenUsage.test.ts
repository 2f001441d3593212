import assert from 'node:assert/strict';
import { test } from 'node:test';
import { accountRoutes } from '../../../core-contracts/account/routes.ts';
import { accountPages } from '../testing/accountPages.ts';
import { buildTokenUsageSummary, parseCanonicalCreditUsageActivity } from './tokenUsage.ts';

test('the usage is Core’s: its limits, its balance and every charge', async t => {
  const { core, ask, clock } = await accountPages(t);
  const { usage } = await ask('auth:getTokenUsage');
  const { accountBilling } = await ask('auth:getAccountBilling');
  const { window, week } = accountBilling.quota;
  assert.deepEqual([usage.tier, usage.updatedAt], ['pro', new Date(clock.now()).toISOString()]);
  assert.deepEqual(
    [usage.weekly.limit, usage.weekly.used, usage.weekly.remaining],
    [week.limit, week.used, week.remaining],
  );
  assert.equal(usage.weekly.resetLabel, `${week.resetAt} 重置（UTC 周一）`);
  assert.equal(usage.fiveHour.limit, window.limit);
  assert.equal(usage.plan.used, usage.totalUsed);
  assert.equal(usage.activity.length, 200);

  core.steer(accountRoutes.rateStatus, { status: 500, times: 1 });
  assert.equal((await ask('auth:getTokenUsage')).usage.balance, usage.balance);
  for (const [route, body, error] of [
    [accountRoutes.creditBalance, undefined, 'VeskBrell credit balance is unavailable.'],
    [accountRoutes.creditTransactions, undefined, 'VeskBrell credit activity is unavailable.'],
    [accountRoutes.creditTransactions, [], 'VeskBrell credit activity response is invalid.'],
  ] as const) {
    core.steer(route, { status: body ? 200 : 502, body: body ?? '<html>', times: 1 });
    assert.deepEqual(await ask('auth:getTokenUsage'), { success: false, error });
  }
});

test('one charge that does not read fails all of them', () => {
  const entry = {
    id: ' t1 ',
    amount: -2,
    balanceAfter: 8,
    type: 'usage',
    description: '',
    metadata: {},
    createdAt: '2026-07-01T00:00:00Z',
  };
  const read = (...transactions: unknown[]) => parseCanonicalCreditUsageActivity({ ok: true, transactions });
  assert.deepEqual(read(entry, { type: 'purchase' }, entry), [
    { ...entry, id: 't1' },
    { ...entry, id: 't1' },
  ]);
  const invalid = { message: 'VeskBrell credit activity entry is invalid.' };
  for (const changes of [
    { createdAt: 'some day' },
    { amount: '2' },
    { id: ' ' },
    { metadata: [] },
    { description: null },
  ]) {
    assert.throws(() => read(entry, { ...entry, ...changes }), invalid, JSON.stringify(changes));
  }
  assert.throws(() => read(null), invalid);
});

test('without a projection that reads there are no limits', () => {
  const summary = (balance: unknown, rate: unknown = {}) =>
    buildTokenUsageSummary({ balance, rate, activity: [], now: 0 });
  const row = { limit: null, used: 0, remaining: null, resetLabel: '由 VeskBrell 提供' };
  const { plan, weekly, fiveHour, extra, ...totals } = summary(
    { total_purchased: '500', totalUsed: 7, accountBilling: { quota: {} }, tier: '' },
    { remaining: 12, tier: 'Personal-Pro' },
  );
  assert.deepEqual(totals, {
    ok: true,
    unit: 'tokens',
    source: 'cloud',
    updatedAt: '1970-01-01T00:00:00.000Z',
    tier: 'pro',
    balance: 12,
    totalPurchased: 500,
    totalUsed: 7,
    activity: [],
  });
  assert.deepEqual(
    [plan, weekly, fiveHour, extra],
    [
      { ...row, label: '套餐额度', used: 7 },
      { ...row, label: '周额度' },
      { ...row, label: '5 小时额度' },
      { ...row, label: 'credit 包', limit: 500, resetLabel: '套餐额度用尽后按到期先后使用' },
    ],
  );
  assert.equal(summary(null).tier, 'free');
});
