import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import type { LocalProcessOutputEvent } from '../../../core-contracts/runner/runs/processOutput.ts';
import { LOCAL_RUN_PANEL_LIMITS } from '../../../core-contracts/runner/runs/processOutput.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { AGENT_RUN_CAPABILITY } from '../../../stand-ins/core/runner/agentRuns.ts';
import type { LocalAgentEvent } from '../../../window-contract/requests/runner/runnerRuns.ts';
import { boundDesk } from '../testing/boundDesk.ts';
import { createAgentAccessLog } from './agentAccessLog.ts';
import { createProcessOutput } from './processOutput.ts';
import { createRunFacts } from './runFacts.ts';

const RUN = `assistant_run_${'1'.repeat(32)}`;

/** Core hands a command to this computer, and its Runner has worked on it. */
async function deskWithRun(t: TestContext, script: string, files: Record<string, string> = {}) {
  const desk = await boundDesk(t);
  const { rootId, binding } = await desk.bind(files);
  const { workspaceBindingId, projectId } = binding;
  const { deviceId } = desk.device.held.identity;
  const task = desk.device.core.deviceTasks.handOut({
    deviceId,
    capability: AGENT_RUN_CAPABILITY,
    arguments: { runId: RUN, workspaceBindingId, goal: 'Try it', argv: ['sh', '-c', script] },
  });
  await desk.device.core.deviceTasks.settled(task.taskId);
  await desk.until<LocalAgentEvent>('localRunner:agent', ({ kind }) => kind === 'agent.run.finished');
  return { ...desk, rootId, projectId, workspaceBindingId };
}

test('a run that Core handed to this computer is worked on here, and shown to its owner alone', async t => {
  const desk = await deskWithRun(t, 'echo made > a.txt; echo said');
  const { handlers } = desk;
  const read = async () => {
    const answer = await handlers['localRunner:getAgentRun'](null, RUN);
    assert.ok(answer.ok);
    return answer.value;
  };
  const run = await read();
  assert.deepEqual([run?.state, run?.goal, run?.rootId], ['completed', 'Try it', desk.rootId]);
  assert.equal(run?.processView?.processes[0]?.stdout, 'said\n');
  const listed = await handlers['localRunner:listAgentRuns'](null, '');
  assert.deepEqual(listed.ok && listed.value.map(({ runId }) => runId), [RUN]);
  const changes = await handlers['localRunner:listChanges'](null, desk.rootId);
  assert.deepEqual(changes.ok && changes.value.map(({ runId }) => runId), [RUN]);

  desk.owner.key = 'owner-b';
  const ofOthers = await handlers['localRunner:listAgentRuns'](null, '');
  assert.deepEqual([await read(), ofOthers.ok && ofOthers.value], [null, []]);
  desk.owner.key = 'owner-a';

  const { held } = desk.device;
  const token = held.userToken;
  held.userToken = '';
  assert.equal((await read())?.processView, null, 'signed out');
  held.userToken = token;
  desk.services.records.change(desk.rootId, { workspaceBindingId: `workspace_binding_${'0'.repeat(32)}` });
  assert.equal((await read())?.processView, null, 'another folder');
  const none = await handlers['localRunner:getAgentRun'](null, 'unknown');
  assert.deepEqual(none, { ok: true, value: null });
  assert.deepEqual(await handlers['localRunner:deviceRunStatus'](null, 'assistant_run_x'), { ok: true, value: null });
});

test('what is told of another run than the one asked for is not taken for its own', async t => {
  const desk = await deskWithRun(t, 'true');
  const { handlers } = desk;
  const { rpc } = desk.runner.connection;
  const ask = rpc.request.bind(rpc);
  t.mock.method(rpc, 'request', (method: string, params: object, ...more: never[]) =>
    ask(method, method === 'agent.get' ? { ...params, runId: RUN } : params, ...more),
  );
  const other = RUN.replace('1', '2');
  assert.deepEqual(await handlers['localRunner:getAgentRun'](null, other), { ok: true, value: null });
  const answer = await handlers['localRunner:deviceRunStatus'](null, RUN);
  assert.ok(answer.ok && answer.value?.runId === RUN);
  desk.device.core.steer(localRunnerRoutes.run, { body: { ok: true, run: answer.value }, times: 1 });
  const wrong = await handlers['localRunner:deviceRunStatus'](null, other);
  assert.equal(!wrong.ok && wrong.code, 'device_run_status_invalid');
});

test('previews are served, listed without an address, restarted and stopped', async t => {
  const desk = await deskWithRun(t, 'true', { 'index.html': '<h1>hello</h1>' });
  const { handlers, services } = desk;
  const started = await handlers['localRunner:startStaticPreview'](null, RUN, '');
  assert.ok(started.ok);
  const { previewId, projectId, rootId } = started.value;
  assert.deepEqual([projectId, rootId], [desk.projectId, desk.rootId]);
  assert.ok(!JSON.stringify([started, desk.told]).includes('vesk_preview='));
  const page = () => fetch(services.previews.targets.get(previewId)!.url).then(answer => answer.text());
  assert.equal(await page(), '<h1>hello</h1>');

  const { port } = started.value;
  const restarted = await handlers['localRunner:restartPreview'](null, previewId);
  assert.ok(restarted.ok && restarted.value.port !== port);
  assert.equal(await page(), '<h1>hello</h1>');
  assert.deepEqual(await handlers['localRunner:stopPreview'](null, previewId), { ok: true, value: { stopped: true } });
  assert.deepEqual(await handlers['localRunner:listPreviews'](null, ''), { ok: true, value: [] });

  const server =
    "require('http').createServer((q, r) => (q.url === '/end' ? process.exit() : r.end('dev'))).listen(process.env.PORT, '127.0.0.1')";
  const dev = await handlers['localRunner:startDevServerPreview'](null, RUN, [process.execPath, '-e', server], '');
  assert.ok(dev.ok && dev.value.kind === 'dev_server');
  await fetch(`http://127.0.0.1:${dev.value.port}/end`).catch(() => {});
  await desk.until<LocalAgentEvent>('localRunner:agent', ({ preview }) => preview?.reason === 'server_exited');
  assert.ok(!services.previews.targets.has(dev.value.previewId), 'another program may get its port');
  const ofFolder = await handlers['localRunner:startPreviewForBinding'](null, desk.workspaceBindingId ?? '', '');
  assert.ok(ofFolder.ok && !ofFolder.value.reused);
  services.previews.targets.set('preview_link_1', { ...services.previews.targets.get(previewId)!, link: true });
  for (const [argv, cwd] of [
    [[], ''],
    [['x', ''], ''],
    [['a\0'], ''],
    [Array(33).fill('a'), ''],
    [['a'], '../x'],
  ]) {
    const refused = await handlers['localRunner:startDevServerPreview'](null, RUN, argv, String(cwd));
    assert.deepEqual(refused, { ok: false, code: 'preview_request_invalid' });
  }
});

test('a preview or link opens beside the chat, and in the browser only without the token', async t => {
  const shown: unknown[] = [];
  const browsed: string[] = [];
  const desk = await boundDesk(t, {
    openExternal: async url => browsed.push(url),
    previewView: () => ({
      open({ previewId, port, mode }) {
        shown.push([port, mode]);
        return { status: 'loading', previewId, code: null };
      },
      closeIfShowing() {},
      fileOf: () => 'https://example.com/a.pdf',
    }),
  });
  const { binding } = await desk.bind({ 'index.html': 'hello' });
  const { handlers, services } = desk;
  const folder = await handlers['localRunner:startPreviewForBinding'](null, binding.workspaceBindingId ?? '', '');
  assert.ok(folder.ok);
  const { previewId, port } = folder.value;
  const inBrowser = (id: string, what?: 'file') => handlers['localRunner:openPreviewInBrowser'](null, id, what);
  assert.deepEqual(await inBrowser(previewId), { ok: true, value: { opened: false } });
  assert.deepEqual(await inBrowser(previewId, 'file'), { ok: true, value: { opened: false } });
  const open = (url: string) => handlers['localRunner:openLinkPreview'](null, url);
  const same = await open(`http://localhost:${port}/a#b`);
  assert.equal(same.ok && same.value.previewId, previewId);
  desk.owner.key = 'owner-b';
  const ofOthers = await open(`http://localhost:${port}/a`);
  assert.match((ofOthers.ok && ofOthers.value.previewId) || '', /^preview_link_/);
  assert.deepEqual(await handlers['localRunner:listPreviews'](null, ''), { ok: true, value: [] });
  desk.owner.key = 'owner-a';
  services.previews.targets.clear();
  await handlers['localRunner:openPreview'](null, previewId);

  const first = await open('https://example.com/#there');
  assert.ok(first.ok);
  await handlers['localRunner:openPreview'](null, first.value.previewId);
  assert.deepEqual(shown, [
    [port, 'loopback'],
    [443, 'web'],
  ]);
  await inBrowser(first.value.previewId);
  await inBrowser(first.value.previewId, 'file');
  assert.deepEqual(browsed, ['https://example.com/', 'https://example.com/a.pdf']);
  for (let at = 0; at < 8; at++) await open(`https://example.com/${at}`);
  assert.deepEqual(await inBrowser(first.value.previewId), { ok: false, code: 'preview_not_found' });
  for (const url of ['file:///etc/hosts', 'http://me@example.com', 'http://10.0.0.1', 'http://printer.local']) {
    assert.deepEqual(await open(url), { ok: false, code: 'preview_request_invalid' }, url);
  }
});

test('the access log names the calls of own folders once, and the source that is missing', async () => {
  const call = `agent_tool_call_${'a'.repeat(32)}`;
  const runs = ['own', 'foreign', 'unknown'].map((name, at) => {
    return { runId: `run_${name}`, rootId: `local_root_${at}`, state: 'completed' };
  });
  const toolCalls = [{ tool_call_id: call, tool_name: 'app.runs.list', lifecycle: 'succeeded' }];
  const rpc = {
    request: async (method: string) => (method === 'agent.list' ? { runs } : { toolCalls }),
  };
  const connection = { current: rpc as object | null };
  const cloud = {
    status: 200,
    calls: [{ toolCallId: call, tool: 'app.runs.list', runId: 'run_own', viaRelay: true }],
  };
  const listAppAccess = createAgentAccessLog({
    link: { current: () => connection.current && ({ rpc: connection.current } as never) },
    records: {
      hostRecord: id => (id === 'local_root_2' ? null : ({ label: 'site', ownerKey: id } as never)),
      isStrictlyOwn: ({ ownerKey }) => ownerKey === 'local_root_0',
    },
    userRequest: async () => ({ ok: true, status: cloud.status, data: { ok: true, calls: cloud.calls } }),
    timings: { healthTimeoutMs: 1 },
  });
  const both = await listAppAccess();
  assert.ok(both.ok);
  const told = both.value.runs.map(({ runId, folder, calls }) => [runId, folder, calls.map(one => one.viaRelay)]);
  assert.deepEqual(told, [['run_own', 'site', [true]]]);
  connection.current = null;
  const one = await listAppAccess();
  assert.deepEqual(one.ok && [one.value.local.code, one.value.runs[0]?.calls[0]?.origin], [
    'runner_unavailable',
    'web',
  ]);
  cloud.status = 429;
  assert.deepEqual(await listAppAccess().then(answer => !answer.ok && answer.code), 'runner_unavailable');
});

test('pictures of a run are kept by the Runner, shown and cleared', async t => {
  const desk = await boundDesk(t);
  const { handlers, services } = desk;
  const data = Buffer.from('picture').toString('base64');
  const picture = {
    runId: RUN,
    source: 'desktop_control',
    mimeType: 'image/png',
    data,
    width: 4,
    height: 3,
    maskApplied: true,
  };
  assert.deepEqual(await services.putEvidence({ ...picture, maskApplied: undefined }), {
    ok: false,
    code: 'evidence_request_invalid',
  });
  const kept = await services.putEvidence(picture);
  assert.ok(kept.ok);
  const { ref } = kept.value.evidence;
  const shown = await handlers['localRunner:getEvidence'](null, ref, 'full');
  assert.deepEqual(shown.ok && shown.value.dataUrl, `data:image/png;base64,${data}`);
  const listed = await handlers['localRunner:listEvidence'](null, '');
  assert.deepEqual(listed.ok && [listed.value.runs[0]?.refs, listed.value.usage.count], [[ref], 1]);
  assert.deepEqual(await desk.asPage('localRunner:clearEvidenceRefs', ['x']), {
    ok: false,
    code: 'evidence_request_invalid',
  });
  assert.deepEqual(await desk.asPage('localRunner:clearEvidenceRefs', [ref]), {
    ok: true,
    value: { cleared: 1, runs: 1 },
  });
  assert.deepEqual(await handlers['localRunner:getEvidence'](null, ref, 'full').then(answer => answer.ok), false);
  assert.ok(!JSON.stringify(desk.log.lines).includes(data));
});

test('output reaches the window in batches, and only for its owner', async () => {
  const clock = new TestClock();
  const sent: LocalProcessOutputEvent[] = [];
  let owner: string | null = 'a';
  const output = createProcessOutput({
    clock,
    ownerKey: () => owner,
    emit: (_channel, payload) => void sent.push(payload as LocalProcessOutputEvent),
  });
  const { batchMs, batchChunks, authorizedRuns } = LOCAL_RUN_PANEL_LIMITS;
  const print = (text: string, runId = RUN) => {
    const payload = { processId: `runner_process_${'0'.repeat(32)}`, stream: 'stdout', text };
    output.forwardProcessOutput({ kind: 'process.output', runId, payload });
  };
  print('too early');
  output.authorizeRunOutput(RUN, 'a');
  for (let at = 0; at <= batchChunks; at++) print(String(at));
  await clock.advance(batchMs);
  assert.deepEqual([sent.length, sent[0]?.chunks.length, sent[0]?.chunks[0]?.text], [1, batchChunks, '1']);

  // A page that asks for the whole gets what waits before the answer, and not once more behind it.
  print('late');
  output.sendWaitingOutput(RUN);
  assert.equal(sent.pop()?.chunks[0]?.text, 'late');
  await clock.advance(batchMs);
  assert.equal(sent.length, 1);
  print('left behind');
  owner = 'b';
  await clock.advance(batchMs);
  owner = 'a';
  for (let at = 0; at < authorizedRuns; at++) output.authorizeRunOutput(`run_${at}`, 'a');
  print('forgotten');
  await clock.advance(batchMs);
  assert.equal(sent.length, 1);
});

test('what rows told of a run stays until the run goes on', () => {
  const facts = createRunFacts();
  const asked = { question: 'Which one?', expectedAnswer: 'text', questionDigest: 'ab'.repeat(32) };
  const paused = { reason: 'clarification_required', stepKey: 'execute.1', clarification: asked };
  assert.equal(facts.noteReflectionFacts(RUN, 'agent.run.paused', paused, {}).clarification?.question, 'Which one?');
  const refused = { coreCode: 'credit_week_exhausted' };
  const failed = { failureCode: 'agent_model_core_rejected', step: { stepKey: 'execute.1' } };
  assert.ok(facts.noteReflectionFacts(RUN, 'agent.step.failed', failed, refused).coreRejection);
  const view = { runId: RUN, state: 'paused', reflections: [], reflectionBudget: null, clarification: null };
  const shown = (pauseReason: string) => facts.withReflectionFacts({ ...view, pauseReason } as never);
  assert.equal(shown('clarification_required').clarification?.question, 'Which one?');
  assert.equal(shown('model_unreachable').coreRejection?.coreCode, refused.coreCode);
  facts.noteReflectionFacts(RUN, 'agent.step.started', {}, {});
  assert.deepEqual(
    [shown('clarification_required').clarification, shown('model_unreachable').coreRejection],
    [null, null],
  );
});
