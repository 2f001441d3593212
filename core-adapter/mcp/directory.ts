/** The connectors that a person can use, with what Core last heard of each. The page shows these facts and works out none of its own. */
import { credentialRef, mcpDeviceId, mcpServerId } from '../../core-contracts/mcp/forms.ts';
import { MCP_TOOL_SCOPE_MAX } from '../../core-contracts/mcp/values.ts';
import {
  exact,
  from,
  ifReads,
  isRecord,
  list,
  nullable,
  or,
  orNull,
  type Read,
  readable,
  record,
  where,
} from '../../shared/reading/read.ts';
import { bool, digest, https, id, int, is, like, oneOf, text, time } from '../../shared/reading/values.ts';
import { plainText, readRows, safeCode } from './forms.ts';
import { protocolVersion, readKernelMcpProtocolInfo } from './registry.ts';
import {
  commandArguments,
  executionSite,
  MCP_CONFIG_LIMITS,
  protocolRange,
  transport,
  unsupportedFields,
} from './serverConfig.ts';
import { grantId, sideEffectClass, sideEffects, toolName } from './trustCards.ts';

export const MCP_DEVICE_TOOLS_MAX = 2_000; // assumed

const scope = like(/^[!#-[\]-~]{1,200}$/);
const scopes = or(readable(scope, { keep: 64 }), []);
const oauthDetail = record({
  phase: safeCode,
  site: orNull(is('device')),
  why: orNull(like(/^[a-z0-9_]{1,64}$/)),
  issuer: orNull(https()),
  credentialRef: orNull(where(credentialRef, ref => ref.length <= 210)),
  scopes,
  accessExpiresAt: orNull(time),
  requestId: orNull(id('mcp_oauth_devreq')),
  requestedAt: orNull(time),
  expiresAt: orNull(time),
});
export const readKernelMcpOAuthDetail = orNull(oauthDetail);

const tool = record({
  name: text(200),
  toolVersion: digest,
  description: ifReads(plainText(2_000)),
  sideEffectClass: ifReads(sideEffectClass),
  classSource: ifReads(safeCode),
  riskTags: ifReads(readable(safeCode, { keep: 16 })),
  descriptionFlags: ifReads(readable(safeCode, { keep: 16 })),
});

const stateDetail = record({
  site: orNull(oneOf(['runner', 'core_cloud'])),
  deviceId: orNull(mcpDeviceId),
  reportedBy: orNull(oneOf(['device', 'desktop_oauth'])),
  reason: orNull(safeCode),
  process: orNull(safeCode),
  toolCount: orNull(int(0, MCP_DEVICE_TOOLS_MAX)),
  tools: or(readable(tool, { keep: MCP_DEVICE_TOOLS_MAX }), []),
  restarts: orNull(int(0, 100)),
  protocolVersion: orNull(protocolVersion),
  mode: orNull(oneOf(['stateless', 'handshake', 'legacy'])),
  missing: orNull(safeCode),
  /** Core sends either the state's code or a record. */
  oauth: orNull(safeCode),
  oauthDetail: from('oauth', readKernelMcpOAuthDetail),
  httpStatus: orNull(int(100, 599)),
  requiredScopes: scopes,
  persistent: or(bool, false),
});
/** A detail that is none reads as one that says nothing. */
const detail = or(stateDetail, Object.freeze(stateDetail({})!));
export type KernelMcpStateDetail = Read<typeof stateDetail>;

const tokens = nullable(int(0, 100_000_000));
const toolLoad = exact({
  loading: oneOf(['deferred', 'inline']),
  tools: int(0, 100_000),
  estimatedTokens: tokens,
  namesTokens: tokens,
});
export const readKernelMcpToolLoad = orNull(toolLoad);

const state = record({ serverId: mcpServerId, status: safeCode, detail, updatedAt: time });

/** Core adds facts to a row from time to time: those that are not named here are left out. */
const entry = where(
  record({
    serverId: mcpServerId,
    displayName: text(MCP_CONFIG_LIMITS.displayName),
    transport,
    url: nullable(text(MCP_CONFIG_LIMITS.url)),
    launch: nullable(record({ command: text(1_024), args: commandArguments, cwd: nullable(text(4_096)) })),
    executionSite,
    site: oneOf(['device', 'cloud']),
    protocolRange,
    unsupportedFields,
    /** What was last heard of it. */
    state: nullable(state),
    /** What the person allowed. */
    grant: nullable(exact({ grantId, tools: list(toolName, MCP_TOOL_SCOPE_MAX), sideEffects })),
    protocol: readKernelMcpProtocolInfo,
    toolLoad: readKernelMcpToolLoad,
  }),
  ({ serverId, site, executionSite: runs, state: last }) =>
    (site === 'device') === (runs.kind === 'runner') && (last === null || last.serverId === serverId),
);
export type KernelMcpDirectoryEntry = Read<typeof entry>;
export const readKernelMcpDirectoryEntry = orNull(entry);

export function readKernelMcpDirectory(payload: unknown) {
  if (!isRecord(payload) || !Array.isArray(payload['servers'])) return null;
  const { rows, unreadable } = readRows(payload['servers'], entry);
  return { servers: rows, unreadable };
}

/** Names a computer briefly. */
export const kernelMcpDeviceTail = (deviceId: unknown): string | null => mcpDeviceId(deviceId)?.slice(-6) ?? null;
