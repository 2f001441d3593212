import { useState } from 'react';
import type { AccountBilling } from '../../../core-adapter/account/accountBilling.ts';
import { Card, CardRow } from '../../design/Card.tsx';
import { Nothing } from '../../page/Answered.tsx';
import { usePlanName } from '../../page/usePlanName.ts';
import { api } from '../../state/bridge.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { PaymentButton, PaymentNotice } from './PaymentButton.tsx';
import { type BillingProps, usd } from './PlanPage.tsx';
import { planWords } from './planWords.ts';
import './Plans.css';

type Offer = AccountBilling['subscriptions']['options'][number];
type Interval = Offer['interval'];

const TIERS = {
  light: 'tierLight',
  standard: 'tierStandard',
  advanced: 'tierAdvanced',
  image: 'tierImage',
  video: 'tierVideo',
} as const;

/** The plans that Core offers to this account. */
export function Plans({ billing, payment }: BillingProps) {
  const t = useWords(planWords);
  const { options, checkoutAvailable, portalAvailable } = billing.subscriptions;
  const intervals = (['month', 'year'] as const).filter(one => options.some(({ interval }) => interval === one));
  const [chosen, setInterval] = useState<Interval>('month');
  const interval = intervals.includes(chosen) ? chosen : intervals[0];
  if (options.length === 0) return null;
  return (
    <Card title={t.plans}>
      {intervals.length > 1 && (
        <fieldset className="Plans-intervals" aria-label={t.paid}>
          {intervals.map(one => (
            <button key={one} type="button" aria-pressed={one === interval} onClick={() => setInterval(one)}>
              {t[one]}
            </button>
          ))}
        </fieldset>
      )}
      {options
        .filter(one => one.interval === interval)
        .map(one => (
          <PlanOffer key={one.planId} offer={one} billing={billing} payment={payment} />
        ))}
      {!checkoutAvailable && !portalAvailable && <Nothing>{t.noPlans}</Nothing>}
      <PaymentNotice payment={payment} />
    </Card>
  );
}

function PlanOffer({ offer, billing, payment }: BillingProps & { offer: Offer }) {
  const t = useWords(planWords);
  const language = useLanguage();
  const { planId, interval, priceUsd, windowCredits, weekCredits, modelTiers, priorityQueue } = offer;
  const { currentSubscriptionRef, portalAvailable, checkoutAvailable } = billing.subscriptions;
  const known = usePlanName(planId);
  const isCurrent = billing.plan.planId === planId;
  // A second subscription beside a running one would be charged as well: that one is changed instead.
  const isChange = Boolean(currentSubscriptionRef);
  const isOffered = isChange ? portalAvailable : checkoutAvailable && offer.checkoutConfigured;
  const tiers = new Intl.ListFormat(language).format(modelTiers.map(tier => t[TIERS[tier]]));
  const about = [
    t.gives(windowCredits.toLocaleString(language), weekCredits.toLocaleString(language)),
    tiers && t.models(tiers),
    priorityQueue && t.priority,
  ];
  const price = usd(priceUsd, language);
  return (
    <CardRow label={known} about={about.filter(Boolean).map(line => <div key={String(line)}>{line}</div>)}>
      <span className="Plans-price">
        <span>{interval === 'month' ? t.perMonth(price) : t.perYear(price)}</span>
        {isCurrent ? (
          <span className="Plans-current">{t.current}</span>
        ) : (
          isOffered && (
            <PaymentButton
              payment={payment}
              name={`${planId} ${interval}`}
              label={t.choose}
              about={t.choosePlan(known)}
              request={() =>
                isChange ? api.auth.openBillingPortal('subscription_update') : api.auth.purchasePlan(planId, interval)
              }
            />
          )
        )}
      </span>
    </CardRow>
  );
}
