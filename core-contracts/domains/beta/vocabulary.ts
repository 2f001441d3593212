/** The words of beta cohorts, their feedback and their support. */
import { vocabulary } from '../../../shared/reading/loose.ts';
import { or } from '../../../shared/reading/read.ts';

const MANUAL = { manual_only: 'manual' } as const;
const PLANNED = { not_implemented: 'missing', proposal_required: 'proposal' } as const;

export const normalizeBetaCohortKind = or(
  vocabulary({
    closed_beta: 'beta cohort',
    enterprise_pilot: 'pilot',
    personal_cohort: 'personal_beta',
    internal_test: 'internal',
    partner_pilot: 'partner',
    ...MANUAL,
  }),
  'unknown',
);
export const normalizeBetaCohortStatus = or(
  vocabulary({
    planned: 'draft',
    active: 'enabled running',
    paused: 'suspended',
    completed: 'done',
    archived: '',
    ...MANUAL,
  }),
  'unknown',
);
export const normalizeBetaInviteState = or(
  vocabulary({
    not_invited: 'none',
    invited: 'sent',
    accepted: 'active',
    declined: 'rejected',
    expired: '',
    revoked: '',
    suspended: 'blocked',
    ...MANUAL,
  }),
  'unknown',
);

const flagStatus = vocabulary({
  enabled: 'on true',
  disabled: 'off false',
  limited: 'partial',
  ...MANUAL,
  ...PLANNED,
  unknown: '',
});
/** Told by the flag itself where its status says nothing. */
export const normalizeBetaFeatureFlagStatus = (value: unknown, enabled?: boolean) =>
  flagStatus(value) ?? (enabled === undefined ? 'unknown' : enabled ? 'enabled' : 'disabled');

export const normalizeBetaQuotaKind = or(
  vocabulary({
    rate_limit: 'rate',
    token: 'tokens credit credits',
    cost: 'budget',
    artifact: 'artifacts',
    browser_action: 'browser_actions',
    support: '',
    device: 'devices',
    storage: '',
  }),
  'unknown',
);
export const normalizeBetaQuotaStatus = or(
  vocabulary({
    within_limit: 'ok healthy',
    warning: 'near_limit',
    exceeded: 'over_limit',
    suspended: 'blocked',
    ...MANUAL,
    ...PLANNED,
  }),
  'unknown',
);
export const normalizeBetaSupportLevel = or(
  vocabulary({
    self_serve: 'self_service',
    standard: 'default',
    priority: '',
    enterprise: 'pilot',
    ...MANUAL,
    not_implemented: '',
  }),
  'unknown',
);
export const normalizeBetaDataRetentionClass = or(
  vocabulary({
    ephemeral: 'temporary',
    standard: 'default',
    extended: 'long',
    legal_hold: 'hold',
    delete_requested: 'deletion_requested',
    ...MANUAL,
    not_implemented: '',
  }),
  'unknown',
);
export const normalizeBetaReadinessStatus = or(
  vocabulary({
    ready: 'ok',
    limited: 'partial',
    blocked: '',
    ...MANUAL,
    not_implemented: '',
    proposal_required: 'proposal',
  }),
  'unknown',
);
export const normalizeBetaIssueCategory = or(
  vocabulary({
    answer_quality: 'bad_answer hallucination',
    tool_failure: 'failed_tool',
    artifact_generation: 'failed_generation',
    artifact_preview: 'broken_preview',
    browser_blocker: 'browser',
    permission_blocker: 'permission',
    memory_issue: 'memory',
    cost_latency: 'latency cost',
    sync_continuity: 'sync',
  }),
  'other',
);
export const normalizeBetaIssueSeverity = or(
  vocabulary({ low: 'minor', medium: 'normal', high: 'major', critical: 'blocker' }),
  'unknown',
);
export const normalizeBetaFeedbackStatus = or(
  vocabulary({
    open: 'new',
    triaged: '',
    investigating: 'in_progress',
    resolved: 'done',
    rejected: '',
    duplicate: '',
    unknown: '',
  }),
  'open',
);
export const normalizeBetaRedactionLevel = or(
  vocabulary({ metadata_only: 'metadata', redacted_summary: 'redacted', support_approved: 'approved', unknown: '' }),
  'redacted_summary',
);
/** Absent for a word that is not known. */
export const normalizeBetaRetryability = vocabulary({
  retryable: 'retry transient',
  not_retryable: 'no_retry terminal',
  user_action_required: 'permission_required login_required captcha_required',
  unknown: '',
});
