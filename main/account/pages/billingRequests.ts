/**
 * Plans and credits. People pay in their browser, on pages of the payment provider; this process only asks Core for such
 * a page, makes sure that it is one, and opens it. Nobody is told that something was bought: the balance shows it.
 */
import { parseAccountBillingResponse } from '../../../core-adapter/account/accountBilling.ts';
import {
  parseBillingPortalResponse,
  parseSubscriptionCheckoutResponse,
} from '../../../core-adapter/account/paymentPages.ts';
import { PAYMENT_PROVIDER } from '../../../core-contracts/account/billing.ts';
import { PLAN_ID } from '../../../core-contracts/account/quota.ts';
import { accountRoutes } from '../../../core-contracts/account/routes.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../../core-contracts/headers.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { firstUsable, words } from '../../../shared/reading/loose.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { CreditPurchase, PaymentAnswer } from '../../../window-contract/requests/accountPages.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import type { AccountSession } from '../session/session.ts';
import { createAccountCalls, hasSucceeded, refusalFor, refusalOf } from './accountCalls.ts';
import { normalizeCreditPackages } from './creditPackages.ts';

const PAGE_TIMEOUT_MS = 20_000;
const TIMEOUT_MS = 15_000;

export interface BillingRequestsOptions {
  session: Pick<AccountSession, 'token' | 'holds'>;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  /** The web workbench lies there, too: the browser comes back to it. */
  bffBaseUrl: string;
  deviceId(): string;
  openInBrowser(url: string): Promise<void>;
  clock: Pick<Clock, 'now'>;
  log: Pick<Log, 'debug'>;
}

export function createBillingRequests(options: BillingRequestsOptions) {
  const { session, bffBaseUrl, deviceId, openInBrowser, clock, log } = options;
  const ask = createAccountCalls(options);
  const comeBack = (outcome: string) => `${bffBaseUrl}/workbench/?billing=${outcome}`;
  const returnUrls = {
    // The payment provider puts the id in its place.
    success_url: comeBack('success&checkout_session_id={CHECKOUT_SESSION_ID}'),
    cancel_url: comeBack('cancelled'),
  };

  async function handleAuthGetAccountBilling() {
    const token = session.token();
    if (token === '') return refusalFor('Sign in to view plan and credits.');
    const answer = await ask(bffBaseUrl + accountRoutes.creditAccount.path(), { token, timeoutMs: TIMEOUT_MS });
    if (!hasSucceeded(answer)) return refusalOf(answer, 'VeskBrell account billing is unavailable.');
    const onIgnoredKey = (path: string) => log.debug(`Core's account billing also has ${path}.`);
    return { success: true, accountBilling: parseAccountBillingResponse(answer.data, onIgnoredKey) };
  }

  async function handleAuthGetCreditPackages() {
    const answer = await ask(bffBaseUrl + accountRoutes.creditPackages.path(), { token: session.token() });
    const packages = normalizeCreditPackages(answer.data);
    return answer.ok
      ? { success: true, packages }
      : { ...refusalOf(answer, 'Credit packages are unavailable.'), packages };
  }

  async function handleAuthPurchaseCredits(
    wanted: string | null,
  ): Promise<PaymentAnswer & { result?: CreditPurchase }> {
    const token = session.token();
    if (token === '') return refusalFor('Sign in before buying extra token quota.');
    const packageId = wanted ?? 'starter';
    const chance = Math.random().toString(36).slice(2, 8);
    const answer = await ask(bffBaseUrl + accountRoutes.topUp.path(), {
      token,
      method: 'POST',
      body: { package_id: packageId, ...returnUrls, surface: 'veskbrell-desktop' },
      headers: {
        [IDEMPOTENCY_KEY_HEADER]: ['veskbrell-desktop-topup', deviceId(), packageId, clock.now(), chance].join(':'),
      },
      timeoutMs: TIMEOUT_MS,
    });
    if (!hasSucceeded(answer)) return refusalOf(answer, `Credit purchase failed with HTTP ${answer.status}.`);
    const order = isRecord(answer.data) ? answer.data : {};
    const checkoutUrl = ofPaymentProvider(firstUsable(['checkout_url', 'checkoutUrl', 'url'], words, '')(order));
    if (checkoutUrl === null) {
      const otherwise = 'Credit pack checkout is unavailable: Stripe test mode is not configured.';
      return { success: false, unavailable: true, ...explained(words(own(order, 'note')), otherwise) };
    }
    await openInBrowser(checkoutUrl);
    return { success: true, result: purchaseOf(order, packageId, checkoutUrl) };
  }

  async function handleAuthPurchasePlan(
    wanted: unknown,
    interval: unknown,
  ): Promise<PaymentAnswer & { openedCheckout?: true }> {
    const token = session.token();
    if (token === '') return refusalFor('Sign in to choose a plan.');
    const planId = words(wanted) ?? '';
    if (!PLAN_ID.test(planId) || (interval !== 'month' && interval !== 'year')) {
      return refusalFor('Choose a plan and billing interval.');
    }
    const answer = await ask(bffBaseUrl + accountRoutes.planCheckout.path(), {
      token,
      method: 'POST',
      body: { planId, interval, ...returnUrls },
      timeoutMs: PAGE_TIMEOUT_MS,
    });
    if (!hasSucceeded(answer)) return refusedPage(answer, 'Plan checkout');
    const { checkoutUrl, unavailableReason: reason, note } = parseSubscriptionCheckoutResponse(answer.data);
    if (checkoutUrl === null) {
      return { success: false, unavailable: true, reason, ...explained(note, 'Plan checkout is unavailable.') };
    }
    await openInBrowser(checkoutUrl);
    return { success: true, openedCheckout: true };
  }

  async function handleAuthOpenBillingPortal(wanted?: unknown): Promise<PaymentAnswer & { openedPortal?: true }> {
    const token = session.token();
    if (token === '') return refusalFor('Sign in to manage your plan.');
    const flow = wanted === 'subscription_update' ? wanted : 'manage';
    const answer = await ask(bffBaseUrl + accountRoutes.billingPortal.path(), {
      token,
      method: 'POST',
      body: { return_url: comeBack('portal'), flow },
      timeoutMs: PAGE_TIMEOUT_MS,
    });
    if (!hasSucceeded(answer)) return refusedPage(answer, 'Billing portal');
    const { portalUrl, unavailableReason: reason, note } = parseBillingPortalResponse(answer.data);
    if (portalUrl === null) {
      return { success: false, unavailable: true, reason, ...explained(note, 'Billing portal is unavailable.') };
    }
    await openInBrowser(portalUrl);
    return { success: true, openedPortal: true };
  }

  return {
    handleAuthGetAccountBilling,
    handleAuthGetCreditPackages,
    handleAuthPurchaseCredits,
    handleAuthPurchasePlan,
    handleAuthOpenBillingPortal,
  };
}

/** The address as it was understood here, so that the browser cannot understand another one. */
function ofPaymentProvider(address: string): string | null {
  const url = URL.parse(address);
  const { domain } = PAYMENT_PROVIDER;
  const own = url?.protocol === 'https:' && (url.hostname === domain || url.hostname.endsWith(`.${domain}`));
  return own ? url.href : null;
}

function purchaseOf(order: JsonRecord, packageId: string, checkoutUrl: string): CreditPurchase {
  const of = (...keys: string[]) => firstUsable(keys, words)(order);
  const [orderId, manualNote, message] = [of('order_id', 'orderId'), of('note', 'manualNote'), of('message', 'note')];
  return {
    ok: true,
    packageId: of('package_id', 'packageId') ?? packageId,
    ...(orderId !== undefined && { orderId }),
    sessionId: of('session_id', 'sessionId') ?? null,
    checkoutUrl,
    openedCheckout: true,
    ...(manualNote !== undefined && { manualNote }),
    idempotent: Boolean(own(order, 'idempotent')),
    ...(message !== undefined && { message }),
  };
}

const explained = (note: string | null | undefined, otherwise: string) =>
  note ? { error: note, note } : { error: otherwise };

/** Core's code says why there is no page, so it goes along. */
function refusedPage({ status, data }: JsonAnswer, page: string): PaymentAnswer {
  const nested = isRecord(data) ? own(data, 'error') : null;
  const { code, message } = isRecord(nested) ? nested : {};
  return {
    success: false,
    reason: words(code) ?? null,
    ...explained(words(message), `${page} failed with HTTP ${status}.`),
  };
}
