/**
 * What runs changed in a bound folder, how a file differs, and what an undo came to.
 * `DIFF_TEXT_CHARS` and the parameters of `revert.execute` (as those of `revert.preview`) and of `changes.revert` are
 * assumed.
 */
import {
  ifReads,
  isRecord,
  type JsonRecord,
  orNull,
  own,
  type Read,
  readable,
  record,
  self,
  to,
} from '../../../shared/reading/read.ts';
import { cut, digest, like, object, oneOf, text } from '../../../shared/reading/values.ts';
import { approvalId, directoryPath, folderPath, rootId, runnerId, runnerTime } from '../forms.ts';
import { changeId, fileRevision } from './projectFiles.ts';

/** A longer text is cut before it reaches the window. */
export const DIFF_TEXT_CHARS = 1_000_000;

const LOCAL_FILE_CHANGE_KINDS = ['added', 'modified', 'deleted'] as const;
const kind = oneOf(LOCAL_FILE_CHANGE_KINDS);
const action = oneOf(['created', 'modified', 'deleted', 'renamed', 'reverted']);
const state = oneOf(['unchanged_since_run', 'edited_after_run', 'reverted', 'unknown']);

/** The first of the keys that is there, whether it reads or not. */
const given = (row: JsonRecord, ...keys: string[]) => keys.map(key => own(row, key)).find(value => value !== undefined);

/** Of the Runner's rows, and of Core's, which tell an action instead. */
const change = record({
  changeId: orNull(changeId),
  path: folderPath,
  previousPath: orNull(folderPath),
  change: self(row => {
    const did = action(own(row, 'action'));
    const told = kind(own(row, 'change')) ?? kind(own(row, 'kind'));
    if (told || !did) return told;
    return did === 'created' ? 'added' : did === 'deleted' ? 'deleted' : 'modified';
  }),
  beforeRevision: self(row => fileRevision(given(row, 'beforeRevision', 'previousRevision')) ?? null),
  afterRevision: self(row => fileRevision(given(row, 'afterRevision', 'revision')) ?? null),
  currentRevision: orNull(fileRevision),
  state: self(row => state(own(row, 'state')) ?? (own(row, 'action') === 'reverted' ? 'reverted' : 'unknown')),
});
export type LocalFileChange = Read<typeof change>;
export const sanitizeFileChange = orNull(change);

const shortened = (max: number) => to(text(), value => cut(value, max));
const command = text(2_000);
const folder = text(1_024);
const unsandboxed = record({
  approvalId,
  commandId: runnerId,
  command,
  cwd: folder,
  approvedAt: orNull(runnerTime),
  outcome: orNull(oneOf(['approved', 'running', 'exited', 'outcome_unknown'])),
});
/** A command that ran outside the sandbox, since the person let it once. */
export type UnsandboxedRecord = Read<typeof unsandboxed>;
export const sanitizeUnsandboxedRecord = orNull(unsandboxed);

const files = readable(change, { keep: 5_000 });
const commands = readable(unsandboxed, { keep: 200 });
const run = record({
  runId: runnerId,
  title: orNull(shortened(200)),
  startedAt: orNull(runnerTime),
  finishedAt: orNull(runnerTime),
  files: self(row => files(own(row, 'files')) ?? []),
  unsandboxedCommands: self(row => commands(own(row, 'unsandboxedCommands')) ?? []),
});
export type LocalRunChanges = Read<typeof run>;
export const sanitizeRunChanges = orNull(run);

const diffText = orNull(to(text(undefined, 0), value => cut(value, DIFF_TEXT_CHARS)));
const isLong = (value: unknown) => typeof value === 'string' && value.length > DIFF_TEXT_CHARS;

export interface LocalFileDiff {
  path: string;
  before: string | null;
  after: string | null;
  current: string | null;
  binary: boolean;
  truncated: boolean;
}

export function sanitizeFileDiff(value: unknown, askedPath: string): LocalFileDiff | null {
  if (!isRecord(value)) return null;
  const texts = ['before', 'after', 'current'].map(key => own(value, key));
  const [before, after, current] = texts.map(given => diffText(given));
  return {
    path: folderPath(own(value, 'path')) ?? askedPath,
    before: before ?? null,
    after: after ?? null,
    current: current ?? null,
    binary: own(value, 'binary') === true,
    truncated: own(value, 'truncated') === true || texts.some(isLong),
  };
}

export interface LocalRevertConflict {
  path: string;
  currentRevision: string | null;
  runOutputRevision: string | null;
  /** Before the run, as the run left it, and now. */
  base: string | null;
  runOutput: string | null;
  current: string | null;
  reason?: string;
}
export interface LocalRevertResult {
  reverted: string[];
  conflicts: LocalRevertConflict[];
}

const side = to(record({ text: diffText }), ({ text }) => text);
const detail = record({
  path: folderPath,
  threeWay: ifReads(record({ beforeRun: orNull(side), runOutput: orNull(side), current: orNull(side) })),
  reason: ifReads(like(/^[a-z0-9_.:-]{1,96}$/)),
});
const conflict = record({
  path: folderPath,
  currentRevision: orNull(fileRevision),
  runOutputRevision: orNull(fileRevision),
  base: diffText,
  runOutput: diffText,
  current: diffText,
});

export function sanitizeRevertResult(value: unknown): LocalRevertResult {
  const answer = object(value) ?? {};
  const details = new Map((readable(detail)(own(answer, 'files')) ?? []).map(file => [file.path, file]));
  const reverted = readable(item => folderPath(isRecord(item) ? own(item, 'path') : item))(own(answer, 'reverted'));
  const conflicts = readable(conflict)(own(answer, 'conflicts')) ?? [];
  return {
    reverted: reverted ?? [],
    conflicts: conflicts.map(found => {
      const { threeWay, reason } = details.get(found.path) ?? {};
      return {
        ...found,
        base: found.base ?? threeWay?.beforeRun ?? null,
        runOutput: found.runOutput ?? threeWay?.runOutput ?? null,
        current: found.current ?? threeWay?.current ?? null,
        ...(reason && { reason }),
      };
    }),
  };
}

const args = readable(
  to(text(undefined, 0), value => cut(value, 8_192)),
  { look: 256 },
);
const oneShot = record({
  approvalId,
  rootId,
  runId: runnerId,
  commandId: runnerId,
  command,
  argv: self(request => {
    const argv = own(request, 'argv');
    return Array.isArray(argv) && argv.every(item => typeof item === 'string') ? (args(argv) ?? null) : null;
  }),
  cwd: folder,
  cwdRelative: orNull(directoryPath),
  operationDigest: digest,
  reason: orNull(shortened(500)),
  requestedAt: orNull(runnerTime),
});
/** How an older Runner asks to leave the sandbox for one command. From here it can only be refused. */
export type UnsandboxedRequest = Read<typeof oneShot>;
export const sanitizeUnsandboxedRequest = orNull(oneShot);

const scopeOf = (paths: readonly string[] | null) =>
  paths === null ? { kind: 'run' as const } : { kind: 'paths' as const, paths: [...paths] };
/** The parameters of `revert.execute`; null stands for all that the run changed. */
export const buildLocalRevertExecuteArgs = (rootId: string, runId: string, paths: readonly string[] | null) => ({
  rootId,
  targetRunId: runId,
  scope: scopeOf(paths),
});
/** Of the older `changes.revert`. */
export const buildLocalRevertArgs = (rootId: string, runId: string, paths: readonly string[] | null) => ({
  rootId,
  runId,
  ...(paths !== null && { paths: [...paths] }),
});
