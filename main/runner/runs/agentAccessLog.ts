/** What agents looked at and did in this application, as this computer's Runner and Core each know it. */
import {
  APP_ACCESS_ROUTE,
  type AppAccessRun,
  appAccessCallsOf,
  cloudAppAccessRunsOf,
  LOCAL_APP_ACCESS_LIMITS,
  mergeAppAccessRuns,
} from '../../../core-adapter/tasks/appAccess.ts';
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import { type LocalAgentRun, sanitizeLocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import { own, readable } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import type { OperationResult } from '../../../window-contract/requests/runner/operation.ts';
import type { AppAccessLog } from '../../../window-contract/requests/runner/runnerRuns.ts';
import type { UserRequests } from '../../shared/core-requests/userRequests.ts';
import { hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import { type RunnerLink, requireConnection } from '../connection/runnerLink.ts';
import type { FolderRecords } from '../folders/folderRecords.ts';
import { coreFailure } from '../relay/coreFailure.ts';

export interface AgentAccessLogOptions {
  link: Pick<RunnerLink, 'current'>;
  records: Pick<FolderRecords, 'hostRecord' | 'isStrictlyOwn'>;
  userRequest: UserRequests['bffUserJsonRequest'];
  timings: { healthTimeoutMs: number };
}

const views = readable((row: unknown) => sanitizeLocalAgentRun(row) ?? undefined);
const chatOf = ({ parentRunId, conversationId }: Partial<LocalAgentRun>) =>
  parentRunId || conversationId
    ? { parentRunId: parentRunId ?? null, conversationId: conversationId ?? null }
    : undefined;

export function createAgentAccessLog({ link, records, userRequest, timings }: AgentAccessLogOptions) {
  async function localAppAccessRuns(): Promise<AppAccessRun[]> {
    const { rpc } = requireConnection(link);
    const ask = async (method: string, params: object) =>
      object(await rpc.request(method, params, { timeoutMs: timings.healthTimeoutMs })) ?? {};
    const folderOf = ({ rootId }: LocalAgentRun) => {
      const record = rootId === null ? null : records.hostRecord(rootId);
      return record && records.isStrictlyOwn(record) ? record : null;
    };
    const listed = views(own(await ask('agent.list', { limit: 50 }), 'runs')) ?? [];
    const recent = listed
      .filter(run => folderOf(run) !== null)
      .sort((a, b) => b.updatedAt - a.updatedAt)
      .slice(0, LOCAL_APP_ACCESS_LIMITS.runs);
    const runs: AppAccessRun[] = [];
    for (const run of recent) {
      const { runId, rootId, updatedAt } = run;
      const answer = await ask('agent.get', { runId }).catch(() => ({}));
      const calls = appAccessCallsOf(answer);
      if (calls.length === 0) continue;
      const chat = chatOf(sanitizeLocalAgentRun(answer) ?? {}) ?? chatOf(run);
      const parentRunId = chat?.parentRunId;
      runs.push({
        runId,
        rootId,
        folder: folderOf(run)?.label ?? null,
        updatedAt,
        ...chat,
        calls: parentRunId ? calls.map(one => ({ parentRunId, ...one })) : calls,
      });
    }
    return runs;
  }

  async function cloudAppAccessRuns() {
    const path = localRunnerRoutes.appAccess.path({ limit: APP_ACCESS_ROUTE.limit });
    const { status, data } = await userRequest('GET', path);
    if (status < 200 || status > 299) throw coreFailure({ status, body: data });
    const answer = cloudAppAccessRunsOf(data);
    if (!answer) throw hostError('app_access_cloud_invalid');
    return answer;
  }

  /** Either source may be missing: the list says which. */
  return async function listAppAccess(): Promise<OperationResult<AppAccessLog>> {
    const [local, cloud] = await Promise.all([
      call(localAppAccessRuns, 'app_access_failed'),
      call(cloudAppAccessRuns, 'app_access_cloud_failed'),
    ]);
    if (!local.ok && !cloud.ok) return local;
    const stateOf = (answer: OperationResult<unknown>) =>
      answer.ok ? { state: 'ok' as const, code: null } : { state: 'failed' as const, code: answer.code };
    return {
      ok: true,
      value: {
        runs: mergeAppAccessRuns(local.ok ? local.value : [], cloud.ok ? cloud.value.runs : []),
        local: stateOf(local),
        cloud: { ...stateOf(cloud), truncated: cloud.ok && cloud.value.truncated },
      },
    };
  };
}
