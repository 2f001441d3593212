/** Works on the runs that Core hands to this computer: here, one command in a bound folder. */
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { deviceTaskFailureMaterial } from '../../../core-contracts/device-node/signedTexts.ts';
import { DEVICE_LEASE_SECONDS, DEVICE_LEASE_STALE_CODE } from '../../../core-contracts/device-node/values.ts';
import { deviceRunRefusalTerminalCode } from '../../../core-contracts/runner/deviceRunTerminals.ts';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Answered } from '../../connectors/client.ts';
import { ConnectorFailure } from '../../connectors/failure.ts';
import { failedWith } from '../../connectors/wishes.ts';
import { AGENT_RUN_CAPABILITY } from '../../core/runner/agentRuns.ts';
import { approvalsOf } from '../approvals/approvals.ts';
import { fullAccessOf } from '../approvals/fullAccess.ts';
import { taskScopesOf } from '../approvals/taskScopes.ts';
import { browse } from '../browser/browse.ts';
import { browserActions } from '../browser/browserActions.ts';
import { undoRun } from '../changes/changeMethods.ts';
import { commandsOf } from '../commands/commandMethods.ts';
import { type ConnectorUse, forgetLent, useConnector } from '../connectors/connectors.ts';
import { coreOf } from '../core.ts';
import { filesOf } from '../folders/fileMethods.ts';
import { foldersOf, problemOf, sha256 } from '../folders/folders.ts';
import { hex } from '../proofs.ts';
import { Refusal, type Runner, type Subject } from '../runner.ts';
import { useTerminal } from '../terminal/useTerminal.ts';
import { lookAtPage } from './lookAtPage.ts';
import { servePreviewOf } from './previewMethods.ts';
import { type AgentRun, runsOf } from './runs.ts';

const CLAIM_WAIT_MS = 20_000;
const AGAIN_AFTER_MS = 2_000;

const STEP = 'execute.1';
const RESTARTED = 'runner_restarted';

interface Begun {
  task: JsonRecord;
  lease: JsonRecord;
  asked: JsonRecord;
}

export const agentRuns: Subject = runner => {
  const core = coreOf(runner);
  const folders = foldersOf(runner);
  const runs = runsOf(runner);
  const now = () => new Date().toISOString();
  const tell = (kind: string, { run_id: runId, root_id: rootId }: AgentRun, facts: JsonRecord = {}) =>
    runner.report({ kind, runId, payload: { core: { runId, rootId, ...facts }, local: { rootId } } });

  /** What goes on once the person has answered, by run. */
  const waiting = new Map<string, (answer?: string) => void>();
  async function personsWord(run: AgentRun, { reason, stepKey, clarification }: JsonRecord) {
    const question = isRecord(clarification) && { clarification: { ...clarification, stepKey } };
    runs.put({ ...run, state: 'paused', pause_reason: String(reason), ...question });
    tell('agent.run.paused', run, { reason, stepKey, clarification });
    const answer = await new Promise<string | undefined>(goOn => waiting.set(run.run_id, goOn));
    waiting.delete(run.run_id);
    if (runs.find(run.run_id).state !== 'paused') return undefined;
    runs.put(run);
    tell('agent.run.started', run);
    return answer;
  }

  /** Work that was begun and not completed: a Runner that died leaves it to the next one. */
  const begun = runner.kept<Begun[]>('begun', []);
  const underWay = new Map<string, { lease: JsonRecord; pause: JsonRecord | null }>();
  async function begin({ task, lease, asked }: Begun, isAgain = false) {
    const runId = String(asked['runId']);
    const held = underWay.get(runId);
    if (held) {
      // Core had taken it back from the Runner before, while it already waits here for the person.
      Object.assign(held.lease, lease);
      return tellPause(task, held);
    }
    underWay.set(runId, { lease, pause: null });
    const others = () => begun.get().filter(one => one.asked['runId'] !== runId);
    begun.set([...others(), { task, lease, asked }]);
    await whileTelling(task, lease, () => work(task, lease, asked, isAgain)).finally(() => underWay.delete(runId));
    begun.set(others());
  }
  const tellPause = (task: JsonRecord, { lease, pause }: { lease: JsonRecord; pause: JsonRecord | null }) =>
    insist(signedDeviceRoutes.taskHeartbeat.path({ taskId: String(task['taskId']) }), {
      ...lease,
      progress: { pause },
    });
  /** Nobody carries it to Core before the application is back. */
  async function insist(path: string, body: JsonRecord) {
    const tellOnce = () =>
      core('POST', path, body).then(
        () => true,
        error => error.code === DEVICE_LEASE_STALE_CODE,
      );
    while (!(await tellOnce())) await new Promise(wait => setTimeout(wait, 200).unref());
  }

  /** Core names the end of the run by this, and so does whoever looks at one that had begun before. */
  async function refuse(task: JsonRecord, lease: JsonRecord, runId: string, detail: string | null) {
    const failureCode = 'binding_unknown';
    const known = runs.all().find(one => one.run_id === runId);
    if (known) {
      runs.put({ ...known, state: 'failed', terminal_code: deviceRunRefusalTerminalCode(failureCode, detail) });
      tell('agent.run.finished', known, { state: 'failed' });
    }
    const [taskId, argumentsDigest] = [String(task['taskId']), String(task['argumentsDigest'])];
    const evidenceDigest = sha256(deviceTaskFailureMaterial({ taskId, argumentsDigest, failureCode }));
    const receipt = { lease, failureCode, evidenceDigest, evidence: { detail } };
    await core('POST', signedDeviceRoutes.taskFail.path({ taskId }), receipt);
  }

  async function work(task: JsonRecord, lease: JsonRecord, asked: JsonRecord, isAgain: boolean) {
    const folder = folders.all().find(one => one.workspaceBinding?.['bindingId'] === asked['workspaceBindingId']);
    const problem = problemOf(folder);
    if (!folder || problem) return refuse(task, lease, String(asked['runId']), problem);
    const run: AgentRun = {
      run_id: String(asked['runId']),
      root_id: folder.rootId,
      goal: String(asked['goal']),
      conversation_id: String(asked['conversationId']),
      state: 'active',
      pause_reason: null,
      terminal_code: null,
      created_at: now(),
      updated_at: now(),
      processView: null,
    };
    const before = isAgain ? runs.all().find(one => one.run_id === run.run_id) : undefined;
    if (before) run.created_at = before.created_at;
    // What had a question asks it again. Of anything else nobody knows how far it came, so the person lets it go on.
    if (before && (before.state === 'active' || before.pause_reason === RESTARTED)) {
      const pause = { reason: RESTARTED };
      const held = underWay.get(run.run_id)!;
      held.pause = pause;
      void tellPause(task, held);
      await personsWord(run, pause);
      held.pause = null;
    } else {
      runs.put(run);
      tell('agent.run.started', run);
    }
    const isStopped = runs.find(run.run_id).state !== 'active';
    const answer = isRecord(asked['pause']) && !isStopped ? await personsWord(run, asked['pause']) : undefined;
    const step = { stepKey: STEP, attempt: 1 };
    tell('agent.step.started', run, { step });
    let printed: JsonRecord = {};
    for (const words of [asked['argv'], ...(Array.isArray(asked['then']) ? asked['then'] : [])]) {
      if (runs.find(run.run_id).state !== 'active') break;
      // The command finds the answer as "$1".
      const argv = Array.isArray(words) && answer !== undefined ? [...words, 'sh', answer] : words;
      const command = { argv, purpose: 'user_run', rootId: folder.rootId, writable: true };
      printed = await commandsOf(runner)
        .run(command, run.run_id)
        .catch((error: unknown) => ({ failed: error instanceof Refusal ? error.code : 'runner_failed' }));
      if (printed['exitCode'] !== 0) break;
    }
    taskScopesOf(runner).end(({ runId }) => runId === run.run_id, 'run_finished');
    fullAccessOf(runner).end(run.run_id, folder.rootId);
    const [, file, line] = /\bshow the file ([^\s:]+)(?::(\d+))?/i.exec(run.goal) ?? [];
    if (file) {
      const args = { rootId: folder.rootId, path: file, ...(line && { line: Number(line) }) };
      await runner.ask('host.request', { requestId: `file_request_${hex(16)}`, kind: 'preview.open', args });
    }
    if (/\bpreview\b/i.test(run.goal)) await servePreviewOf(runner, folder, run.run_id);
    const isDone = printed['exitCode'] === 0;
    if (runs.find(run.run_id).state === 'active') {
      runs.put({
        ...run,
        state: isDone ? 'completed' : 'failed',
        terminal_code: isDone ? null : String(printed['failed'] ?? 'command_failed'),
        processView: processViewOf(printed),
      });
    }
    tell(isDone ? 'agent.step.completed' : 'agent.step.failed', run, {
      step,
      ...(!isDone && { failureCode: 'command_failed' }),
    });
    tell('agent.run.finished', run, { state: runs.find(run.run_id).state });
    const path = signedDeviceRoutes.taskComplete.path({ taskId: String(task['taskId']) });
    const { state } = runs.find(run.run_id);
    await core('POST', path, { lease, evidence: { runId: run.run_id, state, exitCode: printed['exitCode'] ?? null } });
  }

  /** The person may have to do something, for longer than the lease lasts. */
  async function whileTelling<T>(
    task: JsonRecord,
    lease: JsonRecord,
    work: (tellStep: (progress?: JsonRecord) => void) => Promise<T>,
  ): Promise<T> {
    const beat = signedDeviceRoutes.taskHeartbeat.path({ taskId: String(task['taskId']) });
    let told: Promise<unknown> = Promise.resolve();
    const tellStep = (progress?: JsonRecord) => {
      // In their order, and without holding up the work. Core without them only shows less.
      told = told.then(() => core('POST', beat, { ...lease, progress })).catch(() => {});
    };
    const beats = setInterval(tellStep, (DEVICE_LEASE_SECONDS * 1_000) / 3);
    const result = await work(tellStep).finally(() => clearInterval(beats));
    await told;
    return result;
  }

  /** Core takes the work back once the run is stopped. */
  const wantedFor = (taskId: string, lease: JsonRecord) => () =>
    core('POST', signedDeviceRoutes.taskHeartbeat.path({ taskId }), { ...lease }).then(
      () => true,
      error => error.code !== DEVICE_LEASE_STALE_CODE,
    );

  /** In the application's own browser: it needs no folder. */
  async function browseFor(task: JsonRecord, lease: JsonRecord, asked: JsonRecord) {
    const [runId, conversationId, url] = [asked['runId'], asked['conversationId'], asked['browse']].map(String);
    const taskId = String(task['taskId']);
    const isWanted = wantedFor(taskId, lease);
    const chinese = asked['chinese'] === true;
    const run = { runId: runId!, conversationId: conversationId!, url: url!, chinese, isWanted };
    const path = signedDeviceRoutes.taskComplete.path({ taskId });
    // A test names each action, and sees what came of it.
    if (Array.isArray(asked['actions'])) {
      const ask = browserActions(runner, run);
      const results: JsonRecord[] = [];
      for (const { tool, args, ...call } of asked['actions']) {
        const { fact: _, ...result } = await ask(tool, args, tool, call);
        results.push(result);
      }
      await core('POST', path, { lease, evidence: { runId, results } });
      return;
    }
    const reply = await whileTelling(task, lease, tellStep => browse(runner, run, tellStep));
    if (!(await isWanted())) return;
    runner.report({ kind: 'agent.run.finished', runId: run.runId, payload: { core: { runId, state: 'completed' } } });
    await core('POST', path, { lease, evidence: { runId, reply } });
  }

  /** Where the person works: it needs a folder, and their word. */
  async function typeFor(task: JsonRecord, lease: JsonRecord, asked: JsonRecord) {
    const { runId, projectId, terminal, chinese } = asked;
    const wish = { projectId: String(projectId), command: String(terminal), chinese: chinese === true };
    const taskId = String(task['taskId']);
    const isWanted = wantedFor(taskId, lease);
    const reply = await whileTelling(task, lease, () => useTerminal(runner, { ...wish, isWanted }));
    if (!(await isWanted())) return;
    await core('POST', signedDeviceRoutes.taskComplete.path({ taskId }), { lease, evidence: { runId, reply } });
  }

  /** As a person would see it, which needs a folder too. */
  async function lookFor(task: JsonRecord, lease: JsonRecord, asked: JsonRecord) {
    const { runId, workspaceBindingId, look, chinese } = asked;
    const folder = folders.all().find(one => one.workspaceBinding?.['bindingId'] === workspaceBindingId);
    const wish = { runId: String(runId), path: String(look), chinese: chinese === true };
    const begun = now();
    const seen = folder && (await lookAtPage(runner, folder, wish));
    if (folder) {
      const call = {
        tool_call_id: `agent_tool_call_${hex(16)}`,
        tool_name: 'app.preview.screenshot',
        arguments_summary: `app.preview.screenshot ${JSON.stringify({ path: wish.path })}`,
        started_at: begun,
        lifecycle: seen?.screenshot ? 'succeeded' : 'failed',
      };
      runs.put({
        run_id: wish.runId,
        root_id: folder.rootId,
        goal: wish.path,
        state: 'completed',
        toolCalls: [call],
        conversation_id: String(asked['conversationId']),
        pause_reason: null,
        terminal_code: null,
        created_at: begun,
        updated_at: now(),
        processView: null,
      });
    }
    const reply = seen ? JSON.stringify(seen) : '';
    const path = signedDeviceRoutes.taskComplete.path({ taskId: String(task['taskId']) });
    await core('POST', path, { lease, evidence: { runId, reply } });
  }

  /** Takes back what was put into the folder for a project. */
  async function undoFor(task: JsonRecord, lease: JsonRecord, asked: JsonRecord) {
    const { runId, workspaceBindingId, undo } = asked;
    const { ofRun, commandId, undoCommandId } = undo as JsonRecord;
    const folder = folders.all().find(one => one.workspaceBinding?.['bindingId'] === workspaceBindingId);
    const { reverted, conflicts } = undoRun(runner, { rootId: folder?.rootId, targetRunId: ofRun });
    const files = [
      ...reverted.map(path => ({ path, outcome: 'reverted' })),
      ...conflicts.map(({ path }) => ({ path, outcome: 'conflict' })),
    ];
    const facts = { commandId, undoRunId: runId, revertCommandId: undoCommandId, files, revertedAt: now() };
    runner.report({ kind: 'project.update.reverted', runId: String(runId), payload: { core: facts } });
    const path = signedDeviceRoutes.taskComplete.path({ taskId: String(task['taskId']) });
    await core('POST', path, { lease, evidence: { runId } });
  }

  /** Somebody of the account looks into the folder from another computer. */
  async function filesFor(task: JsonRecord, lease: JsonRecord, { workspaceBindingId, files }: JsonRecord) {
    const { method, params } = files as { method: string; params: JsonRecord };
    const folder = folders.all().find(one => one.workspaceBinding?.['bindingId'] === workspaceBindingId);
    const evidence = await Promise.resolve()
      .then(() => filesOf(runner)[method]!({ ...params, rootId: folder?.rootId }))
      .then(answer => ({ answer }))
      .catch((error: unknown) => ({ code: error instanceof Refusal ? error.code : 'runner_failed' }));
    const path = signedDeviceRoutes.taskComplete.path({ taskId: String(task['taskId']) });
    await core('POST', path, { lease, evidence });
  }

  /** What connectors are asked for now, by run. */
  const calls = new Map<string, AbortController>();
  const begunCalls = runner.kept<{ path: string; lease: JsonRecord }[]>('begunCalls', []);
  const callTold = (path: string) => begunCalls.set(begunCalls.get().filter(one => one.path !== path));
  // Whether a call of the Runner before was carried out nobody knows, so it is never made again.
  for (const { path, lease } of begunCalls.get()) {
    const evidence = { ...failedWith(new ConnectorFailure('failed', RESTARTED)), isUnclear: true };
    void insist(path, { lease, evidence }).then(() => callTold(path));
  }
  async function askConnectorFor(task: JsonRecord, lease: JsonRecord, { runId, connector }: JsonRecord) {
    const id = String(runId);
    const path = signedDeviceRoutes.taskComplete.path({ taskId: String(task['taskId']) });
    begunCalls.set([...begunCalls.get(), { path, lease }]);
    const stopping = new AbortController();
    calls.set(id, stopping);
    const answer = await whileTelling(task, lease, tellStep =>
      useConnector(runner, {
        ...(connector as Pick<ConnectorUse, 'config' | 'wish' | 'at'>),
        signal: stopping.signal,
        async ask(question) {
          const said = new Promise<string | undefined>(goOn => waiting.set(id, goOn));
          tellStep({ question });
          const told = parsedJson((await said) ?? '');
          return isRecord(told) ? (told as unknown as Answered) : { action: 'cancel' };
        },
      }),
    ).finally(() => calls.delete(id));
    waiting.delete(id);
    // Untold, it would be asked for once more.
    await insist(path, { lease, evidence: answer });
    callTold(path);
  }
  const endCalls = () => {
    for (const stopping of calls.values()) stopping.abort();
  };

  async function passOn(task: JsonRecord, lease: JsonRecord, { goesOn, answer, stops }: JsonRecord) {
    if (stops === true) calls.get(String(goesOn))?.abort();
    waiting.get(String(goesOn))?.(typeof answer === 'string' ? answer : undefined);
    const path = signedDeviceRoutes.taskComplete.path({ taskId: String(task['taskId']) });
    await core('POST', path, { lease, evidence: { runId: goesOn } });
  }

  async function claim() {
    const asked = {
      capabilities: [AGENT_RUN_CAPABILITY],
      leaseSeconds: DEVICE_LEASE_SECONDS,
      waitMs: CLAIM_WAIT_MS,
      runnerLane: 'execution',
    };
    const answer = await core('POST', signedDeviceRoutes.claim.path(), asked, 2 * CLAIM_WAIT_MS);
    const found = answer['work'];
    if (!isRecord(found)) return;
    const [task, lease, args] = [found['task'], found['lease'], found['arguments']];
    if (!isRecord(task) || !isRecord(lease) || !isRecord(args)) return;
    // A page may be in the person's hand for long: other work goes on.
    if (args['browse'] !== undefined) void browseFor(task, lease, args).catch(error => console.error(error));
    else if (args['terminal'] !== undefined) void typeFor(task, lease, args).catch(error => console.error(error));
    else if (args['look'] !== undefined) void lookFor(task, lease, args).catch(error => console.error(error));
    else if (isRecord(args['connector'])) {
      void askConnectorFor(task, lease, args).catch(error => console.error(error));
    } else if (args['goesOn'] !== undefined) await passOn(task, lease, args);
    else if (isRecord(args['pause'])) void begin({ task, lease, asked: args }).catch(error => console.error(error));
    else if (isRecord(args['files'])) await filesFor(task, lease, args);
    else if (isRecord(args['undo'])) await undoFor(task, lease, args);
    else await begin({ task, lease, asked: args });
  }
  for (const one of begun.get()) void begin(one, true).catch(error => console.error(error));
  void follow(runner, claim);

  const shown = ({ processView: _, toolCalls: __, ...run }: AgentRun) => run;
  const isUnderWay = ({ state }: AgentRun) => state === 'active' || state === 'paused';
  function cancel(run: AgentRun, code: string) {
    runs.put({ ...run, state: 'cancelled', terminal_code: code });
    waiting.get(run.run_id)?.();
    commandsOf(runner).running.get(run.run_id)?.stop();
  }
  return {
    /** Whoever comes next finds neither the work of this session nor a question of it. */
    'identity.sessionEnded'({ reason }) {
      const ended = runs.all().filter(isUnderWay);
      for (const run of ended) cancel(run, 'agent_task_session_ended');
      endCalls();
      const approvals = approvalsOf(runner).endAll(() => true);
      forgetLent();
      runner.report({ kind: 'session.ended', payload: { reason } });
      return { approvals, grants: 0, runs: ended.length };
    },
    'agent.list': ({ limit }) => ({
      runs: runs
        .all()
        .slice(0, Number(limit ?? 50))
        .map(run => ({
          runId: run.run_id,
          rootId: run.root_id,
          goal: run.goal,
          state: run.state,
          conversationId: run.conversation_id ?? null,
          pauseReason: run.pause_reason,
          terminalCode: run.terminal_code,
          createdAt: run.created_at,
          updatedAt: run.updated_at,
        })),
    }),
    'agent.get'({ runId }) {
      const run = runs.find(runId);
      const atWork = commandsOf(runner).running.get(run.run_id);
      const processView = atWork ? processViewOf(atWork.view()) : run.processView;
      return { run: shown(run), steps: [], toolCalls: run.toolCalls ?? [], changes: [], previews: [], processView };
    },
    'agent.resume'({ runId }) {
      const run = runs.find(runId);
      return { resumed: false, state: run.state };
    },
    'agent.cancel'({ runId }) {
      const run = runs.find(runId);
      if (!isUnderWay(run)) return { cancelled: false };
      cancel(run, 'agent_task_cancelled_by_user');
      return { cancelled: true };
    },
  };
};

/** Asks Core again and again, for as long as an application is there to carry the question. */
async function follow(runner: Runner, claim: () => Promise<void>) {
  let isEnding = false;
  runner.beforeEnd(() => {
    isEnding = true;
  });
  while (!isEnding) {
    const failed = await claim().then(
      () => false,
      () => true,
    );
    if (failed) await new Promise(wait => setTimeout(wait, AGAIN_AFTER_MS).unref());
  }
}

function processViewOf({ processId, runId, state, exitCode, signal, stdout, stderr }: JsonRecord): JsonRecord | null {
  if (processId === undefined) return null;
  const tail = (text: unknown) => String(text ?? '').slice(-2_048);
  const one = { processId, commandId: runId, state, exitCode: exitCode ?? null, signal: signal ?? null };
  return { processes: [{ ...one, stdout: tail(stdout), stderr: tail(stderr), truncated: false }], truncated: false };
}
