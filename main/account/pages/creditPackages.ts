/** The credit packages on sale. */
import { amount, first, given, words } from '../../../shared/reading/loose.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import type { CreditPackage } from '../../../window-contract/requests/accountPages.ts';

/** Null for what nobody can buy. */
export function normalizeCreditPackage(row: unknown): CreditPackage | null {
  if (!isRecord(row)) return null;
  const id = first(row, ['id', 'package_id'], words);
  const credits = amount(first(row, ['credits', 'tokens', 'amount'], given)) ?? 0;
  if (id === undefined || credits <= 0) return null;
  const priceUsd = first(row, ['priceUsd', 'price_usd'], given);
  return {
    id,
    name: first(row, ['name', 'label'], words) ?? id,
    credits,
    priceAud: amount(first(row, ['price_aud', 'priceAud', 'price', 'amount_aud'], given)) ?? 0,
    priceUsd: typeof priceUsd === 'number' && Number.isFinite(priceUsd) ? priceUsd : null,
    popular: Boolean(own(row, 'popular')),
  };
}

export function normalizeCreditPackages(answer: unknown): CreditPackage[] {
  const listed = isRecord(answer) ? own(answer, 'packages') : answer;
  return Array.isArray(listed) ? listed.map(normalizeCreditPackage).filter(row => row !== null) : [];
}
