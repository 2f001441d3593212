import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PAYMENT_PROVIDER } from '../../../core-contracts/account/billing.ts';
import { accountRoutes } from '../../../core-contracts/account/routes.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../../core-contracts/headers.ts';
import { accountPages } from '../testing/accountPages.ts';
import { normalizeCreditPackages } from './creditPackages.ts';

test('people pay in their browser, on the payment provider’s pages', async t => {
  const { core, ask, person, desktop } = await accountPages(t, { payment: PAYMENT_PROVIDER });
  const [first] = (await ask('auth:getCreditPackages')).packages;
  assert.deepEqual([first.id, first.priceUsd, first.priceAud], ['starter', 5, 8]);

  const { result } = await ask('auth:purchaseCredits');
  assert.deepEqual([result.packageId, result.checkoutUrl], ['starter', person.opened[0]]);
  const [order] = core.requests(accountRoutes.topUp);
  const at = `${core.bffUrl}/workbench/?billing=`;
  assert.deepEqual(JSON.parse(order!.text), {
    package_id: 'starter',
    success_url: `${at}success&checkout_session_id={CHECKOUT_SESSION_ID}`,
    cancel_url: `${at}cancelled`,
    surface: 'veskbrell-desktop',
  });
  const key = String(order!.headers[IDEMPOTENCY_KEY_HEADER.toLowerCase()]);
  assert.ok(key.startsWith(`veskbrell-desktop-topup:${desktop.deviceId}:starter:`));

  assert.deepEqual(await ask('auth:purchasePlan', ' pro ', 'year'), { success: true, openedCheckout: true });
  assert.deepEqual(await ask('auth:openBillingPortal', null), { success: true, openedPortal: true });
  assert.equal(JSON.parse(core.requests(accountRoutes.billingPortal)[0]!.text).flow, 'manage');
  const hosts = person.opened.map(url => new URL(url).hostname);
  assert.deepEqual(hosts, [PAYMENT_PROVIDER.checkout, PAYMENT_PROVIDER.checkout, PAYMENT_PROVIDER.portal]);

  person.opens = () => Promise.reject(new Error('No browser.'));
  for (const [channel, ...args] of [
    ['auth:purchaseCredits'],
    ['auth:purchasePlan', 'pro', 'month'],
    ['auth:openBillingPortal'],
  ]) {
    assert.deepEqual(await ask(channel!, ...args), { success: false, error: 'No browser.' }, JSON.stringify(channel));
  }
});

test('no other page opens, and nobody is told of a purchase that is none', async t => {
  const { core, ask, person } = await accountPages(t, { payment: PAYMENT_PROVIDER });
  const unconfigured = 'Credit pack checkout is unavailable: Stripe test mode is not configured.';
  for (const [address, opens] of [
    ['http://checkout.stripe.com/pay', false],
    ['https://stripe.com.evil.test/pay', false],
    ['https://notstripe.com/pay', false],
    ['https://checkout.stripe.com@evil.test/pay', false],
    ['javascript:alert(1)', false],
    ['https://buy.stripe.com/pay', 'https://buy.stripe.com/pay'],
    ['https://checkout.stripe.com\\@evil.test/', 'https://checkout.stripe.com/@evil.test/'],
  ] as const) {
    person.opened.length = 0;
    core.steer(accountRoutes.topUp, { body: { ok: true, url: address }, times: 1 });
    const answer = await ask('auth:purchaseCredits', 'large');
    assert.deepEqual(person.opened, opens ? [opens] : []);
    if (!opens) assert.deepEqual(answer, { success: false, unavailable: true, error: unconfigured });
  }

  person.opened.length = 0;
  const portal = `https://${PAYMENT_PROVIDER.portal}/p`;
  core.steer(accountRoutes.planCheckout, { body: { ok: true, checkoutUrl: portal }, times: 1 });
  assert.deepEqual(await ask('auth:purchasePlan', 'pro', 'month'), {
    success: false,
    unavailable: true,
    reason: 'stripe_subscription_checkout_failed',
    error: 'Plan checkout is unavailable.',
  });
  core.steer(accountRoutes.billingPortal, { body: { ok: true, portalUrl: null, note: 'Later.' }, times: 1 });
  const { error, note, reason } = await ask('auth:openBillingPortal', 'subscription_update');
  assert.deepEqual([error, note, reason], ['Later.', 'Later.', 'stripe_portal_failed']);
  assert.deepEqual(person.opened, []);
});

test('a wrong wish is not sent, and a refusal says why', async t => {
  const { account, core, ask } = await accountPages(t);
  const choose = { success: false, error: 'Choose a plan and billing interval.' };
  const noPackage = { success: false, code: 'credential_input_invalid', error: 'Choose a package.' };
  assert.deepEqual(await ask('auth:purchasePlan', 'PRO', 'month'), choose);
  assert.deepEqual(await ask('auth:purchasePlan', 'pro', 'day'), choose);
  assert.deepEqual(await ask('auth:purchaseCredits', 'two words'), noPackage);
  assert.deepEqual(core.requests(), []);

  assert.deepEqual(await ask('auth:purchasePlan', 'none', 'month'), {
    success: false,
    reason: 'plan_invalid',
    error: 'There is no such plan.',
    note: 'There is no such plan.',
  });
  core.steer(accountRoutes.billingPortal, { status: 500, body: {}, times: 1 });
  const failed = { success: false, reason: null, error: 'Billing portal failed with HTTP 500.', unclear: true };
  assert.deepEqual(await ask('auth:openBillingPortal'), failed);
  core.steer(accountRoutes.topUp, { status: 500, body: {}, times: 1 });
  assert.equal((await ask('auth:purchaseCredits')).error, 'Credit purchase failed with HTTP 500.');
  core.steer(accountRoutes.creditAccount, { body: { ok: true, accountBilling: { plan: 1 } }, times: 1 });
  assert.match((await ask('auth:getAccountBilling')).error, /plan/);
  // The local Core sells nothing, and says so.
  assert.match((await ask('auth:purchaseCredits')).error, /local Core/);

  const packages = [{ package_id: 'a', tokens: '5', price: '2.5', price_usd: '1' }];
  core.steer(accountRoutes.creditPackages, { status: 503, body: { packages }, times: 1 });
  const offer = { id: 'a', name: 'a', credits: 5, priceAud: 2.5, priceUsd: null, popular: false };
  const error = 'Credit packages are unavailable.';
  assert.deepEqual(await ask('auth:getCreditPackages'), { success: false, error, packages: [offer] });
  assert.deepEqual(normalizeCreditPackages([{ id: 'b', credits: 0, tokens: 9 }, { credits: 5 }, null, ...packages]), [
    offer,
  ]);
  assert.deepEqual(normalizeCreditPackages({ packages: {} }), []);

  await account.signOut.handleAuthLogout();
  for (const [channel, said] of [
    ['auth:getAccountBilling', 'Sign in to view plan and credits.'],
    ['auth:purchaseCredits', 'Sign in before buying extra token quota.'],
    ['auth:purchasePlan', 'Sign in to choose a plan.'],
    ['auth:openBillingPortal', 'Sign in to manage your plan.'],
  ] as const) {
    assert.deepEqual(await ask(channel), { success: false, error: said });
  }
});
