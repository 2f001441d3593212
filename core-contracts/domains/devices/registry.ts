/** All that can act for a user: devices of the account, browser extensions, runtime nodes and gateways. */
import {
  allTexts,
  compact,
  firstGiven,
  firstTerm,
  firstUsable,
  ifAnySet,
  listOf,
  type Member,
  recordOf,
  vocabulary,
  words,
} from '../../../shared/reading/loose.ts';
import { members, metadata, raw } from '../../../shared/reading/members.ts';
import { isRecord, type JsonRecord, or, own } from '../../../shared/reading/read.ts';
import { deviceTruth } from '../../truths.ts';
import { normalizeDeviceCompanionHealthSnapshot, normalizeDeviceExtensionSyncContract } from './companion.ts';

/** Absent for a word that is not known. */
export const normalizeDeviceRegistryKind = vocabulary({
  account_device: 'account device vesk_device mobile desktop',
  browser_agent: 'browser browser_companion extension',
  runtime_node: 'runtime node gateway_runtime_node',
  gateway_node: 'gateway user_gateway',
});
export type DeviceRegistryKind = NonNullable<ReturnType<typeof normalizeDeviceRegistryKind>>;

export const normalizeDeviceRegistryExecutorMode = or(
  vocabulary({
    native: 'local local_native desktop_native',
    mock: 'simulated',
    remote: 'remote_worker',
    browser: 'browser_extension',
    cloud: 'managed_cloud',
  }),
  'unknown',
);
export type DeviceRegistryExecutorMode = ReturnType<typeof normalizeDeviceRegistryExecutorMode>;

export const normalizeDeviceCapabilityExecutionTier = or(
  vocabulary({
    executable: 'execute ready available',
    interactive_only: 'interactive foreground',
    stub: 'planned placeholder',
    unavailable: 'disabled blocked',
  }),
  'unknown',
);
export type DeviceCapabilityExecutionTier = ReturnType<typeof normalizeDeviceCapabilityExecutionTier>;

const isThere = () => true;

/** What a record says of its kind and of its connection, in whatever words. */
const signs = members({
  kind: firstGiven('kind type deviceKind source', value => normalizeDeviceRegistryKind(value)),
  browses: ifAnySet('browser currentUrl currentDomain', isThere),
  runs: ifAnySet('commands networkZone clientType connectedSince', isThere),
  isReached: ifAnySet('url deviceType lastTestOk', isThere),
  state: 'status connectionState',
  isConnected: firstUsable('isOnline online gatewayConnected connected lastTestOk', deviceTruth),
});
type Signs = ReturnType<typeof signs>;

/** Only the first word that is there can name the kind; else the record's members tell it. */
function kindOf({ kind, browses, runs, isReached }: Signs): DeviceRegistryKind {
  if (kind) return kind;
  if (browses) return 'browser_agent';
  if (runs) return 'runtime_node';
  return isReached ? 'gateway_node' : 'account_device';
}
export const inferDeviceRegistryKind = (value: unknown): DeviceRegistryKind => kindOf(signs(value));

const STATES = ['online', 'offline', 'connected', 'disconnected'] as const;
export type DeviceConnectionState = (typeof STATES)[number] | 'unknown';

function connectionState({ state, isConnected }: Signs): DeviceConnectionState {
  const text = state?.toLowerCase();
  const told = STATES.find(one => one === text);
  if (told) return told;
  return isConnected === undefined ? 'unknown' : isConnected ? 'online' : 'offline';
}

/** What a JSON text encodes; plain names with commas between them stay as they are. */
function jsonOr(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

function capabilitiesOf(sent: unknown): { capabilities: string[]; capabilityFlags: JsonRecord } {
  const value = typeof sent === 'string' ? jsonOr(sent) : sent;
  if (!isRecord(value)) return { capabilities: allTexts(value), capabilityFlags: {} };
  const enabled = Object.entries(value).filter(([, flag]) => flag !== false && flag !== null && flag !== undefined);
  return { capabilities: enabled.map(([name]) => name), capabilityFlags: value };
}

/** What each entry says of the capability that it is named after, in any letter case. */
function byCapability<T>(value: unknown, read: (entry: unknown, capability: string) => T): Record<string, T> {
  const entries = recordOf(value);
  const result: Record<string, T> = {};
  for (const key of Object.keys(entries)) {
    const capability = key.trim().toLowerCase();
    if (capability !== '' && capability !== '__proto__') result[capability] = read(entries[key], capability);
  }
  return result;
}
const tierWord = firstGiven('tier status');

const capabilityTiers = (value: unknown) =>
  byCapability(value, entry => normalizeDeviceCapabilityExecutionTier(isRecord(entry) ? tierWord(entry) : entry));

const detail = members({
  tier: tierWord,
  executorMode: firstGiven('executorMode'),
  permissionState: 'permissionState',
  reason: 'reason message',
  updatedAt: 'updatedAt',
  metadata,
});

interface CapabilityDetail {
  capability: string;
  tier: DeviceCapabilityExecutionTier;
  executorMode: DeviceRegistryExecutorMode;
  permissionState?: string;
  reason?: string;
  updatedAt?: string;
  metadata: JsonRecord;
}

function capabilityDetails(
  value: unknown,
  tiers: Readonly<Record<string, DeviceCapabilityExecutionTier>>,
  executorMode: DeviceRegistryExecutorMode,
): Record<string, CapabilityDetail> {
  const noted = byCapability(
    tiers,
    (_, capability): CapabilityDetail => ({ capability, tier: tiers[capability]!, executorMode, metadata: {} }),
  );
  const told = byCapability(value, (entry, capability): CapabilityDetail => {
    const known = Object.hasOwn(noted, capability) ? noted[capability] : undefined;
    if (known && !isRecord(entry)) return known;
    const { tier, executorMode: mode, ...others } = detail(entry);
    const own = {
      tier: normalizeDeviceCapabilityExecutionTier(tier ?? known?.tier),
      executorMode: mode === undefined ? executorMode : normalizeDeviceRegistryExecutorMode(mode),
    };
    return { capability, ...own, ...others };
  });
  return { ...noted, ...told };
}

const flag = (names: string) => firstUsable(names, deviceTruth);

/** The support records, and beneath each the same facts as the record around it may hold them. */
const resume = members({
  supported: flag('supported resumeSupported'),
  sessionResume: flag('sessionResume session'),
  taskResume: flag('taskResume task'),
  liveSurfaceResume: flag('liveSurfaceResume liveSurface'),
  browserThreadResume: flag('browserThreadResume browserThread'),
  localProjectResume: flag('localProjectResume localProject'),
  lastCheckpointId: 'lastCheckpointId',
  metadata,
});
const resumeAround = members({
  supported: flag('resumeSupported'),
  sessionResume: flag('sessionResume'),
  taskResume: flag('taskResume'),
  liveSurfaceResume: flag('liveSurfaceResume'),
  browserThreadResume: flag('browserThreadResume'),
  localProjectResume: flag('localProjectResume'),
  lastCheckpointId: 'lastCheckpointId',
});

function resumeSupport(sent: unknown, record: JsonRecord) {
  const got = { ...resumeAround(record), ...resume(sent) };
  const { sessionResume, taskResume } = got;
  const { liveSurfaceResume = false, browserThreadResume = false, localProjectResume = false } = got;
  const any = sessionResume || taskResume || liveSurfaceResume || browserThreadResume || localProjectResume;
  const supported = got.supported ?? any === true;
  return {
    ...got,
    supported,
    sessionResume: sessionResume ?? supported,
    taskResume: taskResume ?? supported,
    liveSurfaceResume,
    browserThreadResume,
    localProjectResume,
  };
}

const handoff = members({
  supported: flag('supported handoffSupported'),
  canOriginate: flag('canOriginate originate'),
  canReceive: flag('canReceive receive'),
  requiresForeground: flag('requiresForeground'),
  deepLinkScheme: 'deepLinkScheme',
  routes: firstGiven('routes'),
  metadata,
});
const handoffAround = members({
  supported: flag('handoffSupported'),
  canOriginate: flag('handoffCanOriginate'),
  canReceive: flag('handoffCanReceive'),
  requiresForeground: flag('requiresForeground'),
  deepLinkScheme: 'deepLinkScheme',
  routes: firstGiven('handoffRoutes'),
});

function handoffSupport(sent: unknown, record: JsonRecord) {
  const got = { ...handoffAround(record), ...handoff(sent) };
  const routes = allTexts(got.routes);
  const supported = got.supported ?? (routes.length > 0 || got.canOriginate === true || got.canReceive === true);
  return {
    ...got,
    supported,
    canOriginate: got.canOriginate ?? supported,
    canReceive: got.canReceive ?? supported,
    routes,
  };
}

const addressed = members({ url: 'url', deviceType: firstGiven(['device_type', 'deviceType']) });

const registryRecord = members(
  {
    id: 'id deviceId clientId nodeId',
    userId: 'userId ownerUserId',
    source: 'source',
    label: 'label deviceName displayName name',
    platform: 'platform',
    clientMode: 'clientMode',
    clientType: 'clientType',
    browser: 'browser',
    version: 'version',
    osVersion: 'osVersion',
    appVersion: 'appVersion',
    status: 'status',
    gatewayConnected: flag('gatewayConnected'),
    sessionId: 'sessionId',
    gatewaySessionId: 'gatewaySessionId',
    currentUrl: 'currentUrl',
    currentTitle: 'currentTitle',
    currentDomain: 'currentDomain',
    capabilities: firstGiven(['capabilities', 'capabilities_json', 'caps']),
    capabilitiesStatus: firstGiven('capabilitiesStatus capabilityStatus'),
    capabilityDetails: firstGiven('capabilityDetails capabilitiesStatus'),
    executorMode: firstTerm('executorMode executionMode', normalizeDeviceRegistryExecutorMode),
    resumeSupport: firstGiven('resumeSupport'),
    handoffSupport: firstGiven('handoffSupport'),
    commands: firstGiven('commands', allTexts),
    permissions: firstGiven('permissions', recordOf),
    region: 'region',
    networkZone: 'networkZone',
    lastSeenAt: 'lastSeenAt',
    gatewayLastSeenAt: 'gatewayLastSeenAt',
    connectedAt: 'connectedAt connectedSince',
    updatedAt: 'updatedAt',
    createdAt: 'createdAt',
    metadata,
    raw,
  },
  ({ id, label, executorMode, ...sent }, record) => {
    if (id === undefined) return null;
    const told = signs(record);
    const state = connectionState(told);
    const tiers = capabilityTiers(sent.capabilitiesStatus);
    return {
      id,
      deviceId: id,
      label: label ?? id,
      kind: kindOf(told),
      connectionState: state,
      isOnline: state === 'online' || state === 'connected',
      ...capabilitiesOf(sent.capabilities),
      capabilitiesStatus: tiers,
      capabilityDetails: capabilityDetails(sent.capabilityDetails, tiers, executorMode),
      resumeSupport: resumeSupport(sent.resumeSupport, record),
      handoffSupport: handoffSupport(sent.handoffSupport, record),
      metadata: { ...sent.metadata, ...addressed(record) },
    };
  },
);

const syncBoundary = firstGiven('syncBoundary extensionSync');
const companionHealth = firstGiven('companionHealth health');

/** Null without an id. A browser extension also tells what it may sync, and how it is. */
export function normalizeDeviceRegistryRecord(value: unknown, kind?: DeviceRegistryKind) {
  const got = registryRecord(value);
  if (!got) return null;
  const record = kind ? { ...got, kind } : got;
  if (record.kind !== 'browser_agent') return record;
  const sync = normalizeDeviceExtensionSyncContract(syncBoundary(got.raw) ?? got.raw, got.id);
  const health = normalizeDeviceCompanionHealthSnapshot(companionHealth(got.raw), sync);
  return { ...record, syncBoundary: sync, ...(health && { companionHealth: health }) };
}
export type DeviceRegistryRecord = NonNullable<ReturnType<typeof normalizeDeviceRegistryRecord>>;

export const normalizeDeviceRegistryRecords = (value: unknown, kind?: DeviceRegistryKind): DeviceRegistryRecord[] =>
  listOf(item => normalizeDeviceRegistryRecord(item, kind))(value);

const kindOfAnswer = firstGiven('kind source', value => normalizeDeviceRegistryKind(value));
const isNonEmptyList = (value: unknown) => Array.isArray(value) && value.length > 0;

/** The records of one answer of Core's: a list, or the first list that it names. */
export function normalizeDeviceRegistryResponse(value: unknown, kind?: DeviceRegistryKind): DeviceRegistryRecord[] {
  if (!isRecord(value)) return normalizeDeviceRegistryRecords(value, kind);
  const list = ['devices', 'nodes', 'agents', 'gateways'].map(key => own(value, key)).find(isNonEmptyList);
  return normalizeDeviceRegistryRecords(list, kind ?? kindOfAnswer(value));
}

/** By kind, the lists in which an answer may hold them. */
const LISTS: [DeviceRegistryKind, Member<unknown>][] = [
  ['account_device', firstGiven('accountDevices devices')],
  ['browser_agent', firstGiven('browserAgents agents')],
  ['runtime_node', firstGiven('runtimeNodes nodes')],
  ['gateway_node', firstGiven('gatewayNodes gateways')],
];
const source = firstUsable('source', words);

/** Everything that an answer names, each kind and id once: a later record takes the place of an earlier one. */
export function normalizeDeviceRegistrySnapshot(value: unknown) {
  const answer = recordOf(value);
  const found = new Map<string, DeviceRegistryRecord>();
  const all = [
    ...normalizeDeviceRegistryRecords(own(answer, 'records')),
    ...normalizeDeviceRegistryResponse(value),
    ...LISTS.flatMap(([kind, listIn]) => normalizeDeviceRegistryRecords(listIn(answer), kind)),
  ];
  for (const record of all) found.set(`${record.kind}:${record.id}`, record);
  const records = [...found.values()];
  const of = (kind: DeviceRegistryKind) => records.filter(record => record.kind === kind);
  return compact({
    records,
    accountDevices: of('account_device'),
    browserAgents: of('browser_agent'),
    runtimeNodes: of('runtime_node'),
    gatewayNodes: of('gateway_node'),
    total: records.length,
    onlineCount: records.filter(record => record.isOnline).length,
    source: source(answer),
  });
}
export type DeviceRegistrySnapshot = ReturnType<typeof normalizeDeviceRegistrySnapshot>;
