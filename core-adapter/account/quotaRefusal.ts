/** Why Core refused a run that the account's plan does not cover. */
import { ASSISTANT_RUN_QUOTA_CODES, MODEL_TIERS, PLAN_ID } from '../../core-contracts/account/quota.ts';
import { isRecord, or, orNull, own, type Read, record, self, to } from '../../shared/reading/read.ts';
import { bool, cut, int, is, like, object, oneOf, text, time } from '../../shared/reading/values.ts';

const MESSAGE_CHARS = 1_000;
const readTime = orNull(time);

/** The answer's own time wins over the quota's, also when it does not read. */
const resetAt = (key: string) =>
  self(answer => {
    const { quota } = answer;
    return readTime(own(answer, key) ?? (isRecord(quota) ? own(quota, key) : null));
  });

const ofQuota = record({
  planId: orNull(like(PLAN_ID)),
  exhausted: orNull(oneOf(['window', 'week'])),
  overageAllowed: orNull(bool),
  packBalance: orNull(int()),
  requiredTier: orNull(oneOf(MODEL_TIERS)),
});
const NO_QUOTA = ofQuota({})!;

const refusal = to(
  record({
    ok: is(false),
    code: oneOf(ASSISTANT_RUN_QUOTA_CODES),
    message: or(
      to(text(Number.POSITIVE_INFINITY, 0), sent => cut(sent, MESSAGE_CHARS)),
      '',
    ),
    windowResetAt: resetAt('windowResetAt'),
    weekResetAt: resetAt('weekResetAt'),
    quota: or(object, null),
  }),
  ({ ok: _, quota, ...told }) => ({ ...told, ...(ofQuota(quota) ?? NO_QUOTA) }),
);
export type AssistantRunQuotaRefusal = Read<typeof refusal>;
/** Reads Core's 402 to a request that creates a run. */
export const parseAssistantRunQuotaRefusal = orNull(refusal);

/** When a refused run may start again; null when waiting does not help. */
export function assistantRunQuotaResumeAt({
  code,
  exhausted,
  windowResetAt,
  weekResetAt,
}: Pick<AssistantRunQuotaRefusal, 'code' | 'exhausted' | 'windowResetAt' | 'weekResetAt'>): string | null {
  if (code === 'plan_tier_required') return null;
  if (exhausted === 'week' || code === 'credit_week_exhausted') return weekResetAt;
  return windowResetAt ?? weekResetAt;
}
