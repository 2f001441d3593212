/**
 * The browser extension that works for the user: whether it is well, and what it may share with the account. Its sync
 * never carries conversations or artifacts, whatever a record asks for.
 */
import { writtenJson } from '../../../shared/json.ts';
import {
  allTexts,
  firstGiven,
  firstTerm,
  firstUsable,
  isFilled,
  listOf,
  type Member,
  recordOf,
  share,
  vocabulary,
  words,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata, raw } from '../../../shared/reading/members.ts';
import { or, own } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import { deviceTruth } from '../../truths.ts';
import { normalizeVeskLiveSourceSignal } from '../live-session/signals.ts';
import { normalizeVeskLivePermissionStatus } from '../live-session/vocabulary.ts';
import { normalizeRuntimeRetryability } from '../runtime/runtimeErrors.ts';
import { normalizeToolResultSummaryStatus } from '../runtime/toolResults.ts';

const normalizeDeviceCompanionHealthStatus = or(
  vocabulary({
    healthy: 'ok ready connected',
    degraded: 'limited stale',
    blocked: 'denied permission_denied',
    offline: 'disconnected unavailable',
  }),
  'unknown',
);
const normalizeDeviceCompanionHealthCheck = or(
  vocabulary({
    pairing: 'paired',
    extension_version: 'version',
    active_tab_permission: 'tab_permission',
    content_script: 'content_script_available',
    source_signal_freshness: 'source_signal',
    browser_action_result: 'action_result',
  }),
  'unknown',
);

const ALLOWED = {
  account_identity: 'account identity user_identity',
  device_pairing: 'pairing paired_device',
  memory_references: 'memory_reference memories memory_refs',
  user_habits: 'habits habit',
  user_preferences: 'preferences preference',
  permission_state: 'permissions permission',
  source_signals: 'source_signal browser_source_signals',
  browser_action_results: 'action_results browser_results',
} as const;
const FORBIDDEN = {
  conversation_history: 'conversations conversation_sync chat_history',
  message_history: 'messages message_sync',
  generated_artifact_manifests: 'generated_artifact_manifest artifact_manifest artifact_manifests',
  generated_artifact_files: 'generated_artifact_file artifact_files artifact_file files',
  artifact_previews: 'artifact_preview preview_context generated_preview',
} as const;
export type DeviceSyncAllowedScope = keyof typeof ALLOWED;
export type DeviceSyncForbiddenScope = keyof typeof FORBIDDEN;
export const DEVICE_CONTEXT_SYNC_ALLOWED_SCOPES = Object.freeze(Object.keys(ALLOWED) as DeviceSyncAllowedScope[]);
export const DEVICE_CONTEXT_SYNC_FORBIDDEN_SCOPES = Object.freeze(Object.keys(FORBIDDEN) as DeviceSyncForbiddenScope[]);
const normalizeDeviceSyncAllowedScope = vocabulary(ALLOWED);
const normalizeDeviceSyncForbiddenScope = vocabulary(FORBIDDEN);

const each = <V>(texts: string[], read: (value: unknown) => V | undefined): V[] => [
  ...new Set(texts.map(text => read(text)).filter(scope => scope !== undefined)),
];

/** The scopes that a list of texts names, each once. */
export function readSyncScopes(value: unknown) {
  const texts = allTexts(value);
  return {
    allowed: each(texts, normalizeDeviceSyncAllowedScope),
    forbidden: each(texts, normalizeDeviceSyncForbiddenScope),
  };
}

const identity = members({
  userId: 'userId',
  accountId: 'accountId',
  tenantId: 'tenantId organizationId',
  subject: 'subject sub',
  emailHash: 'emailHash',
  displayName: 'displayName name',
  metadata,
});
const identityOfRecord = members({
  userId: 'userId ownerUserId',
  accountId: 'accountId',
  tenantId: 'tenantId organizationId',
});

/** Whose extension it is; absent without any id. */
export function normalizeDeviceContextAccountIdentity(value: unknown, record?: unknown) {
  const got = { ...identityOfRecord(record), ...identity(value) };
  return (got.userId ?? got.accountId ?? got.tenantId ?? got.subject) === undefined ? undefined : got;
}

const pairing = members({
  pairingId: 'pairingId id',
  paired: firstUsable('paired isPaired', deviceTruth),
  pairedAt: 'pairedAt',
  expiresAt: 'expiresAt',
  metadata,
});
const pairingOfRecord = members({ pairingId: 'pairingId', paired: firstUsable('paired isPaired', deviceTruth) });

/** Whether the extension is paired with this device; absent when nobody says so. */
export function normalizeDevicePairingSyncState(value: unknown, deviceId: string, record?: unknown) {
  const got = { ...pairingOfRecord(record), ...pairing(value) };
  if (got.pairingId === undefined && got.paired === undefined) return undefined;
  return { deviceId, ...got, paired: got.paired ?? false };
}

const normalizeDeviceMemoryReference = members({
  memoryId: 'memoryId',
  referenceId: 'referenceId id',
  kind: 'kind type',
  scope: 'scope',
  title: 'title label',
  summary: 'summary preview',
  citationId: 'citationId',
  metadata,
});

const PREVIEW_MAX = 160;
function previewOf(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  const text = typeof value === 'object' ? writtenJson(value) : String(value);
  return cut(text ?? '', PREVIEW_MAX) || undefined;
}
const key = firstUsable('key name', words, 'unknown');
const valuePreview = 'valuePreview preview';

const normalizeDeviceHabitSignal = members(
  {
    habitId: 'habitId id',
    key,
    value: firstGiven('value signalValue'),
    valuePreview,
    confidence: firstUsable('confidence confidenceScore', share),
    source: 'source',
    observedAt: 'observedAt',
    metadata,
  },
  ({ value, valuePreview }) => ({ valuePreview: valuePreview ?? previewOf(value) }),
);

const normalizeDevicePreferenceSignal = members(
  {
    preferenceId: 'preferenceId id',
    key,
    value: firstGiven('value preferenceValue'),
    valuePreview,
    scope: 'scope',
    source: 'source',
    updatedAt: 'updatedAt',
    metadata,
  },
  ({ value, valuePreview }) => ({ valuePreview: valuePreview ?? previewOf(value) }),
);

const normalizeDevicePermissionStateSignal = members({
  permissionId: 'permissionId id',
  kind: firstUsable('kind permission name', words, 'unknown'),
  status: firstGiven('status permissionStatus', value => normalizeVeskLivePermissionStatus(value)),
  source: 'source',
  updatedAt: 'updatedAt',
  metadata,
});

const normalizeDeviceBrowserActionResult = members(
  {
    actionId: 'actionId id',
    toolName: 'toolName name',
    status: firstGiven('status', value => (value === undefined ? undefined : normalizeToolResultSummaryStatus(value))),
    retryability: firstGiven('retryability'),
    blockerKind: 'blockerKind blockedReason',
    summary: 'summary message preview',
    occurredAt: 'occurredAt ts',
    metadata,
  },
  ({ retryability }, record) => ({
    retryability:
      retryability === undefined
        ? undefined
        : normalizeRuntimeRetryability(retryability, deviceTruth(own(record, 'retryable'))),
  }),
);

/** A live source signal without all that it tells of pages and people. */
function normalizeDeviceSourceSignalReference(value: unknown) {
  const signal = normalizeVeskLiveSourceSignal(value);
  const { signalId, kind, sourceId, sourceType, sourceStatus, permissionStatus, blockerKind, retryability } = signal;
  return {
    signalId,
    kind,
    ...(sourceId !== undefined && { sourceId }),
    sourceType,
    sourceStatus,
    ...(permissionStatus !== undefined && { permissionStatus }),
    ...(blockerKind !== undefined && { blockerKind }),
    ...(retryability !== undefined && { retryability }),
    ...(signal.occurredAt !== undefined && { occurredAt: signal.occurredAt }),
    metadata: {
      sourceSignalContract: 'veskLivePreview',
      ...(signal.modelVisible !== undefined && { modelVisible: signal.modelVisible }),
    },
  };
}

const requestedScopes = firstGiven('allowedScopes syncScopes requestedScopes scopes');
const sourceSignals = firstGiven('sourceSignals');
const browserActionResults = firstGiven('browserActionResults actionResults');
const lengthOf = (value: unknown) => (Array.isArray(value) ? value.length : 0);
const metadataScopes = firstGiven('syncScopes');
const schemaVersion = firstGiven('schemaVersion');

const forbiddenIn = (value: unknown): DeviceSyncForbiddenScope[] => {
  const record = recordOf(value);
  const asked = readSyncScopes(requestedScopes(record)).forbidden;
  const noted = readSyncScopes(metadataScopes(metadata(record))).forbidden;
  return [...new Set([...asked, ...noted])];
};

/** The counts of a sync, in place of its payloads. */
export function sanitizeDeviceExtensionSyncRaw(value: unknown) {
  const record = recordOf(value);
  const sent = metadata(record);
  const [source, version] = [own(sent, 'source'), schemaVersion(sent)];
  return {
    rawOmitted: true as const,
    rawOmittedReason: 'extension_sync_boundary_excludes_conversation_and_artifact_payloads' as const,
    requestedScopes: allTexts(requestedScopes(record)),
    rejectedScopes: forbiddenIn(record),
    sourceSignalCount: lengthOf(sourceSignals(record)),
    browserActionResultCount: lengthOf(browserActionResults(record)),
    metadata: {
      ...(source !== undefined && { source }),
      ...(version !== undefined && { schemaVersion: version }),
    },
  };
}

const accountIdentity = firstGiven('accountIdentity');
const devicePairing = firstGiven('devicePairing pairing');

const syncContract = members(
  {
    type: always('device_registry.extension_sync_contract'),
    consumerKind: always('browser_extension'),
    allowedScopes: requestedScopes as Member<unknown>,
    forbiddenScopes: () => [...DEVICE_CONTEXT_SYNC_FORBIDDEN_SCOPES],
    rejectedScopes: forbiddenIn,
    conversationSyncAllowed: always(false),
    messageSyncAllowed: always(false),
    artifactManifestSyncAllowed: always(false),
    artifactFileSyncAllowed: always(false),
    artifactPreviewSyncAllowed: always(false),
    accountIdentity: record => normalizeDeviceContextAccountIdentity(accountIdentity(record), record),
    memoryReferences: firstGiven('memoryReferences memories', listOf(normalizeDeviceMemoryReference)),
    userHabits: firstGiven('userHabits habits', listOf(normalizeDeviceHabitSignal)),
    userPreferences: firstGiven('userPreferences preferences', listOf(normalizeDevicePreferenceSignal)),
    permissionState: firstGiven('permissionState permissions', listOf(normalizeDevicePermissionStateSignal)),
    sourceSignals: firstGiven('sourceSignals', listOf(normalizeDeviceSourceSignalReference)),
    browserActionResults: firstGiven('browserActionResults actionResults', listOf(normalizeDeviceBrowserActionResult)),
    metadata,
    raw: sanitizeDeviceExtensionSyncRaw,
  },
  ({ allowedScopes, rejectedScopes, metadata }) => ({
    // Who asks for nothing may share all that is allowed; who asks for the wrong things shares nothing.
    allowedScopes:
      allowedScopes === undefined ? [...DEVICE_CONTEXT_SYNC_ALLOWED_SCOPES] : readSyncScopes(allowedScopes).allowed,
    metadata: { ...metadata, forbiddenScopeDetected: rejectedScopes.length > 0 },
  }),
);

export function normalizeDeviceExtensionSyncContract(value: unknown, deviceId = 'unknown') {
  const pairingState = normalizeDevicePairingSyncState(devicePairing(recordOf(value)), deviceId, value);
  return { ...syncContract(value), ...(pairingState && { devicePairing: pairingState }) };
}
export type DeviceExtensionSyncContract = ReturnType<typeof normalizeDeviceExtensionSyncContract>;

const normalizeDeviceCompanionHealthCheckResult = members({
  check: firstGiven('check name kind', normalizeDeviceCompanionHealthCheck),
  status: firstGiven('status', normalizeDeviceCompanionHealthStatus),
  message: 'message summary reason',
  checkedAt: 'checkedAt updatedAt',
  metadata,
});

const ifGiven = <T>(names: string, read: (value: unknown) => T) =>
  firstGiven(names, value => (value === undefined ? undefined : read(value)));

const health = members({
  type: always('device_registry.companion_health'),
  companionId: 'companionId id',
  deviceId: 'deviceId',
  status: firstTerm('status healthStatus', normalizeDeviceCompanionHealthStatus),
  pairingStatus: 'pairingStatus',
  extensionVersion: 'extensionVersion version',
  browser: 'browser',
  activeTabPermissionStatus: ifGiven('activeTabPermissionStatus', value => normalizeVeskLivePermissionStatus(value)),
  contentScriptStatus: ifGiven('contentScriptStatus', normalizeDeviceCompanionHealthStatus),
  lastSourceSignalAt: 'lastSourceSignalAt',
  lastBrowserActionResultAt: 'lastBrowserActionResultAt',
  checks: firstGiven('checks healthChecks', listOf(normalizeDeviceCompanionHealthCheckResult)),
  updatedAt: 'updatedAt',
  metadata,
  raw,
});

/** Whether the extension works; absent when nothing at all is known of it. */
export function normalizeDeviceCompanionHealthSnapshot(value: unknown, syncBoundary?: DeviceExtensionSyncContract) {
  if (!isFilled(value) && !syncBoundary) return undefined;
  const got = health(value);
  const worst = (['blocked', 'degraded', 'offline'] as const).find(status =>
    got.checks.some(check => check.status === status),
  );
  const deviceId = got.deviceId ?? syncBoundary?.devicePairing?.deviceId;
  return {
    ...got,
    ...(deviceId !== undefined && { deviceId }),
    status: got.status === 'unknown' ? (worst ?? (syncBoundary ? 'healthy' : 'unknown')) : got.status,
    ...(syncBoundary && { syncBoundary }),
  };
}
