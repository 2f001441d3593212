/**
 * Bound folders as Core keeps them: ids, numbers and digests. No content of a folder ever stands in these records, and
 * no place on the disk.
 * `runnerManifestEntries`, what the digest of a manifest is made of, `safeId` and the `kind` of a run's target are
 * assumed.
 */
import { LOCAL_STANDING_PERMISSION_PRESETS } from '../../core-contracts/runner/approvals/permissionPresets.ts';
import { LOCAL_EDIT_STRATEGIES, STORAGE_LOCATIONS } from '../../core-contracts/runner/binding.ts';
import {
  LOCAL_RUNNER_CONTROL_PROTOCOL,
  LOCAL_RUNNER_CONTROL_ROUTES,
} from '../../core-contracts/runner/controlRoutes.ts';
import {
  deviceNodeId,
  isSafeRelativePath,
  rootId,
  workspaceBindingId,
  workspaceProjectId,
} from '../../core-contracts/runner/forms.ts';
import { LOCAL_RUNNER_SHADOW_LIMITS } from '../../core-contracts/runner/limits.ts';
import {
  LOCAL_RUNNER_ATTACHMENT_SETTINGS_DEFAULTS,
  LOCAL_RUNNER_FILE_SETTINGS_DEFAULTS,
  LOCAL_RUNNER_NODE_SETTINGS_DEFAULTS,
  LOCAL_RUNNER_REMOTE_CONTROL_SETTINGS_DEFAULTS,
} from '../../core-contracts/runner/settings.ts';
import { canonicalJson } from '../../shared/canonicalJson.ts';
import {
  exact,
  ifReads,
  isRecord,
  type JsonRecord,
  optional,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  self,
  where,
} from '../../shared/reading/read.ts';
import { bool, count, cut, digest, int, is, like, object, oneOf, text } from '../../shared/reading/values.ts';

export const LOCAL_WORKSPACE_BINDING_LIMITS = {
  relativePathLength: LOCAL_RUNNER_SHADOW_LIMITS.pathBytes,
  labelLength: LOCAL_RUNNER_SHADOW_LIMITS.label,
  titleLength: 200,
  runnerManifestEntries: 100_000,
  manifestFiles: 2_000,
} as const;
const limits = LOCAL_WORKSPACE_BINDING_LIMITS;
export const LOCAL_WORKSPACE_STANDING_PRESETS = LOCAL_STANDING_PERMISSION_PRESETS;

/** The code stands in the folder's record and is shown; the message is for the log. */
class WorkspaceBindingError extends Error {
  override readonly name = 'WorkspaceBindingError';
  readonly code: string;
  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

const refusing = (code: string) => (message: string) => new WorkspaceBindingError(code, message);
const manifestError = refusing('workspace_binding_manifest_invalid');
/** The value as read, or the error. */
function must<T>(read: Reader<T>, value: unknown, code: string, message: string): T {
  const got = read(value);
  if (got === undefined) throw new WorkspaceBindingError(code, message);
  return got;
}

const positive = int(1);
const toolchain = like(/^toolchain_profile_[0-9a-f]{32}$/);
export const isToolchainProfileId = (value: unknown): value is string => toolchain(value) !== undefined;

export interface RunnerFile {
  path: string;
  size: number;
  sha256: string | null;
}
export interface ManifestFile {
  path: string;
  size: number;
  revision: string;
}
export interface WorkspaceManifestV1 {
  digest: string;
  /** Of all files, listed or not. */
  fileCount: number;
  totalBytes: number;
  ignoredCount: number;
  truncated: boolean;
  files: ManifestFile[];
}

const manifestPath = (path: unknown): string => {
  if (isSafeRelativePath(path)) return path;
  throw refusing('workspace_binding_manifest_path_invalid')(
    'A manifest path is not a relative path inside the folder.',
  );
};
const byCodeUnits = (left: ManifestFile, right: ManifestFile) => (left.path < right.path ? -1 : 1);

export function buildLocalWorkspaceManifest(
  files: readonly RunnerFile[],
  options: { runnerTruncated: boolean; ignoredCount?: unknown; sha256Hex(text: string): string },
): WorkspaceManifestV1 {
  if (!Array.isArray(files) || files.length > limits.runnerManifestEntries) {
    throw manifestError('The Runner manifest is invalid.');
  }
  const seen = new Set<string>();
  const hashed: ManifestFile[] = [];
  let totalBytes = 0;
  for (const file of files) {
    const path = manifestPath(file.path);
    if (count(file.size) === undefined) throw manifestError('A manifest size is invalid.');
    if (seen.has(path)) throw manifestError('A manifest path is listed twice.');
    seen.add(path);
    totalBytes += file.size;
    const revision = digest(file.sha256);
    if (revision !== undefined) hashed.push({ path, size: file.size, revision });
  }
  const listed = hashed.sort(byCodeUnits).slice(0, limits.manifestFiles);
  const digested = digest(options.sha256Hex(canonicalJson(listed)));
  if (digested === undefined) throw manifestError('The manifest digest is invalid.');
  return {
    digest: digested,
    fileCount: files.length,
    totalBytes,
    ignoredCount: count(options.ignoredCount) ?? 0,
    truncated: options.runnerTruncated || listed.length < files.length,
    files: listed,
  };
}

/** As it is sent: checked again, and with nothing else in it. */
function cleanManifest(manifest: WorkspaceManifestV1): WorkspaceManifestV1 {
  const { fileCount, totalBytes, ignoredCount = 0, truncated, files = [] } = manifest;
  const code = 'workspace_binding_manifest_invalid';
  must(int(0, 1_000_000), fileCount, code, 'Manifest file count is invalid.');
  must(count, totalBytes, code, 'Manifest size is invalid.');
  must(count, ignoredCount, code, 'Manifest ignored count is invalid.');
  must(digest, manifest.digest, code, 'Manifest digest is invalid.');
  if (!Array.isArray(files) || files.length > Math.min(limits.manifestFiles, fileCount)) {
    throw manifestError('Manifest entries are invalid.');
  }
  const clean = files.map(({ path, size, revision }) => ({
    path: manifestPath(path),
    size: must(count, size, code, 'A manifest size is invalid.'),
    revision: must(digest, revision, code, 'A manifest hash is invalid.'),
  }));
  if (!truncated && files.length !== fileCount) throw manifestError('An untruncated manifest lists every file.');
  return { digest: manifest.digest, fileCount, totalBytes, ignoredCount, truncated, files: clean };
}

const oneLine = (value: unknown, max: number) =>
  cut(
    String(value ?? '')
      .replace(/[\u0000-\u001f\u007f]/g, ' ')
      .replace(/\s+/g, ' ')
      .trim(),
    max,
  ).trim();

function cleanLabel(value: string): string {
  const labelError = refusing('workspace_binding_label_invalid');
  const label = oneLine(value, limits.labelLength);
  if (label === '' || label === '.' || label === '..') throw labelError('The binding needs a root label.');
  if (/[/\\]/.test(label)) throw labelError('The binding label must not be a path.');
  return label;
}

/** A new project at Core, or one that is there. */
export type BindingProject = { mode: 'create'; title?: string } | { mode: 'attach'; projectId: string };

function cleanProject(project: BindingProject | undefined, label: string): BindingProject {
  if (!project || project.mode === 'create') {
    const title = oneLine(project?.title || label, limits.titleLength);
    return title === '' ? { mode: 'create' } : { mode: 'create', title };
  }
  const projectId = project.mode === 'attach' ? workspaceProjectId(project.projectId) : undefined;
  if (projectId === undefined) throw refusing('workspace_binding_project_invalid')('The project id is invalid.');
  return { mode: 'attach', projectId };
}

const cleanRoot = (value: string) => must(rootId, value, 'workspace_binding_root_invalid', 'The root id is invalid.');
const cleanGeneration = (value: number) =>
  must(positive, value, 'workspace_binding_generation_invalid', 'The binding generation is invalid.');
const cleanStrategy = (value: unknown) =>
  must(oneOf(LOCAL_EDIT_STRATEGIES), value, 'workspace_binding_edit_strategy_invalid', 'The edit strategy is invalid.');
const cleanRevision = (value: unknown) =>
  must(positive, value, 'workspace_binding_protected_revision_invalid', 'The protected path revision is invalid.');
const withToolchain = (value: unknown) => {
  const toolchainProfileId = toolchain(value);
  return toolchainProfileId === undefined ? {} : { toolchainProfileId };
};

export interface BindingRegistrationInput {
  rootId: string;
  generation: number;
  editStrategy: unknown;
  protectedPathsRevision?: number | null;
  rootLabel: string;
  toolchainProfileId?: string | null;
  manifest: WorkspaceManifestV1;
  project?: BindingProject;
}

export function buildLocalWorkspaceBindingRegistration(input: BindingRegistrationInput) {
  const root = cleanRoot(input.rootId);
  const generation = cleanGeneration(input.generation);
  const editStrategy = cleanStrategy(input.editStrategy);
  const protectedPathsRevision = cleanRevision(input.protectedPathsRevision ?? 1);
  const rootLabel = cleanLabel(input.rootLabel);
  return {
    rootId: root,
    rootLabel,
    generation,
    editStrategy,
    protectedPathsRevision,
    manifestDigestOnly: true as const,
    manifest: cleanManifest(input.manifest),
    ...withToolchain(input.toolchainProfileId),
    project: cleanProject(input.project, rootLabel),
  };
}

export interface BindingRebindInput {
  rootId: string;
  generation: number;
  rootLabel?: string | undefined;
  editStrategy?: unknown;
  protectedPathsRevision?: number | null;
  manifest?: WorkspaceManifestV1 | undefined;
  toolchainProfileId?: string | null;
}

export function buildLocalWorkspaceBindingRebind(input: BindingRebindInput) {
  const { rootLabel, editStrategy, protectedPathsRevision, manifest } = input;
  return {
    rootId: cleanRoot(input.rootId),
    generation: cleanGeneration(input.generation),
    ...(rootLabel && { rootLabel: cleanLabel(rootLabel) }),
    ...((editStrategy ?? null) !== null && { editStrategy: cleanStrategy(editStrategy) }),
    ...((protectedPathsRevision ?? null) !== null && {
      protectedPathsRevision: cleanRevision(protectedPathsRevision),
    }),
    ...(manifest && { manifest: cleanManifest(manifest) }),
    ...withToolchain(input.toolchainProfileId),
  };
}

export const buildLocalWorkspaceBindingRevoke = ({ generation, reason }: { generation: number; reason: string }) => ({
  generation,
  reason,
});

const cleanBindingId = (value: unknown) =>
  must(workspaceBindingId, value, 'workspace_binding_id_invalid', 'The workspace binding id is invalid.');

export function localWorkspaceBindingPath(bindingId: string, action: 'rebind' | 'revoke' | 'migrate'): string {
  const { bindingRebind, bindingRevoke, bindingMigrate } = LOCAL_RUNNER_CONTROL_ROUTES;
  const route = { rebind: bindingRebind, revoke: bindingRevoke, migrate: bindingMigrate }[action];
  return route.path({ bindingId: cleanBindingId(bindingId) });
}

const standingPreset = oneOf(LOCAL_WORKSPACE_STANDING_PRESETS);
const safeId = like(/^[A-Za-z0-9][A-Za-z0-9_.:-]{0,127}$/);
const specOptions = record({
  toolchainProfileId: ifReads(toolchain),
  networkPolicyId: ifReads(like(/^network_policy_[a-z0-9][a-z0-9_-]{0,63}$/)),
  limitsProfileId: ifReads(safeId),
  sandboxPolicyRevision: ifReads(safeId),
});

export function buildRuntimeSpecIssueRequest(input: {
  workspaceBindingId: string;
  bindingGeneration: number;
  preset: string;
  toolchainProfileId?: unknown;
  networkPolicyId?: unknown;
  limitsProfileId?: unknown;
  sandboxPolicyRevision?: unknown;
}) {
  return {
    workspaceBindingId: cleanBindingId(input.workspaceBindingId),
    bindingGeneration: cleanGeneration(input.bindingGeneration),
    preset: must(
      standingPreset,
      input.preset,
      'runtime_spec_preset_invalid',
      'Only a standing preset issues a runtime spec.',
    ),
    ...specOptions(input),
  };
}

type Switches<T> = { [Key in keyof T]: boolean };
const keysOf = <T extends object>(defaults: T) => Object.keys(defaults) as (keyof T)[];
export const RUNNER_NODE_SETTING_KEYS = keysOf(LOCAL_RUNNER_NODE_SETTINGS_DEFAULTS);
export const RUNNER_NODE_FILE_SETTING_KEYS = keysOf(LOCAL_RUNNER_FILE_SETTINGS_DEFAULTS);
export const RUNNER_NODE_REMOTE_CONTROL_SETTING_KEYS = keysOf(LOCAL_RUNNER_REMOTE_CONTROL_SETTINGS_DEFAULTS);
export const RUNNER_NODE_ATTACHMENT_SETTING_KEYS = keysOf(LOCAL_RUNNER_ATTACHMENT_SETTINGS_DEFAULTS);

type RequiredSwitches = Switches<typeof LOCAL_RUNNER_NODE_SETTINGS_DEFAULTS>;
type FurtherSwitches = Partial<
  Switches<
    typeof LOCAL_RUNNER_FILE_SETTINGS_DEFAULTS &
      typeof LOCAL_RUNNER_REMOTE_CONTROL_SETTINGS_DEFAULTS &
      typeof LOCAL_RUNNER_ATTACHMENT_SETTINGS_DEFAULTS
  >
>;
export type RunnerNodeSwitches = RequiredSwitches & FurtherSwitches;
export type RunnerNodeSettings = { nodeId: string; updatedAt: string } & RunnerNodeSwitches;

const FURTHER_KEYS = [
  ...RUNNER_NODE_FILE_SETTING_KEYS,
  ...RUNNER_NODE_REMOTE_CONTROL_SETTING_KEYS,
  ...RUNNER_NODE_ATTACHMENT_SETTING_KEYS,
];

/** Only what is a switch and was set. */
export function buildRunnerNodeSettingsUpdate(patch: unknown): Partial<RunnerNodeSwitches> {
  const given = object(patch) ?? {};
  const keys = [...RUNNER_NODE_SETTING_KEYS, ...FURTHER_KEYS].filter(key => typeof own(given, key) === 'boolean');
  if (keys.length === 0) throw refusing('runner_settings_invalid')('Change at least one switch.');
  return Object.fromEntries(keys.map(key => [key, given[key]]));
}

const switches = (keys: readonly string[], read: Reader<boolean>) => Object.fromEntries(keys.map(key => [key, read]));
const nodeSettings = record({
  nodeId: deviceNodeId,
  ...switches(RUNNER_NODE_SETTING_KEYS, bool),
  ...switches(FURTHER_KEYS, optional(bool)),
  updatedAt: where(text(40), value => Number.isFinite(Date.parse(value))),
});

export function parseRunnerNodeSettingsResponse(value: unknown): RunnerNodeSettings {
  const answer = object(value) ?? {};
  return must(
    nodeSettings,
    own(answer, 'settings') ?? answer,
    'runner_settings_response_invalid',
    'Core returned invalid remote-control settings.',
  ) as RunnerNodeSettings;
}

const instant = where(text(40), value => Number.isFinite(Date.parse(value)));
const coreRoot = like(/^local_root_[0-9a-f]{32}$/);
const binding = exact({
  bindingId: workspaceBindingId,
  projectId: workspaceProjectId,
  ownerNodeId: deviceNodeId,
  rootId: coreRoot,
  generation: positive,
  rootLabel: where(
    text(limits.labelLength),
    label => label === label.trim() && !/[/\\\u0000-\u001f\u007f]/.test(label) && label !== '.' && label !== '..',
  ),
  protectedPathsRevision: positive,
  createdAt: instant,
  storageLocation: oneOf(STORAGE_LOCATIONS),
  editStrategy: oneOf(LOCAL_EDIT_STRATEGIES),
  revokedAt: optional(instant),
});
export type WorkspaceBindingV1 = Read<typeof binding>;
export const WORKSPACE_BINDING_V1_KEYS = [
  'bindingId',
  'projectId',
  'ownerNodeId',
  'rootId',
  'generation',
  'rootLabel',
  'protectedPathsRevision',
  'createdAt',
  'storageLocation',
  'editStrategy',
  'revokedAt',
] as const satisfies readonly (keyof WorkspaceBindingV1)[];

const responseError = refusing('workspace_binding_response_invalid');
export function parseWorkspaceBindingV1(value: unknown): WorkspaceBindingV1 {
  const read = binding(value);
  if (!read) throw responseError('Core returned an invalid workspace binding.');
  return read;
}

const recordManifest = record({
  digest: orNull(digest),
  fileCount: count,
  totalBytes: count,
  ignoredCount: self(manifest => count(own(manifest, 'ignoredCount') ?? 0)),
  truncated: or(is(true), false),
});
const bindingRecord = record({
  binding,
  manifest: orNull(recordManifest),
  manifestDigestOnly: or(is(true), false),
});
export type WorkspaceBindingRecord = Read<typeof bindingRecord>;

export function parseWorkspaceBindingRecord(value: unknown): WorkspaceBindingRecord {
  const read = bindingRecord(value);
  if (!read) throw responseError('Core returned an invalid workspace binding.');
  return read;
}

export function parseWorkspaceBindingListResponse(value: unknown): WorkspaceBindingRecord[] {
  const read = readable(bindingRecord, { look: 200 })(isRecord(value) ? own(value, 'bindings') : undefined);
  if (!read) throw responseError('Core returned an invalid binding list.');
  return read;
}

const specAnswer = record({
  runtimeSpec: where(
    object,
    spec => safeId(own(spec, 'runtimeSpecId')) !== undefined && isToolchainProfileId(own(spec, 'toolchainProfileId')),
  ),
  permissionGrant: record({ permissionGrantId: safeId, preset: standingPreset }),
  issued: bool,
});
export interface RuntimeSpecAnswer {
  /** As Core sent it: the Runner gets it whole. */
  runtimeSpec: JsonRecord;
  runtimeSpecId: string;
  permissionGrantId: string;
  preset: string;
  issued: boolean;
}
export function parseRuntimeSpecIssueResponse(value: unknown): RuntimeSpecAnswer {
  const { runtimeSpec, permissionGrant, issued } = must(
    specAnswer,
    value,
    'runtime_spec_response_invalid',
    'Core returned an invalid runtime spec.',
  );
  return { runtimeSpec, runtimeSpecId: String(runtimeSpec['runtimeSpecId']), ...permissionGrant, issued };
}

export type WorkspaceBindingFailure =
  | 'protocol_unsupported'
  | 'generation_conflict'
  | 'rejected'
  | 'unsupported'
  | 'device_unavailable'
  | 'not_signed_in'
  | 'unreachable';

/** A route that answers with a reason of its own is there, whatever its status says. */
export function classifyLocalWorkspaceBindingFailure({
  code = '',
  status,
}: {
  code?: string | undefined;
  status?: number | undefined;
}): WorkspaceBindingFailure {
  if (status === 426 || code === LOCAL_RUNNER_CONTROL_PROTOCOL.unsupportedCode) return 'protocol_unsupported';
  if (code === 'workspace_binding_generation_conflict') return 'generation_conflict';
  if (/^(?:workspace_binding_|runner_)/.test(code)) return 'rejected';
  if ([404, 405, 501].includes(status ?? 0) || ['route_not_found', 'not_found', 'core_http_404'].includes(code)) {
    return 'unsupported';
  }
  if (/^(?:desktop_device|device_)/.test(code)) return 'device_unavailable';
  if (status === 401 || code === 'not_signed_in') return 'not_signed_in';
  return code === 'core_unreachable' ? 'unreachable' : 'rejected';
}

/** What a run names to work in a bound folder; Core knows the rest. */
export const buildLocalRunTargetRequest = (bindingId: string) => ({
  kind: 'workspace_binding' as const,
  workspaceBindingId: cleanBindingId(bindingId),
});
