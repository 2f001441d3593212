/** A user's place in a cohort: what is switched on, how much of it, and how support and deletion are handled. */
import {
  allTexts,
  amountOf,
  filledRecord,
  firstGiven,
  firstTerm,
  firstUsable,
  isFilled,
  listOf,
  recordOf,
  words,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata, raw } from '../../../shared/reading/members.ts';
import { betaTruth } from '../../truths.ts';
import { normalizeVeskLiveSourceBlockerKind } from '../live-session/vocabulary.ts';
import { normalizeEntitlementSnapshot } from '../runtime/entitlements.ts';
import {
  normalizeBetaCohortKind,
  normalizeBetaCohortStatus,
  normalizeBetaDataRetentionClass,
  normalizeBetaFeatureFlagStatus,
  normalizeBetaInviteState,
  normalizeBetaQuotaKind,
  normalizeBetaQuotaStatus,
  normalizeBetaReadinessStatus,
  normalizeBetaRedactionLevel,
  normalizeBetaRetryability,
  normalizeBetaSupportLevel,
} from './vocabulary.ts';

export const normalizeBetaCohortDescriptor = filledRecord(
  members({
    type: always('beta_operations.cohort'),
    cohortId: 'cohortId id',
    label: 'label name title',
    kind: firstGiven('kind cohortKind type', normalizeBetaCohortKind),
    status: firstTerm('status', normalizeBetaCohortStatus),
    productSurfaces: firstGiven('productSurfaces products', allTexts),
    ownerThread: 'ownerThread',
    startsAt: 'startsAt startAt',
    endsAt: 'endsAt expiresAt',
    rolloutReason: 'rolloutReason reason',
    metadata,
    raw,
  }),
);

export const normalizeBetaCohortEntitlementDescriptor = filledRecord(
  members(
    {
      type: always('beta_operations.entitlement'),
      entitlementId: 'entitlementId id',
      accountId: 'accountId',
      userId: 'userId',
      tenantId: 'tenantId',
      productSurface: 'productSurface product',
      tier: 'tier plan',
      capabilities: firstGiven('capabilities capabilityKeys', allTexts),
      features: firstGiven('features', recordOf),
      source: 'source',
      snapshot: firstGiven(
        'snapshot entitlementSnapshot',
        filledRecord(value => normalizeEntitlementSnapshot(value)),
      ),
      manualOnly: firstUsable('manualOnly', betaTruth, false),
      generatedAt: 'generatedAt updatedAt',
      metadata,
      raw,
    },
    ({ snapshot, features, ...it }) => ({
      userId: it.userId ?? snapshot?.userId,
      tier: it.tier ?? snapshot?.tier,
      features: isFilled(features) ? features : (snapshot?.features ?? {}),
      source: it.source ?? snapshot?.source,
      generatedAt: it.generatedAt ?? snapshot?.generatedAt,
    }),
  ),
);

export const normalizeBetaCohortFeatureFlag = filledRecord(
  members(
    {
      type: always('beta_operations.feature_flag'),
      flagKey: firstUsable('flagKey key name', words, 'unknown'),
      status: 'status',
      enabled: firstUsable('enabled isEnabled', betaTruth),
      visible: firstUsable('visible isVisible', betaTruth),
      rolloutReason: 'rolloutReason reason',
      cohortIds: firstGiven('cohortIds', allTexts),
      requiredEntitlement: 'requiredEntitlement',
      metadata,
      raw,
    },
    ({ status, enabled, visible }) => ({
      status: normalizeBetaFeatureFlagStatus(status, enabled),
      enabled: enabled ?? false,
      visible: visible ?? enabled ?? false,
    }),
  ),
);

export const normalizeBetaCohortQuotaEnvelope = filledRecord(
  members({
    type: always('beta_operations.quota_envelope'),
    quotaId: 'quotaId id',
    quotaKind: firstGiven('quotaKind kind type', normalizeBetaQuotaKind),
    status: firstTerm('status', normalizeBetaQuotaStatus),
    unit: 'unit',
    limit: amountOf('limit max budget'),
    used: amountOf('used consumed'),
    remaining: amountOf('remaining available'),
    resetAt: 'resetAt',
    costLimit: amountOf('costLimit'),
    costUsed: amountOf('costUsed'),
    costCurrency: 'costCurrency currency',
    rateLimit: firstGiven('rateLimit', recordOf),
    metadata,
    raw,
  }),
);

export const normalizeBetaCohortSupportPolicy = filledRecord(
  members({
    type: always('beta_operations.support_level'),
    supportLevel: firstTerm('supportLevel level', normalizeBetaSupportLevel),
    contactPath: 'contactPath path',
    severityRouting: firstGiven('severityRouting', recordOf),
    supportBundlePolicy: firstTerm('supportBundlePolicy redactionLevel', normalizeBetaRedactionLevel),
    responseTarget: 'responseTarget sla',
    metadata,
    raw,
  }),
);

export const normalizeBetaCohortDataRetentionPolicy = filledRecord(
  members({
    type: always('beta_operations.data_retention'),
    dataRetentionClass: firstTerm('dataRetentionClass class', normalizeBetaDataRetentionClass),
    memoryRetentionDays: amountOf('memoryRetentionDays'),
    artifactRetentionDays: amountOf('artifactRetentionDays'),
    supportBundleRetentionDays: amountOf('supportBundleRetentionDays'),
    logRetentionDays: amountOf('logRetentionDays'),
    exportAllowed: firstUsable('exportAllowed', betaTruth, false),
    deleteAllowed: firstUsable('deleteAllowed', betaTruth, false),
    tombstoneRequired: firstUsable('tombstoneRequired', betaTruth, true),
    metadata,
    raw,
  }),
);

export const normalizeBetaCohortEnrollmentSnapshot = filledRecord(
  members({
    type: always('beta_operations.cohort_enrollment'),
    enrollmentId: 'enrollmentId id',
    accountId: 'accountId',
    userId: 'userId',
    tenantId: 'tenantId',
    productSurface: 'productSurface product',
    cohort: firstGiven('cohort betaCohort', normalizeBetaCohortDescriptor),
    entitlement: firstGiven(
      'entitlement betaEntitlement entitlementSnapshot',
      normalizeBetaCohortEntitlementDescriptor,
    ),
    featureFlags: firstGiven('featureFlags', listOf(normalizeBetaCohortFeatureFlag)),
    quotas: firstGiven('quotas quota quotaEnvelopes', listOf(normalizeBetaCohortQuotaEnvelope)),
    support: firstGiven('support supportLevel', normalizeBetaCohortSupportPolicy),
    dataRetention: firstGiven('dataRetention retention', normalizeBetaCohortDataRetentionPolicy),
    inviteState: firstTerm('inviteState', normalizeBetaInviteState),
    readinessStatus: firstTerm('readinessStatus status', normalizeBetaReadinessStatus),
    manualOnlyFields: firstGiven('manualOnlyFields', allTexts),
    generatedAt: 'generatedAt updatedAt',
    metadata,
    raw,
  }),
);

/** What stood in the way of the browser extension. */
export const normalizeBetaBrowserBlockerSignal = filledRecord(
  members({
    type: always('beta_operations.browser_blocker'),
    blockerKind: firstGiven('blockerKind kind reason', normalizeVeskLiveSourceBlockerKind),
    sourceSignalId: 'sourceSignalId signalId',
    companionId: 'companionId',
    deviceId: 'deviceId',
    host: 'host domain',
    retryability: firstGiven('retryability', value => normalizeBetaRetryability(value)),
    summary: 'summary message description',
    occurredAt: 'occurredAt createdAt',
    metadata,
  }),
);
