/**
 * What Core's Command Bus says of patches, restored checkpoints and checked syntax. Core alone works out digests,
 * positions and verdicts: here is only refused what is malformed or belongs to something else.
 */
import { canonicalProjectPath } from '../../core-contracts/projects/projectPath.ts';
import { workspaceCheckpointId, workspaceProjectId } from '../../core-contracts/projects/projectWorkspace.ts';
import { list, nullable, own, type Reader } from '../../shared/reading/read.ts';
import { any, bool, byteLength, bytes, count, digest, id, int, oneOf, text } from '../../shared/reading/values.ts';
import { membersOf, must, take } from './strictRecords.ts';

export { isCanonicalProjectPath } from '../../core-contracts/projects/projectPath.ts';

export const COMMAND_BUS_PATCH_LIMITS = Object.freeze({
  hunks: 128,
  hunkTextBytes: 262_144,
  unifiedDiffBytes: 524_288,
  specBytes: 1_048_576,
  occurrence: 100_000,
});
const LIMITS = COMMAND_BUS_PATCH_LIMITS;

export interface PatchHunk {
  find: string;
  replace: string;
  /** Which of several places is meant, from 1. */
  occurrence?: number;
}
export interface PatchSpec {
  /** Of the file version that it applies to. */
  baseContentHash: string;
  hunks?: PatchHunk[];
  unifiedDiff?: string;
  syntaxCheck?: boolean;
}

const fileId = id('workspace_file');
const fileVersionId = id('workspace_file_version');
const listOf = (value: unknown, max: number, message: string, min = 0): unknown[] => {
  const got = list(any, max, min)(value);
  must(got, message);
  return got;
};

function parseHunk(value: unknown): PatchHunk {
  const hunk = membersOf(value, 'Patch hunk', ['find', 'replace'], ['occurrence']);
  const find = bytes(LIMITS.hunkTextBytes)(hunk['find']);
  const replace = bytes(LIMITS.hunkTextBytes, 0)(hunk['replace']);
  must(find !== undefined && replace !== undefined, 'Patch hunk text is invalid.');
  if (!Object.hasOwn(hunk, 'occurrence')) return { find, replace };
  return { find, replace, occurrence: take(int(1, LIMITS.occurrence), hunk['occurrence'], 'Patch hunk occurrence') };
}

export function parsePatchSpec(value: unknown): PatchSpec {
  const given = membersOf(value, 'Patch spec', ['baseContentHash'], ['hunks', 'unifiedDiff', 'syntaxCheck']);
  const spec: PatchSpec = { baseContentHash: take(digest, given['baseContentHash'], 'Patch base content hash') };
  const hasHunks = Object.hasOwn(given, 'hunks');
  must(hasHunks !== Object.hasOwn(given, 'unifiedDiff'), 'A patch carries exactly one of hunks or unifiedDiff.');
  if (hasHunks) {
    spec.hunks = listOf(given['hunks'], LIMITS.hunks, 'Patch hunks are invalid.', 1).map(parseHunk);
  } else spec.unifiedDiff = take(bytes(LIMITS.unifiedDiffBytes), given['unifiedDiff'], 'Patch unified diff');
  if (Object.hasOwn(given, 'syntaxCheck')) {
    spec.syntaxCheck = take(bool, given['syntaxCheck'], 'Patch syntaxCheck');
  }
  must(byteLength(JSON.stringify(spec)) <= LIMITS.specBytes, 'Patch spec is too large.');
  return spec;
}

const OPERATION_KEYS = [
  ...['ordinal', 'effect', 'relativePath', 'fileId', 'fileVersionId', 'currentContentDigest'],
  ...['proposedContentDigest', 'requiresConfirmation', 'source', 'patch'],
];
export type CommandBusPatchOperation = ReturnType<typeof parseCommandBusPatchOperation>;

/** A patch among the operations of a plan. */
export function parseCommandBusPatchOperation(value: unknown) {
  const label = 'Command patch operation';
  const given = membersOf(value, label, OPERATION_KEYS);
  const { effect, source, requiresConfirmation } = given;
  must(effect === 'patch' && source === null && requiresConfirmation === true, `${label} facts are invalid.`);
  const patch = parsePatchSpec(given['patch']);
  const currentContentDigest = take(digest, given['currentContentDigest'], 'Patch current digest');
  must(currentContentDigest === patch.baseContentHash, `${label} base does not match its patch.`);
  return {
    ordinal: take(int(1), given['ordinal'], 'Patch ordinal'),
    effect: 'patch' as const,
    relativePath: take(canonicalProjectPath, given['relativePath'], 'Patch path'),
    fileId: take(fileId, given['fileId'], 'Patch fileId'),
    fileVersionId: take(fileVersionId, given['fileVersionId'], 'Patch fileVersionId'),
    currentContentDigest,
    proposedContentDigest: take(digest, given['proposedContentDigest'], 'Patch proposed digest'),
    requiresConfirmation: true as const,
    source: null,
    patch,
  };
}

export interface Position {
  line: number;
  column: number;
}
export interface Diagnostic extends Position {
  message: string;
}

const positionIn = (given: Record<string, unknown>, label: string): Position => ({
  line: take(int(1), given['line'], `${label} line`),
  column: take(int(1), given['column'], `${label} column`),
});
const parsePosition = (value: unknown, label: string) => positionIn(membersOf(value, label, ['line', 'column']), label);
function parseDiagnostic(value: unknown, label: string): Diagnostic {
  const given = membersOf(value, label, ['line', 'column', 'message']);
  const message = take(text(300), given['message'], `${label} message`);
  return { ...positionIn(given, label), message };
}

const CONFLICT_KINDS = [
  ...(['base_mismatch', 'find_not_found', 'find_ambiguous', 'occurrence_out_of_range', 'context_mismatch'] as const),
  ...(['hunk_out_of_range', 'eof_newline_mismatch', 'noop', 'binary_unsupported', 'syntax_invalid'] as const),
] as const;
export type PatchConflictKind = (typeof CONFLICT_KINDS)[number];
const conflictKind = oneOf(CONFLICT_KINDS);

export interface CommandBusPatchConflict {
  kind: PatchConflictKind;
  relativePath?: string;
  hunkIndex?: number;
  line?: number;
  column?: number;
  occurrence?: number;
  occurrenceCount?: number;
  fileLineCount?: number;
  positions?: Position[];
  expected?: string | null;
  actual?: string | null;
  find?: string | null;
  language?: string | null;
  diagnostics?: Diagnostic[];
}

const words = (max: number) => nullable(text(max, 0));
const CONFLICT_FACTS: Record<string, (value: unknown, label: string) => unknown> = {
  relativePath: value => take(canonicalProjectPath, value, 'Conflict path'),
  ...readAs(count, ['hunkIndex', 'line', 'occurrenceCount', 'fileLineCount']),
  ...readAs(int(1), ['column', 'occurrence']),
  positions: value =>
    listOf(value, 20, 'Conflict positions are invalid.').map(one => parsePosition(one, 'Conflict position')),
  ...readAs(words(4_096), ['expected', 'actual', 'find']),
  ...readAs(words(16), ['language']),
  diagnostics: value =>
    listOf(value, 20, 'Conflict diagnostics are invalid.').map(one => parseDiagnostic(one, 'Conflict diagnostic')),
};
function readAs(read: Reader<unknown>, names: readonly string[]) {
  return Object.fromEntries(names.map(name => [name, (value: unknown, label: string) => take(read, value, label)]));
}

/** The details of a refused patch; null when the refusal is about something else. */
export function parseCommandBusPatchConflict(details: unknown): CommandBusPatchConflict | null {
  const kind = conflictKind(own(Object(details), 'kind'));
  if (kind === undefined || Array.isArray(details)) return null;
  const given = membersOf(details, 'Patch conflict', ['kind'], Object.keys(CONFLICT_FACTS));
  const facts = Object.entries(CONFLICT_FACTS).filter(([name]) => Object.hasOwn(given, name));
  return { kind, ...Object.fromEntries(facts.map(([name, read]) => [name, read(given[name], `Conflict ${name}`)])) };
}

export interface CheckpointEntry {
  fileId: string;
  fileVersionId: string;
  relativePath: string;
  contentDigest: string;
}
export interface Checkpoint {
  checkpointId: string;
  projectId: string;
  changesetId: string | null;
  ordinal: number;
  manifestDigest: string;
  entries: CheckpointEntry[];
  createdAt: string;
}

const dateTime: Reader<string> = value =>
  typeof value === 'string' && Number.isFinite(Date.parse(value)) ? value : undefined;

function parseEntry(value: unknown): CheckpointEntry {
  const given = membersOf(value, 'Checkpoint entry', ['fileId', 'fileVersionId', 'relativePath', 'contentDigest']);
  return {
    fileId: take(fileId, given['fileId'], 'fileId'),
    fileVersionId: take(fileVersionId, given['fileVersionId'], 'fileVersionId'),
    relativePath: take(canonicalProjectPath, given['relativePath'], 'Checkpoint path'),
    contentDigest: take(digest, given['contentDigest'], 'Checkpoint content digest'),
  };
}

const CHECKPOINT_KEYS = [
  ...['checkpointId', 'projectId', 'changesetId', 'ordinal', 'manifestDigest', 'entries', 'createdAt'],
];

export function parseCheckpoint(value: unknown): Checkpoint {
  const given = membersOf(value, 'Checkpoint', CHECKPOINT_KEYS);
  const entries = listOf(given['entries'], 4_096, 'Checkpoint entries are invalid.');
  return {
    checkpointId: take(workspaceCheckpointId, given['checkpointId'], 'checkpointId'),
    projectId: take(workspaceProjectId, given['projectId'], 'projectId'),
    changesetId: take(nullable(id('workspace_changeset')), given['changesetId'], 'changesetId'),
    ordinal: take(int(1), given['ordinal'], 'Checkpoint ordinal'),
    manifestDigest: take(digest, given['manifestDigest'], 'Checkpoint manifest digest'),
    entries: entries.map(parseEntry),
    createdAt: take(dateTime, given['createdAt'], 'Checkpoint time'),
  };
}

const RESTORE_COUNTS = ['restoredFileCount', 'deletedFileCount', 'unchangedFileCount'] as const;
const RESTORE_KEYS = [
  ...['type', 'projectId', 'fromCheckpointId', 'previousHeadCheckpointId', 'checkpoint', 'replayed'],
  ...RESTORE_COUNTS,
];
export type CheckpointRestore = ReturnType<typeof parseCheckpointRestore>;

export function parseCheckpointRestore(value: unknown, selected: string) {
  const label = 'Checkpoint restore';
  const given = membersOf(value, label, RESTORE_KEYS);
  const type = 'project_workspace.checkpoint_restore.v1' as const;
  const { replayed } = given;
  must(given['type'] === type && typeof replayed === 'boolean', `${label} facts are invalid.`);
  const checkpoint = parseCheckpoint(given['checkpoint']);
  const counted = (name: (typeof RESTORE_COUNTS)[number]) => take(count, given[name], name);
  const restore = {
    type,
    projectId: take(workspaceProjectId, given['projectId'], 'projectId'),
    fromCheckpointId: take(workspaceCheckpointId, given['fromCheckpointId'], 'fromCheckpointId'),
    previousHeadCheckpointId: take(
      nullable(workspaceCheckpointId),
      given['previousHeadCheckpointId'],
      'previousHeadCheckpointId',
    ),
    checkpoint,
    restoredFileCount: counted('restoredFileCount'),
    deletedFileCount: counted('deletedFileCount'),
    unchangedFileCount: counted('unchangedFileCount'),
    replayed,
  };
  must(
    restore.projectId === selected &&
      checkpoint.projectId === selected &&
      checkpoint.checkpointId !== restore.fromCheckpointId,
    `${label} does not belong to the selected Core project.`,
  );
  return restore;
}

const language = nullable(oneOf(['js', 'jsx', 'ts', 'tsx', 'json', 'html', 'css']));
const fileStatus = oneOf(['passed', 'failed', 'skipped']);

function parseSyntaxFile(value: unknown) {
  const keys = ['relativePath', 'fileId', 'fileVersionId', 'language', 'status', 'diagnostics'];
  const given = membersOf(value, 'Syntax file', keys);
  const status = fileStatus(given['status']);
  const spoken = language(given['language']);
  const diagnostics = list(any, 20)(given['diagnostics']);
  must(status && spoken !== undefined && diagnostics, 'Syntax file facts are invalid.');
  const file = {
    diagnostics: diagnostics.map(one => parseDiagnostic(one, 'Syntax diagnostic')),
    relativePath: take(canonicalProjectPath, given['relativePath'], 'Syntax path'),
    fileId: take(fileId, given['fileId'], 'fileId'),
    fileVersionId: take(fileVersionId, given['fileVersionId'], 'fileVersionId'),
    language: spoken,
    status,
  };
  must(
    (status === 'failed') === diagnostics.length > 0 && (status === 'skipped') === (spoken === null),
    'Syntax file facts are inconsistent.',
  );
  return file;
}
export type SyntaxCheck = ReturnType<typeof parseSyntaxCheck>;

export function parseSyntaxCheck(value: unknown, projectId: string, changesetId: string) {
  const given = membersOf(value, 'Syntax check', ['type', 'projectId', 'changesetId', 'status', 'files']);
  const type = 'project_workspace.syntax_check.v1' as const;
  const status = oneOf(['passed', 'failed'])(given['status']);
  const sent = list(any, 512)(given['files']);
  const isSelected = given['projectId'] === projectId && given['changesetId'] === changesetId;
  must(
    given['type'] === type && status && sent && isSelected,
    'Syntax check does not belong to the selected Core changeset.',
  );
  const files = sent.map(parseSyntaxFile);
  must((status === 'failed') === files.some(one => one.status === 'failed'), 'Syntax check status is inconsistent.');
  return { type, projectId, changesetId, status, files };
}
