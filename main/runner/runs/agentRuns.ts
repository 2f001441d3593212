/** The runs that the Runner works on itself: what it says of them, and whether Core confirms whose they are. */
import { isLocalRootId, isOpaqueRunnerId } from '../../../core-contracts/runner/forms.ts';
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import {
  type DeviceAgentRunStatus,
  type LocalAgentRun,
  sanitizeDeviceAgentRunStatus,
  sanitizeLocalAgentRun,
} from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import { isRecord, own, readable } from '../../../shared/reading/read.ts';
import { int, object, text } from '../../../shared/reading/values.ts';
import { parseRetryAfterMs } from '../../../shared/retryAfter.ts';
import type { LocalAgentRunView } from '../../../window-contract/requests/runner/runnerRuns.ts';
import type { BffUserAnswer, UserRequests } from '../../shared/core-requests/userRequests.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import { type RunnerLink, requireConnection } from '../connection/runnerLink.ts';
import type { FolderRecords } from '../folders/folderRecords.ts';
import type { RunFolders } from '../folders/runFolders.ts';
import { coreFailure } from '../relay/coreFailure.ts';
import type { Previews } from './previews.ts';
import type { ProcessOutput } from './processOutput.ts';
import type { RunFacts } from './runFacts.ts';

/** Who is signed in on which device, at one moment. */
export interface DeskIdentity {
  ownerKey: string | null;
  deviceNodeId: string | null;
  userToken: string | null;
  deviceToken: string | null;
}

export interface AgentRunsOptions {
  link: Pick<RunnerLink, 'current'>;
  records: Pick<FolderRecords, 'hostRecord'>;
  runFolders: RunFolders;
  facts: RunFacts;
  output: ProcessOutput;
  previews: Previews;
  identity(): DeskIdentity;
  userRequest: UserRequests['bffUserJsonRequest'];
  timings: { healthTimeoutMs: number };
}

const views = readable((row: unknown) => sanitizeLocalAgentRun(row) ?? undefined);
const state = text(undefined, 0);
const NOT_FOUND = 'agent_run_not_found';

export function createAgentRuns(options: AgentRunsOptions) {
  const { link, records, runFolders, facts, output, previews, identity, userRequest, timings } = options;
  const ask = async (method: string, params: object) =>
    object(await requireConnection(link).rpc.request(method, params, { timeoutMs: timings.healthTimeoutMs })) ?? {};

  function checkedRun(runId: unknown): string {
    if (!isOpaqueRunnerId(runId)) throw hostError('agent_run_invalid');
    return runId;
  }

  /** Core's word on the run; null for one that Core runs itself. */
  async function readStatus(runId: string): Promise<DeviceAgentRunStatus | null> {
    const answer = await userRequest('GET', localRunnerRoutes.run.path({ localRunId: runId }));
    const { status, data } = answer;
    if (
      status === 404 &&
      own(object(own(object(data) ?? {}, 'error')) ?? {}, 'code') === 'device_agent_run_not_found'
    ) {
      return null;
    }
    if (status < 200 || status > 299) throw refusal(answer);
    const told = sanitizeDeviceAgentRunStatus(data);
    if (told?.runId !== runId) throw hostError('device_run_status_invalid');
    return told;
  }

  /** Nothing that was printed is shown unless Core says that the run is this account's, on this device and folder. */
  async function mayShowOutput(view: LocalAgentRun, before: DeskIdentity): Promise<boolean> {
    if (before.ownerKey === null || !before.userToken) return false;
    const status = await readStatus(view.runId).catch(() => null);
    const now = identity();
    const folder = view.rootId === null ? null : records.hostRecord(view.rootId);
    return (
      status?.runId === view.runId &&
      status.nodeId === now.deviceNodeId &&
      folder !== null &&
      status.workspaceBindingId === folder.workspaceBindingId &&
      now.ownerKey === before.ownerKey &&
      now.userToken === before.userToken &&
      now.deviceToken === before.deviceToken
    );
  }

  /** What somebody asked for in a folder of theirs is no business of whoever is here now. */
  const isOfOthers = ({ runId, rootId }: Pick<LocalAgentRun, 'runId' | 'rootId'>) =>
    runFolders.isOfOthers(rootId ?? runFolders.rootOf(runId));

  async function details(runId: string): Promise<LocalAgentRunView | null> {
    const before = identity();
    const answer = await ask('agent.get', { runId });
    const view = sanitizeLocalAgentRun(answer);
    // What another run asks or printed would be answered, or shown, as this one's.
    if (view?.runId !== runId) return null;
    if (view.processView) {
      output.sendWaitingOutput(view.runId);
      if (await mayShowOutput(view, before)) output.authorizeRunOutput(view.runId, before.ownerKey!);
      else view.processView = null;
    }
    runFolders.learn(view.runId, view.rootId);
    if (isOfOthers(view)) return null;
    const rows = own(answer, 'previews');
    for (const row of Array.isArray(rows) ? rows : []) {
      if (isRecord(row)) previews.rememberPreview({ ...row, rootId: own(row, 'rootId') ?? view.rootId });
    }
    return facts.withRunFinishFacts(facts.withReflectionFacts(view), answer);
  }

  return {
    listAgentRuns: (rootId?: unknown) =>
      call(async () => {
        if (rootId && !isLocalRootId(rootId)) throw hostError('binding_root_invalid');
        const runs = views(own(await ask('agent.list', { limit: 50 }), 'runs')) ?? [];
        for (const run of runs) runFolders.learn(run.runId, run.rootId);
        return runs.filter(run => !isOfOthers(run) && (!rootId || run.rootId === rootId));
      }, 'agent_runs_failed'),

    /** Null while the Runner has not received the run. */
    getAgentRun: (runId: unknown) =>
      call(async () => {
        const id = checkedRun(runId);
        try {
          return await details(id);
        } catch (error) {
          if (codeOfFailure(error, '') === NOT_FOUND) return null;
          throw error;
        }
      }, 'agent_run_failed'),

    /** Of one that waited for a permission here. What Core paused goes on through Core. */
    resumeAgentRun: (runId: unknown) =>
      call(async () => {
        const answer = await ask('agent.resume', { runId: checkedRun(runId) });
        return { resumed: own(answer, 'resumed') === true, state: state(own(answer, 'state'))?.slice(0, 32) ?? null };
      }, 'agent_resume_failed'),

    /** Stops its work here at once, while Core's own cancel is still on its way. */
    cancelAgentRun: (runId: unknown) =>
      call(async () => {
        const id = checkedRun(runId);
        try {
          return { cancelled: own(await ask('agent.cancel', { runId: id }), 'cancelled') === true };
        } catch (error) {
          if (codeOfFailure(error, '') === NOT_FOUND) return { cancelled: false };
          throw error;
        }
      }, 'agent_cancel_failed'),

    deviceRunStatus: (runId: unknown) => call(() => readStatus(checkedRun(runId)), 'device_run_status_failed'),
  };
}

const wait = int(0);
function refusal({ status, data, retryAfter }: BffUserAnswer) {
  const failure = coreFailure({ status, body: data });
  const retryAfterMs = status === 429 ? wait(parseRetryAfterMs(retryAfter ?? null)) : undefined;
  if (retryAfterMs === undefined) return failure;
  const details = { ...failure.details, retryAfterMs };
  return hostError(failure.code, { status, details });
}
