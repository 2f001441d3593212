/**
 * File operations that the person confirms as one list. The Runner holds the list; its digests name it.
 * `LOCAL_FILE_BATCH_LIMITS`, the codes that refuse a whole list, and the key under which each answer holds what was
 * asked for, are assumed.
 */
import {
  ifReads,
  isRecord,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  self,
  where,
} from '../../../shared/reading/read.ts';
import { bool, count, digest, is, object, oneOf, text } from '../../../shared/reading/values.ts';
import {
  approvalId,
  fileBatchId,
  isLocalFileBatchId,
  rootId,
  runnerCode,
  runnerId,
  runnerTime,
  shownLine,
} from '../forms.ts';

export const LOCAL_FILE_BATCH_ORIGINS = ['agent', 'core_command', 'isolated_copy'] as const;
export const LOCAL_FILE_BATCH_LIMITS = { operations: 5_000, listed: 200 } as const;
/** These always reach outside the project, whether the Runner says so or not. */
export const LOCAL_FILE_BATCH_OUTSIDE_OPS: readonly string[] = [
  'trash_out',
  'write_out',
  'move_out',
  'copy_out',
  'mkdir_out',
  'copy_in',
  'move_in',
];

/** As the Runner shows a place: within the folder, or from the home on; the folder itself is none. */
export const displayPath = where(text(2_048), value => value !== '.' && !/[\u0000-\u001f\u007f]/.test(value));
const flag = or(is(true), false);
const origin = oneOf(LOCAL_FILE_BATCH_ORIGINS);
const summary = orNull(shownLine(300));
const tally = or(count, 0);

const operation = record({
  op: runnerCode,
  path: displayPath,
  to: orNull(displayPath),
  kind: orNull(runnerCode),
  own: flag,
  outside: self(entry => own(entry, 'outside') === true || LOCAL_FILE_BATCH_OUTSIDE_OPS.includes(String(entry['op']))),
  movedTo: orNull(displayPath),
  /** An existing file gives way. */
  replaces: self(entry => text()(own(entry, 'before')) !== undefined),
  /** The path for which this new folder outside is made. */
  precedes: ifReads(self(entry => (entry['op'] === 'mkdir_out' ? displayPath(own(entry, 'precedes')) : undefined))),
  keepsOriginal: ifReads(bool),
  sourceAfter: ifReads(runnerCode),
  files: ifReads(count),
  entries: ifReads(count),
  size: ifReads(count),
});
export type FileBatchOperation = Read<typeof operation>;
const operations = readable(operation, { look: LOCAL_FILE_BATCH_LIMITS.operations });
export const sanitizeFileBatchOperations = orNull(operations);

const paths = readable(displayPath, { keep: 50 });
const summaryFields = {
  batchId: fileBatchId,
  runId: orNull(runnerId),
  rootId,
  origin,
  state: or(runnerCode, 'unknown'),
  summary,
  deletes: tally,
  moves: tally,
  creates: tally,
  modifies: tally,
  outside: tally,
  operations: tally,
  originals: tally,
  reviewRequired: flag,
  listDigest: digest,
  bindingDigest: digest,
  createdAt: orNull(runnerTime),
  expiresAt: orNull(runnerTime),
  ownerRunId: orNull(runnerId),
  paths: self(batch => paths(own(batch, 'paths')) ?? []),
};
const row = record(summaryFields);
export type FileBatchSummary = Read<typeof row>;
export const sanitizeFileBatchSummary = orNull(row);
/** Of the answer to `fileBatch.list`. */
export const sanitizeFileBatchList = (answer: unknown): FileBatchSummary[] =>
  readable(row)(isRecord(answer) ? own(answer, 'batches') : answer) ?? [];

const whole = record({ ...summaryFields, items: operations });
export type FileBatchDetail = Read<typeof whole>;
/** Of the answer to `fileBatch.get`. */
export const sanitizeFileBatchDetail = (answer: unknown): FileBatchDetail | null =>
  whole(object(own(object(answer) ?? {}, 'batch')) ?? answer) ?? null;

export interface FileBatchConflict {
  path: string;
  to: string | null;
  reason: string;
}
const conflict = (path: Reader<string>, reason: Reader<string>) => record({ path, to: orNull(displayPath), reason });
const named = conflict(displayPath, or(runnerCode, 'unknown'));
const namedOrWhole = conflict((value, issues) => (value === '.' ? '.' : displayPath(value, issues)), runnerCode);

/** Under these the Runner refuses a list as a whole, in an entry for the path "." behind those that caused it. */
const REFUSALS: readonly string[] = ['batch_refused_conflicts', 'batch_refused_stale', 'batch_refused_limit'];

export interface FileBatchRefusal {
  code: string;
  conflicts: FileBatchConflict[];
}

export function fileBatchRefusal(value: unknown): FileBatchRefusal | null {
  const held = isRecord(value) ? own(value, 'conflicts') : value;
  if (!Array.isArray(held)) return null;
  let code: string | null = null;
  const conflicts: FileBatchConflict[] = [];
  for (const entry of held.slice(0, LOCAL_FILE_BATCH_LIMITS.listed + 1)) {
    const reason = runnerCode(own(object(entry) ?? {}, 'reason'));
    if (reason === undefined) continue;
    if (REFUSALS.includes(reason)) code = reason;
    else {
      const read = namedOrWhole(entry);
      if (read && conflicts.length < LOCAL_FILE_BATCH_LIMITS.listed) conflicts.push(read);
    }
  }
  return code === null ? null : { code, conflicts };
}

export interface FileBatchDecision {
  batchId: string;
  state: string;
  /** How many operations were carried out. */
  applied: number;
  conflicts: FileBatchConflict[];
  /** Why the list was refused as a whole. */
  refused?: string;
}

/** Of the answer to `fileBatch.confirm` and `fileBatch.discard`. */
export function sanitizeFileBatchDecision(value: unknown, batchId: string): FileBatchDecision | null {
  if (!isRecord(value)) return null;
  const answered = own(value, 'batchId');
  const applied = own(value, 'applied');
  const refused = fileBatchRefusal(value)?.code;
  return {
    batchId: isLocalFileBatchId(answered) ? answered : batchId,
    state: runnerCode(own(value, 'state')) ?? 'unknown',
    applied: Array.isArray(applied) ? applied.length : tally(applied),
    conflicts: readable(named, { look: LOCAL_FILE_BATCH_LIMITS.listed })(own(value, 'conflicts')) ?? [],
    ...(refused !== undefined && { refused }),
  };
}

const words = text(8_000);
const review = record({
  kind: is('runner_approval'),
  id: approvalId,
  action: runnerCode,
  fullParams: (value: unknown) => value ?? null,
  object: orNull(words),
  directory: orNull(words),
  destination: orNull(words),
  recoverable: or(runnerCode, 'unknown'),
  recoverableNote: orNull(words),
  binding: record({ bindingDigest: digest }),
});
/** What the Runner itself says about a waiting approval: the box of the system shows this, not the card's words. */
export type RunnerApprovalReview = Read<typeof review>;

/** Of the answer to `approval.review`. */
export function parseRunnerApprovalReview(answer: unknown, id: string): RunnerApprovalReview | null {
  const read = review(object(own(object(answer) ?? {}, 'review')) ?? answer);
  return read?.id === id ? read : null;
}

const reviewed = record({
  batchId: fileBatchId,
  origin: orNull(origin),
  listDigest: digest,
  bindingDigest: digest,
  summary,
  operations,
});
export type FileBatchReviewFacts = Omit<Read<typeof reviewed>, 'operations'> & { items: FileBatchOperation[] };

export function fileBatchReviewFacts({ action, fullParams }: RunnerApprovalReview): FileBatchReviewFacts | null {
  const read = action === 'file_batch' ? reviewed(fullParams) : undefined;
  if (!read) return null;
  const { operations: items, ...facts } = read;
  return { ...facts, items };
}
