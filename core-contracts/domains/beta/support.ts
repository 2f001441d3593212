/** Feedback of a beta user, and the facts that support needs to understand it. No content ever travels with them. */
import {
  anySet,
  filledRecord,
  firstGiven,
  firstTerm,
  listOf,
  type Member,
  recordOf,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata, pinnedMetadata } from '../../../shared/reading/members.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { normalizeArtifactPreviewStatusSnapshot } from '../../artifacts/artifactStatus.ts';
import { normalizeBrainMemoryCitation, normalizeBrainMemoryCitationQualitySignal } from '../brain-memory/citations.ts';
import {
  normalizeBrainMemoryEmbeddingRefreshPlan,
  normalizeBrainMemoryGraphWriterDryRunResult,
  normalizeBrainMemoryMaintenanceWorkerGateContract,
} from '../brain-memory/gates.ts';
import { normalizeBrainMemoryWriteIntentReviewState } from '../brain-memory/proposals.ts';
import { normalizeDeviceCompanionHealthSnapshot } from '../devices/companion.ts';
import { normalizeSharedAuditEvent } from '../policy/sharedActions.ts';
import { normalizeSharedModelExecutionSummary, normalizeSharedModelPreference } from '../policy/sharedModel.ts';
import { normalizeRuntimeLatencyTrace } from '../runtime/latencyTrace.ts';
import { normalizeRequestRoutingDecision } from '../runtime/requestRouting.ts';
import { normalizeToolResultSummary } from '../runtime/toolResults.ts';
import { normalizeBetaBrowserBlockerSignal, normalizeBetaCohortEnrollmentSnapshot } from './enrollment.ts';
import {
  normalizeBetaFeedbackStatus,
  normalizeBetaIssueCategory,
  normalizeBetaIssueSeverity,
  normalizeBetaRedactionLevel,
} from './vocabulary.ts';

const cohort = firstGiven('cohort cohortEnrollment', normalizeBetaCohortEnrollmentSnapshot);
const hasCohort = anySet('cohort cohortEnrollment');
const hasRoute = anySet('route routing');
const hasModelPreference = anySet('modelPreference');
const countOf = (names: string): Member<number> =>
  firstGiven(names, value => (Array.isArray(value) ? value.length : 0));
const toolResultCount = countOf('toolResults');
const artifactStatusCount = countOf('artifactStatuses');
const browserBlockerCount = countOf('browserBlockers');

/** What a bundle held, in numbers. */
export const sanitizeSupportBundleRaw = (value: unknown) => {
  const record = recordOf(value);
  return {
    rawOmitted: true as const,
    rawOmittedReason: 'beta_support_bundle_redacts_private_content_by_default' as const,
    hasCohort: hasCohort(record),
    hasRoute: hasRoute(record),
    hasModelPreference: hasModelPreference(record),
    toolResultCount: toolResultCount(record),
    artifactStatusCount: artifactStatusCount(record),
    browserBlockerCount: browserBlockerCount(record),
  };
};

const rated = firstGiven(
  'memoryCitationQuality',
  listOf(value => normalizeBrainMemoryCitationQualitySignal(value)),
);
const cited = firstGiven(
  'memoryCitations',
  listOf(value => normalizeBrainMemoryCitationQualitySignal({}, normalizeBrainMemoryCitation(value))),
);
const artifactStatus = (value: unknown) => normalizeArtifactPreviewStatusSnapshot(value);

export const normalizeRedactedSupportBundle = filledRecord(
  members({
    type: always('beta_operations.support_bundle'),
    bundleId: 'bundleId id',
    requestId: 'requestId',
    sessionId: 'sessionId',
    conversationId: 'conversationId',
    taskId: 'taskId',
    tenantId: 'tenantId',
    userId: 'userId',
    productSurface: 'productSurface',
    clientBuildId: 'clientBuildId buildId',
    releaseId: 'releaseId',
    redactionLevel: firstTerm('redactionLevel', normalizeBetaRedactionLevel),
    rawContentIncluded: always(false),
    secretsIncluded: always(false),
    fullPageContentIncluded: always(false),
    artifactFilesIncluded: always(false),
    route: firstGiven('route routing', normalizeRequestRoutingDecision),
    model: firstGiven('model', normalizeSharedModelExecutionSummary),
    modelPreference: firstGiven('modelPreference', normalizeSharedModelPreference),
    latency: firstGiven('latency latencyTrace', normalizeRuntimeLatencyTrace),
    toolResults: firstGiven('toolResults', listOf(normalizeToolResultSummary)),
    auditEvents: firstGiven('auditEvents', listOf(normalizeSharedAuditEvent)),
    artifactStatuses: firstGiven('artifactStatuses', listOf(artifactStatus)),
    browserBlockers: firstGiven('browserBlockers', listOf(normalizeBetaBrowserBlockerSignal)),
    cohort,
    companionHealth: firstGiven('companionHealth', value => normalizeDeviceCompanionHealthSnapshot(value)),
    memoryCitationQuality: (record: JsonRecord) => [...rated(record), ...cited(record)],
    memoryWriteIntentReviews: firstGiven(
      'memoryWriteIntentReviews',
      listOf(value => normalizeBrainMemoryWriteIntentReviewState(value)),
    ),
    graphDryRun: firstGiven('graphDryRun', normalizeBrainMemoryGraphWriterDryRunResult),
    embeddingRefresh: firstGiven('embeddingRefresh', normalizeBrainMemoryEmbeddingRefreshPlan),
    maintenanceWorkerGate: firstGiven('maintenanceWorkerGate', normalizeBrainMemoryMaintenanceWorkerGateContract),
    summary: 'summary description',
    createdAt: 'createdAt',
    metadata: pinnedMetadata({ redacted: true }),
    raw: sanitizeSupportBundleRaw,
  }),
);

const BUNDLE_KEYS = ['supportBundle', 'support_bundle'];
/** The feedback as it came, with the bundle's numbers in the bundle's place. */
const withoutBundle = (record: JsonRecord): JsonRecord =>
  Object.fromEntries(
    Object.entries(record).map(([key, value]) => [
      key,
      BUNDLE_KEYS.includes(key) ? sanitizeSupportBundleRaw(value) : value,
    ]),
  );

export const normalizeBetaFeedbackEvent = filledRecord(
  members(
    {
      type: always('beta_operations.feedback_event'),
      feedbackId: 'feedbackId id',
      category: firstTerm('category issueCategory', normalizeBetaIssueCategory),
      severity: firstTerm('severity', normalizeBetaIssueSeverity),
      status: firstTerm('status', normalizeBetaFeedbackStatus),
      title: 'title',
      descriptionPreview: 'descriptionPreview summary',
      requestId: 'requestId',
      sessionId: 'sessionId',
      conversationId: 'conversationId',
      taskId: 'taskId',
      productSurface: 'productSurface',
      userId: 'userId',
      tenantId: 'tenantId',
      supportBundle: firstGiven('supportBundle', normalizeRedactedSupportBundle),
      cohort,
      browserBlocker: firstGiven('browserBlocker', normalizeBetaBrowserBlockerSignal),
      artifactStatus: firstGiven('artifactStatus', artifactStatus),
      memoryCitationQuality: firstGiven('memoryCitationQuality', value =>
        normalizeBrainMemoryCitationQualitySignal(value),
      ),
      createdAt: 'createdAt',
      metadata,
      raw: withoutBundle,
    },
    ({ supportBundle: bundle, ...it }) => ({
      requestId: it.requestId ?? bundle?.requestId,
      sessionId: it.sessionId ?? bundle?.sessionId,
      conversationId: it.conversationId ?? bundle?.conversationId,
      taskId: it.taskId ?? bundle?.taskId,
      productSurface: it.productSurface ?? bundle?.productSurface,
      userId: it.userId ?? bundle?.userId,
      tenantId: it.tenantId ?? bundle?.tenantId,
      cohort: it.cohort ?? bundle?.cohort,
    }),
  ),
);
