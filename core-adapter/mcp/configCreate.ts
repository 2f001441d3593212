/** A connector that a person types in. */
import { mcpEndpointId } from '../../core-contracts/mcp/forms.ts';
import { kernelMcpBodies, type McpScope } from '../../core-contracts/mcp/kernelBodies.ts';
import { exact, type Read } from '../../shared/reading/read.ts';
import { is } from '../../shared/reading/values.ts';
import { refusalDetails } from './forms.ts';
import { type McpServerConfigV1, serverConfig } from './serverConfig.ts';

/** A command line as a person writes it: quotes hold words together, also within one. A shell has no part in it. */
export const wordsOfCommand = (line: string): string[] =>
  [...line.matchAll(/(?:"[^"]*"|'[^']*'|\S)+/g)].map(([word]) =>
    word.replace(/"([^"]*)"|'([^']*)'/g, (_, double?: string, single?: string) => double ?? single ?? ''),
  );

type ConfigCreate = Read<(typeof kernelMcpBodies)['configs']['POST']>;

export interface ConfigCreateInput {
  serverId: string;
  displayName: string;
  scope: McpScope;
  server: Readonly<Record<string, unknown>>;
}

export function buildKernelMcpConfigCreate({
  serverId,
  displayName,
  scope,
  server,
}: ConfigCreateInput): ConfigCreate | null {
  const of = scope.kind === 'project' ? { kind: scope.kind, projectId: scope.projectId } : { kind: scope.kind };
  const { cwd } = server;
  const typed = server['kind'] === 'local_command' ? { ...server, cwd: cwd || null } : server;
  return kernelMcpBodies.configs.POST({ serverId, displayName, scope: of, server: typed }) ?? null;
}

/** The value of a key, sent once. */
export const buildKernelMcpCredentialWrite = (value: string): { value: string } | null =>
  kernelMcpBodies.configCredential.PUT({ value }) ?? null;

const created = exact({ ok: is(true), endpointId: mcpEndpointId, config: serverConfig });
export function readKernelMcpConfigCreateResult(
  payload: unknown,
): { endpointId: string; config: McpServerConfigV1 } | null {
  const read = created(payload);
  return read ? { endpointId: read.endpointId, config: read.config } : null;
}

export const KERNEL_MCP_CONFIG_CREATE_REFUSALS = [
  'config_invalid',
  'launcher_forbidden',
  'secret_in_args',
  'secret_in_url',
  'url_invalid',
  'url_userinfo',
  'local_url_needs_runner',
  'cloud_stdio_unsupported',
  'url_refused_by_guard',
  'device_not_found',
  'project_not_found',
  'already_exists',
  'limit_reached',
  'host_bound_proprietary',
  'cloud_https_only',
  'url_unresolvable',
  'url_non_public',
] as const;
export type KernelMcpConfigCreateRefusal = (typeof KERNEL_MCP_CONFIG_CREATE_REFUSALS)[number];

export function kernelMcpConfigCreateRefusalOf(payload: unknown): KernelMcpConfigCreateRefusal | null {
  const { refusal } = refusalDetails(payload);
  return KERNEL_MCP_CONFIG_CREATE_REFUSALS.find(code => code === refusal) ?? null;
}
