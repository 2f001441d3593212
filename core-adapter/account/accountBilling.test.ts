import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RECONCILIATION_NO_PROVIDER_RECORD } from '../../core-contracts/account/billing.ts';
import { accountRoutes } from '../../core-contracts/account/routes.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { createLocalCore } from '../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../stand-ins/core/testDesktop.ts';
import {
  AccountBillingParseError,
  parseAccountBillingProjection,
  parseAccountBillingResponse,
  parsePacks,
  parseQuota,
  parseSettlements,
  parseSubscriptions,
} from './accountBilling.ts';
import { accountBillingReconciliationView } from './billingReconciliation.ts';
import { parseBillingPortalResponse, parseSubscriptionCheckoutResponse } from './paymentPages.ts';

const at = '2026-07-01T00:00:00.000Z';
const window = { hours: 5, limit: 10, used: 4, remaining: 6, startedAt: null, resetAt: null };
const week = { limit: 20, used: 25, remaining: 0, startsAt: at, resetAt: at };
const quota = { window, week, planRemaining: 0, minimumRunCredits: 1 };
const lot = {
  entryId: `credit_entry_${'a'.repeat(32)}`,
  source: 'purchase',
  granted: 5,
  remaining: 5,
  expiresAt: null,
};
const packs = {
  balance: -3,
  nextExpiryAt: null,
  checkoutAvailable: true,
  checkoutUnavailableReason: 'odd_but_not_tied',
  lots: [lot],
  catalog: [{ packageId: 'starter', credits: 500, priceUsd: 4.99, validityMonths: 12 }],
};
const known = { known: true, value: 2 };
const settlement = {
  runId: 'r1',
  subject: 'run',
  attemptGeneration: 1,
  modelTier: 'light',
  model: null,
  credits: 2,
  planCredits: known,
  packCredits: { known: false, value: null },
  providerCostMicroUsd: known,
  chargeBasis: 'workflow_model_credits',
  settledAt: at,
};
const subscriptions = {
  checkoutAvailable: true,
  portalAvailable: false,
  checkoutUnavailableReason: null,
  portalUnavailableReason: 'no_customer',
  options: [],
};

const pathOf = (read: (value: unknown) => unknown, value: unknown) => {
  try {
    read(value);
    return null;
  } catch (error) {
    assert.ok(error instanceof AccountBillingParseError);
    assert.ok(error.message.includes(error.path));
    return error.path;
  }
};

const cases: [string, (value: unknown) => unknown, unknown, string | null][] = [
  ['a week used beyond its limit', parseQuota, quota, null],
  ['a window that does not add up', parseQuota, { ...quota, window: { ...window, remaining: 5 } }, 'quota'],
  ['more left than in the week', parseQuota, { ...quota, planRemaining: 6 }, 'quota'],
  ['a further key', parseQuota, { ...quota, window: { ...window, note: 1 } }, 'quota.window.note'],
  ['a debt', parsePacks, packs, null],
  ['too many lots', parsePacks, { ...packs, lots: Array(21).fill(lot) }, 'packs'],
  ['no list of packs', parsePacks, { ...packs, catalog: {} }, 'packs'],
  ['lots left out', parsePacks, { ...packs, lots: undefined }, 'packs.lots'],
  [
    'an id in capitals',
    parsePacks,
    { ...packs, lots: [lot, { ...lot, entryId: lot.entryId.toUpperCase() }] },
    'packs.lots[1].entryId',
  ],
  [
    'a number said to be known',
    parseSettlements,
    [{ ...settlement, planCredits: { known: true, value: null } }],
    'recentSettlements[0].planCredits',
  ],
  [
    'a charge without its basis',
    parseSettlements,
    [{ ...settlement, chargeBasis: undefined }],
    'recentSettlements[0].chargeBasis',
  ],
  ['too many charges', parseSettlements, Array(21).fill(settlement), 'recentSettlements'],
  [
    'available, with a reason why not',
    parseSubscriptions,
    { ...subscriptions, checkoutUnavailableReason: 'x' },
    'subscriptions',
  ],
  ['too many options', parseSubscriptions, { ...subscriptions, options: Array(13).fill({}) }, 'subscriptions.options'],
];
for (const [name, read, value, path] of cases) {
  test(`billing: ${name}`, () => assert.equal(pathOf(read, value), path));
}

test('what may be left out stays out, and a basis that is no code costs only itself', () => {
  assert.deepEqual(parseSettlements([{ ...settlement, chargeBasis: 42, taskKind: null }]), [
    { ...settlement, chargeBasis: null, taskKind: null },
  ]);
  assert.deepEqual(parseSubscriptions(subscriptions), subscriptions);
  const settled = { ...subscriptions, subscriptionConflict: null };
  assert.deepEqual(parseSubscriptions(settled), settled);
});

test('the local Core’s billing reads, and keys of a newer one are told and left out', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const { body } = await desktop.ask(accountRoutes.creditAccount, accountRoutes.creditAccount.path());
  const billing = parseAccountBillingResponse(body);
  assert.ok(billing.subscriptions.options.length > 0);

  const heard: string[] = [];
  const newer: JsonRecord = { ...body.accountBilling, seats: 1, plan: { ...body.accountBilling.plan, badge: 'x' } };
  const read = parseAccountBillingProjection(newer, path => {
    heard.push(path);
    throw new Error('not interested');
  });
  assert.deepEqual([read, heard], [billing, ['seats', 'plan.badge']]);
  assert.equal(pathOf(parseAccountBillingResponse, { ...body, ok: 'yes' }), 'ok');
  const broken = { ...newer, packs: { ...packs, lots: 1 } };
  assert.equal(pathOf(parseAccountBillingProjection, broken), 'packs');
});

test('only the payment provider’s own pages open', () => {
  const checkout = (checkoutUrl: unknown, more: object = {}) =>
    parseSubscriptionCheckoutResponse({ ok: true, checkoutUrl, ...more });
  const page = 'https://checkout.stripe.com/c/pay/cs_1#x';
  assert.deepEqual(checkout(page, { planId: 'pro', interval: 'year', checkoutUnavailableReason: 'old', note: 'old' }), {
    checkoutUrl: page,
    planId: 'pro',
    interval: 'year',
    unavailableReason: null,
    note: null,
  });
  const foreign = [
    'http://checkout.stripe.com/c',
    'https://billing.stripe.com/c',
    'https://checkout.stripe.com.evil.test/c',
    'https://checkout.stripe.com@evil.test/c',
    'https://me@checkout.stripe.com/c',
    `https://checkout.stripe.com/${'c'.repeat(4_096)}`,
    'checkout.stripe.com',
    null,
  ];
  for (const address of foreign) {
    const { checkoutUrl, unavailableReason } = checkout(address);
    assert.deepEqual([checkoutUrl, unavailableReason], [null, 'stripe_subscription_checkout_failed']);
  }
  assert.deepEqual(
    parseBillingPortalResponse({ ok: true, flow: 'x', portalUnavailableReason: 'no_customer', note: ' Not\nyet. ' }),
    { portalUrl: null, flow: null, unavailableReason: 'no_customer', note: 'Not yet.' },
  );
  assert.equal(pathOf(parseBillingPortalResponse, { ok: false }), 'ok');
  assert.equal(pathOf(parseSubscriptionCheckoutResponse, []), 'ok');
});

test('charges that nobody can verify are noticed only where a provider has a record', () => {
  const entry = { state: 'unverifiable', reasonCode: null, attemptGeneration: null, settledAt: null, createdAt: null };
  const entries = [
    { ...entry, runId: 'b' },
    { ...entry, runId: 'a', attemptGeneration: 2, settledAt: at },
    { ...entry, runId: 'c', reasonCode: RECONCILIATION_NO_PROVIDER_RECORD, settledAt: 'some day', createdAt: at },
    { ...entry, runId: 'd', state: 'reconciled', settledAt: at },
    { ...entry, runId: 'e', state: 'pending', createdAt: '2026-07-02T00:00:00Z' },
  ];
  const view = (unverifiable: number) =>
    accountBillingReconciliationView({ reconciliation: { pending: 1, unverifiable, entries } });
  const { rows, ...told } = view(5);
  assert.deepEqual(told, {
    pending: 1,
    unverifiableNotice: 4,
    unverifiableNoticeKey: '4:a#2,b#0',
    unverifiableNoProviderRecord: 1,
  });
  assert.deepEqual(
    rows.map(row => row.runId),
    ['e', 'a', 'b', 'c'],
  );
  assert.equal(view(1).unverifiableNoticeKey, null);
});
