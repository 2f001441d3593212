/** Core's answers with a page on which to pay, or to manage a subscription: only the payment provider's own are taken. */
import { BILLING_PORTAL_FLOWS, PAYMENT_PROVIDER } from '../../core-contracts/account/billing.ts';
import { PLAN_ID } from '../../core-contracts/account/quota.ts';
import { isRecord, orNull, type Reader, record } from '../../shared/reading/read.ts';
import { code, displayText, like, oneOf } from '../../shared/reading/values.ts';
import { AccountBillingParseError } from './accountBilling.ts';

const ADDRESS_CHARS = 4_096;

/** The address when it lies at one of these hosts, in the form in which a browser would show it. */
export function stripeHostedUrl(value: unknown, hosts: readonly string[]): string | null {
  if (typeof value !== 'string' || value.length > ADDRESS_CHARS) return null;
  const url = URL.parse(value);
  if (url?.protocol !== 'https:' || url.username !== '' || url.password !== '') return null;
  return hosts.includes(url.hostname) ? url.href : null;
}

const at =
  (host: string): Reader<string | null> =>
  value =>
    stripeHostedUrl(value, [host]);
const reason = orNull(code(120));
const note = orNull(displayText(500));

const checkout = record({
  checkoutUrl: at(PAYMENT_PROVIDER.checkout),
  planId: orNull(like(PLAN_ID)),
  interval: orNull(oneOf(['month', 'year'])),
  checkoutUnavailableReason: reason,
  note,
});
const portal = record({
  portalUrl: at(PAYMENT_PROVIDER.portal),
  flow: orNull(oneOf(BILLING_PORTAL_FLOWS)),
  portalUnavailableReason: reason,
  note,
});

function successful<T>(read: Reader<T>, answer: unknown): T {
  const got = isRecord(answer) && answer.ok === true ? read(answer) : undefined;
  if (got === undefined) throw new AccountBillingParseError('ok');
  return got;
}

/** Why there is no page, where there is none. */
const without = (url: string | null, reason: string, note: string | null) =>
  url === null ? { unavailableReason: reason, note } : { unavailableReason: null, note: null };

export function parseSubscriptionCheckoutResponse(answer: unknown) {
  const { checkoutUnavailableReason: reason, note, ...told } = successful(checkout, answer);
  return { ...told, ...without(told.checkoutUrl, reason ?? 'stripe_subscription_checkout_failed', note) };
}

export function parseBillingPortalResponse(answer: unknown) {
  const { portalUnavailableReason: reason, note, ...told } = successful(portal, answer);
  return { ...told, ...without(told.portalUrl, reason ?? 'stripe_portal_failed', note) };
}
