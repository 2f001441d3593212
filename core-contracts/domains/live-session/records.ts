/** What comes of a live session: observations, guidance and hand-offs, under consents, a retention policy and gates. */
import {
  allTexts,
  amountOf,
  firstGiven,
  firstTerm,
  firstUsable,
  ifAnySet,
  listOf,
  words,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata, pinnedMetadata, raw } from '../../../shared/reading/members.ts';
import { liveTruth } from '../../truths.ts';
import {
  normalizeBrainMemoryGraphWriterGateContract,
  normalizeBrainMemoryGraphWriterOperationPlan,
  normalizeBrainMemoryMaintenanceWorkerGateContract,
} from '../brain-memory/gates.ts';
import { relationshipCandidates, writeIntents } from '../brain-memory/proposals.ts';
import { citations, normalizeBrainMemoryTypedLink, provenance } from '../brain-memory/references.ts';
import { normalizeBrainMemoryGraphWriterApprovalState } from '../brain-memory/vocabulary.ts';
import { normalizeLiveSurfaceLifecycleEvent } from '../live-surface/policy.ts';
import { normalizeSharedHighRiskAutomationGateContract, normalizeToolRiskLevel } from '../policy/highRiskGate.ts';
import { normalizeVeskUseActionBatch, normalizeVeskUseExecutionSurface } from '../policy/useActions.ts';
import { confidence, conversationBinding, idOr, modelVisible } from './signals.ts';
import {
  normalizeVeskLiveConsentDecision,
  normalizeVeskLiveConsentKind,
  normalizeVeskLiveGateStatus,
  normalizeVeskLiveGuidanceEventType,
  normalizeVeskLiveGuidanceStatus,
  normalizeVeskLiveHandoffStatus,
  normalizeVeskLivePermissionStatus,
} from './vocabulary.ts';

/** How long what was seen and heard is kept. Whole videos never are. */
export const normalizeVeskLiveRetentionPolicy = members({
  policyId: 'policyId id',
  fullVideoRecordingEnabled: always(false),
  keyframeCaptureEnabled: firstUsable('keyframeCaptureEnabled', liveTruth, true),
  rawFrameRetentionEnabled: firstUsable('rawFrameRetentionEnabled', liveTruth, false),
  audioTranscriptEnabled: firstUsable('audioTranscriptEnabled', liveTruth, true),
  rawAudioRetentionEnabled: firstUsable('rawAudioRetentionEnabled', liveTruth, false),
  frameRetentionDays: amountOf('frameRetentionDays'),
  transcriptRetentionDays: amountOf('transcriptRetentionDays'),
  maxFrameSamplesPerMinute: amountOf('maxFrameSamplesPerMinute'),
  consentRequired: always(true),
  tenantIsolationRequired: always(true),
  metadata: pinnedMetadata({ fullVideoRecordingForcedOff: true }),
  raw,
});

export const normalizeVeskLiveConsent = members(
  {
    consentId: 'consentId id',
    kind: firstTerm('kind type', normalizeVeskLiveConsentKind),
    decision: firstTerm('decision status', normalizeVeskLiveConsentDecision),
    permissionStatus: firstGiven('permissionStatus permissionState'),
    conversationBinding,
    userId: 'userId',
    deviceId: 'deviceId',
    sourceId: 'sourceId',
    required: firstUsable('required', liveTruth, true),
    scope: 'scope',
    reason: 'reason summary',
    grantedAt: 'grantedAt',
    expiresAt: 'expiresAt',
    revokedAt: 'revokedAt',
    metadata,
    raw,
  },
  ({ permissionStatus, decision }) => ({
    permissionStatus: normalizeVeskLivePermissionStatus(permissionStatus, decision),
  }),
);

const sourceSignalIds = firstGiven('sourceSignalIds', allTexts);

export const normalizeVeskLiveObservation = members({
  type: always('vesk_live_preview.observation'),
  observationId: idOr('observationId id', 'live_observation'),
  sessionId: 'sessionId',
  sourceSignalIds,
  frameSampleIds: firstGiven('frameSampleIds', allTexts),
  audioTurnIds: firstGiven('audioTurnIds', allTexts),
  summary: firstUsable('summary text', words, ''),
  labels: firstGiven('labels tags', allTexts),
  taskState: 'taskState state',
  confidence,
  liveSurfaceEvents: firstGiven('liveSurfaceEvents', listOf(normalizeLiveSurfaceLifecycleEvent)),
  typedLinks: firstGiven('typedLinks', listOf(normalizeBrainMemoryTypedLink)),
  relationshipCandidates,
  writeIntents,
  citations,
  provenance,
  observedAt: 'observedAt createdAt',
  modelVisible,
  metadata,
  raw,
});

const consentKinds = (value: unknown) =>
  allTexts(value)
    .map(kind => normalizeVeskLiveConsentKind(kind))
    .filter(kind => kind !== 'unknown');

export const normalizeVeskLiveGuidanceEvent = members(
  {
    type: always('vesk_live_preview.guidance_event'),
    guidanceId: idOr('guidanceId id', 'live_guidance'),
    sessionId: 'sessionId',
    eventType: firstGiven('eventType kind type', normalizeVeskLiveGuidanceEventType),
    status: firstTerm('status state', normalizeVeskLiveGuidanceStatus),
    message: 'message summary text',
    voiceText: 'voiceText speech',
    observationId: 'observationId',
    sourceSignalIds,
    actionBatch: ifAnySet('actionBatch', value => normalizeVeskUseActionBatch(value)),
    requiresConsent: firstUsable('requiresConsent', liveTruth),
    consentKinds: firstGiven('consentKinds', consentKinds),
    riskLevel: firstTerm('riskLevel', normalizeToolRiskLevel),
    highRiskGate: firstGiven('highRiskGate', normalizeSharedHighRiskAutomationGateContract),
    citations,
    occurredAt: 'occurredAt',
    modelVisible,
    metadata,
    raw,
  },
  ({ requiresConsent, consentKinds }) => ({ requiresConsent: requiresConsent ?? consentKinds.length > 0 }),
);

export const normalizeVeskLiveHandoff = members({
  type: always('vesk_live_preview.handoff'),
  handoffId: idOr('handoffId id', 'live_handoff'),
  status: firstTerm('status state', normalizeVeskLiveHandoffStatus),
  sessionId: 'sessionId',
  conversationBinding,
  originDeviceId: 'originDeviceId',
  targetDeviceId: 'targetDeviceId',
  originSurface: firstGiven('originSurface', normalizeVeskUseExecutionSurface),
  targetSurface: firstGiven('targetSurface', normalizeVeskUseExecutionSurface),
  reason: 'reason summary',
  resumable: firstUsable('resumable', liveTruth, true),
  contextSummary: 'contextSummary',
  requestedAt: 'requestedAt createdAt',
  claimedAt: 'claimedAt',
  completedAt: 'completedAt',
  metadata,
  raw,
});

const requiredEnv = firstGiven('requiredEnv', allTexts);
const requiredConditions = firstGiven('requiredConditions conditions', allTexts);
const reason = 'reason message summary';

export const normalizeVeskLiveGraphWriterGateContract = members({
  type: always('vesk_live_preview.graph_writer_gate'),
  status: firstTerm('status', normalizeVeskLiveGateStatus),
  approvalState: firstGiven('approvalState', value => normalizeBrainMemoryGraphWriterApprovalState(value)),
  productionEnabled: always(false),
  commitGateOpen: always(false),
  defaultDryRun: always(true),
  candidateOnly: always(true),
  idempotencyRequired: always(true),
  rollbackRequired: always(true),
  tenantIsolationRequired: always(true),
  auditRequired: always(true),
  requiredEnv,
  requiredConditions,
  brainMemoryGraphWriterGate: firstGiven(
    'brainMemoryGraphWriterGate graphWriter',
    normalizeBrainMemoryGraphWriterGateContract,
  ),
  brainMemoryGraphWriterPlan: firstGiven(
    'brainMemoryGraphWriterPlan graphWriterPlan',
    normalizeBrainMemoryGraphWriterOperationPlan,
  ),
  reason,
  metadata: pinnedMetadata({ productionGraphMutation: false, commitGateOpen: false }),
  raw,
});

export const normalizeVeskLiveMaintenanceWorkerGateContract = members({
  type: always('vesk_live_preview.maintenance_worker_gate'),
  status: firstTerm('status', normalizeVeskLiveGateStatus),
  productionStartupEnabled: always(false),
  workerStarted: always(false),
  defaultDryRun: always(true),
  boundedProbeAllowed: firstUsable('boundedProbeAllowed', liveTruth, true),
  adminProbeRequired: always(true),
  killSwitchRequired: always(true),
  idempotencyRequired: always(true),
  retryRequired: always(true),
  rollbackRequired: always(true),
  tenantIsolationRequired: always(true),
  requiredEnv,
  requiredConditions,
  brainMemoryMaintenanceWorkerGate: firstGiven(
    'brainMemoryMaintenanceWorkerGate maintenanceWorker',
    normalizeBrainMemoryMaintenanceWorkerGateContract,
  ),
  reason,
  metadata: pinnedMetadata({ productionWorkerStartup: false, daemonStarted: false }),
  raw,
});
