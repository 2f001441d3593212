/**
 * What commands changed in a folder, and whether it can be undone. Only the Runner's own statements count: nothing is
 * worked out here.
 * `SECC_LIMITS`, `LOCAL_SOURCE_WRITE_MODES` and the form of the answer to `proposals.list` are assumed.
 */
import {
  ifReads,
  isRecord,
  type JsonRecord,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  self,
} from '../../../shared/reading/read.ts';
import { bool, count, cut, digest, int, is, object, oneOf, text } from '../../../shared/reading/values.ts';
import {
  fileBatchId,
  folderPath,
  heldDeletionBatchId,
  protectedProposalId,
  rootId,
  runnerCode,
  runnerId,
  runnerTime,
} from '../forms.ts';

export const SECC_LIMITS = {
  changes: 2_000,
  outputs: 500,
  facts: 200,
  heldPaths: 5_000,
  diffChars: 200_000,
  outputsListed: 200,
} as const;
const { changes, outputs, facts, heldPaths, diffChars, outputsListed } = SECC_LIMITS;

/** How a command may write: into the folder, into a copy of it, or only where the Runner keeps earlier contents. */
export const LOCAL_SOURCE_WRITE_MODES = ['direct', 'covered', 'copy', 'read_only'] as const;

const someCode = or(runnerCode, 'unknown');
const yes = or(is(true), false);
const tally = or(count, 0);
/** The readable entries; of a missing list none. */
const entries =
  <T>(item: Reader<T>, options: { look?: number; keep?: number }) =>
  (value: unknown): T[] =>
    readable(item, options)(value) ?? [];
const field =
  <T>(key: string, read: (value: unknown) => T) =>
  (holder: JsonRecord): T =>
    read(own(holder, key));

const factPath = record({ path: folderPath, reason: someCode });
export type SeccFactPath = Read<typeof factPath>;
export const seccFactPaths = entries(factPath, { look: facts });
const factRelativePaths = entries(folderPath, { keep: facts });
const heldRelativePaths = entries(folderPath, { keep: heldPaths });

const changedPath = record({
  path: folderPath,
  kind: oneOf(['created', 'modified', 'deleted']),
  directory: self(entry => own(entry, 'type') === 'directory'),
  protection: ifReads(runnerCode),
});
const output = record({
  path: folderPath,
  existedBefore: yes,
  existsAfter: self(entry => own(entry, 'existsAfter') !== false),
  rule: orNull(runnerCode),
  changed: or(bool, 'unknown' as const),
  protection: ifReads(runnerCode),
});
const held = record({ batchId: heldDeletionBatchId, count: tally, paths: self(field('paths', factRelativePaths)) });

const folders = entries(folderPath, { keep: 16 });
const areaOf = (value: unknown) =>
  value === 'folder' || value === 'managed_files' ? value : Array.isArray(value) ? folders(value) : null;

const copyBatch = record({
  batchId: fileBatchId,
  deletes: tally,
  moves: tally,
  creates: tally,
  modifies: tally,
  reviewRequired: yes,
  decision: orNull(runnerCode),
  expiresAt: orNull(runnerTime),
});
const wholeOrPath: Reader<string> = (value, issues) => (value === '.' ? '.' : folderPath(value, issues));
const copy = record({
  applied: tally,
  conflicts: self(
    field(
      'conflicts',
      entries(record({ path: folderPath, to: orNull(folderPath), reason: someCode }), { look: facts }),
    ),
  ),
  /** The path "." stands for the whole copy. */
  notApplied: self(field('notApplied', entries(record({ path: wholeOrPath, reason: someCode }), { look: facts }))),
  batch: orNull(copyBatch),
  refused: orNull(runnerCode),
});
const execConfig = entries(
  record({ path: folderPath, proposalId: orNull(protectedProposalId), restored: someCode, reason: orNull(runnerCode) }),
  { look: facts },
);
const preparation = record({
  ms: orNull(int(0, 24 * 60 * 60 * 1_000)),
  reusedImages: orNull(count),
  storedImages: orNull(count),
});

interface DeletionsRefused {
  deletionRefused?: string[];
  deletionRefusedCount?: number;
  deletionRefusedTruncated?: true;
}

/** A list names the paths; a record counts them, and may name only the first. */
function deletionsRefused(value: unknown): DeletionsRefused {
  if (!isRecord(value)) {
    const paths = factRelativePaths(value);
    return paths.length > 0 ? { deletionRefused: paths } : {};
  }
  const amount = tally(own(value, 'count'));
  if (amount === 0) return {};
  const paths = factRelativePaths(own(value, 'paths'));
  return {
    deletionRefused: paths,
    deletionRefusedCount: Math.max(amount, paths.length),
    ...(own(value, 'truncated') === true && { deletionRefusedTruncated: true }),
  };
}

const filled = <Key extends string, T>(key: Key, items: T[]) =>
  (items.length > 0 ? { [key]: items } : {}) as { [K in Key]?: T[] };
const told = <Key extends string, T>(key: Key, value: T | undefined) =>
  (value === undefined ? {} : { [key]: value }) as { [K in Key]?: T };

/** What became of a copy in which the command worked. */
const copyFactsOf = (value: JsonRecord) => ({
  ...told('isolation', oneOf(['copy', 'in_place'])(own(value, 'isolation'))),
  ...told('copy', copy(own(value, 'copy'))),
  ...told('copyUnavailable', runnerCode(own(value, 'copyUnavailable'))),
  ...deletionsRefused(own(value, 'deletionRefused')),
  ...filled('execConfig', execConfig(own(value, 'execConfig'))),
  ...filled('outputCandidates', seccFactPaths(own(value, 'outputCandidates'))),
  ...filled('outputsInferred', factRelativePaths(own(value, 'outputsInferred'))),
  ...told('preparation', preparation(own(value, 'preparation'))),
});

export type SourceWriteFacts = NonNullable<ReturnType<typeof sanitizeSourceWriteChanges>>;

/** Of one command: of its row, or of what its process answered. */
export function sanitizeSourceWriteChanges(value: unknown, meta: { commandId?: unknown; at?: unknown } = {}) {
  if (!isRecord(value)) return null;
  const mode = oneOf(LOCAL_SOURCE_WRITE_MODES)(own(value, 'mode')) ?? null;
  const coverage = object(own(value, 'coverage'));
  if (!mode && !coverage && !Array.isArray(own(value, 'outputs'))) return null;
  const covered = (key: string) => own(coverage ?? {}, key);
  const kept = entries(changedPath, { look: changes })(own(value, 'changes'));
  const total = count(own(value, 'total')) ?? kept.length;
  return {
    commandId: runnerId(meta.commandId) ?? null,
    processId: runnerId(own(value, 'processId')) ?? null,
    at: runnerTime(meta.at) ?? null,
    mode,
    changes: kept,
    total,
    truncated: own(value, 'truncated') === true || total > kept.length,
    recoverable: bool(covered('recoverable')) ?? null,
    coverageReason: runnerCode(covered('reason')) ?? null,
    uncovered: seccFactPaths(covered('uncovered')),
    writeDenied: seccFactPaths(covered('writeDenied')),
    outsideArea: runnerCode(covered('outsideArea')) ?? null,
    area: areaOf(covered('area')),
    outputs: entries(output, { look: outputs })(own(value, 'outputs')),
    held: held(own(value, 'held')) ?? null,
    ...copyFactsOf(value),
  };
}

export type FileRecoverability = 'recoverable' | 'not_recoverable' | 'unprotected' | 'unknown';

/** Whether a changed file can be undone, given the commands of its run in their order. Made for many files of one run. */
export function recoverabilityIn(commands: readonly SourceWriteFacts[]): (path: string) => FileRecoverability {
  const known = commands.map(({ uncovered, changes, recoverable }) => ({
    uncovered: new Set(uncovered.map(fact => fact.path)),
    changes: new Map(changes.toReversed().map(change => [change.path, change])),
    recoverable,
  }));
  return path => {
    let isNamed = false;
    for (const { uncovered, changes, recoverable } of known) {
      if (uncovered.has(path)) return 'not_recoverable';
      const change = changes.get(path);
      if (!change) continue;
      isNamed = true;
      const { protection } = change;
      if (protection === 'unprotected_registered_output') return 'unprotected';
      if (protection === undefined && recoverable === null) return 'unknown';
      if (protection === undefined ? !recoverable : protection !== 'recoverable') return 'not_recoverable';
    }
    return isNamed ? 'recoverable' : 'unknown';
  };
}
export const localFileRecoverability = (commands: readonly SourceWriteFacts[], path: string): FileRecoverability =>
  recoverabilityIn(commands)(path);

const heldBatch = record({
  batchId: heldDeletionBatchId,
  runId: orNull(runnerId),
  rootId,
  count: self(batch => count(own(batch, 'count')) ?? heldRelativePaths(own(batch, 'paths')).length),
  /** Of the whole list: the confirmation names it. */
  listDigest: digest,
  paths: self(field('paths', heldRelativePaths)),
  createdAt: orNull(runnerTime),
});
export type HeldDeletionBatch = Read<typeof heldBatch>;
export function sanitizeHeldDeletionBatch(value: unknown, meta: { runId?: unknown } = {}): HeldDeletionBatch | null {
  const batch = heldBatch(value);
  return batch ? { ...batch, runId: batch.runId ?? runnerId(meta.runId) ?? null } : null;
}

const decision = record({
  decision: oneOf(['confirmed', 'kept']),
  deleted: self(field('deleted', heldRelativePaths)),
  /** Changed since they were held, and therefore kept. */
  conflicts: self(field('conflicts', entries(factPath, { look: heldPaths }))),
  kept: orNull(count),
});
export type HeldDeletionDecision = { batchId: string } & Read<typeof decision>;
export function sanitizeHeldDeletionDecision(value: unknown, batchId: string): HeldDeletionDecision | null {
  const read = decision(value);
  return read && isRecord(value) ? { batchId: heldDeletionBatchId(own(value, 'batchId')) ?? batchId, ...read } : null;
}

const proposal = record({
  proposalId: protectedProposalId,
  rootId,
  path: folderPath,
  rule: someCode,
  bytes: orNull(int(0, 64 * 1024 * 1024)),
  runId: orNull(runnerId),
  createdAt: orNull(runnerTime),
});
/** A change of a file that decides what runs on this computer. It waits for the person. */
export type ProtectedProposal = Read<typeof proposal>;
export const sanitizeProtectedProposal = orNull(proposal);
/** Of the answer to `proposals.list`. */
export const sanitizeProtectedProposalList = (answer: unknown): ProtectedProposal[] =>
  entries(proposal, { look: facts })(isRecord(answer) ? own(answer, 'proposals') : answer);

export type ProtectedProposalDetail = NonNullable<ReturnType<typeof sanitizeProtectedProposalDetail>>;
export function sanitizeProtectedProposalDetail(value: unknown) {
  const read = proposal(value);
  if (!read || !isRecord(value)) return null;
  const diff = (text()(own(value, 'diff')) ?? '').replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, '');
  return {
    ...read,
    diff: cut(diff, diffChars),
    diffTruncated: diff.length > diffChars,
    /** The file does not exist yet. */
    creates: (own(value, 'currentRevision') ?? null) === null,
  };
}

const outputDir = record({ path: folderPath, source: someCode, createdAt: orNull(runnerTime) });
const original = record({ path: folderPath, createdAt: orNull(runnerTime) });
const listedIn = <T>(key: string, item: Reader<T>) => {
  const read = entries(item, { look: outputsListed });
  return (answer: unknown): T[] => read(own(object(answer) ?? {}, key));
};
/** Folders that commands may fill, of the answer to `outputs.list`. */
export const sanitizeOutputDirList = listedIn('outputs', outputDir);
/** Folders that the person declared to be their own material. */
export const sanitizeOutputOriginalsList = listedIn('originals', original);

const purge = record({
  droppedRuns: tally,
  keptRuns: tally,
  outputRegistry: tally,
  heldBatches: tally,
  proposals: tally,
});
export type RevertDataPurge = { rootId: string } & Read<typeof purge>;
export function sanitizeRevertDataPurge(value: unknown, askedRootId: string): RevertDataPurge | null {
  const read = purge(value);
  return read && isRecord(value) ? { rootId: rootId(own(value, 'rootId')) ?? askedRootId, ...read } : null;
}
