/**
 * The texts whose digests tie a box of the system to exactly the scope that it names. The Runner writes the same ones.
 * Their labels are assumed.
 */
import { boundText, type PermissionRule } from './permissionPolicy.ts';
import type { TaskScopeOfferV1 } from './taskScope.ts';

const byCodeUnits = (left: string, right: string) => (left < right ? -1 : left > right ? 1 : 0);

/** One form for all offers that mean the same. */
export function taskScopeCanonicalOffer({ scopes, operations }: TaskScopeOfferV1): TaskScopeOfferV1 {
  const key = ({ area, pattern }: TaskScopeOfferV1['scopes'][number]) => `${area}|${pattern}`;
  return {
    scopes: scopes
      .map(({ area, pattern }) => ({ area, pattern: pattern.trim().replace(/^\.\//, '').replace(/\/+$/, '') }))
      .sort((left, right) => byCodeUnits(key(left), key(right))),
    operations: [...new Set(operations)].sort(),
  };
}

export const taskScopeGrantMaterial = (facts: {
  runId: string;
  rootId: string;
  generation: number;
  offer: TaskScopeOfferV1;
}): string => boundText('vesk-runner-task-scope', { ...facts, offer: taskScopeCanonicalOffer(facts.offer) });

/** Of a card that is approved together with the scope that it offers. */
export const taskScopeOfferMaterial = (facts: {
  approvalId: string;
  baseBinding: string;
  offer: TaskScopeOfferV1;
}): string => boundText('vesk-runner-scope-offer', { ...facts, offer: taskScopeCanonicalOffer(facts.offer) });

export const rememberBatchMaterial = (facts: {
  runId: string;
  rootId: string;
  rules: readonly PermissionRule[];
}): string => boundText('vesk-runner-remember-batch', facts);
