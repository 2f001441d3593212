/** All that can act for a user: devices of the account, browser extensions, runtime nodes and gateways. */
import {
  allTexts,
  anySet,
  compact,
  firstGiven,
  firstTerm,
  firstUsable,
  listOf,
  type Member,
  members,
  metadata,
  raw,
  recordOf,
  vocabulary,
  words,
} from '../../../shared/reading/loose.ts';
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

const kindSent = firstGiven('kind type deviceKind source', value => normalizeDeviceRegistryKind(value));
const browses = anySet('browser currentUrl currentDomain');
const runs = anySet('commands networkZone clientType connectedSince');
const isReached = anySet('url deviceType lastTestOk');

/** Only the first word that is there can name the kind; else the record's members tell it. */
export function inferDeviceRegistryKind(value: unknown): DeviceRegistryKind {
  const record = recordOf(value);
  const told = kindSent(record);
  if (told) return told;
  if (browses(record)) return 'browser_agent';
  if (runs(record)) return 'runtime_node';
  return isReached(record) ? 'gateway_node' : 'account_device';
}

const STATES = ['online', 'offline', 'connected', 'disconnected'] as const;
export type DeviceConnectionState = (typeof STATES)[number] | 'unknown';
const stateText = firstUsable('status connectionState', words);
const isConnected = firstUsable('isOnline online gatewayConnected connected lastTestOk', deviceTruth);

function connectionState(record: JsonRecord): DeviceConnectionState {
  const text = stateText(record)?.toLowerCase();
  const state = STATES.find(one => one === text);
  if (state) return state;
  const connected = isConnected(record);
  return connected === undefined ? 'unknown' : connected ? 'online' : 'offline';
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

const namedEntries = (value: unknown): [string, unknown][] =>
  Object.entries(recordOf(value)).flatMap(([key, entry]) => {
    const name = key.trim().toLowerCase();
    return name === '' ? [] : [[name, entry]];
  });
const tierWord = firstGiven('tier status');

const capabilityTiers = (value: unknown): Record<string, DeviceCapabilityExecutionTier> =>
  Object.fromEntries(
    namedEntries(value).map(([name, entry]) => [
      name,
      normalizeDeviceCapabilityExecutionTier(isRecord(entry) ? tierWord(entry) : entry),
    ]),
  );

const detail = members({
  tier: tierWord,
  executorMode: firstGiven('executorMode'),
  permissionState: 'permissionState',
  reason: 'reason message',
  updatedAt: 'updatedAt',
  metadata,
});

function capabilityDetails(
  value: unknown,
  tiers: Readonly<Record<string, DeviceCapabilityExecutionTier>>,
  executorMode: DeviceRegistryExecutorMode,
) {
  const given = namedEntries(value).map(([capability, entry]) => {
    const { tier, executorMode: mode, ...told } = detail(entry);
    const known = Object.hasOwn(tiers, capability) ? tiers[capability] : undefined;
    return [
      capability,
      {
        capability,
        tier: normalizeDeviceCapabilityExecutionTier(tier ?? known),
        executorMode: mode === undefined ? executorMode : normalizeDeviceRegistryExecutorMode(mode),
        ...told,
      },
    ] as const;
  });
  const noted = Object.entries(tiers).map(
    ([capability, tier]) => [capability, { capability, tier, executorMode, metadata: {} as JsonRecord }] as const,
  );
  return Object.fromEntries<(typeof given)[number][1] | (typeof noted)[number][1]>([...noted, ...given]);
}

const flag = (names: string) => firstUsable(names, deviceTruth);

/** A member of a nested record, or of the record around it where the nested one says nothing. */
const nestedIn =
  (holder: Member<JsonRecord>) =>
  <T>(inner: Member<T>, outer: Member<T>): Member<T> =>
  record =>
    inner(holder(record)) ?? outer(record);

const resume = firstGiven('resumeSupport', recordOf);
const inResume = nestedIn(resume);
const resumeFlags = {
  sessionResume: inResume(flag('sessionResume session'), flag('sessionResume')),
  taskResume: inResume(flag('taskResume task'), flag('taskResume')),
  liveSurfaceResume: inResume(flag('liveSurfaceResume liveSurface'), flag('liveSurfaceResume')),
  browserThreadResume: inResume(flag('browserThreadResume browserThread'), flag('browserThreadResume')),
  localProjectResume: inResume(flag('localProjectResume localProject'), flag('localProjectResume')),
};
const resumeSupported = inResume(flag('supported resumeSupported'), flag('resumeSupported'));
const lastCheckpointId = inResume(firstUsable('lastCheckpointId', words), firstUsable('lastCheckpointId', words));

function resumeSupport(record: JsonRecord) {
  const sessionResume = resumeFlags.sessionResume(record);
  const taskResume = resumeFlags.taskResume(record);
  const others = {
    liveSurfaceResume: resumeFlags.liveSurfaceResume(record) ?? false,
    browserThreadResume: resumeFlags.browserThreadResume(record) ?? false,
    localProjectResume: resumeFlags.localProjectResume(record) ?? false,
  };
  const any = sessionResume === true || taskResume === true || Object.values(others).includes(true);
  const supported = resumeSupported(record) ?? any;
  return compact({
    supported,
    sessionResume: sessionResume ?? supported,
    taskResume: taskResume ?? supported,
    ...others,
    lastCheckpointId: lastCheckpointId(record),
    metadata: metadata(resume(record)),
  });
}

const handoff = firstGiven('handoffSupport', recordOf);
const inHandoff = nestedIn(handoff);
const handoffRoutes = inHandoff(firstGiven('routes'), firstGiven('handoffRoutes'));
const canOriginate = inHandoff(flag('canOriginate originate'), flag('handoffCanOriginate'));
const canReceive = inHandoff(flag('canReceive receive'), flag('handoffCanReceive'));
const handoffSupported = inHandoff(flag('supported handoffSupported'), flag('handoffSupported'));
const requiresForeground = inHandoff(flag('requiresForeground'), flag('requiresForeground'));
const deepLinkScheme = inHandoff(firstUsable('deepLinkScheme', words), firstUsable('deepLinkScheme', words));

function handoffSupport(record: JsonRecord) {
  const routes = allTexts(handoffRoutes(record));
  const originates = canOriginate(record);
  const receives = canReceive(record);
  const supported = handoffSupported(record) ?? (routes.length > 0 || originates === true || receives === true);
  return compact({
    supported,
    canOriginate: originates ?? supported,
    canReceive: receives ?? supported,
    requiresForeground: requiresForeground(record),
    deepLinkScheme: deepLinkScheme(record),
    routes,
    metadata: metadata(handoff(record)),
  });
}

const deviceType = firstGiven(['device_type', 'deviceType']);
const url = firstUsable('url', words);
const capabilities = firstGiven(['capabilities', 'capabilities_json', 'caps'], capabilitiesOf);

const registryRecord = members(
  {
    id: 'id deviceId clientId nodeId',
    userId: 'userId ownerUserId',
    kind: inferDeviceRegistryKind,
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
    connectionState,
    gatewayConnected: flag('gatewayConnected'),
    sessionId: 'sessionId',
    gatewaySessionId: 'gatewaySessionId',
    currentUrl: 'currentUrl',
    currentTitle: 'currentTitle',
    currentDomain: 'currentDomain',
    capabilitiesStatus: firstGiven('capabilitiesStatus capabilityStatus'),
    capabilityDetails: firstGiven('capabilityDetails capabilitiesStatus'),
    executorMode: firstTerm('executorMode executionMode', normalizeDeviceRegistryExecutorMode),
    resumeSupport,
    handoffSupport,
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
  ({ id, label, connectionState: state, executorMode, metadata, ...sent }, record) => {
    if (id === undefined) return null;
    const tiers = capabilityTiers(sent.capabilitiesStatus);
    const address = url(record);
    const type = deviceType(record);
    return {
      id,
      deviceId: id,
      label: label ?? id,
      isOnline: state === 'online' || state === 'connected',
      ...capabilities(record),
      capabilitiesStatus: tiers,
      capabilityDetails: capabilityDetails(sent.capabilityDetails, tiers, executorMode),
      metadata: {
        ...metadata,
        ...(address !== undefined && { url: address }),
        ...(type !== undefined && { deviceType: type }),
      },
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
