import { useEffect } from 'react';
import type { AccountBilling } from '../../../core-adapter/account/accountBilling.ts';
import { modelChoice } from '../../chat/state/stores.ts';
import { Card, CardRow } from '../../design/Card.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { usePlanName } from '../../page/usePlanName.ts';
import { api, ask } from '../../state/bridge.ts';
import { session } from '../../state/stores.ts';
import { dateOf, whenOf } from '../../words/dates.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { Meter, shareOf } from '../Meter.tsx';
import { Charges } from './Charges.tsx';
import { PaymentButton, PaymentNotice } from './PaymentButton.tsx';
import { Plans } from './Plans.tsx';
import { planWords } from './planWords.ts';
import { Reconciliation } from './Reconciliation.tsx';
import { type Payment, usePayment } from './usePayment.ts';

export interface BillingProps {
  billing: AccountBilling;
  payment: Payment;
}

/** Core works all of it out: the application keeps no table of plans or prices. */
export function PlanPage() {
  const asked = useAnswer(() => part(api.auth.getAccountBilling(), it => it.accountBilling));
  const managing = usePayment(asked);
  const forPlan = usePayment(asked);
  const forCredits = usePayment(asked);
  const planId = asked.answer?.plan.planId;
  useEffect(() => {
    // The chats were told which models there are when the last plan held, and its name stands beside the account.
    modelChoice.renew();
    if (planId && planId !== session.get().user?.plan) void ask(api.auth.getProfile()).then(session.refresh);
  }, [planId]);
  return (
    <Answered of={asked} lines={8}>
      {billing => (
        <>
          <CurrentPlan billing={billing} payment={managing} />
          <Credits billing={billing} payment={forCredits} />
          <Plans billing={billing} payment={forPlan} />
          <Charges settlements={billing.recentSettlements} />
          <Reconciliation billing={billing} />
        </>
      )}
    </Answered>
  );
}

function CurrentPlan({ billing: { plan, quota, subscriptions }, payment }: BillingProps) {
  const t = useWords(planWords);
  const language = useLanguage();
  const known = usePlanName(plan.planId ?? undefined);
  const { window: hours, week } = quota;
  const usedOf = ({ used, limit }: typeof week | typeof hours) =>
    t.usedOf(used.toLocaleString(language), limit.toLocaleString(language));
  const { subscriptionConflict: conflict } = subscriptions;
  return (
    <Card title={t.yourPlan}>
      <CardRow label={known || plan.name || t.noPlan}>
        {subscriptions.portalAvailable && (
          <PaymentButton
            payment={payment}
            name="manage"
            label={t.manage}
            about={t.managePlan}
            request={() => api.auth.openBillingPortal('manage')}
          />
        )}
      </CardRow>
      <PaymentNotice payment={payment} />
      {conflict && (
        <Notice kind="warning" code={conflict.subscriptionRef}>
          {t.conflict}
        </Notice>
      )}
      <Meter
        label={t.inHours(hours.hours)}
        value={usedOf(hours)}
        share={shareOf(hours.used, hours.limit)}
        about={hours.resetAt ? t.anew(whenOf(hours.resetAt, language)) : t.anewWithNext}
      />
      <Meter
        label={t.inWeek}
        value={usedOf(week)}
        share={shareOf(week.used, week.limit)}
        about={t.anew(whenOf(week.resetAt, language))}
      />
    </Card>
  );
}

function Credits({ billing: { packs }, payment }: BillingProps) {
  const t = useWords(planWords);
  const language = useLanguage();
  const { balance, nextExpiryAt, checkoutAvailable, catalog } = packs;
  // Core may list them also while it refuses.
  const packages = useAnswer(async () => (await api.auth.getCreditPackages()).packages ?? []).answer ?? [];
  const inPlan = catalog.filter(({ credits }) => credits > 0);
  // What is on sale for everybody, where the account's own list is empty.
  const onSale = packages.map(({ id, ...one }) => ({ ...one, packageId: id, validityMonths: null }));
  const offers = checkoutAvailable ? (inPlan.length > 0 ? inPlan : onSale) : [];
  const known = new Map(packages.map(one => [one.id, one]));
  return (
    <Card title={t.credits}>
      <Meter
        label={t.creditsLeft}
        value={balance.toLocaleString(language)}
        about={
          <>
            {t.creditsAbout}
            {nextExpiryAt && <br />}
            {nextExpiryAt && t.expires(dateOf(nextExpiryAt, language))}
          </>
        }
      />
      {offers.map(({ packageId, credits, priceUsd, validityMonths }) => {
        const name = t.pack(credits.toLocaleString(language));
        const sold = known.get(packageId);
        const inUsd = priceUsd ?? sold?.priceUsd;
        // Some packages are priced in Australian dollars alone.
        const price = inUsd ? usd(inUsd, language) : sold?.priceAud ? priceOf(sold.priceAud, 'AUD', language) : null;
        const buy = price === null ? t.buy : t.buyFor(price);
        return (
          <CardRow
            key={packageId}
            label={name}
            about={[validityMonths && t.validity(validityMonths), sold?.popular && t.popular]
              .filter(Boolean)
              .join(' · ')}
          >
            <PaymentButton
              payment={payment}
              name={packageId}
              label={buy}
              about={t.buyPack(buy, name)}
              request={() => api.auth.purchaseCredits(packageId)}
            />
          </CardRow>
        );
      })}
      {offers.length === 0 && <Nothing>{t.noPacks}</Nothing>}
      <PaymentNotice payment={payment} />
    </Card>
  );
}

const priceOf = (amount: number, currency: string, language: string): string =>
  amount.toLocaleString(language, {
    style: 'currency',
    currency,
    minimumFractionDigits: Number.isInteger(amount) ? 0 : 2,
  });
export const usd = (amount: number, language: string): string => priceOf(amount, 'USD', language);
