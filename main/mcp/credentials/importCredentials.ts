/**
 * Moves credentials that other programs on this computer know to where a connector finds them. Core tells which and where
 * to; the values are found here, and go to the keychain or to Core without anybody else seeing them.
 */
import { join, resolve } from 'node:path';
import {
  coreCredentialRef,
  credentialValue,
  environmentName,
  headerName,
  keychainCredentialRef,
  mcpEndpointId,
} from '../../../core-contracts/mcp/forms.ts';
import { isReasonCode } from '../../../shared/jsonRpc.ts';
import { or, orNull, own, type Read, readable, record, variants, where } from '../../../shared/reading/read.ts';
import { id, is, object, oneOf, text } from '../../../shared/reading/values.ts';
import type { ImportedCredential } from '../../../window-contract/requests/runner/connectorSignIn.ts';
import { readRegular } from '../../shared/files/readRegular.ts';

const MAX_TASKS = 64;
const MIB = 1024 * 1024;
const USER_FILE = '~/.claude.json';

const bindingId = id('local_root');

/** Where the Runner found the server. */
const origin = where(
  record({
    format: oneOf(['claude_mcp_json', 'claude_user_json', 'codex_toml']),
    label: text(400),
    serverName: text(200),
    claudeScope: orNull(oneOf(['project', 'user', 'local'])),
    bindingId: orNull(bindingId),
  }),
  ({ format, label }) =>
    format === 'codex_toml' ||
    (format === 'claude_user_json' ? label === USER_FILE : /^local_root_[0-9a-f]{32}:\.mcp\.json$/.test(label)),
);

const readTask = where(
  record({
    endpointId: mcpEndpointId,
    ref: text(),
    store: oneOf(['keychain', 'core']),
    target: variants('kind', {
      env: record({ kind: is('env'), name: environmentName }),
      header: record({ kind: is('header'), name: headerName }),
    }),
    source: oneOf(['var_ref', 'bearer_token_env_var', 'env_vars', 'env_http_headers', 'plaintext', 'literal_header']),
    varNames: or(readable(environmentName, { keep: 8 }), [] as string[]),
    /** Holds the names of variables, or a text that is no secret. */
    template: orNull(text(1_024, 0)),
    origin: orNull(origin),
  }),
  ({ store, ref }) => (store === 'keychain' ? keychainCredentialRef : coreCredentialRef)(ref) !== undefined,
);
export type DeviceMcpImportCredentialTask = Read<typeof readTask>;
export const readDeviceMcpImportCredentialTask = orNull(readTask);

export interface CredentialPut {
  ok: boolean;
  code: string | null;
  /** Core did not answer. */
  unreachable?: true;
}

export interface ImportCredentialDeps {
  /** One variable of the environment that the application was started with. */
  env(name: string): string | null;
  homeDir: string;
  /** The folder that is bound on this computer. */
  rootPath(bindingId: string): string | null;
  /** Null without a keychain that can be written. */
  keychainWrite: ((reference: string, value: string) => Promise<unknown>) | null;
  coreWrite(endpointId: string, ref: string, value: string): Promise<CredentialPut>;
}

/** What the Runner writes in the place of a default that looked like a secret. */
const HIDDEN_DEFAULT = '<redacted>';

/** `${NAME}` and `${NAME:-default}`; null when a variable is missing. */
export function expandDeviceMcpTemplate(template: string, env: ImportCredentialDeps['env']): string | null {
  let isWhole = true;
  const expanded = template.replace(
    /\$\{([A-Za-z_]\w*)(?::-([^}]*))?\}/g,
    (_all, name: string, otherwise: string | undefined) => {
      const value = env(name);
      if (value) return value;
      if (otherwise !== undefined && otherwise !== HIDDEN_DEFAULT) return otherwise;
      isWhole = false;
      return '';
    },
  );
  return isWhole ? expanded : null;
}

async function jsonOf(path: string, maxBytes: number) {
  const read = await readRegular(path, maxBytes);
  try {
    return read.state === 'found' ? (object(JSON.parse(read.bytes.toString('utf8'))) ?? null) : null;
  } catch {
    return null;
  }
}

const inside = (holder: unknown, ...keys: string[]) =>
  keys.reduce<unknown>((found, key) => own(object(found) ?? {}, key), holder);

/** The value itself, where the other program keeps it in the clear. */
async function plaintextFromSource(
  { origin: from, target }: DeviceMcpImportCredentialTask,
  { homeDir, rootPath }: ImportCredentialDeps,
): Promise<string | null> {
  if (!from || from.format === 'codex_toml') return null;
  const { format, label, claudeScope, serverName, bindingId: binding } = from;
  const folder = binding === null ? null : rootPath(binding);
  let servers: unknown;
  if (format === 'claude_mcp_json') {
    if (folder === null || label !== `${binding}:.mcp.json`) return null;
    servers = inside(await jsonOf(join(folder, '.mcp.json'), MIB), 'mcpServers');
  } else {
    const told = await jsonOf(join(homeDir, '.claude.json'), 32 * MIB);
    if (claudeScope !== 'local') servers = inside(told, 'mcpServers');
    else if (folder !== null) {
      const projects = inside(told, 'projects');
      servers = inside(inside(projects, folder) ?? inside(projects, resolve(folder)), 'mcpServers');
    }
  }
  const value = inside(servers, serverName, target.kind === 'env' ? 'env' : 'headers', target.name);
  return typeof value === 'string' && !value.includes('${') ? value : null;
}

export async function resolveDeviceMcpImportCredentialValue(
  task: DeviceMcpImportCredentialTask,
  deps: ImportCredentialDeps,
): Promise<string | null> {
  const { source, template } = task;
  const found =
    source === 'plaintext'
      ? await plaintextFromSource(task, deps)
      : source === 'literal_header' || template === null
        ? template
        : expandDeviceMcpTemplate(template, deps.env);
  return credentialValue(found) ?? null;
}

const codeIn = (from: unknown) => {
  const code = inside(from, 'code');
  return isReasonCode(code) ? { code } : {};
};

async function store(
  task: DeviceMcpImportCredentialTask,
  deps: ImportCredentialDeps,
): Promise<Pick<ImportedCredential, 'outcome' | 'code'>> {
  const { ref, endpointId } = task;
  const value = await resolveDeviceMcpImportCredentialValue(task, deps);
  if (value === null) return { outcome: 'value_unavailable' };
  const isForKeychain = task.store === 'keychain';
  try {
    if (isForKeychain) {
      if (!deps.keychainWrite) return { outcome: 'keychain_unavailable' };
      await deps.keychainWrite(ref, value);
      return { outcome: 'stored' };
    }
    const answer = await deps.coreWrite(endpointId, ref, value);
    if (answer.ok) return { outcome: 'stored' };
    return { outcome: answer.unreachable ? 'core_unavailable' : 'core_refused', ...codeIn(answer) };
  } catch (error) {
    return { outcome: isForKeychain ? 'keychain_unavailable' : 'core_unavailable', ...codeIn(error) };
  }
}

/** One after the other: each value is gone before the next one is looked for. */
export async function storeDeviceMcpImportCredentials(
  tasks: unknown,
  deps: ImportCredentialDeps,
): Promise<ImportedCredential[]> {
  const results: ImportedCredential[] = [];
  for (const given of Array.isArray(tasks) ? tasks.slice(0, MAX_TASKS) : []) {
    const task = readDeviceMcpImportCredentialTask(given);
    if (task) results.push({ ref: task.ref, store: task.store, ...(await store(task, deps)) });
    else {
      results.push({
        ref: text(220, 0)(inside(given, 'ref')) ?? 'unknown',
        store: inside(given, 'store') === 'core' ? 'core' : 'keychain',
        outcome: 'task_invalid',
      });
    }
  }
  return results;
}
