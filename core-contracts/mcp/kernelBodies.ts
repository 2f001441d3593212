/**
 * The bodies that go with the routes of `kernelRoutes.ts`: made anew from the keys that Core knows, in their order.
 * `mcpDraftId` and `mcpCandidateId` are assumed.
 */
import {
  defaulted,
  either,
  exact,
  list,
  map,
  nullable,
  optional,
  type Reader,
  variants,
  where,
} from '../../shared/reading/read.ts';
import { bool, bytes, code, digest, int, is, like, oneOf, text } from '../../shared/reading/values.ts';
import { ID_FORMS } from '../ids.ts';
import { credentialValue, environmentName, MCP_OAUTH_START_REASONS, mcpDeviceId, mcpServerId } from './forms.ts';
import {
  isKernelMcpEgressHost,
  isKernelMcpExactVersion,
  isKernelMcpNpmName,
  isMcpSecretName,
  KERNEL_MCP_CONFIG_CREATE_LIMITS,
  KERNEL_MCP_REGISTRY_LIMITS,
  KERNEL_MCP_RISK_PROFILES,
  MCP_BIN,
  MCP_OUTBOUND_DATA_CLASSES,
  MCP_SIDE_EFFECT_CLASSES,
  MCP_TOOL_SCOPE_MAX,
} from './values.ts';

const isDistinct = (values: readonly unknown[]) => new Set(values).size === values.length;
/** A body that may be missing, or null. */
const maybe =
  <T>(read: Reader<T>): Reader<T> =>
  (value, issues) =>
    read(value ?? {}, issues);
/** A record without those keys that hold null. */
const withoutNull =
  <T>(read: Reader<T>, ...keys: string[]): Reader<T> =>
  (value, issues) => {
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return read(value, issues);
    return read(Object.fromEntries(Object.entries(value).filter(([key, one]) => one !== null || !keys.includes(key))));
  };

const L = KERNEL_MCP_CONFIG_CREATE_LIMITS;
export const mcpProjectId = code(L.projectId);
export const mcpDraftId = code(200);
export const mcpCandidateId = code(200);

export const mcpScope = variants('kind', {
  user: exact({ kind: is('user') }),
  project: exact({ kind: is('project'), projectId: mcpProjectId }),
});
export type McpScope = { kind: 'user' } | { kind: 'project'; projectId: string };

/** A body that says nothing. */
const emptyBody = maybe(exact({}));

export const MCP_IMPORT_SELECTIONS_MAX = 64;
const importBody = exact({
  nodeId: mcpDeviceId,
  selections: list(
    exact({
      draftId: mcpDraftId,
      scope: mcpScope,
      executionSite: optional(oneOf(['default', 'runner', 'cloud'])),
      credentials: optional(map(mcpCandidateId, oneOf(['keychain', 'core', 'skip']), 64)),
      replace: optional(bool),
    }),
    MCP_IMPORT_SELECTIONS_MAX,
    1,
  ),
});

const localCommand = exact({
  kind: is('local_command'),
  nodeId: mcpDeviceId,
  command: text(L.command),
  args: defaulted(list(text(L.arg, 0), L.args), () => []),
  cwd: defaulted(nullable(text(L.cwd)), () => null),
});
const remoteUrl = where(
  exact({
    kind: is('remote_url'),
    url: text(L.url),
    transport: defaulted(oneOf(['streamable_http', 'legacy_sse']), () => 'streamable_http' as const),
    site: oneOf(['cloud', 'runner']),
    nodeId: defaulted(nullable(mcpDeviceId), () => null),
  }),
  ({ site, nodeId }) => (site === 'runner') === (nodeId !== null),
);
/** A server that the person typed. Credentials come later, each by its reference. */
const mcpConfigCreateBody = exact({
  serverId: mcpServerId,
  displayName: like(/^[^\u0000-\u001f]{1,120}$/),
  scope: mcpScope,
  server: variants('kind', { local_command: localCommand, remote_url: remoteUrl }),
});

const approvalBody = exact({
  tools: list(exact({ name: text(512), sideEffectClass: oneOf(MCP_SIDE_EFFECT_CLASSES) }), MCP_TOOL_SCOPE_MAX, 1),
  outboundDataClasses: optional(list(oneOf(MCP_OUTBOUND_DATA_CLASSES), MCP_OUTBOUND_DATA_CLASSES.length, 1)),
});

const projectBody = maybe(withoutNull(exact({ projectId: optional(mcpProjectId) }), 'projectId'));
const renderBody = withoutNull(
  exact({
    name: text(512),
    arguments: optional(map(like(/^[A-Za-z0-9_.-]{1,200}$/), text(8_192, 0), 32)),
    projectId: optional(mcpProjectId),
  }),
  'projectId',
);

const reason = optional(oneOf(MCP_OAUTH_START_REASONS));
const issuer = where(text(2_048), value => {
  const { protocol, username, password } = URL.canParse(value) ? new URL(value) : new URL('none:');
  return protocol === 'https:' && username === '' && password === '' && !/[?#]/.test(value);
});

const { egressHosts, egressPorts } = KERNEL_MCP_REGISTRY_LIMITS;
/** Ports of this computer are not among what Core takes. */
const egress = variants('mode', {
  denied: exact({ mode: is('denied') }),
  proxy: exact({
    mode: is('proxy'),
    allow: where(
      list(
        where(text(253), host => isKernelMcpEgressHost(host)),
        egressHosts,
        1,
      ),
      isDistinct,
    ),
    ports: defaulted(where(list(int(1, 65_535), egressPorts, 1), isDistinct), () => [443]),
  }),
});
const riskProfile = optional(nullable(oneOf(KERNEL_MCP_RISK_PROFILES)));
const installPlan = {
  source: either(
    exact({ registry: exact({ name: like(ID_FORMS.mcpRegistryName), version: like(ID_FORMS.mcpRegistryVersion) }) }),
    exact({
      npm: exact({
        name: where(text(214), isKernelMcpNpmName),
        version: defaulted(nullable(where(text(128), isKernelMcpExactVersion)), () => null),
      }),
    }),
    exact({ importDraft: exact({ draftId: mcpDraftId }) }),
  ),
  nodeId: mcpDeviceId,
  scope: mcpScope,
  egress: optional(egress),
  riskProfile,
  bin: optional(nullable(like(MCP_BIN))),
  env: optional(
    map(
      where(environmentName, name => !isMcpSecretName(name)),
      where(bytes(4_096, 0), value => value.length <= 1_024 && !/[\0\r\n]/.test(value)),
      64,
    ),
  ),
};

/** By route and method. A route that is not here takes no body. */
export const kernelMcpBodies = {
  configs: { POST: mcpConfigCreateBody },
  importCommit: { POST: importBody },
  configCredential: { PUT: exact({ value: credentialValue }) },
  configEnabled: { PUT: exact({ enabled: bool }) },
  trustCard: { POST: projectBody },
  renderPrompt: { POST: renderBody },
  approve: { POST: approvalBody },
  start: {
    POST: withoutNull(exact({ serverId: mcpServerId, projectId: optional(mcpProjectId), reason }), 'projectId'),
  },
  cancelFlow: { POST: emptyBody },
  revokeCredential: { POST: emptyBody },
  client: {
    PUT: exact({ issuer, clientId: like(/^[^\u0000-\u001f]{1,512}$/), clientSecret: optional(text(4_096)) }),
  },
  deviceAuthorize: { POST: exact({ serverId: mcpServerId, reason }) },
  sync: { POST: emptyBody },
  plan: { POST: exact(installPlan) },
  install: { POST: exact({ ...installPlan, planDigest: digest, confirmation: is('install') }) },
  uninstall: { POST: emptyBody },
  runtimeSettings: {
    PUT: where(exact({ egress: optional(egress), riskProfile }), body => Object.keys(body).length > 0),
  },
};
