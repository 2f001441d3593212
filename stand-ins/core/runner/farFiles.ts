/** Asks the computer that has a folder for its files, for whoever looks at them from another one. */
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import { pause } from '../../../shared/clock.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import type { Account } from '../server/accounts.ts';
import { notFound, ok, refuse, serve } from '../server/handlers.ts';
import { AGENT_RUN_CAPABILITY } from './agentRuns.ts';

const WAIT_MS = 8_000;

export function farFileHandlers({ accounts, clock, deviceFolders, deviceTasks }: Core) {
  async function ask({ userId }: Account, bindingId: string, method: string, params: JsonRecord) {
    const folder = deviceFolders.get(bindingId);
    if (folder?.userId !== userId || folder.revokedAt) return notFound('workspace_binding');
    const { taskId } = deviceTasks.handOut({
      deviceId: folder.deviceId,
      capability: AGENT_RUN_CAPABILITY,
      arguments: { workspaceBindingId: bindingId, files: { method, params } },
    });
    const work = await Promise.race([deviceTasks.settled(taskId), pause(clock, WAIT_MS)]);
    if (!work) return refuse(503, 'device_offline', 'The computer with the folder does not answer.');
    const { evidence } = work;
    const answer = isRecord(evidence) ? own(evidence, 'answer') : null;
    if (isRecord(answer)) return ok(answer);
    return refuse(409, String(isRecord(evidence) && own(evidence, 'code')), 'The folder could not be read.');
  }
  return serve(localRunnerRoutes, accounts.signedIn, {
    files: ({ account, values: { bindingId, path } }) => ask(account, bindingId, 'files.list', { path }),
    fileContent: ({ account, values: { bindingId, path } }) => ask(account, bindingId, 'files.read', { path }),
    fileSearch: ({ account, values: { bindingId, q } }) => ask(account, bindingId, 'files.search', { q }),
    fileWrite: ({ account, values: { bindingId }, body }) => ask(account, bindingId, 'files.write', body),
  });
}
