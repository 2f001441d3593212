/** Reads a year of the account's work with the assistant. It is read whole or not at all. */
import {
  type UserInsights,
  UserInsightsHydrateResponse,
  type UserInsightsProfile,
  UserInsightsProfileResponseV1,
  UserInsightsTimezoneUpdateRequestV1,
} from '../../core-contracts/account/userInsights.ts';
import { PRODUCT } from '../../core-contracts/account/values.ts';
import { parse } from '../../shared/reading/pinned.ts';
import type { ProductContext } from '../core-access/productContext.ts';

const DAYS = 365;
const DAY_MS = 86_400_000;

type Context = Pick<ProductContext, 'contextId'>;

function assertOwn({ product, contextId }: UserInsightsProfile, context: Context): void {
  if (product !== PRODUCT || contextId !== context.contextId) {
    throw new Error('User insights do not belong to the current VeskBrell ProductContext.');
  }
}

function isWholeYear({ from, to, days }: UserInsights['activity']): boolean {
  const first = Date.parse(`${from}T00:00:00Z`);
  const dayAfter = (at: number) => new Date(first + at * DAY_MS).toISOString().slice(0, 10);
  return days.length === DAYS && to === dayAfter(DAYS - 1) && days.every(({ date }, at) => date === dayAfter(at));
}

export function parseVeskBrellUserInsightsHydrateResponse(answer: unknown, context: Context): UserInsights {
  const { insights } = parse(UserInsightsHydrateResponse, answer);
  assertOwn(insights.profile, context);
  if (!isWholeYear(insights.activity)) {
    throw new Error('User insights hydrate must contain exactly 365 ascending calendar dates.');
  }
  return insights;
}

export function parseVeskBrellUserInsightsProfileResponse(answer: unknown, context: Context): UserInsightsProfile {
  const { profile } = parse(UserInsightsProfileResponseV1, answer);
  assertOwn(profile, context);
  return profile;
}

export const parseVeskBrellUserInsightsTimezoneInput = (timezone: unknown): string =>
  parse(UserInsightsTimezoneUpdateRequestV1, { timezone }).timezone;
