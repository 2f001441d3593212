import { accountRoutes } from '../../../core-contracts/account/routes.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../../core-contracts/headers.ts';
import type { Core } from '../core.ts';
import { type Account, header, hex, iso } from '../server/accounts.ts';
import { anyone, ok, refuse, serve } from '../server/handlers.ts';
import { usageOf } from './usage.ts';

/** Where the payment provider's hosted pages lie. Without them nothing can be bought, and Core says so. */
export interface PaymentHosts {
  checkout: string;
  portal: string;
}

const HOUR = 3_600_000;
const WEEK = 7 * 24 * HOUR;
const WINDOW_HOURS = 5;
const FIRST_MONDAY = 4 * 24 * HOUR; // 1970 began on a Thursday.

/** The credits of five hours and of a week, and the price of a month. */
export const PLANS: Record<string, { name: string; window: number; week: number; priceUsd: number; tiers: string[] }> =
  {
    free: { name: 'Free', window: 50, week: 200, priceUsd: 0, tiers: ['light'] },
    personal: { name: 'Personal', window: 300, week: 1_500, priceUsd: 9, tiers: ['light', 'standard', 'image'] },
    pro: {
      name: 'Pro',
      window: 1_000,
      week: 5_000,
      priceUsd: 29,
      tiers: ['light', 'standard', 'advanced', 'image', 'video'],
    },
    power: {
      name: 'Power',
      window: 4_000,
      week: 20_000,
      priceUsd: 99,
      tiers: ['light', 'standard', 'advanced', 'image', 'video'],
    },
  };
const PACKS = [
  { packageId: 'starter', name: 'Starter', credits: 500, priceUsd: 5, priceAud: 8 },
  { packageId: 'large', name: 'Large', credits: 5_000, priceUsd: 40, priceAud: 62 },
];
const UNAVAILABLE = 'Nothing can be bought from the local Core.';

export function billingHandlers({ accounts, clock, payment }: Core) {
  const orders = new Map<string, { order_id: string; session_id: string; checkout_url: string }>();
  const noShop = payment ? null : 'local_core_without_payment';

  function billing(account: Account) {
    const now = clock.now();
    const plan = PLANS[account.planId] ?? PLANS['free']!;
    const days = usageOf(account, now);
    const weekStart = FIRST_MONDAY + Math.floor((now - FIRST_MONDAY) / WEEK) * WEEK;
    const count = (limit: number, used: number) => ({ limit, used, remaining: Math.max(0, limit - used) });
    const thisWeek = days.filter(day => Date.parse(day.date) >= weekStart).reduce((sum, day) => sum + day.credits, 0);
    const window = count(plan.window, Math.min(plan.window, days.at(-1)!.credits));
    const week = count(plan.week, Math.max(window.used, thisWeek));
    const since = Math.floor(now / HOUR) * HOUR - HOUR;
    return {
      plan: { planId: account.planId, name: plan.name },
      quota: {
        window: {
          hours: WINDOW_HOURS,
          ...window,
          startedAt: window.used ? iso(since) : null,
          resetAt: window.used ? iso(since + WINDOW_HOURS * HOUR) : null,
        },
        week: { ...week, startsAt: iso(weekStart), resetAt: iso(weekStart + WEEK) },
        planRemaining: Math.min(window.remaining, week.remaining),
        minimumRunCredits: 1,
      },
      packs: {
        balance: account.packCredits,
        nextExpiryAt: null,
        checkoutAvailable: payment !== null,
        checkoutUnavailableReason: noShop,
        lots: [],
        catalog: PACKS.map(({ packageId, credits, priceUsd }) => ({
          packageId,
          credits,
          priceUsd,
          validityMonths: 12,
        })),
      },
      recentSettlements: [],
      subscriptions: {
        checkoutAvailable: payment !== null,
        portalAvailable: payment !== null,
        checkoutUnavailableReason: noShop,
        portalUnavailableReason: noShop,
        options: Object.entries(PLANS)
          .filter(([planId]) => planId !== 'free')
          .flatMap(([planId, of]) =>
            (['month', 'year'] as const).map(interval => ({
              planId,
              interval,
              priceUsd: interval === 'month' ? of.priceUsd : of.priceUsd * 10,
              windowCredits: of.window,
              weekCredits: of.week,
              modelTiers: of.tiers,
              priorityQueue: planId === 'power',
              checkoutConfigured: payment !== null,
            })),
          ),
      },
      reconciliation: { pending: 0, unverifiable: 0, entries: [] },
    };
  }
  const used = (account: Account) => usageOf(account, clock.now()).reduce((sum, day) => sum + day.credits, 0);
  const hosted = (host: string, what: string) => `https://${host}/${what}/${hex('cs', 12)}`;

  return [
    ...serve(accountRoutes, accounts.signedIn, {
      creditAccount: ({ account }) => ok({ accountBilling: billing(account) }),
      creditBalance: ({ account }) =>
        ok({
          balance: account.packCredits,
          total_purchased: account.packCredits,
          total_used: used(account),
          tier: account.planId,
          accountBilling: billing(account),
        }),
      rateStatus: ({ account }) => ok({ tier: account.planId, remaining: billing(account).quota.planRemaining }),
      creditTransactions({ account, values }) {
        const days = usageOf(account, clock.now()).filter(day => day.credits > 0);
        const newest = days.reverse().slice(0, Math.min(Number(values.limit ?? 50), 200));
        return ok({
          transactions: newest.map(day => ({
            id: `credit_${day.date}`,
            amount: -day.credits,
            balanceAfter: account.packCredits,
            type: 'usage',
            description: 'Assistant',
            metadata: {},
            createdAt: iso(Math.min(clock.now(), Date.parse(`${day.date}T12:00:00Z`))),
          })),
        });
      },
      topUp(request) {
        const { package_id } = request.body;
        const key = header(request, IDEMPOTENCY_KEY_HEADER);
        if (!key) return refuse(400, 'idempotency_key_required', 'A purchase needs an idempotency key.');
        if (!PACKS.some(one => one.packageId === package_id)) {
          return refuse(404, 'credit_package_not_found', 'There is no such package.');
        }
        if (!payment) return ok({ package_id, checkout_url: null, note: UNAVAILABLE });
        const idempotent = orders.has(key);
        const order = orders.get(key) ?? {
          order_id: hex('order'),
          session_id: hex('cs'),
          checkout_url: hosted(payment.checkout, 'pay'),
        };
        orders.set(key, order);
        const message = 'The credits are there as soon as the payment has arrived.';
        return ok({ package_id, idempotent, message, ...order });
      },
      planCheckout({ body }) {
        const { planId, interval } = body;
        if (!Object.hasOwn(PLANS, String(planId)) || (interval !== 'month' && interval !== 'year')) {
          return refuse(400, 'plan_invalid', 'There is no such plan.');
        }
        if (!payment) return ok({ checkoutUrl: null, checkoutUnavailableReason: noShop, note: UNAVAILABLE });
        return ok({ planId, interval, checkoutUrl: hosted(payment.checkout, 'plan') });
      },
      billingPortal({ body }) {
        if (!payment) return ok({ portalUrl: null, portalUnavailableReason: noShop, note: UNAVAILABLE });
        return ok({ flow: body['flow'], portalUrl: hosted(payment.portal, 'session') });
      },
    }),
    ...serve(accountRoutes, anyone, {
      creditPackages: () =>
        ok({
          packages: PACKS.map(({ packageId, name, credits, priceUsd, priceAud }, at) => ({
            id: packageId,
            name,
            credits,
            priceUsd,
            price_aud: priceAud,
            popular: at === 1,
          })),
        }),
    }),
  ];
}
