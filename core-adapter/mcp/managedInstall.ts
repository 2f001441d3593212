/**
 * Connectors that Core installs on a computer: what is asked for, the plan that a person confirms, and what became of
 * it.
 * `KERNEL_MCP_LOOPBACK_PORT_RANGE`, `installId` and `installPlan` are assumed.
 */
import { environmentName, mcpEndpointId, mcpServerId } from '../../core-contracts/mcp/forms.ts';
import { kernelMcpBodies } from '../../core-contracts/mcp/kernelBodies.ts';
import {
  isKernelMcpEgressHost,
  isKernelMcpExactVersion,
  isKernelMcpNpmName,
  isKernelMcpRegistryName,
  isMcpSecretName,
  KERNEL_MCP_MANAGED_ENV_LITERAL,
  KERNEL_MCP_REGISTRY_LIMITS,
  MCP_BIN,
} from '../../core-contracts/mcp/values.ts';
import {
  defaulted,
  exact,
  isRecord,
  list,
  nullable,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  to,
  variants,
  where,
} from '../../shared/reading/read.ts';
import { byteLength, code, digest, int, is, like, text } from '../../shared/reading/values.ts';
import { plainText, readRows, refusalDetails, safeCode } from './forms.ts';
import type { KernelMcpRegistryEntry } from './registry.ts';

const LIMITS = KERNEL_MCP_REGISTRY_LIMITS;
export const KERNEL_MCP_LOOPBACK_PORT_RANGE = Object.freeze({ min: 1_024, max: 65_535, count: 8 });

const isDistinct = (values: readonly unknown[]) => new Set(values).size === values.length;
const port = (min: number, max: number, many: number) => where(list(int(min, max), many, 1), isDistinct);
const loopback = KERNEL_MCP_LOOPBACK_PORT_RANGE;

export const egress = variants('mode', {
  denied: exact({ mode: is('denied') }),
  loopback: exact({ mode: is('loopback'), ports: port(loopback.min, loopback.max, loopback.count) }),
  proxy: exact({
    mode: is('proxy'),
    allow: where(
      list(
        where(text(253), host => isKernelMcpEgressHost(host)),
        LIMITS.egressHosts,
        1,
      ),
      isDistinct,
    ),
    ports: defaulted(port(1, 65_535, LIMITS.egressPorts), () => [443]),
  }),
});
export type KernelMcpEgress = Read<typeof egress>;
export const readKernelMcpEgress = orNull(egress);

const LOCAL_PORT = /^(?:127\.0\.0\.1|localhost|\[::1\]|本机):(\d{1,5})$/;

/** What a person typed into the field of hosts that a server may reach. `invalid` is what was not used of it. */
export function kernelMcpEgressFromText(input: string): { egress: KernelMcpEgress; invalid: string[] } {
  const parts = input
    .split(/[\s,，、]+/)
    .map(part => part.trim().toLowerCase())
    .filter(part => part !== '');
  const hosts: string[] = [];
  const local: [part: string, port: number][] = [];
  const invalid: string[] = [];
  for (const part of parts) {
    const number = Number(LOCAL_PORT.exec(part)?.[1] ?? -1);
    if (number >= loopback.min && number <= loopback.max) local.push([part, number]);
    else if (isKernelMcpEgressHost(part)) hosts.push(part);
    else invalid.push(part);
  }
  if (hosts.length > 0) {
    const wished = [...new Set(hosts)];
    const allow = wished.slice(0, LIMITS.egressHosts);
    invalid.push(...local.map(([part]) => part), ...wished.slice(LIMITS.egressHosts));
    return { egress: { mode: 'proxy', allow, ports: [443] }, invalid };
  }
  const ports = [...new Set(local.map(([, number]) => number))].slice(0, loopback.count);
  return { egress: ports.length > 0 ? { mode: 'loopback', ports } : { mode: 'denied' }, invalid };
}

/** The same, to be shown and typed over. */
export function kernelMcpEgressText(of: KernelMcpEgress): string {
  if (of.mode === 'denied') return '';
  return of.mode === 'proxy' ? of.allow.join(', ') : of.ports.map(number => `localhost:${number}`).join(', ');
}

export const KERNEL_MCP_MANAGED_ENV_LITERAL_ISSUES = [
  ...['name_invalid', 'name_secret', 'name_reserved', 'value_newline', 'value_too_long'],
] as readonly string[];

/** Why a value can't be given to a server as plain text; null when it can. */
export function kernelMcpManagedEnvLiteralIssue(name: unknown, value: unknown): string | null {
  const { reservedNames, reservedPrefixes, maxValueBytes } = KERNEL_MCP_MANAGED_ENV_LITERAL;
  const known = environmentName(name);
  if (known === undefined) return 'name_invalid';
  if (isMcpSecretName(known)) return 'name_secret';
  const upper = known.toUpperCase();
  if (reservedNames.includes(upper) || reservedPrefixes.some(prefix => upper.startsWith(prefix)))
    return 'name_reserved';
  if (typeof value !== 'string' || /[\0\r\n]/.test(value)) return 'value_newline';
  return byteLength(value) > maxValueBytes ? 'value_too_long' : null;
}

/** Which value Core refused, from its own sentence. */
export function kernelMcpEnvLiteralRefusal(message: unknown): { name: string; issue: string } | null {
  const found =
    typeof message === 'string'
      ? /Env ([A-Za-z_][A-Za-z0-9_]{0,127}) cannot be a literal of a managed server \(([a-z_]+)\)/.exec(message)
      : null;
  const [, name = '', issue = ''] = found ?? [];
  return KERNEL_MCP_MANAGED_ENV_LITERAL_ISSUES.includes(issue) ? { name, issue } : null;
}

/** A package as a person types it, such as `@club/archive@1.2.0`. */
export function parseKernelMcpNpmSpec(input: string): { name: string; version: string | null } | null {
  const typed = input.trim();
  const at = typed.lastIndexOf('@');
  const [name, version] = at > 0 ? [typed.slice(0, at), typed.slice(at + 1)] : [typed, ''];
  if (!isKernelMcpNpmName(name) || (version !== '' && !isKernelMcpExactVersion(version))) return null;
  return { name, version: version === '' ? null : version };
}

type InstallPlanRequest = NonNullable<ReturnType<(typeof kernelMcpBodies)['plan']['POST']>>;
export interface InstallPlanInput {
  source: unknown;
  nodeId: unknown;
  scope: unknown;
  egress?: unknown;
  riskProfile?: unknown;
  bin?: unknown;
  env?: unknown;
}

export function buildKernelMcpInstallPlanRequest(input: InstallPlanInput): InstallPlanRequest | null {
  const { source, nodeId, scope, egress: wished, riskProfile, bin, env } = input;
  if (env !== undefined && !isRecord(env)) return null;
  const npm = isRecord(source) ? own(source, 'npm') : null;
  const pairs = Object.entries(env ?? {});
  if (pairs.some(([name, value]) => kernelMcpManagedEnvLiteralIssue(name, value) !== null)) return null;
  return (
    kernelMcpBodies.plan.POST({
      source: isRecord(npm) ? { npm: { ...npm, version: own(npm, 'version') || null } } : source,
      nodeId,
      scope,
      ...(wished !== undefined && { egress: wished }),
      ...(riskProfile !== undefined && { riskProfile }),
      ...(bin !== undefined && { bin }),
      ...(env !== undefined && pairs.length !== 0 && { env }),
    }) ?? null
  );
}

/** The one confirmation of the card: Core installs only the plan that was shown. */
export function buildKernelMcpInstallRequest(input: InstallPlanInput & { planDigest: string }) {
  const plan = buildKernelMcpInstallPlanRequest(input);
  const { planDigest } = input;
  return plan && (kernelMcpBodies.install.POST({ ...plan, planDigest, confirmation: 'install' }) ?? null);
}

const npmName = where(text(214), isKernelMcpNpmName);
const exactVersion = where(text(128), isKernelMcpExactVersion);
const npm = record({ name: npmName, version: exactVersion });
const installId = code(200);

/** What a person has to see before something runs on their computer: what can't be shown as it is makes the plan unreadable. */
const installPlan = record({
  planDigest: digest,
  npm: record({ name: npmName, version: exactVersion, integrity: orNull(text(200)) }),
  command: orNull(plainText(1_024)),
  egress: defaulted(nullable(egress), () => null),
  envNames: defaulted(list(environmentName, 256), () => []),
  depCount: orNull(int(0, 100_000)),
});
export type KernelMcpInstallPlan = Read<typeof installPlan>;
/** Core answers the plan itself, or holds it under `plan`. */
export const readKernelMcpInstallPlan = (value: unknown): KernelMcpInstallPlan | null =>
  installPlan(isRecord(value) ? (own(value, 'plan') ?? value) : value) ?? null;

export function readKernelMcpInstallStarted(payload: unknown) {
  const { ok, state, installId: id, plan } = isRecord(payload) ? payload : {};
  const read = { installId: installId(id), plan: readKernelMcpInstallPlan(plan) };
  if (ok !== true || state !== 'installing' || read.installId === undefined || read.plan === null) return null;
  return { installId: read.installId, plan: read.plan };
}

/** Why Core did not install, the programs of the package among which it wants a choice, and the plan that has changed. */
export function kernelMcpInstallRefusalDetails(payload: unknown) {
  const { refusal, bins, plan } = refusalDetails(payload);
  return {
    refusal: orNull(safeCode)(refusal),
    bins: readable(like(MCP_BIN), { keep: LIMITS.binCandidates })(bins) ?? [],
    plan: readKernelMcpInstallPlan(plan),
  };
}

export interface KernelMcpInstall {
  installId: string;
  /** Among them `installing`, `installed` and `failed`. */
  state: string;
  package: { name: string; version: string; integrity: null };
  registryName: string | null;
  serverId: string | null;
  endpointId: string | null;
  failure: { code: string } | null;
  record: { lockSha256: string; depCount: number; skippedInstallScripts: number; nativeAddons: number } | null;
  /** A newer one. */
  latestVersion: string | null;
}

const managed: Reader<KernelMcpInstall> = to(
  exact({ installId, state: safeCode, npm, latestVersion: nullable(text(undefined, 0)) }),
  ({ installId: id, state, npm: of, latestVersion: latest }) => ({
    installId: id,
    state,
    package: { ...of, integrity: null },
    registryName: null,
    serverId: null,
    endpointId: null,
    failure: null,
    record: null,
    latestVersion: isKernelMcpExactVersion(latest) && latest !== of.version ? latest : null,
  }),
);
/** The installation behind a configuration. */
export const readKernelMcpManaged = orNull(managed);

const amount = int(0, 100_000);
const listEntry: Reader<KernelMcpInstall> = to(
  exact({
    installId,
    serverId: mcpServerId,
    state: safeCode,
    npm,
    registryName: nullable(where(text(), isKernelMcpRegistryName)),
    endpointId: nullable(mcpEndpointId),
    failureCode: nullable(safeCode),
    record: nullable(
      record({ lockSha256: digest, depCount: amount, skippedInstallScripts: amount, nativeAddons: amount }),
    ),
  }),
  ({ npm: of, failureCode, ...rest }) => ({
    ...rest,
    package: { ...of, integrity: null },
    failure: failureCode === null ? null : { code: failureCode },
    latestVersion: null,
  }),
);
export const readKernelMcpInstallListEntry = orNull(listEntry);

export function readKernelMcpInstallList(payload: unknown) {
  if (!isRecord(payload) || !Array.isArray(payload['installs'])) return null;
  const { rows, unreadable } = readRows(payload['installs'].slice(0, 500), listEntry);
  return { installs: rows, unreadable };
}

/** A server of another program that Core could install by itself. */
export const managedInstallOffer = record({
  npm: record({ name: npmName, version: defaulted(nullable(text(64, 0)), () => null) }),
  args: defaulted(list(text(LIMITS.launchArg, 0), LIMITS.launchArgs), () => []),
});
export const readKernelMcpManagedInstallOffer = orNull(managedInstallOffer);

export type KernelMcpDiscoveryState =
  'not_installed' | 'installing' | 'installed' | 'enabled' | 'host_bound' | 'outdated' | 'unsupported';

export interface InstallFact {
  install: KernelMcpInstall;
  hostBound: boolean;
  /** The assistant may use it. */
  granted: boolean;
}

/** How a server of the directory stands on the person's computers. */
export function kernelMcpDiscoveryStateOf(
  entry: KernelMcpRegistryEntry,
  { installs }: { installs: readonly InstallFact[] },
): { state: KernelMcpDiscoveryState; installed: KernelMcpInstall | null } {
  if (entry.hostBound !== null) return { state: 'host_bound', installed: null };
  const npmPackage = entry.packages.find(({ registryType }) => registryType === 'npm');
  const found = installs.find(
    ({ install }) => install.registryName === entry.name || install.package.name === npmPackage?.identifier,
  );
  if (!found) {
    return { state: entry.installSupport.kind === 'unsupported' ? 'unsupported' : 'not_installed', installed: null };
  }
  const { install } = found;
  const told = entry.isLatest === false ? null : (npmPackage?.version ?? entry.version);
  const latest = install.latestVersion ?? (isKernelMcpExactVersion(told) ? told : null);
  const isOutdated = install.state === 'installed' && latest !== null && latest !== install.package.version;
  const state = found.hostBound
    ? 'host_bound'
    : install.state === 'installing'
      ? 'installing'
      : isOutdated
        ? 'outdated'
        : install.state === 'failed'
          ? 'not_installed'
          : found.granted
            ? 'enabled'
            : 'installed';
  return { state, installed: install };
}
