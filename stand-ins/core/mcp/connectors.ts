/** The connectors that this Core keeps for its accounts, what they may do, and what happened with them. */
import type { Clock } from '../../../shared/clock.ts';
import { type JsonRecord, own } from '../../../shared/reading/read.ts';
import { CONNECTOR_URL, type ConnectorSite } from '../../connectors/connectorSite.ts';
import type { Listed } from '../../connectors/wishes.ts';
import type { Device, Devices } from '../device-node/devices.ts';
import { nodeIdOf } from '../runner/agentRuns.ts';
import { type Account, hex, iso } from '../server/accounts.ts';
import type { Records } from '../server/records.ts';
import { playedBy, sha256 } from './offeredTools.ts';

export interface ConnectorConfig extends JsonRecord {
  serverId: string;
  displayName: string;
  transport: string;
  executionSite: { kind: 'runner'; deviceId: string } | { kind: 'cloud_isolated' };
  configDigest: string;
}
export interface ConnectorCredential extends JsonRecord {
  ref: string;
  target: { kind: string; name: string };
  store: 'keychain' | 'core';
  configured: boolean | null;
}
/** As the list of Core shows it, with whose it is. */
export interface Connector {
  userId: string;
  endpointId: string;
  config: ConnectorConfig;
  layer: string;
  lifecycle: 'active' | 'disabled';
  sourceState: string;
  credentials: ConnectorCredential[];
  importedFromNodeId: string | null;
  createdAt: string;
  updatedAt: string;
  managed: JsonRecord | null;
  /** What was last heard of it. */
  status: string | null;
  detail: JsonRecord;
  /** What it offered when it was last asked. */
  listed: Listed | null;
  /** Nothing of it is real. */
  isPlayed: boolean;
  /** What happened with it, the newest first. */
  events: JsonRecord[];
}
export interface Grant extends JsonRecord {
  grantId: string;
  userId: string;
  server: { serverId: string; configDigest: string; serverInfo: null };
  revokedAt: string | null;
  toolClasses: Record<string, string>;
}

/** So long an installation takes. */
export const INSTALL_MS = 1_500;
/** As many as the log of a connector can show. */
const MAX_EVENTS = 200;

export const configOf = (of: JsonRecord): ConnectorConfig => {
  const config: JsonRecord = {
    v: 1,
    scope: { kind: 'user' },
    origin: null,
    unsupportedFields: [],
    protocolRange: { min: '2024-11-05', max: '2025-11-25' },
    ...of,
  };
  return { ...config, configDigest: sha256(config) } as ConnectorConfig;
};

const newest = (all: Device[]) => all.toSorted((a, b) => b.lastSeenAt.localeCompare(a.lastSeenAt))[0];

export type Connectors = ReturnType<typeof openConnectors>;

export function openConnectors({
  records,
  clock,
  devices,
  connectorSite,
}: {
  records: Records;
  clock: Clock;
  devices: Devices;
  connectorSite: ConnectorSite | null;
}) {
  const connectors = records.listed<Connector>('mcp-connectors');
  const grants = records.listed<Grant>('mcp-grants');
  const seeded = records.listed<{ seeded: true }>('mcp-seeded');
  const now = () => iso(clock.now());
  const deviceOf = (userId: string) => nodeIdOf(newest(devices.of(userId))?.deviceId ?? 'a computer of yours');

  function add(userId: string, config: ConnectorConfig, more: Partial<Connector> = {}): Connector {
    const connector: Connector = {
      userId,
      endpointId: hex('mcp_runtime'),
      config,
      layer: 'veskbrell',
      lifecycle: 'active',
      sourceState: 'none',
      credentials: [],
      importedFromNodeId: null,
      createdAt: now(),
      updatedAt: now(),
      managed: null,
      status: more.isPlayed ? 'ready' : null,
      detail: {},
      listed: null,
      isPlayed: false,
      events: [],
      ...more,
    };
    connectors.put(connector.endpointId, connector);
    return connector;
  }
  const cloud = { kind: 'cloud_isolated' } as const;

  /** Those that a made-up person has from the start. */
  function seed({ userId, madeUp, admin }: Account) {
    if (!madeUp || admin || seeded.get(userId)) return;
    seeded.put(userId, { seeded: true });
    const web = (serverId: string, displayName: string, more: JsonRecord = {}) =>
      configOf({
        serverId,
        displayName,
        transport: 'streamable_http',
        executionSite: cloud,
        url: `https://${serverId}.example/mcp`,
        ...more,
      });
    add(userId, web('calendar', 'Calendar'), playedBy('calendar'));
    const archive = add(
      userId,
      configOf({
        serverId: 'club-archive',
        displayName: 'Club archive',
        transport: 'stdio',
        executionSite: { kind: 'runner', deviceId: deviceOf(userId) },
        launch: { command: 'club-archive', args: ['--read'], cwd: null, envRefs: {} },
      }),
      playedBy('club-archive'),
    );
    allow(userId, archive, archive.listed!.tools);
    add(userId, web('bookkeeping', 'Bookkeeping'), {
      ...playedBy('bookkeeping'),
      status: 'needs_auth',
      detail: { oauth: 'expired' },
    });
    // One that really answers, from this computer and only to who is signed in.
    if (connectorSite) {
      const here = { kind: 'runner', deviceId: deviceOf(userId) } as const;
      add(userId, web('notes', 'Notes', { url: CONNECTOR_URL, executionSite: here }), { status: 'needs_auth' });
    }
    const ref = 'cred:core:weather.key';
    add(userId, web('weather', 'Weather station', { headerRefs: { 'X-Api-Key': ref } }), {
      ...playedBy('weather'),
      lifecycle: 'disabled',
      status: null,
      credentials: [{ ref, target: { kind: 'header', name: 'X-Api-Key' }, store: 'core', configured: false }],
    });
  }

  function allow(
    userId: string,
    { config }: Connector,
    tools: readonly { name: string; sideEffectClass: string | null }[],
    outboundDataClasses: readonly string[] = ['none'],
  ): Grant {
    for (const old of grantsOf(userId, config.serverId)) revoke(old);
    const { serverId, configDigest } = config;
    const grant = {
      v: 1,
      grantId: hex('mcp_grant'),
      projectId: null,
      userId,
      grantedBy: userId,
      grantedAt: now(),
      server: { serverId, configDigest, serverInfo: null },
      account: { credentialRef: null, oauthSubject: null },
      toolScope: tools.map(({ name }) => ({ name, toolVersion: sha256(name) })),
      dataScope: { projectRoots: [], outboundDataClasses: [...outboundDataClasses] },
      sideEffects: [...new Set(tools.map(tool => tool.sideEffectClass ?? 'external'))],
      revokedAt: null,
      toolClasses: Object.fromEntries(tools.map(tool => [tool.name, tool.sideEffectClass ?? 'external'])),
    };
    grants.put(grant.grantId, grant);
    return grant;
  }
  const grantsOf = (userId: string, serverId?: string) =>
    grants
      .all()
      .filter(
        one =>
          one.userId === userId && one.revokedAt === null && (serverId ?? one.server.serverId) === one.server.serverId,
      );
  const revoke = (grant: Grant) => grants.put(grant.grantId, { ...grant, revokedAt: now() });

  /** It may have changed since, or be gone: then it doesn't come back. */
  function update({ endpointId }: Connector, changes: Partial<Connector>) {
    const held = connectors.get(endpointId);
    if (held) connectors.put(endpointId, { ...held, ...changes, updatedAt: now() });
  }
  const note = (connector: Connector, event: JsonRecord) => {
    const { events = [] } = connectors.get(connector.endpointId) ?? {};
    update(connector, { events: [{ ...event, at: now() }, ...events].slice(0, MAX_EVENTS) });
  };

  return {
    add,
    note,
    /** Hears what it can be asked for. */
    list(connector: Connector, listed: Listed) {
      const { configDigest } = connector.config;
      const { tools, protocolVersion } = listed;
      note(connector, { kind: 'tool_snapshot', configDigest, toolCount: tools.length, protocolVersion });
      update(connector, { listed });
    },
    /** Questions of connectors to a person, by the run in which they came up. */
    questions: new Map<string, (answer: JsonRecord) => void>(),
    /** What is being looked at, by its endpoint. */
    looks: new Map<string, Promise<void>>(),
    deviceOf,
    of(account: Account) {
      seed(account);
      return connectors.all().filter(({ userId }) => userId === account.userId);
    },
    get(account: Account, endpointId: string) {
      const found = connectors.get(endpointId);
      return found?.userId === account.userId ? found : undefined;
    },
    byServer(account: Account, serverId: string) {
      return this.of(account).find(({ config }) => config.serverId === serverId);
    },
    update,
    remove(connector: Connector) {
      connectors.delete(connector.endpointId);
      for (const grant of grantsOf(connector.userId, connector.config.serverId)) revoke(grant);
    },
    allow,
    revoke,
    grants: (userId: string, withRevoked: boolean) =>
      grants.all().filter(one => one.userId === userId && (withRevoked || one.revokedAt === null)),
    /** The permission that still holds: another configuration has to be allowed anew. */
    grantFor: ({ userId, config }: Connector) =>
      grantsOf(userId, config.serverId).find(one => own(one.server, 'configDigest') === config.configDigest) ?? null,
  };
}
