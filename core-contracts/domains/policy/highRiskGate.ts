/** The permissions that an action needs, what was decided of them, and the gate that guards risky automation. */
import {
  allTexts,
  filledRecord,
  firstGiven,
  firstUsable,
  ifAnySet,
  listOf,
  recordOf,
  vocabulary,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata, pinnedMetadata, raw } from '../../../shared/reading/members.ts';
import { or, own } from '../../../shared/reading/read.ts';
import { bool } from '../../../shared/reading/values.ts';
import { actionTruth } from '../../truths.ts';

export const normalizeSharedActionKind = or(
  vocabulary({
    tool_call: 'tool',
    browser_action: 'browser',
    desktop_action: 'desktop',
    file_read: 'read',
    file_write: 'write',
    shell: 'terminal',
    network: 'http',
    memory_read: '',
    memory_write: '',
    model_call: 'model llm',
    diff: 'patch',
    permission: '',
    context: 'context_source',
    plugin: '',
    job: '',
    handoff: '',
  }),
  'unknown',
);
export const normalizePermissionDecisionKind = or(
  vocabulary({
    allow: 'allowed',
    deny: 'denied reject',
    ask: 'prompt',
    defer: 'deferred',
    handoff_required: 'handoff',
  }),
  'ask',
);
export const normalizePermissionSource = or(
  vocabulary({
    config: '',
    policy: '',
    user_temporary: '',
    user_permanent: '',
    user_reject: '',
    hook: '',
    classifier: '',
    sandbox: '',
    working_directory: 'cwd',
    system: '',
  }),
  'unknown',
);
export const normalizeSharedHighRiskAutomationKind = or(
  vocabulary({
    credential: 'password secret',
    payment: 'pay',
    purchase: 'buy',
    permission_change: 'permission',
    data_deletion: 'delete destructive',
    external_message: 'email sms',
    file_system_mutation: 'file_write',
    shell_execution: 'shell terminal',
    network_mutation: 'http_write',
    browser_mutation: 'browser_action',
    desktop_control: 'desktop_action',
    memory_write: '',
    graph_write: '',
    maintenance_worker: 'worker',
  }),
  'unknown',
);
export const normalizeSharedHighRiskAutomationGateStatus = or(
  vocabulary({
    gated: 'gate',
    requires_confirmation: 'confirmation ask',
    blocked: 'denied',
    dry_run: 'dryrun',
    approved_for_session: 'session',
    unknown: '',
  }),
  'gated',
);
/** How dangerous a tool is. */
export const normalizeToolRiskLevel = or(
  vocabulary({ low: 'safe minimal', medium: 'moderate med', high: 'elevated', critical: 'severe extreme' }), // assumed
  'unknown',
);

export const normalizeSharedPermissionDecision = members({
  decision: firstGiven('decision behavior result', normalizePermissionDecisionKind),
  source: firstGiven('source', normalizePermissionSource),
  reason: 'reason message',
  ruleId: 'ruleId',
  expiresAt: 'expiresAt',
  updatedInput: ifAnySet('updatedInput', recordOf),
  requiresUserInteraction: firstUsable('requiresUserInteraction', bool),
  metadata,
});

export const normalizeSharedPermissionRequirement = members({
  permissionId: 'permissionId id',
  actionKind: firstGiven('actionKind kind', normalizeSharedActionKind),
  riskLevel: firstGiven('riskLevel', normalizeToolRiskLevel),
  resource: 'resource path uri',
  reason: 'reason',
  metadata,
});

const riskKinds = (value: unknown) =>
  allTexts(value)
    .map(kind => normalizeSharedHighRiskAutomationKind(kind))
    .filter(kind => kind !== 'unknown');

const KIND_KEYS = ['actionKind', 'action_kind', 'kind'];
const sentKind = firstGiven(KIND_KEYS);

/** Whatever the record says, a gate stays shut until the user and the policy open it. */
export const normalizeSharedHighRiskAutomationGateContract = filledRecord(
  members({
    type: always('shared.high_risk_automation_gate'),
    gateId: 'gateId id',
    status: firstGiven('status', normalizeSharedHighRiskAutomationGateStatus),
    actionKind: record =>
      KIND_KEYS.some(key => own(record, key) !== undefined) ? normalizeSharedActionKind(sentKind(record)) : undefined,
    toolName: 'toolName name',
    riskLevel: firstGiven('riskLevel', normalizeToolRiskLevel),
    riskKinds: firstGiven('riskKinds risks', riskKinds),
    explicitUserConfirmationRequired: always(true),
    policyApprovalRequired: always(true),
    productionBypassAllowed: always(false),
    defaultDryRun: always(true),
    auditRequired: always(true),
    humanHandoffAllowed: firstUsable('humanHandoffAllowed handoffAllowed', actionTruth, true),
    requiredPermissions: firstGiven('requiredPermissions', listOf(normalizeSharedPermissionRequirement)),
    permissionDecision: ifAnySet('permissionDecision decision', normalizeSharedPermissionDecision),
    reason: 'reason message summary',
    userId: 'userId',
    agentId: 'agentId',
    sessionId: 'sessionId',
    conversationId: 'conversationId',
    taskId: 'taskId',
    expiresAt: 'expiresAt',
    metadata: pinnedMetadata({ productionBypassAllowed: false }),
    raw,
  }),
);
export type HighRiskGate = NonNullable<ReturnType<typeof normalizeSharedHighRiskAutomationGateContract>>;
