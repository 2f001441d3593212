/** Runs that Core hands to the Runner of a computer, and what it says of them. */
import { createHash } from 'node:crypto';
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { CONNECTOR_URL } from '../../connectors/connectorSite.ts';
import { FERRY_HOST } from '../../sites/ferry.ts';
import type { Core } from '../core.ts';
import type { CreateRequest } from '../runs/createRequest.ts';
import { ok, refuse, serve } from '../server/handlers.ts';

/** What the Runner claims beside the desktop: `{runId, conversationId, workspaceBindingId, goal, argv, then}`. */
export const AGENT_RUN_CAPABILITY = 'runner.agent_run';
const PHASES = { queued: 'dispatched', leased: 'running', completed: 'finished', failed: 'failed_to_start' } as const;

export const nodeIdOf = (deviceId: string): string =>
  `device_node_${createHash('sha256').update(deviceId).digest('hex').slice(0, 32)}`;

/** Lets the folder's computer run what stands in backticks in the message. */
export function dispatchToDevice(
  { deviceTasks, deviceFolders }: Core,
  { runId, conversationId, userText, runTarget }: CreateRequest,
): void {
  const workspaceBindingId = isRecord(runTarget) ? own(runTarget, 'workspaceBindingId') : null;
  const folder = deviceFolders.get(String(workspaceBindingId));
  const [argv, ...then] = [...userText.matchAll(/`([^`]+)`/g)].map(([, command]) => ['sh', '-c', command]);
  if (!folder || !argv) return;
  deviceTasks.handOut({
    ...{ deviceId: folder.deviceId, capability: AGENT_RUN_CAPABILITY },
    arguments: { runId, conversationId, workspaceBindingId, goal: userText, argv, then },
  });
}

/** Lets the computer that sent the message do something for it, and the run go on with what it says. */
function handToDevice(core: Core, asked: CreateRequest, userId: string, wish: JsonRecord | null): void {
  const { runId, conversationId, userText, originAttestation } = asked;
  const deviceId = originAttestation?.deviceId ?? core.devices.of(userId).at(-1)?.deviceId;
  if (deviceId === undefined || !wish) return void core.runs.reported(runId, '');
  const { taskId } = core.deviceTasks.handOut({
    ...{ deviceId, capability: AGENT_RUN_CAPABILITY },
    arguments: { runId, conversationId, chinese: /\p{Script=Han}/u.test(userText), ...wish },
  });
  core.deviceTasks.onProgress(taskId, ({ handedBack, ...step }) => {
    if (handedBack === undefined) core.runs.reported(runId, JSON.stringify(step));
    else core.runs.answer(runId, { resolution: handedBack ? 'handed_back' : 'cancelled' });
  });
  void core.deviceTasks.settled(taskId).then(({ evidence }) => {
    core.runs.reported(runId, String((isRecord(evidence) && own(evidence, 'reply')) || ''));
  });
}

export const browseOnDevice = (core: Core, asked: CreateRequest, userId: string): void =>
  handToDevice(core, asked, userId, {
    browse: /https?:\/\/\S+/.exec(asked.userText)?.[0] ?? `http://${FERRY_HOST}/`,
  });

/** That of the chat's project, else the one that was bound last. */
function folderFor(core: Core, asked: CreateRequest, userId: string) {
  const own = core.deviceFolders.all().filter(one => one.userId === userId && !one.revokedAt);
  const { projectId: wanted } = core.conversations.get(asked.conversationId, userId) ?? {};
  return own.find(({ binding }) => binding.projectId === wanted) ?? own.at(-1);
}

export function typeOnDevice(core: Core, asked: CreateRequest, userId: string): void {
  const folder = folderFor(core, asked, userId);
  const command = /`([^`]+)`/.exec(asked.userText)?.[1] ?? 'ls';
  handToDevice(core, asked, userId, folder ? { terminal: command, projectId: folder.binding.projectId } : null);
}

/** Lets the computer show a page of the folder to itself. */
export function lookOnDevice(core: Core, asked: CreateRequest, userId: string): void {
  const folder = folderFor(core, asked, userId);
  const page = /\S+\.html?\b/i.exec(asked.userText)?.[0] ?? 'index.html';
  handToDevice(core, asked, userId, folder ? { look: page, workspaceBindingId: folder.binding.bindingId } : null);
}

/** The first connector that runs on the account's computer and really answers. */
export function askConnectorOnDevice(core: Core, asked: CreateRequest, userId: string): void {
  const account = core.accounts.get(userId);
  const site = core.connectorSite;
  const found = account && core.connectors.of(account).find(({ config }) => own(config, 'url') === CONNECTOR_URL);
  const { serverId } = found?.config ?? {};
  const wish = site && serverId ? { serverId, url: CONNECTOR_URL, port: site.port, ca: site.ca } : null;
  handToDevice(core, asked, userId, wish && { connector: wish });
}

export function deviceRunHandlers({ accounts, deviceTasks, devices }: Core) {
  return serve(localRunnerRoutes, accounts.signedIn, {
    // What runs did on a computer, its own Runner knows.
    appAccess: () => ok({ calls: [], truncated: false }),
    run({ account, values }) {
      const work = deviceTasks.ofRun(values.localRunId);
      if (!work || devices.get(work.deviceId)?.userId !== account.userId) {
        return refuse(404, 'device_agent_run_not_found', 'Core works on this run itself.');
      }
      return ok({
        run: {
          ...{ runId: values.localRunId, nodeId: nodeIdOf(work.deviceId), connected: true },
          workspaceBindingId: work.arguments['workspaceBindingId'],
          phase: PHASES[work.task.lifecycle],
        },
      });
    },
  });
}
