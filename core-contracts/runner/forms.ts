/** The ids and the forms of values that all records of the Local Runner share. */
import { amount } from '../../shared/reading/loose.ts';
import { type Reader, to, where } from '../../shared/reading/read.ts';
import { byteLength, code, cut, digest, int, like, relativePath, text } from '../../shared/reading/values.ts';
import { onOneLine } from '../../shared/shownText.ts';
import { hexId, ID_FORMS } from '../ids.ts';
import { LOCAL_RUNNER_SHADOW_LIMITS } from './limits.ts';

const isTextOf =
  (read: Reader<string>) =>
  (value: unknown): value is string =>
    read(value) !== undefined;

/** A bound folder. Core's own records write 32 hexadecimal digits behind the prefix. */
export const rootId = like(/^local_root_[A-Za-z0-9_-]{1,96}$/);
export const isLocalRootId = isTextOf(rootId);
/** What the Runner calls its runs, commands, processes and requests. The run of a single command has a prefix. */
export const runnerId = like(/^[A-Za-z0-9][A-Za-z0-9_.:-]{0,127}$/);
export const isOpaqueRunnerId = isTextOf(runnerId);
export const COMMAND_RUN_PREFIX = 'local_cmd_';
/** A run of the Runner, or the command of a desktop step. */
export const taskRunId = runnerId;
export const isTaskRunId = isTextOf(taskRunId);

export const approvalId = like(hexId('runner_approval'));
export const isRunnerApprovalId = isTextOf(approvalId);
export const fileBatchId = like(/^[a-z]+(?:_[a-z]+)*_[0-9a-f]{32}$/); // assumed: any prefix of the Runner's
export const isLocalFileBatchId = isTextOf(fileBatchId);
export const taskScopeGrantId = fileBatchId;
export const isTaskScopeGrantId = isTextOf(taskScopeGrantId);
export const heldDeletionBatchId = like(hexId('held_deletions'));
export const isHeldDeletionBatchId = isTextOf(heldDeletionBatchId);
export const protectedProposalId = like(hexId('protected_proposal'));
export const isProtectedProposalId = isTextOf(protectedProposalId);

export const workspaceBindingId = like(hexId('workspace_binding'));
export const isWorkspaceBindingId = isTextOf(workspaceBindingId);
export const workspaceProjectId = like(ID_FORMS.projectId);
export const deviceNodeId = like(hexId('device_node'));

export const isRunnerDigest = isTextOf(digest);
/** A short word for a state, a reason or a rule; words that a later Runner adds still read. */
export const runnerCode = code(LOCAL_RUNNER_SHADOW_LIMITS.code);
export const runnerTime = where(text(40), value => Number.isFinite(Date.parse(value)));

/** A whole number, also as text. Nothing else is taken for one: null and an empty text would count as zero. */
export const counted = (min = 0, max = Number.MAX_SAFE_INTEGER): Reader<number> => {
  const bounded = int(min, max);
  return to(amount, value => bounded(value));
};

/** The one form of a path inside a bound folder. */
export const folderPath = where(
  relativePath(LOCAL_RUNNER_SHADOW_LIMITS.pathBytes),
  value => !/^[A-Za-z]:/.test(value) && byteLength(value) <= LOCAL_RUNNER_SHADOW_LIMITS.pathBytes,
);
export const isSafeRelativePath = isTextOf(folderPath);
/** Such a path, or the folder itself as an empty text. */
export const directoryPath: Reader<string> = (value, issues) => (value === '' ? '' : folderPath(value, issues));
export const isSafeDirectoryPath = isTextOf(directoryPath);

/** The beginning of a text by the characters that a person counts, not by code units. */
export const cutCharacters = (value: string, max: number): string =>
  value.length <= max ? value : [...cut(value, max * 2)].slice(0, max).join('');

/** Words from the Runner, or from what it talked to, made fit for one line before a person; blank ones don't read. */
export const shownLine = (max: number): Reader<string> =>
  to(text(), value => cutCharacters(onOneLine(value).trim(), max).trimEnd() || undefined);
