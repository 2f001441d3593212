/** An action that the assistant carries out: what was asked for, what came of it, and the record that is kept. */
import {
  allTexts,
  amountOf,
  filledRecord,
  firstGiven,
  firstUsable,
  ifAnySet,
  listOf,
  recordOf,
  vocabulary,
  words,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata, raw } from '../../../shared/reading/members.ts';
import { or, own } from '../../../shared/reading/read.ts';
import { bool } from '../../../shared/reading/values.ts';
import {
  normalizeSharedActionKind,
  normalizeSharedHighRiskAutomationGateContract,
  normalizeSharedPermissionDecision,
  normalizeSharedPermissionRequirement,
} from './highRiskGate.ts';
import {
  normalizeSharedContextSource,
  normalizeSharedDiffResult,
  normalizeSharedMemoryCitationRef,
  normalizeSharedModelCostSnapshot,
  normalizeSharedModelExecutionSummary,
  normalizeSharedModelPreference,
} from './sharedModel.ts';

export const normalizeSharedActionStatus = or(
  vocabulary({
    queued: 'waiting',
    running: 'active',
    succeeded: 'success completed',
    failed: 'error',
    cancelled: 'canceled',
    blocked: '',
    needs_permission: 'permission',
  }),
  'queued',
);
export const normalizeSharedAuditEventKind = or(
  vocabulary({
    tool_action: 'tool tool_call action',
    permission_decision: 'permission',
    approval_request: 'approval',
    artifact_generation: 'generated_artifact',
    artifact_preview: 'preview',
    memory_write_intent: 'memory_write write_intent',
    graph_dry_run: 'graph_writer_dry_run',
    maintenance_probe: 'maintenance_worker',
    source_signal: 'browser_source_signal',
    browser_action_result: 'browser_result',
    cost_observation: 'model_cost cost',
  }),
  'unknown',
);
export const normalizeSharedAuditOutcome = or(
  vocabulary({
    succeeded: 'success completed ok',
    failed: 'failure error',
    blocked: '',
    denied: 'rejected',
    approved: 'allowed',
    dry_run: 'dryrun probe_only',
    proposed: 'candidate',
  }),
  'unknown',
);
const executionMode = or(
  vocabulary({ execute: 'run live', dry_run: 'dryrun probe_only', plan: 'plan_only proposal' }), // assumed
  'unknown',
);

export const normalizeSharedActionProgress = members({
  message: 'message text',
  percent: amountOf('percent percentage'),
  tokens: amountOf('tokens'),
  metadata,
});

export const normalizeSharedActionArtifact = members({
  artifactId: 'artifactId id',
  kind: 'kind type',
  title: 'title name',
  uri: 'uri url href',
  mediaType: 'mediaType mimeType',
  metadata,
});

export const normalizeSharedActionError = members({
  code: 'code',
  message: firstUsable('message error', words, 'Unknown action error'),
  retryable: firstUsable('retryable', bool),
  metadata,
});

const highRiskGate = firstGiven('highRiskGate', normalizeSharedHighRiskAutomationGateContract);
const model = firstGiven('model', normalizeSharedModelExecutionSummary);
const contextSources = firstGiven('contextSources', listOf(normalizeSharedContextSource));

/** Null without an id. */
export const normalizeSharedActionRequest = members(
  {
    actionId: 'actionId id',
    kind: firstGiven('kind type', normalizeSharedActionKind),
    toolName: 'toolName name',
    input: firstGiven('input', recordOf),
    model,
    modelPreference: firstGiven('modelPreference', normalizeSharedModelPreference),
    contextSources,
    idempotencyKey: 'idempotencyKey',
    userId: 'userId',
    agentId: 'agentId',
    sessionId: 'sessionId',
    conversationId: 'conversationId',
    taskId: 'taskId',
    jobId: 'jobId',
    requiredPermissions: firstGiven('requiredPermissions', listOf(normalizeSharedPermissionRequirement)),
    highRiskGate,
    executionMode: firstGiven('executionMode', executionMode),
    metadata,
  },
  ({ actionId }) => (actionId === undefined ? null : { actionId }),
);

/** Null without an id. */
export const normalizeSharedActionResult = members(
  {
    actionId: 'actionId id',
    status: firstGiven('status', normalizeSharedActionStatus),
    output: record => own(record, 'output'),
    error: ifAnySet('error', normalizeSharedActionError),
    progress: ifAnySet('progress', normalizeSharedActionProgress),
    artifacts: firstGiven('artifacts', listOf(normalizeSharedActionArtifact)),
    model,
    diff: firstGiven('diff', normalizeSharedDiffResult),
    contextSources,
    citations: firstGiven('citations', listOf(normalizeSharedMemoryCitationRef)),
    permissionDecision: ifAnySet('permissionDecision', normalizeSharedPermissionDecision),
    highRiskGate,
    startedAt: 'startedAt',
    finishedAt: 'finishedAt',
    metadata,
  },
  ({ actionId }) => (actionId === undefined ? null : { actionId }),
);

const auditEvent = members(
  {
    type: always('shared.audit_event'),
    auditId: 'auditId id',
    eventKind: firstGiven('eventKind kind type', normalizeSharedAuditEventKind),
    outcome: firstGiven('outcome status'),
    action: firstGiven('action', normalizeSharedActionRequest),
    result: firstGiven('result', normalizeSharedActionResult),
    permissionDecision: ifAnySet('permissionDecision decision', normalizeSharedPermissionDecision),
    highRiskGate: firstGiven('highRiskGate'),
    model,
    cost: firstGiven('cost'),
    artifactIds: firstGiven('artifactIds', allTexts),
    memoryIntentIds: firstGiven('memoryIntentIds writeIntentIds', allTexts),
    graphDryRunId: 'graphDryRunId dryRunId',
    sourceSignalIds: firstGiven('sourceSignalIds', allTexts),
    userId: 'userId',
    agentId: 'agentId',
    sessionId: 'sessionId',
    conversationId: 'conversationId',
    taskId: 'taskId',
    deviceId: 'deviceId',
    idempotencyKey: 'idempotencyKey',
    occurredAt: 'occurredAt ts timestamp',
    metadata,
    raw,
  },
  event => {
    const action = event.action ?? undefined;
    const result = event.result ?? undefined;
    return {
      action,
      result,
      outcome: normalizeSharedAuditOutcome(event.outcome ?? result?.status),
      permissionDecision: event.permissionDecision ?? result?.permissionDecision,
      highRiskGate: normalizeSharedHighRiskAutomationGateContract(
        event.highRiskGate ?? action?.highRiskGate ?? result?.highRiskGate,
      ),
      cost: normalizeSharedModelCostSnapshot(event.cost ?? event.model?.cost),
      userId: event.userId ?? action?.userId ?? (result && userOf(result.metadata)),
      agentId: event.agentId ?? action?.agentId,
      sessionId: event.sessionId ?? action?.sessionId,
      conversationId: event.conversationId ?? action?.conversationId,
      taskId: event.taskId ?? action?.taskId,
      idempotencyKey: event.idempotencyKey ?? action?.idempotencyKey,
    };
  },
);
const userOf = firstUsable('userId', words);

/** Null for an empty record. */
export const normalizeSharedAuditEvent = (value: unknown) => filledRecord(auditEvent)(value) ?? null;
