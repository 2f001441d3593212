/**
 * The skills that Core knows: its own, those that it keeps for a person, and those in folders of their computers.
 * `KERNEL_SKILL_LIMITS` and `KERNEL_SKILL_ROOTS` are assumed.
 */
import { mcpDeviceId } from '../../core-contracts/mcp/forms.ts';
import { KERNEL_SKILL_WRITE_LIMITS, skillName } from '../../core-contracts/mcp/skillRoutes.ts';
import { exact, isRecord, list, nullable, orNull, own, type Read, variants, where } from '../../shared/reading/read.ts';
import { bool, digest, is, object, oneOf, text, time } from '../../shared/reading/values.ts';
import { readRows, refusalDetails, safeCode } from './forms.ts';

export const KERNEL_SKILL_LIMITS = Object.freeze({
  description: 1_024,
  path: 1_000,
  compatibility: 500,
  requires: 64,
  requireName: 200,
  unsupportedFields: 32,
  allowedTools: 64,
  issues: 32,
  missing: 200,
});
const LIMITS = KERNEL_SKILL_LIMITS;

/** Of two skills with one name the one that stands first here wins. */
const KERNEL_SKILL_ROOTS: readonly string[] = [
  ...['project_agents', 'project_claude', 'home_agents', 'home_claude', 'app_support', 'user', 'builtin'],
];
/** Roots that are new to this build stand between the known ones and what is built in. */
export function kernelSkillRootRank(root: string): number {
  const at = KERNEL_SKILL_ROOTS.indexOf(root);
  return at < 0 ? KERNEL_SKILL_ROOTS.length - 1.5 : at;
}
const isKnownRoot = (root: string) => KERNEL_SKILL_ROOTS.includes(root);

const requireList = list(text(LIMITS.requireName), LIMITS.requires);
export const readRequireList = orNull(requireList);

const skillRecord = where(
  exact({
    v: is(1),
    name: skillName,
    description: text(LIMITS.description, 0),
    digest,
    origin: safeCode,
    root: safeCode,
    /** Where it lies, as `~/…` or below a bound folder. */
    path: text(LIMITS.path, 0),
    deviceId: nullable(mcpDeviceId),
    license: nullable(text(200, 0)),
    compatibility: nullable(text(LIMITS.compatibility, 0)),
    requires: exact({ bins: requireList, python: requireList, node: requireList }),
    unsupportedFields: list(text(120), LIMITS.unsupportedFields),
    allowedToolsHint: list(text(200), LIMITS.allowedTools),
    validation: exact({ result: oneOf(['valid', 'invalid']), issues: list(safeCode, LIMITS.issues) }),
    /** One of the same name that is used in its place. */
    shadowedBy: nullable(exact({ root: safeCode, digest })),
  }),
  ({ origin, root, validation, shadowedBy, digest: mine }) => {
    if ((origin === 'builtin') !== (root === 'builtin')) return false;
    if ((validation.result === 'valid') !== (validation.issues.length === 0)) return false;
    if (!shadowedBy) return true;
    const isAbove = kernelSkillRootRank(shadowedBy.root) < kernelSkillRootRank(root);
    return shadowedBy.digest !== mine && (isAbove || !isKnownRoot(root) || !isKnownRoot(shadowedBy.root));
  },
);
export type KernelSkillRecord = Read<typeof skillRecord>;
export const readKernelSkillRecord = orNull(skillRecord);

const readiness = where(
  exact({
    v: is(1),
    skill: object,
    deviceId: nullable(mcpDeviceId),
    state: safeCode,
    missing: list(exact({ kind: safeCode, name: text(LIMITS.requireName) }), LIMITS.missing),
    checkedAt: time,
  }),
  ({ state, missing }) =>
    (state === 'missing_deps') === missing.length > 0 &&
    new Set(missing.map(({ kind, name }) => `${kind} ${name}`)).size === missing.length,
);
export const readKernelSkillReadiness = orNull(readiness);

const entry = where(
  exact({
    record: skillRecord,
    states: list(safeCode, 32),
    readiness: nullable(readiness),
    enabled: bool,
    location: variants('kind', {
      core: exact({ kind: is('core') }),
      device: exact({ kind: is('device'), deviceId: mcpDeviceId }),
    }),
    editable: bool,
  }),
  ({ states }) => {
    const has = (state: string) => states.includes(state);
    if (new Set(states).size !== states.length) return false;
    return (!has('enabled') || has('installed')) && !(has('device_runnable') && has('deps_not_ready'));
  },
);
export type KernelSkillEntry = Read<typeof entry>;
export const readKernelSkillEntry = orNull(entry);

const deviceScan = exact({
  nodeId: text(200),
  scannedAt: time,
  issues: list(exact({ code: safeCode, label: text(400, 0) }), KERNEL_SKILL_WRITE_LIMITS.inventoryIssues),
});
export const readDeviceScan = orNull(deviceScan);

export interface KernelSkillList {
  skills: KernelSkillEntry[];
  devices: Read<typeof deviceScan>[];
  /** Rows that could not be read. */
  dropped: number;
}

export function readKernelSkillList(payload: unknown): KernelSkillList | null {
  if (!isRecord(payload) || payload['ok'] !== true || !Array.isArray(payload['skills'])) return null;
  const skills = readRows(payload['skills'], entry);
  const scans = own(payload, 'devices');
  const devices = readRows(Array.isArray(scans) ? scans : [], deviceScan);
  return { skills: skills.rows, devices: devices.rows, dropped: skills.unreadable + devices.unreadable };
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);
export const sortKernelSkillEntries = (entries: readonly KernelSkillEntry[]): KernelSkillEntry[] =>
  entries.toSorted(
    ({ record: a }, { record: b }) =>
      kernelSkillRootRank(a.root) - kernelSkillRootRank(b.root) || compare(a.name, b.name) || compare(a.path, b.path),
  );

export type KernelSkillPathLabel =
  | { kind: 'home'; directory: string }
  /** `topLevel`: it lies where the folder's own skills do, not in one of its subfolders. */
  | { kind: 'bound'; rootId: string; directory: string; topLevel: boolean };

/** Where a skill of a computer lies, by the label that Core shows for it. */
export function parseKernelSkillPathLabel(label: unknown, name: string): KernelSkillPathLabel | null {
  if (typeof label !== 'string' || /[\u0000-\u001f\\]/.test(label) || label.split(/[/:]/).includes('..')) return null;
  if (label.startsWith('~/')) {
    const directory = label.slice(2);
    const roots = ['.agents/skills/', '.claude/skills/', 'Library/Application Support/VeskBrell/skills/'];
    return roots.some(root => directory === root + name) ? { kind: 'home', directory } : null;
  }
  const [, rootId, directory] = /^(local_root_[A-Za-z0-9_-]{1,96}):([^/].*)$/.exec(label) ?? [];
  if (rootId === undefined || directory === undefined) return null;
  const ends = ['.agents/skills/', '.claude/skills/'].map(root => root + name);
  const topLevel = ends.includes(directory);
  return topLevel || ends.some(end => directory.endsWith(`/${end}`))
    ? { kind: 'bound', rootId, directory, topLevel }
    : null;
}

/** What Core found wrong with a skill that it refused. */
export function readKernelSkillInvalidIssues(payload: unknown): string[] {
  const { issues } = refusalDetails(payload);
  return Array.isArray(issues) ? issues.flatMap(issue => safeCode(issue) ?? []) : [];
}
