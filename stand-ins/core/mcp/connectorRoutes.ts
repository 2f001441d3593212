/** Connectors of an account: their configurations, what each may do, and what happened with it. */
import { mcpClientRoutes, mcpConfigurationRoutes } from '../../../core-contracts/mcp/kernelRoutes.ts';
import { MCP_SIDE_EFFECT_CLASSES } from '../../../core-contracts/mcp/values.ts';
import { pause } from '../../../shared/clock.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { looksLikeSecret } from '../../../shared/secretShapes.ts';
import type { Core } from '../core.ts';
import { type Account, hex, iso } from '../server/accounts.ts';
import { notFound, ok, refuse, serve } from '../server/handlers.ts';
import { type Connector, type ConnectorConfig, configOf, INSTALL_MS } from './connectors.ts';
import { sha256 } from './offeredTools.ts';
import { look, reach } from './reaching.ts';

interface Proposal {
  userId: string;
  serverId: string;
  configDigest: string;
  state: 'pending' | 'approved' | 'declined';
  grantId: string | null;
  proposal: JsonRecord & { confirmationId: string };
}

const refused = (status: number, refusal: string) =>
  refuse(status, 'mcp_config_refused', 'Core does not take this configuration.', { details: { refusal } });

/** Why a typed server is refused; null when it is not. */
function refusalOf(server: JsonRecord): string | null {
  if (server['kind'] === 'local_command') {
    const launcher = String(server['command']).split(/[/\\]/).at(-1)!;
    if (['sh', 'bash', 'zsh', 'cmd.exe', 'powershell.exe'].includes(launcher)) return 'launcher_forbidden';
    return (server['args'] as string[]).some(looksLikeSecret) ? 'secret_in_args' : null;
  }
  const address = String(server['url']);
  if (!URL.canParse(address)) return 'url_invalid';
  const { protocol, username, password, hostname } = new URL(address);
  if (username || password) return 'url_userinfo';
  if (looksLikeSecret(address)) return 'secret_in_url';
  if (server['site'] !== 'cloud') return null;
  if (hostname === 'localhost' || hostname.startsWith('127.')) return 'local_url_needs_runner';
  return protocol === 'https:' ? null : 'cloud_https_only';
}

/** Less than the window waits. */
const ANSWERS_WITHIN_MS = 40_000;

/** A log has no room for records. */
const factsOf = (detail: JsonRecord) =>
  Object.fromEntries(Object.entries(detail).filter(([, value]) => !isRecord(value) && !Array.isArray(value)));

const configFrom = (body: JsonRecord): ConnectorConfig => {
  const { serverId, displayName, scope } = body;
  const server = body['server'] as JsonRecord;
  const deviceId = String(server['nodeId']);
  const isHere = server['kind'] === 'local_command' || server['site'] === 'runner';
  const { command, args, cwd, url, transport } = server;
  return configOf({
    serverId: String(serverId),
    displayName: String(displayName),
    scope,
    executionSite: isHere ? { kind: 'runner', deviceId } : { kind: 'cloud_isolated' },
    ...(server['kind'] === 'local_command'
      ? { transport: 'stdio', launch: { command, args, cwd, envRefs: {} } }
      : { transport: String(transport), url }),
    ...(transport === 'legacy_sse' && { protocolRange: { min: '2024-11-05', max: '2024-11-05' } }),
  });
};

export function connectorHandlers(core: Core) {
  const { accounts, connectors, records, clock, runs } = core;
  runs.onConnectorAnswer(({ run }, answer) => connectors.questions.get(run.runId)?.(answer));
  const proposals = records.listed<Proposal>('mcp-proposals');
  const now = () => iso(clock.now());

  const rowOf = (connector: Connector) => {
    const { userId, status, detail, managed, listed, isPlayed, events, ...row } = connector;
    const state = clock.now() - Date.parse(row.createdAt) < INSTALL_MS ? 'installing' : 'installed';
    return { ...row, managed: managed && { ...managed, state }, skippedCredentials: [], priority: { role: 'only' } };
  };
  const serverOf = (connector: Connector) => {
    const { config, status, detail, updatedAt, listed } = connector;
    const { serverId, displayName, transport, executionSite, protocolRange, unsupportedFields } = config;
    const grant = connectors.grantFor(connector);
    const tools = listed?.tools ?? [];
    return {
      serverId,
      displayName,
      transport,
      executionSite,
      protocolRange,
      unsupportedFields,
      url: own(config, 'url') ?? null,
      launch: own(config, 'launch') ?? null,
      site: executionSite.kind === 'runner' ? 'device' : 'cloud',
      state: status && {
        serverId,
        status,
        updatedAt,
        detail: {
          toolCount: tools.length,
          protocolVersion: listed?.protocolVersion ?? null,
          mode: 'handshake',
          tools: tools.map(({ title, ...tool }) => ({ ...tool, toolVersion: sha256(tool.name) })),
          ...detail,
        },
      },
      grant: grant && {
        grantId: grant.grantId,
        tools: Object.keys(grant.toolClasses),
        sideEffects: own(grant, 'sideEffects'),
      },
    };
  };
  /** One that serves a single project is known there alone. */ // assumed
  const servesIn =
    (project: unknown) =>
    ({ config: { scope } }: Connector): boolean =>
      !isRecord(scope) || scope['kind'] === 'user' || scope['projectId'] === project;
  const named = (serverId: string) => (connector: Connector) => connector.config.serverId === serverId;
  const ofPerson = ({ userId }: Account, id: string) => {
    const found = proposals.get(id);
    return found?.userId === userId ? found : undefined;
  };
  const stored = ({ proposal, state, grantId }: Proposal) => ({ proposal, state, grantId });

  const configurations = serve(mcpConfigurationRoutes, accounts.signedIn, {
    configs: {
      GET: ({ account }) => ok({ configs: connectors.of(account).map(rowOf), devices: [] }),
      POST({ account, body }) {
        const refusal = refusalOf(body['server'] as JsonRecord);
        if (refusal) return refused(400, refusal);
        if (connectors.byServer(account, String(body['serverId']))) return refused(409, 'already_exists');
        const connector = connectors.add(account.userId, configFrom(body));
        const { endpointId, config } = connector;
        void look(core, connector);
        return ok({ endpointId, config });
      },
    },
    configCredential({ account, method, values, body }) {
      const connector = connectors.get(account, values.mcpEndpointId);
      const ref = values.mcpCoreCredentialRef;
      if (!connector?.credentials.some(one => one.ref === ref)) return notFound('credential');
      // The value itself would lie encrypted; this Core only remembers that it has one.
      const configured = method === 'PUT' && body['value'] !== '';
      const credentials = connector.credentials.map(one => (one.ref === ref ? { ...one, configured } : one));
      connectors.update(connector, { credentials });
      return ok();
    },
    configEnabled({ account, values, body }) {
      const connector = connectors.get(account, values.mcpEndpointId);
      if (!connector) return notFound('configuration');
      const isOn = body['enabled'] === true;
      connectors.update(connector, {
        lifecycle: isOn ? 'active' : 'disabled',
        status: isOn ? (connector.status ?? 'ready') : connector.status,
      });
      return ok();
    },
    config({ account, values }) {
      const connector = connectors.get(account, values.mcpEndpointId);
      if (!connector) return notFound('configuration');
      connectors.remove(connector);
      return ok();
    },
  });

  const client = serve(mcpClientRoutes, accounts.signedIn, {
    servers: ({ account, values }) =>
      ok({ servers: connectors.of(account).filter(servesIn(values.projectId)).map(serverOf) }),
    async trustCard({ account, values: { mcpServerId: serverId }, body }) {
      const of = () =>
        connectors
          .of(account)
          .filter(servesIn(own(body, 'projectId')))
          .find(named(serverId));
      const asked = of();
      // The person decides on what it offers now.
      if (asked) await Promise.race([look(core, asked), pause(clock, ANSWERS_WITHIN_MS)]);
      const connector = of();
      if (!connector) return notFound('server');
      const made: Proposal = {
        userId: account.userId,
        serverId,
        configDigest: connector.config.configDigest,
        state: 'pending',
        grantId: null,
        proposal: {
          confirmationId: hex('mcp_confirmation'),
          serverId,
          tools: connector.listed?.tools ?? [],
          outboundDataClasses: ['personal'],
        },
      };
      proposals.put(made.proposal.confirmationId, made);
      const { status, detail, listed } = connector;
      const serverStatus = status && { ...detail, status, tools: listed?.tools.length ?? 0 };
      return ok({ ...stored(made), ...(serverStatus && { serverStatus }) });
    },
    proposals: ({ account, values }) =>
      ok({
        proposals: proposals
          .all()
          .filter(one => one.userId === account.userId && one.state === (values.state ?? 'pending'))
          .map(stored),
      }),
    proposal({ account, values }) {
      const found = ofPerson(account, values.mcpConfirmationId);
      return found ? ok(stored(found)) : notFound('proposal');
    },
    approve({ account, values, body }) {
      const found = ofPerson(account, values.mcpConfirmationId);
      const connector = found && connectors.byServer(account, found.serverId);
      if (!found || !connector) return notFound('proposal');
      if (found.state !== 'pending' || found.configDigest !== connector.config.configDigest) {
        return refuse(409, 'mcp_proposal_changed', 'This connector has changed. Choose again.');
      }
      const tools = body['tools'] as { name: string; sideEffectClass: string }[];
      const isKnown = tools.every(
        tool =>
          connector.listed?.tools.some(({ name }) => name === tool.name) &&
          MCP_SIDE_EFFECT_CLASSES.some(one => one === tool.sideEffectClass),
      );
      if (!isKnown) return refuse(400, 'mcp_approval_invalid', 'This connector has no such tool.');
      const { outboundDataClasses } = body as { outboundDataClasses?: string[] };
      const { toolClasses, ...grant } = connectors.allow(account.userId, connector, tools, outboundDataClasses);
      proposals.put(found.proposal.confirmationId, { ...found, state: 'approved', grantId: grant.grantId });
      return ok({ grant, toolClasses });
    },
    decline({ account, values }) {
      const found = ofPerson(account, values.mcpConfirmationId);
      if (!found) return notFound('proposal');
      proposals.put(found.proposal.confirmationId, { ...found, state: 'declined' });
      return ok();
    },
    grants: ({ account, values }) => ok({ grants: connectors.grants(account.userId, values.includeRevoked === '1') }),
    revoke({ account, values }) {
      const grant = connectors.grants(account.userId, false).find(one => one.grantId === values.mcpGrantId);
      if (!grant) return notFound('grant');
      connectors.revoke(grant);
      return ok();
    },
    async prompts({ account, values: { mcpServerId, projectId } }) {
      const of = () => connectors.of(account).filter(servesIn(projectId)).find(named(mcpServerId));
      const asked = of();
      if (!asked) return notFound('server');
      if (!asked.listed) await Promise.race([look(core, asked), pause(clock, ANSWERS_WITHIN_MS)]);
      return ok({ prompts: of()?.listed?.prompts ?? [] });
    },
    async renderPrompt({ account, values: { mcpServerId }, body }) {
      const connector = connectors.byServer(account, mcpServerId);
      if (!connector) return notFound('server');
      const name = String(body['name']);
      const given = isRecord(body['arguments']) ? (body['arguments'] as Record<string, string>) : {};
      const { text = null } = connector.isPlayed
        ? { text: `Look at my appointments of ${given['day']} and plan the rest of the day around them.` }
        : await reach(core, connector, { kind: 'prompt', name, arguments: given });
      if (text === null) return refuse(502, 'mcp_prompt_failed', 'The connector did not answer.');
      const source = { serverId: mcpServerId, name };
      return ok({ content: { role: 'user', provenance: 'mcp_prompt', source, text } });
    },
    logs({ account, values }) {
      const connector = connectors.of(account).filter(servesIn(values.projectId)).find(named(values.mcpServerId));
      if (!connector) return notFound('server');
      const { config, status, detail, updatedAt, createdAt } = connector;
      const site = config.executionSite.kind === 'runner' ? 'device' : 'cloud';
      const grant = connectors.grantFor(connector);
      const played = Object.keys(grant?.toolClasses ?? {}).map((tool, at) => ({
        kind: 'call',
        at: now(),
        runId: `run-${at + 1}`,
        toolCallId: `agent_tool_call_${sha256(tool).slice(0, 32)}`,
        operation: 'tools/call',
        tool,
        outcome: at === 1 ? 'timed_out' : 'succeeded',
        sideEffectOutcome: at === 1 ? 'unknown' : 'succeeded',
        jsonRpcErrorCode: null,
        autoRetried: false,
        site: site === 'device' ? 'runner' : 'core',
      }));
      const listed = {
        kind: 'tool_snapshot',
        at: createdAt,
        configDigest: config.configDigest,
        toolCount: connector.listed?.tools.length ?? 0,
        protocolVersion: connector.listed?.protocolVersion ?? null,
      };
      const events = connector.isPlayed ? [...played, listed] : connector.events;
      const limit = Number(values.limit ?? 50);
      return ok({
        serverId: config.serverId,
        site,
        state: status && { status, detail: factsOf(detail), updatedAt },
        events: events.slice(0, limit),
        truncated: events.length > limit,
      });
    },
  });
  return [...configurations, ...client];
}
