/** The credit packages on sale. */
import { amount, firstGiven, firstUsable, words } from '../../../shared/reading/loose.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import type { CreditPackage } from '../../../window-contract/requests/accountPages.ts';

const idOf = firstUsable(['id', 'package_id'], words);
const nameOf = firstUsable(['name', 'label'], words);
const creditsOf = firstGiven(['credits', 'tokens', 'amount'], amount);
const priceUsdOf = firstGiven(['priceUsd', 'price_usd']);
const priceAudOf = firstGiven(['price_aud', 'priceAud', 'price', 'amount_aud'], amount);

/** Null for what nobody can buy. */
export function normalizeCreditPackage(row: unknown): CreditPackage | null {
  if (!isRecord(row)) return null;
  const id = idOf(row);
  const credits = creditsOf(row) ?? 0;
  if (id === undefined || credits <= 0) return null;
  const priceUsd = priceUsdOf(row);
  return {
    id,
    name: nameOf(row) ?? id,
    credits,
    priceAud: priceAudOf(row) ?? 0,
    priceUsd: typeof priceUsd === 'number' && Number.isFinite(priceUsd) ? priceUsd : null,
    popular: Boolean(own(row, 'popular')),
  };
}

export function normalizeCreditPackages(answer: unknown): CreditPackage[] {
  const listed = isRecord(answer) ? own(answer, 'packages') : answer;
  return Array.isArray(listed) ? listed.map(normalizeCreditPackage).filter(row => row !== null) : [];
}
