/** Tasks that may leave the sandbox: each asks once, in a box of the system. */
import {
  LOCAL_FULL_ACCESS_PER_TASK_FEATURE,
  LOCAL_RUN_UNSANDBOXED_GRANT_STATES,
} from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import { approvalId, cutCharacters, isLocalRootId, isOpaqueRunnerId } from '../../../core-contracts/runner/forms.ts';
import { isOpenRun, sanitizeLocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import { LOCAL_RUNNER_EVENT_CHANNELS } from '../../../core-contracts/runner/runs/eventChannels.ts';
import { BoundedMap } from '../../../shared/boundedMap.ts';
import type { Log } from '../../../shared/log.ts';
import { own, readable } from '../../../shared/reading/read.ts';
import { like, object, oneOf } from '../../../shared/reading/values.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import type { FullAccessStatus } from '../../../window-contract/requests/runner/runner.ts';
import type { RowHandlers } from '../connection/eventIntake.ts';
import { hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import type { LocalRunnerRpcClient } from '../connection/rpcClient.ts';
import { hasFeature, type RunnerLink } from '../connection/runnerLink.ts';
import type { RunFolders } from '../folders/runFolders.ts';
import type { LocalApprovals } from './approvals.ts';

/** As the requester of a decision that this process asks for itself. */
const RUN_GRANT_SENDER = 'main:run_unsandboxed_grant';
const TITLE_CHARS = 120;

export interface RunGrantsOptions {
  link: Pick<RunnerLink, 'current'>;
  approvals(): Pick<LocalApprovals, 'find' | 'decideApproval'>;
  runFolders: RunFolders;
  timings: { healthTimeoutMs: number };
  emit(channel: string, payload: unknown): void;
  log: Pick<Log, 'warn'>;
}

const state = oneOf(LOCAL_RUN_UNSANDBOXED_GRANT_STATES);
const grantId = like(/^run_grant_[0-9a-f]{32}$/);
const endReason = like(/^[a-z0-9_.:-]{1,64}$/);
const runs = readable((row: unknown) => sanitizeLocalAgentRun(row) ?? undefined);

export function createRunGrants({ link, approvals, runFolders, timings, emit, log }: RunGrantsOptions) {
  const timeoutMs = timings.healthTimeoutMs;
  const asked = new BoundedMap<string, true>(64, { repeated: 'keeps-place' });
  const titles = new BoundedMap<string, string>(32, { repeated: 'keeps-place' });

  async function learnTitle(runId: string): Promise<void> {
    const rpc = link.current()?.rpc;
    if (!rpc || titles.has(runId)) return;
    const answer = object(await rpc.request('agent.get', { runId }, { timeoutMs }).catch(() => null)) ?? {};
    const goal = own(object(own(answer, 'run')) ?? {}, 'goal') ?? own(answer, 'goal');
    const title = typeof goal === 'string' ? onOneLine(goal.replace(/\s+/g, ' ')).replace(/\s+/g, ' ').trim() : '';
    const short = cutCharacters(title, TITLE_CHARS - 1);
    if (title !== '') titles.set(runId, [...title].length > TITLE_CHARS ? `${short}…` : title);
  }

  /** Once for a question, however often it comes. Never fails. */
  async function confirmRunGrant(id: string): Promise<void> {
    if (asked.has(id)) return;
    asked.set(id, true);
    const runId = approvals().find(id)?.runId;
    if (runId) await learnTitle(runId);
    const answer = await approvals().decideApproval(id, { approve: true }, { senderFrame: RUN_GRANT_SENDER });
    if (!answer.ok && answer.code !== 'approval_native_dialog_cancelled') {
      log.warn(`Full access for a task not confirmed (${answer.code}); the task keeps the sandbox.`);
    }
  }

  /** The folder's run that goes on. */
  async function openRunOf(rpc: LocalRunnerRpcClient, rootId: string): Promise<string | null> {
    const answer = await rpc.request('agent.list', { limit: 50 }, { timeoutMs }).catch(() => null);
    const listed = runs(own(object(answer) ?? {}, 'runs')) ?? [];
    return listed.find(run => run.rootId === rootId && isOpenRun(run))?.runId ?? null;
  }

  const rows: RowHandlers = {
    'approval.request'({ local }, { afterHistory }) {
      const id = approvalId(own(local, 'approvalId'));
      if (!id || own(local, 'kind') !== 'run_unsandboxed_grant') return;
      // After a replay only for what still waits: the box would ask about last week's task.
      afterHistory(() => void (approvals().find(id) && confirmRunGrant(id)));
    },
    'run_unsandboxed.*'({ kind, runId: ofRow, local }) {
      const [told, root] = [own(local, 'runId'), own(local, 'rootId')];
      const runId = isOpaqueRunnerId(told) ? told : ofRow;
      const rootId = isLocalRootId(root) ? root : null;
      runFolders.learn(runId, rootId);
      emit(LOCAL_RUNNER_EVENT_CHANNELS.agent, { runId, kind, ...(rootId && { rootId }) });
    },
  };

  return {
    rows,
    confirmRunGrant,
    taskTitle: (runId: string) => titles.get(runId) ?? null,
    /** What the folder's task may do now. The Runner alone decides it. */
    fullAccessStatus: (rootId: unknown, runId: unknown) =>
      call(async (): Promise<FullAccessStatus> => {
        if (!isLocalRootId(rootId)) throw hostError('binding_root_invalid');
        const base = { runId: null, rootId, grantId: null, approvalId: null, endReason: null };
        const connection = link.current();
        if (!connection || !hasFeature(connection, LOCAL_FULL_ACCESS_PER_TASK_FEATURE)) {
          return { ...base, state: 'not_applicable' };
        }
        const target = isOpaqueRunnerId(runId) ? runId : await openRunOf(connection.rpc, rootId);
        if (!target) return { ...base, state: 'no_run' };
        const answer = await connection.rpc.request('fullAccess.status', { runId: target, rootId }, { timeoutMs });
        const told = object(answer) ?? {};
        return {
          state: state(own(told, 'state')) ?? 'not_applicable',
          runId: target,
          rootId,
          grantId: grantId(own(told, 'grantId')) ?? null,
          approvalId: approvalId(own(told, 'approvalId')) ?? null,
          endReason: endReason(own(told, 'endReason')) ?? null,
        };
      }, 'full_access_status_failed'),
  };
}
