/**
 * The connectors that Core keeps for a person: what each is, where it runs, and which credentials it needs. Never their
 * values.
 * `MCP_CONFIG_LIMITS` and `DISALLOWED_LAUNCHERS` are assumed.
 */
import {
  credentialRef,
  environmentName,
  headerName,
  mcpDeviceId,
  mcpEndpointId,
  mcpHostIsLocal,
  mcpServerId,
} from '../../core-contracts/mcp/forms.ts';
import { mcpScope } from '../../core-contracts/mcp/kernelBodies.ts';
import { isMcpSecretName, KERNEL_MCP_RISK_PROFILES } from '../../core-contracts/mcp/values.ts';
import {
  exact,
  isRecord,
  list,
  map,
  nullable,
  optional,
  orNull,
  own,
  type Read,
  to,
  variants,
  where,
} from '../../shared/reading/read.ts';
import { bool, digest, int, is, object, oneOf, text, time } from '../../shared/reading/values.ts';
import { readRows, safeCode } from './forms.ts';
import { egress, readKernelMcpManaged } from './managedInstall.ts';
import { protocolVersion } from './registry.ts';

export const MCP_CONFIG_LIMITS = Object.freeze({
  displayName: 200,
  args: 64,
  arg: 4_096,
  envRefs: 64,
  headerRefs: 64,
  url: 4_096,
  unsupportedFields: 64,
  credentialsPerDraft: 64,
});
const LIMITS = MCP_CONFIG_LIMITS;

export const executionSite = variants('kind', {
  runner: exact({ kind: is('runner'), deviceId: mcpDeviceId }),
  cloud_isolated: exact({ kind: is('cloud_isolated') }),
});
export const transport = oneOf(['stdio', 'streamable_http', 'legacy_sse']);
export const credentialTarget = variants('kind', {
  env: exact({ kind: is('env'), name: environmentName }),
  header: exact({ kind: is('header'), name: headerName }),
});
export type McpCredentialTarget = Read<typeof credentialTarget>;
export const protocolRange = exact({ min: protocolVersion, max: protocolVersion });
export const unsupportedFields = list(text(200), LIMITS.unsupportedFields);
export const commandArguments = list(text(LIMITS.arg, 0), LIMITS.args);
const url = where(text(LIMITS.url), value => URL.canParse(value));

/** Programs that run whatever they are given. */
const DISALLOWED_LAUNCHERS: readonly string[] = [
  ...['sh', 'bash', 'zsh', 'dash', 'ksh', 'fish', 'csh', 'tcsh', 'cmd', 'cmd.exe', 'powershell', 'powershell.exe'],
  ...['pwsh', 'pwsh.exe', 'osascript', 'wscript', 'wscript.exe', 'cscript', 'cscript.exe', 'mshta', 'mshta.exe'],
];

const shape = exact({
  v: is(1),
  serverId: mcpServerId,
  displayName: text(LIMITS.displayName),
  scope: mcpScope,
  transport,
  executionSite,
  /** Where it was imported from; null for one that was made here. */
  origin: nullable(exact({ format: safeCode, path: text(4_096), sha256: digest })),
  protocolRange,
  /** Another digest is another server: it has to be allowed anew. */
  configDigest: digest,
  unsupportedFields,
  launch: optional(
    exact({
      command: text(1_024),
      args: commandArguments,
      cwd: nullable(text(4_096)),
      envRefs: map(
        environmentName,
        variants('kind', {
          credential: exact({ kind: is('credential'), ref: credentialRef }),
          literal: exact({ kind: is('literal'), value: text(1_024, 0) }),
        }),
        LIMITS.envRefs,
      ),
    }),
  ),
  url: optional(url),
  headerRefs: optional(map(headerName, credentialRef, LIMITS.headerRefs)),
  egress: optional(egress),
  riskProfile: optional(oneOf(KERNEL_MCP_RISK_PROFILES)),
});
export type McpServerConfigV1 = Read<typeof shape>;

/** The first rule that a configuration breaks, by its code. */
export function kernelMcpServerConfigIssue(config: McpServerConfigV1): string | null {
  const { transport: by, launch, url: address, headerRefs, protocolRange: range, executionSite: site } = config;
  if (by === 'stdio' && (!launch || address !== undefined || headerRefs)) return 'stdio_shape';
  if (by !== 'stdio' && (address === undefined || launch)) return 'http_shape';
  if (range.min > range.max) return 'protocol_range';
  if (by === 'legacy_sse' && range.min !== '2024-11-05') return 'legacy_sse_range';
  if (launch) {
    const launcher = launch.command.split(/[/\\]/).at(-1)!.toLowerCase();
    if (DISALLOWED_LAUNCHERS.includes(launcher)) return 'disallowed_launcher';
    const literals = Object.entries(launch.envRefs).filter(([, { kind }]) => kind === 'literal');
    if (literals.some(([name]) => isMcpSecretName(name))) return 'secret_literal';
  }
  if (address) {
    if (!URL.canParse(address)) return 'url_invalid';
    const { protocol, username, password, hostname } = new URL(address);
    if (protocol !== 'https:' && protocol !== 'http:') return 'url_scheme';
    if (username !== '' || password !== '') return 'url_userinfo';
    const isHere = site.kind === 'runner';
    if (mcpHostIsLocal(hostname) && !isHere) return 'local_needs_runner';
    if (!mcpHostIsLocal(hostname) && protocol === 'http:' && !isHere) return 'public_https';
  }
  const { unsupportedFields: fields } = config;
  return new Set(fields).size === fields.length ? null : 'unsupported_fields_unique';
}

export const serverConfig = where(
  shape,
  config =>
    (config.egress === undefined || config.transport === 'stdio') && kernelMcpServerConfigIssue(config) === null,
);
export const readKernelMcpServerConfig = orNull(serverConfig);

const credentialRow = exact({
  ref: credentialRef,
  target: credentialTarget,
  store: oneOf(['keychain', 'core']),
  /** Null where Core can't know. */
  configured: nullable(bool),
});

const entryShape = exact({
  endpointId: mcpEndpointId,
  config: serverConfig,
  layer: oneOf(['veskbrell', 'user', 'project']),
  lifecycle: oneOf(['active', 'disabled']),
  /** How the file stands that it was imported from. */
  sourceState: safeCode,
  credentials: list(credentialRow, LIMITS.envRefs + LIMITS.headerRefs),
  skippedCredentials: list(credentialTarget, LIMITS.credentialsPerDraft),
  priority: object,
  importedFromNodeId: nullable(mcpDeviceId),
  createdAt: time,
  updatedAt: time,
  managed: optional((value: unknown) => (value === null ? null : (readKernelMcpManaged(value) ?? undefined))),
});

const configEntry = to(entryShape, ({ managed, ...entry }) => {
  const { layer, sourceState, config } = entry;
  const isOwn = layer === 'veskbrell';
  if (isOwn !== (config.origin === null)) return undefined;
  if (isOwn ? sourceState !== 'none' : layer !== config.scope.kind) return undefined;
  return { ...entry, managedInstall: managed ?? null };
});
export type McpConfigListEntryV1 = Read<typeof configEntry>;
export const readKernelMcpConfigEntry = orNull(configEntry);

const scanDevice = exact({ nodeId: mcpDeviceId, scannedAt: time, drafts: int(0, 100_000) });

export function readKernelMcpConfigList(payload: unknown) {
  if (!isRecord(payload) || !Array.isArray(payload['configs'])) return null;
  const { rows, unreadable } = readRows(payload['configs'], configEntry);
  const devices = own(payload, 'devices');
  return { configs: rows, devices: readRows(Array.isArray(devices) ? devices : [], scanDevice).rows, unreadable };
}
