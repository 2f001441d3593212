/**
 * Words and limits of Core's catalog of connectors. Where Core has a list that only names things, any word of its form
 * is taken.
 * Assumed are the classes of data, the profiles of risk, the states of proposals, `MCP_SOURCE_MISSING`, the kinds,
 * sorts and limits of the registry, `KERNEL_MCP_MANAGED_ENV_LITERAL`, and the forms of a secret's name and of an egress
 * host.
 */
import { like } from '../../shared/reading/values.ts';
import { ID_FORMS } from '../ids.ts';
import { ASSISTANT_RUN_KERNEL_SIDE_EFFECT_CLASSES } from '../run-step-facts/kernel/kernelReadPlane.ts';

/** What a tool does to the world outside. These lists decide what may happen, so they are closed. */
export const MCP_SIDE_EFFECT_CLASSES = ASSISTANT_RUN_KERNEL_SIDE_EFFECT_CLASSES;
export type McpSideEffectClass = (typeof MCP_SIDE_EFFECT_CLASSES)[number];
/** What may leave for a server. */
export const MCP_OUTBOUND_DATA_CLASSES = ['none', 'public', 'personal', 'project_files', 'confidential'] as const;
export type McpOutboundDataClass = (typeof MCP_OUTBOUND_DATA_CLASSES)[number];
export const KERNEL_MCP_RISK_PROFILES = ['desktop_input'] as const;
/** How the file stands that a connector was imported from, as far as a person should know. */
export const MCP_SOURCE_CHANGED = 'source_changed';
export const MCP_SOURCE_MISSING = 'source_missing';
export const MCP_PROPOSAL_STATES = ['pending', 'approved', 'declined', 'expired'] as const;

export const KERNEL_MCP_REGISTRY_KINDS = ['managed_npm', 'remote_url'] as const;
export const KERNEL_MCP_REGISTRY_SORTS = ['updated', 'name'] as const;

export const KERNEL_MCP_REGISTRY_LIMITS = Object.freeze({
  url: 2_048,
  servers: 500,
  packages: 64,
  remotes: 64,
  envVars: 128,
  envDescription: 1_000,
  identifier: 512,
  version: 128,
  title: 200,
  description: 4_000,
  cursor: 1_024,
  query: 200,
  egressHosts: 32,
  egressPorts: 8,
  binCandidates: 32,
  launchArgs: 64,
  launchArg: 4_096,
});

export const KERNEL_MCP_CONFIG_CREATE_LIMITS = Object.freeze({
  displayName: 120,
  command: 4_096,
  arg: 4_096,
  args: 64,
  cwd: 4_096,
  url: 4_096,
  projectId: 512,
});

/** How many tools one permission names. */
export const MCP_TOOL_SCOPE_MAX = 512;

/** A literal of a server that Core installs: secrets go another way, and some names would change what runs. */
export const KERNEL_MCP_MANAGED_ENV_LITERAL = Object.freeze({
  reservedNames: ['PATH', 'HOME', 'SHELL', 'USER', 'TMPDIR', 'IFS', 'ENV', 'BASH_ENV', 'PYTHONPATH', 'PYTHONSTARTUP'],
  reservedPrefixes: ['NODE_', 'NPM_', 'LD_', 'DYLD_', 'VESK'],
  maxValueBytes: 1_024,
});

const SECRET_NAME =
  /(?:^|[_-])(?:token|secret|passw(?:or)?d|passphrase|api_?key|access_?key|private_?key|credentials?)$|^(?:authorization|cookie)$/i;
/** Whether a variable of this name holds a secret. */
export const isMcpSecretName = (name: string): boolean => SECRET_NAME.test(name);

export const isKernelMcpRegistryName = (value: unknown): value is string =>
  like(ID_FORMS.mcpRegistryName)(value) !== undefined;
const NPM_NAME = /^(?:@[a-z0-9~-][a-z0-9._~-]*\/)?[a-z0-9~-][a-z0-9._~-]*$/;
export const isKernelMcpNpmName = (value: unknown): value is string => like(NPM_NAME, 214)(value) !== undefined;
const EXACT_VERSION =
  /^(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)(?:-[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$/;
export const isKernelMcpExactVersion = (value: unknown): value is string =>
  like(EXACT_VERSION, 128)(value) !== undefined;
const EGRESS_HOST = /^(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z][a-z0-9-]{0,61}[a-z0-9]$/;
/** A name that a server may reach. Names of this network are none. */
export const isKernelMcpEgressHost = (value: unknown): value is string =>
  like(EGRESS_HOST, 253)(value) !== undefined && !/\.(?:localhost|local)$/.test(String(value));

export const MCP_BIN = /^[A-Za-z0-9@._/-]{1,214}$/;
/** Words such as `managed_npm` or `streamable-http`. */
export const MCP_WORD = /^[a-z0-9_-]{1,40}$/;
