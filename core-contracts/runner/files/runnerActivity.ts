/** What the Runner does around a command that the person should see at once. */
import { own, readable } from '../../../shared/reading/read.ts';
import { count, int, object, oneOf } from '../../../shared/reading/values.ts';
import { fileBatchId, heldDeletionBatchId, protectedProposalId, rootId, runnerCode, runnerId } from '../forms.ts';
import { displayPath, LOCAL_FILE_BATCH_ORIGINS } from './fileBatch.ts';

/** With these a preparation has ended. */
export const LOCAL_RUNNER_PREPARING_TERMINAL_PHASES: readonly string[] = ['ready', 'aborted'];
export const LOCAL_RUNNER_PREPARING_ABORT_REASONS = [
  'cancelled',
  'too_large',
  'disk_full',
  'timeout',
  'failed',
] as const; // assumed

type Ids = { runId: string | null; commandId: string | null };
/** Which cancel can be offered for the work of these ids. */
export type CancelChooser = (ids: Ids) => 'command' | 'run' | null;

const origin = oneOf(LOCAL_FILE_BATCH_ORIGINS);
const abortReason = oneOf(LOCAL_RUNNER_PREPARING_ABORT_REASONS);
const duration = int(0, 24 * 60 * 60 * 1_000);
const paths = readable(displayPath, { keep: 20 });
const BATCH_EVENTS = {
  'file_batch.pending': 'pending',
  'file_batch.decided': 'decided',
  'file_batch.expired': 'expired',
} as const;
const batchEvent = oneOf(Object.keys(BATCH_EVENTS) as (keyof typeof BATCH_EVENTS)[]);

export type LocalRunnerActivity = NonNullable<ReturnType<typeof sanitizeRunnerActivity>>;

/** Of one row of the Runner's ledger. */
export function sanitizeRunnerActivity(value: unknown, cancelOf: CancelChooser = () => null) {
  const row = object(value) ?? {};
  const payload = object(own(row, 'payload'));
  if (!payload) return null;
  const given = (key: string) => own(payload, key);
  const kind = own(row, 'kind');
  const runId = runnerId(own(row, 'runId')) ?? null;
  const commandId = runnerId(own(row, 'commandId')) ?? null;
  const root = rootId(given('rootId'));
  const amount = (key: string) => count(given(key)) ?? null;

  const event = batchEvent(kind);
  if (event) {
    const batchId = fileBatchId(given('batchId'));
    if (!batchId) return null;
    return {
      type: 'file_batch' as const,
      rootId: root ?? null,
      runId,
      batchId,
      event: BATCH_EVENTS[event],
      reason: runnerCode(given('reason')) ?? runnerCode(given('decision')) ?? null,
      origin: origin(given('origin')) ?? null,
    };
  }
  if (root === undefined) return null;

  if (kind === 'source_write.preparing') {
    const phase = runnerCode(given('phase'));
    if (!phase) return null;
    return {
      type: 'preparing' as const,
      rootId: root,
      runId,
      commandId,
      phase,
      done: amount('done'),
      total: amount('total'),
      reused: amount('reused'),
      ms: duration(given('ms')) ?? null,
      isolation: runnerCode(given('isolation')) ?? null,
      cancel: LOCAL_RUNNER_PREPARING_TERMINAL_PHASES.includes(phase) ? null : cancelOf({ runId, commandId }),
      ...(phase === 'aborted' && { reason: abortReason(given('reason')) ?? null }),
    };
  }
  if (kind === 'source_write.exception_restored') {
    return {
      type: 'exception_restored' as const,
      rootId: root,
      runId,
      batchId: heldDeletionBatchId(given('batchId')) ?? null,
      restored: amount('restored') ?? 0,
      occupied: amount('occupied') ?? 0,
      paths: paths(given('paths')) ?? [],
    };
  }
  const path = kind === 'exec_config.held' ? displayPath(given('path')) : undefined;
  if (path === undefined) return null;
  return {
    type: 'exec_config_held' as const,
    rootId: root,
    runId,
    path,
    proposalId: protectedProposalId(given('proposalId')) ?? null,
  };
}
