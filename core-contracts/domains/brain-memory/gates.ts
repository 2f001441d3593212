/**
 * How far the machinery that changes memory is switched on at Core. These records only describe it: every switch that
 * would allow a write, a commit or a start stays closed here, whatever a record says.
 */
import {
  amountOf,
  anySet,
  filledRecord,
  firstGiven,
  firstUsable,
  listOf,
  words,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata, pinnedMetadata, raw } from '../../../shared/reading/members.ts';
import { memoryTruth } from '../../truths.ts';
import { relationshipCandidates, rollback, writeIntents } from './proposals.ts';
import { typedLinks } from './references.ts';
import {
  inferGraphWriterOwnerThread,
  normalizeBrainMemoryDeleteMode,
  normalizeBrainMemoryEmbeddingRefreshStatus,
  normalizeBrainMemoryGraphWriterApprovalState,
  normalizeBrainMemoryGraphWriterDryRunStatus,
  normalizeBrainMemoryGraphWriterGateStatus,
  normalizeBrainMemoryGraphWriterOperation,
  normalizeBrainMemoryGraphWriterOwnerThread,
  normalizeBrainMemoryGraphWriterPlanStatus,
  normalizeBrainMemoryMaintenanceWorkerGateStatus,
  normalizeBrainMemoryVectorBackendKind,
  normalizeBrainMemoryVectorBackendStatus,
  normalizeBrainMemoryVectorProbeStatus,
} from './vocabulary.ts';

const textsIn = listOf(words);
const operation = firstGiven('operation', normalizeBrainMemoryGraphWriterOperation);
const requiredEnv = firstGiven('requiredEnv', textsIn);
const reason = 'reason message summary';
const tenant = { tenantId: 'tenantId', userId: 'userId', workspaceId: 'workspaceId' } as const;
const idempotency = { idempotencyKey: 'idempotencyKey', idempotencyScope: 'idempotencyScope' } as const;
const approval = firstGiven('approvalState activationState');

export const normalizeBrainMemoryGraphWriterGateCondition = members(
  {
    conditionId: firstUsable('conditionId id name', words, 'unknown'),
    satisfied: firstUsable('satisfied ok passed', memoryTruth, false),
    required: firstUsable('required', memoryTruth, true),
    ownerThread: firstGiven('ownerThread'),
    description: 'description message reason',
    evidence: 'evidence proof',
    metadata,
  },
  ({ ownerThread, conditionId }) => ({
    ownerThread: normalizeBrainMemoryGraphWriterOwnerThread(ownerThread ?? inferGraphWriterOwnerThread(conditionId)),
  }),
);
const requiredConditions = firstGiven(
  'requiredConditions conditions',
  listOf(normalizeBrainMemoryGraphWriterGateCondition),
);

export const normalizeBrainMemoryGraphWriterGateContract = filledRecord(
  members(
    {
      type: always('brain_memory.graph_writer_gate'),
      operation,
      status: firstGiven('status', normalizeBrainMemoryGraphWriterGateStatus),
      approvalState: firstGiven('approvalState activationState productionState'),
      enabled: always(false),
      graphWriteEnabled: always(false),
      writerStarted: always(false),
      defaultDryRun: always(true),
      candidateOnly: always(true),
      requiredConditions,
      requiredEnv,
      approvalRequired: 'approvalRequired',
      rollback,
      reason,
      metadata: pinnedMetadata({ directGraphWrite: false }),
      raw,
    },
    ({ approvalState, status }) => ({
      approvalState: normalizeBrainMemoryGraphWriterApprovalState(approvalState ?? status, status),
    }),
  ),
);

const changes = { typedLinks, relationshipCandidates, writeIntents };

export const normalizeBrainMemoryGraphWriterDryRunResult = filledRecord(
  members(
    {
      type: always('brain_memory.graph_writer_dry_run'),
      dryRunId: 'dryRunId id',
      status: firstGiven('status', normalizeBrainMemoryGraphWriterDryRunStatus),
      approvalState: approval,
      operation,
      ...tenant,
      wouldWriteCount: amountOf('wouldWriteCount writeCount'),
      wouldDeleteCount: amountOf('wouldDeleteCount deleteCount'),
      duplicateCount: amountOf('duplicateCount'),
      blockedReason: 'blockedReason reason',
      ...changes,
      ...idempotency,
      rollback,
      gate: firstGiven('gate graphWriterGate', normalizeBrainMemoryGraphWriterGateContract),
      metadata,
      raw,
    },
    ({ approvalState, gate, wouldWriteCount, typedLinks, writeIntents }) => ({
      approvalState: normalizeBrainMemoryGraphWriterApprovalState(approvalState, gate?.approvalState),
      wouldWriteCount: wouldWriteCount ?? typedLinks.length + writeIntents.length,
    }),
  ),
);

export const normalizeBrainMemoryGraphWriterCommitGate = members({
  type: always('brain_memory.graph_writer_commit_gate'),
  approvalState: firstGiven('approvalState activationState', value =>
    normalizeBrainMemoryGraphWriterApprovalState(value),
  ),
  commitAllowed: always(false),
  productionEnabled: always(false),
  defaultDryRun: always(true),
  idempotencyRequired: always(true),
  duplicateDetectionRequired: always(true),
  rollbackRequired: always(true),
  tenantIsolationRequired: always(true),
  auditRequired: always(true),
  killSwitchRequired: always(true),
  requiredConditions,
  requiredEnv,
  reason,
  metadata: pinnedMetadata({ productionGraphMutation: false, commitAllowed: false }),
  raw,
});

export const normalizeBrainMemoryGraphWriterOperationPlan = filledRecord(
  members(
    {
      type: always('brain_memory.graph_writer_operation_plan'),
      planId: 'planId id',
      operation,
      status: firstGiven('status', normalizeBrainMemoryGraphWriterPlanStatus),
      approvalState: approval,
      ...tenant,
      ...changes,
      dryRun: firstGiven('dryRun', normalizeBrainMemoryGraphWriterDryRunResult),
      commitGate: firstGiven('commitGate gate', normalizeBrainMemoryGraphWriterCommitGate),
      ...idempotency,
      rollback,
      reason,
      createdAt: 'createdAt',
      metadata: pinnedMetadata({ candidateOnly: true, productionGraphMutation: false }),
      raw,
    },
    ({ approvalState, status }) => ({
      approvalState: normalizeBrainMemoryGraphWriterApprovalState(approvalState ?? status, status),
    }),
  ),
);

export const normalizeBrainMemoryMaintenanceWorkerGateContract = filledRecord(
  members({
    type: always('brain_memory.maintenance_worker_gate'),
    status: firstGiven('status', normalizeBrainMemoryMaintenanceWorkerGateStatus),
    productionStartupEnabled: always(false),
    workerStarted: always(false),
    daemonStarted: always(false),
    defaultDryRun: always(true),
    adminProbeRequired: always(true),
    killSwitchRequired: always(true),
    idempotencyRequired: always(true),
    retryRequired: always(true),
    rollbackRequired: always(true),
    tenantIsolationRequired: always(true),
    boundedProbeAllowed: firstUsable('boundedProbeAllowed', memoryTruth, true),
    requiredEnv,
    requiredConditions: firstGiven('requiredConditions conditions', textsIn),
    allowedJobNames: firstGiven('allowedJobNames jobNames', textsIn),
    maxRunSeconds: amountOf('maxRunSeconds'),
    maxJobsPerRun: amountOf('maxJobsPerRun'),
    reason,
    metadata: pinnedMetadata({ productionWorkerStartup: false, daemonStarted: false }),
    raw,
  }),
);

export const normalizeBrainMemoryVectorBackendCapability = members({
  backendId: firstUsable('backendId id', words, 'unknown'),
  kind: firstGiven('kind type', normalizeBrainMemoryVectorBackendKind),
  status: firstGiven('status', normalizeBrainMemoryVectorBackendStatus),
  embeddingModel: 'embeddingModel model',
  dimensions: amountOf('dimensions dimension dims'),
  indexName: 'indexName',
  tableName: 'tableName',
  supportsTenantIsolation: anySet('supportsTenantIsolation'),
  supportsDelete: anySet('supportsDelete'),
  supportsTombstone: anySet('supportsTombstone'),
  supportsHealthProbe: anySet('supportsHealthProbe'),
  metadata,
});

export const normalizeBrainMemoryVectorHealthProbe = filledRecord(
  members({
    backendId: firstUsable('backendId id', words, 'unknown'),
    status: firstGiven('status', normalizeBrainMemoryVectorProbeStatus),
    checkedAt: 'checkedAt',
    dimensionMatch: firstUsable('dimensionMatch', memoryTruth),
    canRead: firstUsable('canRead', memoryTruth),
    canWrite: firstUsable('canWrite', memoryTruth),
    roundTripOk: firstUsable('roundTripOk', memoryTruth),
    latencyMs: amountOf('latencyMs'),
    error: 'error message',
    metadata,
  }),
);

/** The fields that keep the memories of different owners apart. */
export const normalizeBrainMemoryTenantIsolationRequirement = members({
  tenantIdField: 'tenantIdField',
  accountIdField: 'accountIdField',
  workspaceIdField: 'workspaceIdField',
  required: anySet('required'),
  metadata,
});

export const normalizeBrainMemoryVectorMigrationPlan = filledRecord(
  members({
    migrationId: 'migrationId id',
    requiredEnv,
    forwardSteps: firstGiven('forwardSteps', textsIn),
    rollbackSteps: firstGiven('rollbackSteps', textsIn),
    tenantIsolation: firstGiven('tenantIsolation', normalizeBrainMemoryTenantIsolationRequirement),
    deleteMode: firstGiven('deleteMode', normalizeBrainMemoryDeleteMode),
    metadata,
  }),
);

const healthProbe = firstGiven('healthProbe', normalizeBrainMemoryVectorHealthProbe);
const migration = firstGiven('migration', normalizeBrainMemoryVectorMigrationPlan);

export const normalizeBrainMemoryEmbeddingRefreshPlan = filledRecord(
  members({
    type: always('brain_memory.embedding_refresh_plan'),
    refreshId: 'refreshId id',
    backendId: 'backendId',
    status: firstGiven('status', normalizeBrainMemoryEmbeddingRefreshStatus),
    enabled: always(false),
    productionRefreshEnabled: always(false),
    defaultDryRun: always(true),
    readOnlyProbeAllowed: firstUsable('readOnlyProbeAllowed', memoryTruth, true),
    ...tenant,
    batchSize: amountOf('batchSize'),
    maxItems: amountOf('maxItems'),
    requiredEnv,
    requiredConditions: firstGiven('requiredConditions', textsIn),
    healthProbe,
    migration,
    idempotencyKey: 'idempotencyKey',
    rollback,
    reason,
    metadata: pinnedMetadata({ productionRefreshEnabled: false, defaultDryRun: true }),
    raw,
  }),
);

const capability = firstGiven('capability backend');

export const normalizeBrainMemoryVectorBackendContract = filledRecord(
  members({
    capability: record => normalizeBrainMemoryVectorBackendCapability(capability(record) ?? record),
    healthProbe,
    migration,
    refresh: firstGiven('refresh embeddingRefresh', normalizeBrainMemoryEmbeddingRefreshPlan),
    enabledByDefault: anySet('enabledByDefault'),
    metadata,
  }),
);
