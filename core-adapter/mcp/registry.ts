/**
 * The public directory of connectors, as Core keeps it. Nobody checks what stands there: it is shown as plain text
 * only.
 * `KERNEL_MCP_REGISTRY_META_KEY` and `KERNEL_MCP_PROTOCOL_MODES` are assumed.
 */

import { environmentName } from '../../core-contracts/mcp/forms.ts';
import {
  isKernelMcpRegistryName,
  isMcpSecretName,
  KERNEL_MCP_REGISTRY_LIMITS,
  MCP_WORD,
} from '../../core-contracts/mcp/values.ts';
import {
  isRecord,
  type JsonRecord,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
} from '../../shared/reading/read.ts';
import { bool, count, int, like, oneOf, text, time } from '../../shared/reading/values.ts';
import { kernelMcpHttpsLink, kernelMcpPlainText, plainText, safeCode } from './forms.ts';

const LIMITS = KERNEL_MCP_REGISTRY_LIMITS;
/** Under these keys of `_meta` Core and the public registry add what they know. */
const KERNEL_MCP_REGISTRY_META_KEY = 'com.veskbrell.registry/mirror';
const KERNEL_MCP_REGISTRY_OFFICIAL_META_KEY = 'io.modelcontextprotocol.registry/official';

const word = like(MCP_WORD);
const link: Reader<string> = value => kernelMcpHttpsLink(value) ?? undefined;
export const protocolVersion = like(/^\d{4}-\d{2}-\d{2}$/);

export type KernelMcpInstallSupport =
  { kind: 'managed_npm' } | { kind: 'remote_url' } | { kind: 'unsupported'; type: string };

export function readKernelMcpInstallSupport(value: unknown): KernelMcpInstallSupport | null {
  if (value === 'managed_npm' || value === 'remote_url') return { kind: value };
  const type = typeof value === 'string' ? /^unsupported:([a-z0-9_-]{1,40})$/.exec(value)?.[1] : undefined;
  return type === undefined ? null : { kind: 'unsupported', type };
}

function variableOf(row: unknown) {
  const name = isRecord(row) ? environmentName(own(row, 'name')) : undefined;
  if (!isRecord(row) || name === undefined) return undefined;
  const { description, isRequired, required, isSecret, secret } = row;
  return {
    name,
    description: kernelMcpPlainText(description, LIMITS.envDescription),
    required: isRequired === true || required === true,
    secret: isSecret === true || secret === true || isMcpSecretName(name),
  };
}

function packageOf(row: unknown) {
  if (!isRecord(row)) return undefined;
  const registryType = word(own(row, 'registryType'));
  const identifier = kernelMcpPlainText(own(row, 'identifier'), LIMITS.identifier);
  if (registryType === undefined || identifier === null) return undefined;
  const sent = own(row, 'transport');
  const variables = own(row, 'environmentVariables') ?? own(row, 'envVars');
  return {
    registryType,
    identifier,
    version: kernelMcpPlainText(text(LIMITS.version)(own(row, 'version')), LIMITS.version),
    transport: orNull(word)(isRecord(sent) ? own(sent, 'type') : sent),
    envVars: readable(variableOf, { look: LIMITS.envVars })(variables) ?? [],
  };
}

function remoteOf(row: unknown) {
  if (!isRecord(row)) return undefined;
  const transport = word(own(row, 'type') ?? own(row, 'transport'));
  const url = link(own(row, 'url'));
  return transport === undefined || url === undefined ? undefined : { transport, url };
}

const repository = record({
  url: link,
  source: orNull(plainText(40)),
  subfolder: orNull(plainText(400)),
});

const metaOf = (of: JsonRecord, key: string): JsonRecord => {
  const all = own(of, '_meta');
  const meta = isRecord(all) ? own(all, key) : null;
  return isRecord(meta) ? meta : {};
};

export type KernelMcpRegistryEntry = NonNullable<ReturnType<typeof readKernelMcpRegistryEntry>>;

export function readKernelMcpRegistryEntry(value: unknown) {
  if (!isRecord(value)) return null;
  const inner = own(value, 'server');
  const server: JsonRecord = isRecord(inner) ? { ...inner, ...value } : value;
  const mirror = metaOf(server, KERNEL_MCP_REGISTRY_META_KEY);
  const official = metaOf(server, KERNEL_MCP_REGISTRY_OFFICIAL_META_KEY);
  const { name } = server;
  const version = kernelMcpPlainText(own(server, 'version'), LIMITS.version);
  const status = word(own(server, 'status') ?? own(official, 'status') ?? 'active');
  const installSupport = readKernelMcpInstallSupport(own(server, 'installSupport') ?? own(mirror, 'installSupport'));
  if (!isKernelMcpRegistryName(name) || version === null || installSupport === null) return null;
  if (status === undefined || status === 'deleted') return null;
  const known = (key: string) => own(server, key) ?? own(official, key);
  return {
    name,
    namespace: name.split('/', 1)[0]!,
    title: kernelMcpPlainText(own(server, 'title'), LIMITS.title),
    description: kernelMcpPlainText(own(server, 'description'), LIMITS.description),
    version,
    repository: orNull(repository)(own(server, 'repository')),
    packages: readable(packageOf, { look: LIMITS.packages })(own(server, 'packages')) ?? [],
    remotes: readable(remoteOf, { look: LIMITS.remotes })(own(server, 'remotes')) ?? [],
    status,
    publishedAt: orNull(time)(known('publishedAt')),
    updatedAt: orNull(time)(known('updatedAt')),
    isLatest: orNull(bool)(known('isLatest')),
    installSupport,
    /** It runs only inside another company's program. */
    hostBound: orNull(safeCode)(own(mirror, 'hostBound') ?? own(server, 'hostBound')),
  };
}

function isDeleted(row: unknown): boolean {
  if (!isRecord(row)) return false;
  return (own(row, 'status') ?? own(metaOf(row, KERNEL_MCP_REGISTRY_OFFICIAL_META_KEY), 'status')) === 'deleted';
}

export interface KernelMcpRegistryPage {
  servers: KernelMcpRegistryEntry[];
  nextCursor: string | null;
  /** Rows that could not be read. Deleted ones are not among them. */
  unreadable: number;
}

export function readKernelMcpRegistryPage(payload: unknown): KernelMcpRegistryPage | null {
  if (!isRecord(payload) || !Array.isArray(payload['servers'])) return null;
  const servers = new Map<string, KernelMcpRegistryEntry>();
  let unreadable = 0;
  for (const row of payload['servers'].slice(0, LIMITS.servers)) {
    const entry = readKernelMcpRegistryEntry(row);
    const key = entry && `${entry.name}@${entry.version}`;
    if (!entry || key === null) unreadable += isDeleted(row) ? 0 : 1;
    else if (!servers.has(key)) servers.set(key, entry);
  }
  const { metadata } = payload;
  const next = own(payload, 'nextCursor') ?? (isRecord(metadata) ? own(metadata, 'nextCursor') : null);
  return { servers: [...servers.values()], nextCursor: orNull(text(LIMITS.cursor))(next), unreadable };
}

export const readKernelMcpRegistryDetail = (payload: unknown): KernelMcpRegistryEntry | null =>
  isRecord(payload) && payload['ok'] !== false ? readKernelMcpRegistryEntry(own(payload, 'server')) : null;

const syncResult = record({
  ran: bool,
  stored: orNull(count),
  done: orNull(bool),
  reason: orNull(like(/^[a-z0-9_]{1,64}$/)),
});
export const readKernelMcpRegistrySyncResult = (payload: unknown): Read<typeof syncResult> | null =>
  isRecord(payload) && payload['ok'] === true ? (syncResult(own(payload, 'result')) ?? null) : null;

export function readKernelMcpRegistryStatus(payload: unknown) {
  if (!isRecord(payload)) return null;
  const { status, sync } = payload;
  const of = isRecord(status) ? status : isRecord(sync) ? sync : payload;
  const managed = own(payload, 'managedInstall') ?? own(of, 'managedInstall');
  return {
    lastSuccessAt: orNull(time)(own(of, 'lastSuccessAt')),
    lastFailureAt: orNull(time)(own(of, 'lastFailureAt')),
    lastFailureReason: orNull(safeCode)(own(of, 'lastFailureReason') ?? own(of, 'lastError')),
    entries: orNull(int(0, 10_000_000))(own(of, 'entries')),
    managedInstall: orNull(bool)(isRecord(managed) ? own(managed, 'available') : managed),
  };
}

export const KERNEL_MCP_PROTOCOL_MODES = ['handshake', 'legacy', 'stateless'] as const;
const capabilities = record({
  tools: or(bool, false),
  resources: or(bool, false),
  prompts: or(bool, false),
  listChanged: or(bool, false),
});

export function readKernelMcpProtocolInfo(value: unknown) {
  if (!isRecord(value)) return null;
  const version = orNull(protocolVersion)(own(value, 'version'));
  const mode = orNull(oneOf(KERNEL_MCP_PROTOCOL_MODES))(own(value, 'mode'));
  if (version === null && mode === null) return null;
  const info = own(value, 'serverInfo');
  const { name, version: release } = isRecord(info) ? info : {};
  const shownName = typeof release === 'string' ? kernelMcpPlainText(name, 200) : null;
  return {
    version,
    mode,
    /** Servers without a session are new to everybody. */
    experimental: own(value, 'experimental') === true || mode === 'stateless',
    capabilities: orNull(capabilities)(own(value, 'capabilities')),
    serverInfo: shownName === null ? null : { name: shownName, version: kernelMcpPlainText(release, 80) ?? '' },
  };
}

export function readKernelMcpClientSupport(payload: unknown) {
  if (!isRecord(payload)) return null;
  const support = own(payload, 'support');
  const of = isRecord(support) ? support : payload;
  const { handshake, legacySse, stateless, text: told } = of;
  const rows = (Array.isArray(handshake) ? handshake.slice(0, 8) : []).flatMap(version =>
    protocolVersion(version) === undefined ? [] : [{ version: String(version), mode: 'handshake', level: 'supported' }],
  );
  const legacy = protocolVersion(legacySse);
  if (legacy !== undefined) rows.push({ version: legacy, mode: 'legacy', level: 'read_only_compat' });
  const newest = isRecord(stateless) ? protocolVersion(own(stateless, 'version')) : undefined;
  if (isRecord(stateless) && newest !== undefined) {
    rows.push({ version: newest, mode: 'stateless', level: safeCode(own(stateless, 'status')) ?? 'experimental' });
  }
  const words = isRecord(told) ? told : {};
  const said = { zh: kernelMcpPlainText(own(words, 'zh'), 600), en: kernelMcpPlainText(own(words, 'en'), 600) };
  return rows.length === 0 && said.zh === null && said.en === null ? null : { rows, text: said, template: null };
}
