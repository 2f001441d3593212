/**
 * What the assistant may do with a connector: the card on which a person decides that, and the permissions given.
 * `grantId`, `confirmationId`, `offeredTool` and `proposal` are assumed.
 */
import { credentialRef, mcpServerId } from '../../core-contracts/mcp/forms.ts';
import { kernelMcpBodies, mcpProjectId } from '../../core-contracts/mcp/kernelBodies.ts';
import {
  MCP_OUTBOUND_DATA_CLASSES,
  MCP_SIDE_EFFECT_CLASSES,
  MCP_TOOL_SCOPE_MAX,
  type McpSideEffectClass,
} from '../../core-contracts/mcp/values.ts';
import {
  either,
  exact,
  isRecord,
  list,
  nullable,
  optional,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  to,
  where,
} from '../../shared/reading/read.ts';
import { code, digest, int, is, like, object, oneOf, text, time } from '../../shared/reading/values.ts';
import { plainText, readRows, safeCode } from './forms.ts';

export const grantId = code(200);
export const confirmationId = code(200);
export const sideEffectClass = oneOf(MCP_SIDE_EFFECT_CLASSES);
export const toolName = text(512);

/** "none" says that there is nothing else. */
const classes = <T extends string>(read: Reader<T>): Reader<T[]> =>
  where(
    list(read, 64),
    of => new Set(of).size === of.length && (of.length === 1 || !(of as readonly string[]).includes('none')),
  );
export const sideEffects = classes(sideEffectClass);
const outboundDataClasses = classes(oneOf(MCP_OUTBOUND_DATA_CLASSES));

const offeredTool = record({
  name: toolName,
  title: orNull(plainText(200)),
  description: orNull(plainText(2_000)),
  /** What Core takes it for. */
  sideEffectClass: orNull(sideEffectClass),
  /** What Core found odd in its description, which the connector wrote itself. */
  descriptionFlags: or(readable(safeCode, { keep: 16 }), []),
});
/** Core adds what only it reads. A tool that does not read, or stands there twice, keeps nobody from allowing the others. */
const proposal = record({
  confirmationId,
  tools: readable(offeredTool, { look: 10_000, by: ({ name }) => name }),
  /** One that is new to this build can't be allowed here. */
  outboundDataClasses: or(readable(oneOf(MCP_OUTBOUND_DATA_CLASSES), { keep: 16 }), []),
});
export type KernelMcpOfferedTool = Read<typeof offeredTool>;
export type KernelMcpProposal = Read<typeof proposal>;

const statusCode = like(/^[a-z0-9_.:-]{1,80}$/);
const trustServerStatus = record({
  status: statusCode,
  reason: orNull(statusCode),
  httpStatus: orNull(int(100, 599)),
  missing: orNull(statusCode),
  tools: or(int(0, 100_000), 0),
});
export const readKernelMcpTrustServerStatus = orNull(trustServerStatus);

export interface KernelMcpStoredProposal {
  proposal: KernelMcpProposal;
  /** Among them `pending`. */
  state: string;
  grantId: string | null;
  serverStatus?: Read<typeof trustServerStatus>;
}

export function readKernelMcpStoredProposal(value: unknown): KernelMcpStoredProposal | null {
  if (!isRecord(value)) return null;
  const read = proposal(own(value, 'proposal'));
  const state = safeCode(own(value, 'state'));
  const grant = nullable(grantId)(own(value, 'grantId') ?? null);
  if (!read || !state || grant === undefined) return null;
  const serverStatus = trustServerStatus(own(value, 'serverStatus'));
  return { proposal: read, state, grantId: grant, ...(serverStatus && { serverStatus }) };
}

/** Only tools of the card that the person saw can be allowed. */
export function buildKernelMcpGrantApproval(
  { tools: offered }: { tools: readonly { name: string }[] },
  input: { tools: readonly unknown[]; outboundDataClasses?: readonly string[] },
) {
  const body = kernelMcpBodies.approve.POST(input);
  if (!body || (body.outboundDataClasses && !outboundDataClasses(body.outboundDataClasses))) return null;
  const names = body.tools.map(({ name }) => name);
  const isOffered = names.every(name => offered.some(tool => tool.name === name));
  return isOffered && new Set(names).size === names.length ? body : null;
}

const toolScope = either(
  list(exact({ name: text(128), toolVersion: digest }), MCP_TOOL_SCOPE_MAX, 1),
  exact({
    pattern: like(/^[A-Za-z0-9_.*-]{1,200}$/),
    versionPolicy: is('exact'),
    toolVersions: list(digest, MCP_TOOL_SCOPE_MAX, 1),
  }),
);

const toolClasses: Reader<Readonly<Record<string, McpSideEffectClass>>> = value => {
  if (!isRecord(value ?? {})) return undefined;
  const rows = Object.entries(value ?? {}).flatMap(([name, of]) => {
    const known = sideEffectClass(of);
    return known ? [[name, known] as const] : [];
  });
  return Object.fromEntries(rows);
};

const grant = to(
  exact({
    v: is(1),
    grantId,
    projectId: nullable(mcpProjectId),
    userId: mcpProjectId,
    server: exact({ serverId: mcpServerId, configDigest: digest, serverInfo: nullable(object) }),
    account: exact({ credentialRef: nullable(credentialRef), oauthSubject: nullable(text(300)) }),
    toolScope,
    dataScope: exact({ projectRoots: list(text(4_096), 256), outboundDataClasses }),
    sideEffects,
    grantedBy: mcpProjectId,
    grantedAt: time,
    revokedAt: nullable(time),
    toolClasses: optional(toolClasses),
  }),
  read =>
    read.revokedAt !== null && read.revokedAt < read.grantedAt
      ? undefined
      : { ...read, toolClasses: read.toolClasses ?? {} },
);
export type McpPermissionGrantV1 = Read<typeof grant>;
export const readKernelMcpGrant = orNull(grant);

export function readKernelMcpGrants(payload: unknown) {
  if (!isRecord(payload) || !Array.isArray(payload['grants'])) return null;
  const { rows, unreadable } = readRows(payload['grants'], grant);
  return { grants: rows, unreadable };
}
