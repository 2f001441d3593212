/** Lists of file operations that wait for the person, and the Runner's own review of its questions. */
import {
  type FileBatchDecision,
  type FileBatchDetail,
  parseRunnerApprovalReview,
  type RunnerApprovalReview,
  sanitizeFileBatchDecision,
  sanitizeFileBatchDetail,
  sanitizeFileBatchList,
} from '../../../core-contracts/runner/files/fileBatch.ts';
import { nativeFileBatchFactsFromDetail } from '../../../core-contracts/runner/files/fileBatchWords.ts';
import { type CancelChooser, sanitizeRunnerActivity } from '../../../core-contracts/runner/files/runnerActivity.ts';
import {
  COMMAND_RUN_PREFIX,
  isLocalFileBatchId,
  isLocalRootId,
  isOpaqueRunnerId,
  isRunnerApprovalId,
} from '../../../core-contracts/runner/forms.ts';
import {
  LOCAL_RUNNER_EVENT_CHANNELS,
  type LocalRunnerChangesHint,
} from '../../../core-contracts/runner/runs/eventChannels.ts';
import type { Log } from '../../../shared/log.ts';
import { own } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import { type RunnerLink, requireConnection } from '../connection/runnerLink.ts';
import { type Confirmer, personConfirmation } from './confirmThen.ts';

export interface BatchReviewOptions {
  link: Pick<RunnerLink, 'current'>;
  confirmer: Confirmer;
  folderLabel(rootId: string): string | null;
  deviceName(): string;
  boundRoots(): string[];
  /** The signed-in account bound it: the lists of others name their files. */
  isOwnFolder(rootId: string): boolean;
  isAgentRun(runId: string): boolean;
  emit(channel: string, payload: unknown): void;
  log: Pick<Log, 'info'>;
}
export type RunnerBatchReviewService = ReturnType<typeof createBatchReview>;
export type ReviewRead =
  { status: 'ready'; review: RunnerApprovalReview } | { status: 'unsupported' } | { status: 'failed'; code: string };

const REVIEW = 'approval.review';
const CODES = {
  cancelled: 'file_batch_dialog_cancelled',
  automated: 'approval_automation_context',
  unavailable: 'approval_native_confirmation_unavailable',
};
const isUnsupported = (code: string) => ['runner_method_unsupported', 'rpc_method_not_found'].includes(code);

export function createBatchReview(options: BatchReviewOptions) {
  const { link, confirmer, folderLabel, deviceName, boundRoots, isOwnFolder, isAgentRun, emit, log } = options;
  const fallback = 'file_batch_failed';

  const hint = (rootId: string, runId: string | null, recoverability: LocalRunnerChangesHint['recoverability']) =>
    emit(LOCAL_RUNNER_EVENT_CHANNELS.changes, {
      rootId,
      runId,
      source: 'run',
      ...(recoverability && { recoverability }),
    } satisfies LocalRunnerChangesHint);

  function checkedBatch(batchId: unknown): string {
    if (!isLocalFileBatchId(batchId)) throw hostError('file_batch_request_invalid');
    return batchId;
  }
  function mustBeOwn(rootId: string) {
    if (!isOwnFolder(rootId)) throw hostError('binding_not_found');
  }
  async function readBatch(asked: unknown): Promise<FileBatchDetail> {
    const batchId = checkedBatch(asked);
    const detail = sanitizeFileBatchDetail(await requireConnection(link).rpc.request('fileBatch.get', { batchId }));
    if (detail?.batchId !== batchId) throw hostError('file_batch_answer_invalid');
    mustBeOwn(detail.rootId);
    return detail;
  }
  function decisionOf(answer: unknown, batchId: string): FileBatchDecision {
    const decision = sanitizeFileBatchDecision(answer, batchId);
    if (!decision) throw hostError('file_batch_answer_invalid');
    return decision;
  }

  /** Read anew each time: the Runner notes what was shown. */
  async function readReview(approvalId: unknown): Promise<ReviewRead> {
    if (!isRunnerApprovalId(approvalId)) return { status: 'failed', code: 'approval_not_found' };
    const connection = link.current();
    if (!connection || connection.rpc.closed) return { status: 'failed', code: 'runner_unavailable' };
    if (connection.unsupported.has(REVIEW)) return { status: 'unsupported' };
    try {
      const answer = await connection.rpc.request(REVIEW, { approvalId }, { timeoutMs: 15_000 });
      const review = parseRunnerApprovalReview(answer, approvalId);
      return review ? { status: 'ready', review } : { status: 'failed', code: 'approval_review_invalid' };
    } catch (error) {
      const code = codeOfFailure(error, 'approval_review_failed');
      if (!isUnsupported(code)) return { status: 'failed', code };
      connection.unsupported.add(REVIEW);
      return { status: 'unsupported' };
    }
  }

  const cancelOf: CancelChooser = ({ runId, commandId }) => {
    if (runId?.startsWith(COMMAND_RUN_PREFIX) && commandId) return 'command';
    return runId && isAgentRun(runId) ? 'run' : null;
  };

  return {
    readReview,
    cancelOf,

    /** Of an older Runner there is none, and the card shows what it has. */
    reviewForRenderer: (approvalId: unknown) =>
      call(async () => {
        const read = await readReview(approvalId);
        if (read.status === 'failed') throw hostError(read.code);
        return { review: read.status === 'ready' ? read.review : null, supported: read.status === 'ready' };
      }, 'approval_review_failed'),

    listFileBatches: (rootId: unknown) =>
      call(async () => {
        if (!isLocalRootId(rootId)) throw hostError('binding_root_invalid');
        mustBeOwn(rootId);
        const answer = await requireConnection(link).rpc.request('fileBatch.list', { rootId, state: 'pending' });
        return sanitizeFileBatchList(answer).filter(batch => batch.rootId === rootId);
      }, fallback),

    getFileBatch: (batchId: unknown) => call(() => readBatch(batchId), fallback),

    confirmFileBatch: (asked: unknown) =>
      call(async () => {
        const batch = await readBatch(asked);
        const { batchId, state, summary, rootId, runId, listDigest, bindingDigest: binding } = batch;
        if (state !== 'pending') throw hostError(state === 'expired' ? 'file_batch_expired' : 'file_batch_decided');
        const connection = requireConnection(link);
        const confirmation = await personConfirmation({
          confirmer,
          connection,
          codes: CODES,
          prompt: {
            kind: 'file_batch',
            subject: summary ?? batchId,
            folder: folderLabel(rootId),
            deviceName: deviceName(),
            network: null,
            evidence: [],
            fileBatch: nativeFileBatchFactsFromDetail(batch),
          },
          subject: { purpose: 'approval', subjectId: batchId, binding },
          stillAsked: () => mustBeOwn(rootId),
          refused: code => log.info(`File batch ${batchId} not confirmed (${code}).`),
        });
        const params = { batchId, listDigest, confirmation };
        const answer = await connection.rpc.request('fileBatch.confirm', params, { timeoutMs: 120_000 });
        const decision = decisionOf(answer, batchId);
        log.info(
          `File batch ${batchId} confirmed in the system dialog (${decision.state}, ${decision.applied} applied, ${decision.conflicts.length} conflicts).`,
        );
        hint(rootId, runId, 'file_batches');
        return decision;
      }, fallback),

    /** Nothing happens to the folder. */
    discardFileBatch: (asked: unknown) =>
      call(async () => {
        const batchId = checkedBatch(asked);
        return decisionOf(await requireConnection(link).rpc.request('fileBatch.discard', { batchId }), batchId);
      }, fallback),

    /** Of a command that is still being prepared. */
    cancelPreparing: (runId: unknown, commandId: unknown) =>
      call(async () => {
        const command = commandId === '' || commandId === undefined || commandId === null ? null : commandId;
        if (!isOpaqueRunnerId(runId) || (command !== null && !isOpaqueRunnerId(command))) {
          throw hostError('runner_command_invalid');
        }
        const via = cancelOf({ runId, commandId: command });
        if (via === null) throw hostError('preparing_cancel_unavailable');
        const { rpc } = requireConnection(link);
        const [answer, key] =
          via === 'command'
            ? [await rpc.request('process.stop', { commandId: command }, { timeoutMs: 45_000 }), 'stopped']
            : [await rpc.request('agent.cancel', { runId }, { timeoutMs: 15_000 }), 'cancelled'];
        return { cancelled: own(object(answer) ?? {}, key) === true, via };
      }, 'preparing_cancel_failed'),

    /** Whether the row was one of these. */
    onRunnerEvent(row: unknown): boolean {
      const fact = sanitizeRunnerActivity(row, cancelOf);
      if (!fact) return false;
      emit(LOCAL_RUNNER_EVENT_CHANNELS.activity, fact);
      if (fact.type === 'file_batch' || fact.type === 'exec_config_held') {
        const recoverability = fact.type === 'file_batch' ? 'file_batches' : 'proposals';
        const roots = fact.rootId === null ? boundRoots() : [fact.rootId];
        for (const rootId of roots) hint(rootId, fact.runId, recoverability);
      }
      if (fact.type === 'file_batch' && fact.event === 'expired') {
        log.info(
          `File batch ${fact.batchId} expired (${fact.reason ?? 'unknown'}); its results were dropped, the originals are unchanged.`,
        );
      }
      return true;
    },
  };
}
