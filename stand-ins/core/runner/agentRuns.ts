/** Runs that Core hands to the Runner of a computer, and what it says of them. */
import { createHash, randomBytes } from 'node:crypto';
import { DEVICE_RUN_REVERT_TYPE } from '../../../core-contracts/projects/deviceProjectEdit.ts';
import { deviceRunRefusalTerminalCode } from '../../../core-contracts/runner/deviceRunTerminals.ts';
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { FERRY_HOST } from '../../sites/names.ts';
import type { Core } from '../core.ts';
import { bindingIdOf, type CreateRequest } from '../runs/createRequest.ts';
import { wishOf } from '../runs/script.ts';
import { ok, refuse, serve } from '../server/handlers.ts';

/** What the Runner claims beside the desktop: `{runId, conversationId, workspaceBindingId, goal, argv, then}`. */
export const AGENT_RUN_CAPABILITY = 'runner.command';
const PHASES = { queued: 'dispatched', leased: 'running', completed: 'finished', failed: 'failed_to_start' } as const;

export const nodeIdOf = (deviceId: string): string =>
  `device_node_${createHash('sha256').update(deviceId).digest('hex').slice(0, 32)}`;

const SERVER = `import { createServer } from 'node:http';
const page = '<!doctype html><title>Ferry</title><h1>Ferry to the island</h1><p>The next one leaves at 9:10.</p>';
createServer((_, answer) => answer.setHeader('content-type', 'text/html').end(page)).listen(process.env.PORT);`;
const LIST = '<!doctype html><title>Packing</title><h1>Packing list</h1><ul><li>Boots<li>Lamp<li>Map</ul>';
const written = (file: string, content: string) => `[ -e ${file} ] || cat > ${file} <<'END'\n${content}\nEND`;
/** What runs say that they have made in their folder, by script. It is there then, unless the person has such a file. */
const MADE: Readonly<Record<string, string[]>> = {
  serve: [written('server.mjs', SERVER)],
  task: ['mkdir -p trip', written('trip/packing.md', '- Boots\n- Lamp\n- Map'), written('trip/packing.html', LIST)],
};

/** Lets the folder's computer run what stands in backticks in the message. */
export function dispatchToDevice(
  { conversations, deviceTasks, deviceFolders, runs }: Core,
  asked: CreateRequest,
  script: string,
): void {
  const { runId, conversationId, userText } = asked;
  const workspaceBindingId = bindingIdOf(asked);
  const folder = deviceFolders.get(String(workspaceBindingId));
  if (folder) conversations.keepOn(conversationId, `device:${nodeIdOf(folder.deviceId)}`);
  const wished = [...userText.matchAll(/`([^`]+)`/g)].map(([, command]) => command);
  const [argv, ...then] = [...(MADE[script] ?? []), ...wished].map(command => ['sh', '-c', command]);
  if (!folder || !argv) return;
  const pause = /\bask me\b/i.test(userText) ? QUESTION : /\bbudget\b/i.test(userText) ? OVER_BUDGET : null;
  const { taskId } = deviceTasks.handOut({
    deviceId: folder.deviceId,
    capability: AGENT_RUN_CAPABILITY,
    arguments: { runId, conversationId, workspaceBindingId, goal: userText, argv, then, ...(pause && { pause }) },
  });
  void deviceTasks.settled(taskId).then(({ task: { failureCode }, evidence }) => {
    // The person has stopped it there.
    if (failureCode === null || failureCode === 'agent_task_cancelled_by_user') return;
    const code = deviceRunRefusalTerminalCode(failureCode, isRecord(evidence) ? own(evidence, 'detail') : undefined);
    runs.fail(runId, { code, message: 'The computer did not take this run.' });
  });
}

const QUESTION = {
  reason: 'clarification_required',
  stepKey: 'execute.1',
  clarification: { question: 'Which name should it have?', expectedAnswer: 'text', choices: [] },
};
const OVER_BUDGET = { reason: 'budget_confirmation' };
const BUDGET = { limitMicroUsd: 500_000, spentMicroUsd: 480_000, ladderMicroUsd: 250_000, confirmedRungs: 0 };
/** For what only has to be let go on. */
const quoteFor = (runId: string) => {
  const expiresAt = new Date(Date.now() + 3_600_000).toISOString();
  return { quoteId: `quote_${runId}`, runId, attempt: 1, revision: 0, decision: 'resume', expiresAt, budget: null };
};
/** The command that carries the person's word to the Runner. */
export const GOES_ON = 'goesOn';

/** Lets the computer that sent the message do something for it, and the run go on with what it says. */
function handToDevice(core: Core, asked: CreateRequest, userId: string, wish: JsonRecord | null): void {
  const { runId, conversationId, userText, originAttestation } = asked;
  const deviceId = originAttestation?.deviceId ?? core.devices.of(userId).at(-1)?.deviceId;
  if (deviceId === undefined || !wish) return void core.runs.reported(runId, '');
  const { taskId } = core.deviceTasks.handOut({
    deviceId,
    capability: AGENT_RUN_CAPABILITY,
    arguments: { runId, conversationId, chinese: /\p{Script=Han}/u.test(userText), ...wish },
  });
  core.deviceTasks.onProgress(taskId, ({ handedBack, ...step }) => {
    if (handedBack === undefined) core.runs.reported(runId, JSON.stringify(step));
    else core.runs.answer(runId, { resolution: handedBack ? 'handed_back' : 'cancelled' });
  });
  // A run that was stopped is worked on no longer.
  const stopFollowing = core.runs.follow(runId, frame => {
    const work = frame === null && core.deviceTasks.get(taskId);
    if (work && work.task.lifecycle !== 'completed') core.deviceTasks.fail(work, 'agent_task_cancelled_by_user');
  });
  void core.deviceTasks.settled(taskId).then(({ evidence }) => {
    stopFollowing();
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
  const command = wishOf(asked.userText) || 'ls';
  handToDevice(core, asked, userId, folder ? { terminal: command, projectId: folder.binding.projectId } : null);
}

/** Lets the computer show a page of the folder to itself. */
export function lookOnDevice(core: Core, asked: CreateRequest, userId: string): void {
  const folder = folderFor(core, asked, userId);
  const page = /\S+\.html?\b/i.exec(asked.userText)?.[0] ?? 'index.html';
  handToDevice(core, asked, userId, folder ? { look: page, workspaceBindingId: folder.binding.bindingId } : null);
}

const newCallId = () => `remote_call_${randomBytes(16).toString('hex')}`;
const remoteCall = (kind: string, tool: string, callId: string, items: object[] | null) => ({
  callId,
  tool,
  kind,
  state: items ? 'succeeded' : 'queued',
  dataPolicyId: 'local_project_cloud_model',
  result: items && {
    ok: true,
    data: { source: 'runner', observedAt: Date.now(), items, truncated: false, bytes: 0, redactions: 0 },
  },
});

const APP_STEP = 'tool.app.';
/** What the runs of an account did in the application, the newest first. */
function appCallsOf(runs: Core['runs'], userId: string): JsonRecord[] {
  const calls = runs.of(userId).flatMap(({ events, run: { runId } }) =>
    events.flatMap(({ payload, createdAt: at }) => {
      const { stepId, status, toolCallId } = payload;
      if (typeof stepId !== 'string' || !stepId.startsWith(APP_STEP) || status === 'started') return [];
      const outcome = status === 'completed' ? 'succeeded' : status;
      return [{ toolCallId, tool: stepId.slice('tool.'.length), runId, at, outcome, target: null }];
    }),
  );
  return calls.sort((a, b) => String(b.at).localeCompare(String(a.at))).slice(0, 100);
}

export function deviceRunHandlers({ accounts, deviceTasks, devices, runs }: Core) {
  /** Calls that are carried out when they are asked after. */
  const controls = new Map<string, () => void>();
  const deviceOf = (nodeId: string, userId: string) =>
    devices.of(userId).find(({ deviceId }) => nodeIdOf(deviceId) === nodeId);
  const runOf = (runId: string, userId: string) => {
    const work = deviceTasks.ofRun(runId);
    return work && devices.get(work.deviceId)?.userId === userId ? work : null;
  };
  /** Null once the person has said something to it. */
  function pauseOf(runId: string): JsonRecord | null {
    const told = deviceTasks.ofRun(runId)?.pause;
    if (told) return told;
    const isOver = deviceTasks.all().some(({ arguments: args }) => args[GOES_ON] === runId);
    const pause = deviceTasks.ofRun(runId)?.arguments['pause'];
    return isRecord(pause) && !isOver ? pause : null;
  }
  function goOn(runId: string, userId: string, reason: string, answer?: unknown): boolean {
    const work = runOf(runId, userId);
    if (!work || pauseOf(runId)?.['reason'] !== reason) return false;
    deviceTasks.pause(work, null);
    deviceTasks.handOut({
      deviceId: work.deviceId,
      capability: AGENT_RUN_CAPABILITY,
      arguments: { [GOES_ON]: runId, answer },
    });
    return true;
  }
  const notWaiting = () => refuse(409, 'device_run_not_waiting', 'The run does not wait for this.');
  return serve(localRunnerRoutes, accounts.signedIn, {
    // What runs did with files and programs of a computer, its own Runner knows.
    appAccess: ({ account }) => ok({ calls: appCallsOf(runs, account.userId), truncated: false }),
    nodeStatus({ account, values: { nodeId } }) {
      if (!deviceOf(nodeId, account.userId)) return refuse(404, 'device_node_not_found', 'No such computer.');
      return ok({ status: { nodeId, connected: true } });
    },
    observe({ account, values: { nodeId, tool } }) {
      const device = deviceOf(nodeId, account.userId);
      if (!device) return refuse(404, 'device_node_not_found', 'No such computer.');
      const work = tool === 'app.runs.list' ? deviceTasks.all().filter(one => one.deviceId === device.deviceId) : [];
      const items = work.flatMap(({ arguments: { runId, goal }, task }) =>
        goal === undefined ? [] : { runId, goal, state: task.lifecycle },
      );
      return ok(remoteCall('observe', tool, newCallId(), items));
    },
    control({ account, values: { nodeId, tool }, body }) {
      const work = runOf(String(isRecord(body) && own(body, 'runId')), account.userId);
      if (!deviceOf(nodeId, account.userId) || tool !== 'app.run.cancel' || !work) {
        return refuse(409, 'app_target_not_owned', 'That computer does no such work.');
      }
      const callId = newCallId();
      controls.set(callId, () => void deviceTasks.fail(work, 'agent_task_cancelled_by_user'));
      return ok(remoteCall('control', tool, callId, null));
    },
    controlCall({ values: { callId } }) {
      const act = controls.get(callId);
      if (!act) return refuse(404, 'remote_call_not_found', 'No such call.');
      act();
      return ok(remoteCall('control', 'app.run.cancel', callId, []));
    },
    clarification({ account, values, body }) {
      const { stepKey, answer } = isRecord(body) ? body : {};
      if (pauseOf(values.localRunId)?.['stepKey'] !== stepKey || typeof answer !== 'string') return notWaiting();
      return goOn(values.localRunId, account.userId, QUESTION.reason, answer) ? ok({}) : notWaiting();
    },
    decision({ account, values, body }) {
      const runId = values.localRunId;
      const decision = isRecord(body) && own(body, 'decision');
      const reason = decision === 'confirm_budget' ? OVER_BUDGET.reason : String(pauseOf(runId)?.['reason']);
      const told = goOn(runId, account.userId, reason);
      if (!told) return notWaiting();
      const hex = createHash('sha256').update(runId).digest('hex').slice(0, 32);
      const budget = { ...BUDGET, limitMicroUsd: 750_000, confirmedRungs: 1 };
      const ids = { runId, assistantRunId: runId, attemptId: `attempt_${hex}`, commandId: `command_${hex}` };
      const receipt = { ...ids, runKind: 'project', decision, attempt: 1, budget, decidedAt: new Date().toISOString() };
      return ok({ receipt });
    },
    /** No computer has really written anything. */
    revert({ values: { localRunId } }) {
      const ids = { deviceRunId: localRunId, assistantRunId: localRunId, revertCommandId: `command_${localRunId}` };
      return ok({ type: DEVICE_RUN_REVERT_TYPE, state: 'done', ...ids, revertedCount: 1, conflictCount: 0 });
    },
    run({ account, values }) {
      const work = runOf(values.localRunId, account.userId);
      const pause = pauseOf(values.localRunId);
      if (!work) {
        return refuse(404, 'device_agent_run_not_found', 'Core works on this run itself.');
      }
      return ok({
        run: {
          runId: values.localRunId,
          nodeId: nodeIdOf(work.deviceId),
          connected: true,
          workspaceBindingId: work.arguments['workspaceBindingId'],
          phase: pause ? 'paused' : PHASES[work.task.lifecycle],
          ...(pause === null ? {} : { pauseReason: pause['reason'] }),
          ...(pause?.['reason'] === OVER_BUDGET.reason && { budget: BUDGET }),
          ...(work.pause && { decisionQuote: quoteFor(values.localRunId) }),
        },
      });
    },
  });
}
