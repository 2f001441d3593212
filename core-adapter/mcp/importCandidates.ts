/**
 * Connectors that other programs on a computer use: what can be taken over, what a person ticked, and what became of
 * it.
 * `DRAFTS_MAX`, `TEMPLATE_MAX` and `WARNINGS_MAX` are assumed.
 */
import {
  credentialRef,
  environmentName,
  mcpDeviceId,
  mcpEndpointId,
  mcpServerId,
} from '../../core-contracts/mcp/forms.ts';
import {
  kernelMcpBodies,
  MCP_IMPORT_SELECTIONS_MAX,
  type McpScope,
  mcpCandidateId,
  mcpDraftId,
} from '../../core-contracts/mcp/kernelBodies.ts';
import {
  exact,
  isRecord,
  list,
  nullable,
  optional,
  orNull,
  own,
  type Read,
  type Reader,
  to,
  where,
} from '../../shared/reading/read.ts';
import { bool, code, digest, int, is, like, object, oneOf, text, time } from '../../shared/reading/values.ts';
import { looksLikeSecret } from '../../shared/secretShapes.ts';
import { readRows, safeCode } from './forms.ts';
import { readKernelMcpManagedInstallOffer } from './managedInstall.ts';
import {
  credentialTarget,
  executionSite,
  MCP_CONFIG_LIMITS,
  serverConfig,
  transport,
  unsupportedFields,
} from './serverConfig.ts';

const DRAFTS_MAX = 10_000;
const TEMPLATE_MAX = 4_096;
const WARNINGS_MAX = 64;
const CREDENTIALS_MAX = MCP_CONFIG_LIMITS.credentialsPerDraft;

const format = oneOf(['claude_mcp_json', 'claude_user_json', 'codex_toml']);
const layer = oneOf(['project', 'user']);
const codexTrust = nullable(oneOf(['trusted', 'untrusted', 'unknown']));
const bindingId = nullable(like(/^local_root_[a-f0-9]{32}$/));
const label = text(400);

const importSource = where(
  exact({
    sourceId: code(200), // assumed
    format,
    layer,
    /** Names the file to the person. */
    label: where(label, name => !/^(?:\/|[A-Za-z]:[\\/])/.test(name)),
    bindingId,
    status: safeCode,
    fileSha256: nullable(digest),
    codexTrust,
    serverCount: int(0, DRAFTS_MAX),
    errorLine: nullable(int(1)),
    unboundLocalEntries: int(0, 100_000),
  }),
  source => {
    const isProject = source.layer === 'project';
    if (isProject !== (source.bindingId !== null)) return false;
    if ((source.codexTrust !== null) !== (source.format === 'codex_toml' && isProject)) return false;
    if (source.unboundLocalEntries > 0 && source.format !== 'claude_user_json') return false;
    return source.status === 'parse_error' || (source.status === 'ok') === (source.fileSha256 !== null);
  },
);
export type KernelMcpImportSource = Read<typeof importSource>;
export const readKernelMcpImportSource = orNull(importSource);

const credentialSource = oneOf([
  'var_ref',
  'bearer_token_env_var',
  'env_vars',
  'env_http_headers',
  'plaintext',
  'literal_header',
]);
const varNames = list(environmentName, 8);
const template = nullable(text(TEMPLATE_MAX, 0));

const PLACEHOLDER = /\$\{[^}]*\}/g;
const DEFAULTS = /\$\{[A-Za-z_][A-Za-z0-9_]*:-([^}]*)\}/g;
const NAMES = /\$\{([A-Za-z_][A-Za-z0-9_]*)(?::-[^}]*)?\}/g;

/** A template tells where a value comes from. It must never hold the value. */
function holdsNoSecret(source: string, of: string): boolean {
  if (source === 'literal_header') return !looksLikeSecret(of);
  return !looksLikeSecret(of.replace(PLACEHOLDER, ' ').replace(/^(?:Bearer|Basic|Token)\s+/, ''));
}

const credentialCandidate = where(
  exact({
    candidateId: mcpCandidateId,
    target: credentialTarget,
    source: credentialSource,
    varNames,
    template,
    secret: bool,
  }),
  ({ source, template: of, secret, varNames: names }) => {
    if ((source === 'plaintext') !== (of === null) || (source === 'plaintext' && !secret)) return false;
    if (of === null) return true;
    if ((source === 'literal_header' && secret) || !holdsNoSecret(source, of)) return false;
    const defaults = [...of.matchAll(DEFAULTS)].map(([, value = '']) => value);
    if (defaults.some(value => value !== '<redacted>' && (value.length > 64 || looksLikeSecret(value)))) return false;
    if (source === 'literal_header') return true;
    const used = [...new Set([...of.matchAll(NAMES)].map(([, name]) => name))];
    // A name that is used twice may stand there twice.
    return used.length > 0 && used.join() === [...new Set(names)].join();
  },
);
export type KernelMcpCredentialCandidate = Read<typeof credentialCandidate>;

const importCandidate = to(
  exact({
    draftId: mcpDraftId,
    nodeId: mcpDeviceId,
    source: exact({ format, layer, label, codexTrust }),
    name: text(200),
    serverId: mcpServerId,
    layer,
    claudeScope: nullable(oneOf(['project', 'user', 'local'])),
    bindingId,
    transport,
    enabledInSource: bool,
    /** Null exactly where Core says why it can't be taken over. */
    proposedConfig: nullable(serverConfig),
    notImportable: nullable(safeCode),
    defaultExecutionSite: nullable(executionSite),
    siteChoices: list(oneOf(['runner', 'cloud']), 2),
    commandLine: nullable(text(8_192, 0)),
    url: nullable(text(MCP_CONFIG_LIMITS.url, 0)),
    credentials: list(credentialCandidate, CREDENTIALS_MAX),
    warnings: list(exact({ code: safeCode, field: nullable(text(200, 0)) }), WARNINGS_MAX),
    unsupportedFields,
    priority: object,
    existing: nullable(exact({ endpointId: mcpEndpointId, state: oneOf(['same', 'source_changed']) })),
    managedInstallOffer: optional((value: unknown) =>
      value === null ? null : (readKernelMcpManagedInstallOffer(value) ?? undefined),
    ),
  }),
  ({ managedInstallOffer = null, ...draft }) =>
    (draft.proposedConfig === null) === (draft.notImportable !== null) ? { ...draft, managedInstallOffer } : undefined,
);
export type KernelMcpImportCandidate = Read<typeof importCandidate>;
export const readKernelMcpImportCandidate = orNull(importCandidate);

export interface KernelMcpImportCandidates {
  nodeId: string;
  scannedAt: string;
  sources: KernelMcpImportSource[];
  candidates: KernelMcpImportCandidate[];
  unreadable: number;
}

export function readKernelMcpImportCandidates(payload: unknown): KernelMcpImportCandidates | null {
  if (!isRecord(payload)) return null;
  const nodeId = mcpDeviceId(own(payload, 'nodeId'));
  const scannedAt = time(own(payload, 'scannedAt'));
  const { sources, candidates } = payload;
  if (nodeId === undefined || scannedAt === undefined || !Array.isArray(sources) || !Array.isArray(candidates)) {
    return null;
  }
  const files = readRows(sources, importSource);
  const drafts = readRows(candidates, importCandidate);
  const unreadable = files.unreadable + drafts.unreadable;
  return { nodeId, scannedAt, sources: files.rows, candidates: drafts.rows, unreadable };
}

export interface ImportSelection {
  draftId: string;
  scope: McpScope;
  executionSite?: 'default' | 'runner' | 'cloud';
  credentials?: Readonly<Record<string, 'keychain' | 'core' | 'skip'>>;
  replace?: boolean;
}

export function buildKernelMcpImportCommit(input: { nodeId: string; selections: readonly ImportSelection[] }) {
  const body = kernelMcpBodies.importCommit.POST(input);
  if (!body || new Set(body.selections.map(({ draftId }) => draftId)).size !== body.selections.length) return null;
  return {
    nodeId: body.nodeId,
    selections: body.selections.map(({ draftId, scope, executionSite: site, credentials, replace }) => ({
      draftId,
      scope,
      executionSite: site ?? 'default',
      credentials: credentials ?? {},
      replace: replace === true,
    })),
  };
}

const credentialTask = exact({
  candidateId: mcpCandidateId,
  ref: credentialRef,
  store: oneOf(['keychain', 'core']),
  target: credentialTarget,
  source: credentialSource,
  varNames,
  template,
});
export type KernelMcpCredentialTask = Read<typeof credentialTask>;

const rowsOf = <T>(row: Reader<T>) => list(row, MCP_IMPORT_SELECTIONS_MAX);
const commitResult = exact({
  ok: is(true),
  imported: rowsOf(
    exact({
      draftId: mcpDraftId,
      endpointId: mcpEndpointId,
      config: serverConfig,
      replaced: bool,
      credentialTasks: list(credentialTask, CREDENTIALS_MAX),
    }),
  ),
  refused: rowsOf(exact({ draftId: mcpDraftId, code: safeCode })),
});

/** All of it or nothing: half an answer would leave credentials behind. */
export function readKernelMcpImportCommitResult(payload: unknown) {
  const read = commitResult(payload);
  return read ? { imported: read.imported, refused: read.refused } : null;
}
