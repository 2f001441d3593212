/** What the pages about the account show. */
import type { ModelSelectionOptions } from '../../core-adapter/account/modelSelection.ts';
import type { IpcAnswer } from './request.ts';

export type { AccountBilling } from '../../core-adapter/account/accountBilling.ts';
export type { AccountProfile } from '../../core-adapter/account/userRecord.ts';
export type { UserInsights, UserInsightsProfile } from '../../core-contracts/account/userInsights.ts';
export type { ModelSelectionOptions };

/** One run's charge against the account's credits. */
export interface CreditUsageEntry {
  id: string;
  amount: number;
  balanceAfter: number;
  type: 'usage';
  description: string;
  metadata: Record<string, unknown>;
  createdAt: string;
}

/** Null where Core told no limit. The labels are in Chinese: pages have words of their own for each row. */
export interface TokenUsageRow {
  label: string;
  limit: number | null;
  used: number;
  remaining: number | null;
  resetLabel: string;
}

export interface TokenUsageSummary {
  ok: true;
  unit: 'tokens';
  source: 'cloud';
  updatedAt: string;
  tier: string;
  balance: number;
  totalPurchased: number;
  totalUsed: number;
  plan: TokenUsageRow;
  weekly: TokenUsageRow;
  fiveHour: TokenUsageRow;
  /** Credits that were bought beside the plan. */
  extra: TokenUsageRow;
  activity: CreditUsageEntry[];
}

export interface CreditPackage {
  id: string;
  name: string;
  credits: number;
  priceAud: number;
  priceUsd: number | null;
  popular: boolean;
}

/** The payment page is open in the browser. Whether the person pays is seen in the balance, later. */
export interface CreditPurchase {
  ok: true;
  packageId: string;
  orderId?: string;
  sessionId: string | null;
  checkoutUrl: string;
  openedCheckout: true;
  manualNote?: string;
  idempotent: boolean;
  message?: string;
}

/** Of a request that opens a page of the payment provider. */
export type PaymentAnswer = IpcAnswer & {
  /** There is no such page now; `reason` is Core's code for why. */
  unavailable?: true;
  reason?: string | null;
  /** Core's own words for why, where it has some. */
  note?: string;
  /** Of an order of credits. */
  result?: CreditPurchase;
};

/** Which model answers in a chat. */
export interface ModelRouteInfo {
  available: boolean;
  status: 'ready' | 'unavailable';
  mode: 'cloud';
  requiresAuth: boolean;
  coreTarget?: 'local' | 'cloud';
  model?: string;
  runtimeName?: 'VeskBrell';
  runtimeRoute?: '/v2/model-routing/current';
  reason?: string;
}
