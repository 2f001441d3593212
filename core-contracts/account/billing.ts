/** What Core's account of plans, credits and charges can say. */ // assumed

/** What a run was charged for. */
export const TASK_KINDS = [
  'chat',
  'agent',
  'subagent',
  'routine',
  'research',
  'document',
  'code',
  'webpage',
  'browser',
  'desktop',
  'image',
  'video',
  'audio',
  'memory',
  'other',
] as const;

/** The end of a subscription's id at the payment provider, for the person to find it there. */
export const SUBSCRIPTION_REF = /^[A-Za-z0-9_-]{1,8}$/;
export const SUBSCRIPTION_CONFLICT_REASONS = [
  'multiple_active_subscriptions',
  'subscription_customer_mismatch',
  'subscription_plan_unknown',
  'subscription_not_found',
] as const;
export const BILLING_PORTAL_FLOWS = ['manage', 'subscription_update'] as const;

export const CREDIT_LOT_SOURCES = ['legacy_opening', 'purchase', 'legacy_grant', 'adjustment'] as const;
/** A charge that could not be verified because the model's provider keeps no record of it: nobody can settle that. */
export const RECONCILIATION_NO_PROVIDER_RECORD = 'provider_record_not_found';

/** The payment provider, and its hosts for paying and for managing a subscription. A build for a deployment sets them. */
export const PAYMENT_PROVIDER = {
  domain: 'stripe.com',
  checkout: 'checkout.stripe.com',
  portal: 'billing.stripe.com',
} as const;
