import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chatRefOf } from './chatReference.ts';
import { localRunEvidenceList } from './evidenceList.ts';
import { isAllowedWebPreviewRequest, isPublicWebHost, linkPreviewTarget } from './linkTarget.ts';
import { validateLocalModelConfig } from './localModel.ts';
import {
  loopbackPreviewUrl,
  readRunnerPreviewFact,
  sanitizeLocalPreview,
  sanitizeLocalPreviewFact,
} from './previewFact.ts';
import {
  LOCAL_RUN_PANEL_LIMITS,
  readProcessOutputRow,
  sanitizeLocalRunProcessView,
  sanitizeProcessOutputEvent,
} from './processOutput.ts';

const hex = '0a'.repeat(16);
const previewId = `preview_session_${hex}`;
const processId = `runner_process_${hex}`;

test("a preview's facts are put together from both halves of its row, without its address", () => {
  const row = {
    runId: 'r1',
    payload: {
      core: { previewId, kind: 'static', port: null },
      local: { port: 4_000, url: 'http://127.0.0.1:4000/?token' },
    },
  };
  const ready = {
    previewId,
    runId: 'r1',
    projectId: null,
    rootId: null,
    kind: 'static',
    port: 4_000,
    phase: 'ready',
    reason: null,
  };
  assert.deepEqual(readRunnerPreviewFact('preview.ready', row), ready);
  assert.deepEqual(sanitizeLocalPreviewFact(ready), ready);
  assert.equal(sanitizeLocalPreviewFact({ ...ready, port: 0 }), null);
  assert.equal(
    readRunnerPreviewFact('preview.ready', { ...row, payload: { previewId, kind: 'files', port: 4_000 } }),
    null,
  );
  const stopped = readRunnerPreviewFact(
    'preview.session.stopped',
    { previewId, reason: 'start_failed' },
    { portOf: () => 5_000 },
  );
  assert.deepEqual([stopped?.kind, stopped?.port, stopped?.reason], ['dev_server', 5_000, 'start_failed']);
  const entry = { previewId, kind: 'static', port: '4000', retain: 'session', source: 'project', url: 'x' };
  assert.deepEqual(sanitizeLocalPreview(entry), {
    previewId,
    runId: null,
    kind: 'static',
    port: 4_000,
    retain: 'session',
    startedAt: null,
  });
  assert.equal(sanitizeLocalPreview({ ...entry, port: 80 }), null);
});

test('the preview loads its own port of this computer, or the public web', () => {
  const cases: [string, boolean][] = [
    ['http://127.0.0.1:4000/?vesk_preview=1', true],
    ['http://localhost:4000', true],
    ['http://127.0.0.1:4001/', false],
    ['https://127.0.0.1:4000/', false],
    ['http://me@127.0.0.1:4000/', false],
    ['http://127.0.0.1/', false],
    ['http://a.example:4000/', false],
  ];
  for (const [address, allowed] of cases) assert.equal(loopbackPreviewUrl(address, 4_000) !== null, allowed, address);

  assert.deepEqual(linkPreviewTarget('http://localhost/a#b'), { url: 'http://localhost/a', port: 80, loopback: true });
  assert.deepEqual(linkPreviewTarget('https://93.184.216.34:8443/'), {
    url: 'https://93.184.216.34:8443/',
    port: 8_443,
    loopback: false,
  });
  for (const link of [
    'https://localhost/',
    'http://me@localhost/',
    'file:///etc/passwd',
    'http://nas.local/',
    'javascript:1',
  ]) {
    assert.equal(linkPreviewTarget(link), null, link);
  }
  const hosts = [
    '',
    'nas',
    'nas.local.',
    'a.localhost',
    '0.0.0.0',
    '10.1.2.3',
    '172.31.0.1',
    '192.168.0.1',
    '169.254.169.254',
    '[fd00::1]',
    '[fe80::1]',
    '[::ffff:7f00:1]',
    '[::]',
  ];
  for (const host of hosts) assert.equal(isPublicWebHost(host), false, host);
  for (const host of ['a.example', 'A.example.', '172.32.0.1', '[2606::1]'])
    assert.equal(isPublicWebHost(host), true, host);
  assert.ok(isAllowedWebPreviewRequest('data:text/plain,a') && isAllowedWebPreviewRequest('wss://a.example/'));
  assert.ok(!isAllowedWebPreviewRequest('ws://localhost:1/') && !isAllowedWebPreviewRequest('/a'));
});

test('output keeps its end and loses what moves a cursor', () => {
  const row = (text: unknown) =>
    readProcessOutputRow({ kind: 'process.output', runId: 'r1', payload: { processId, stream: 'stdout', text } });
  assert.equal(row('a\u001b[2K\r\n')?.chunk.text, 'a[2K\r\n');
  assert.equal(row('\u0000\u0007'), null);
  assert.equal(row(`a${'b'.repeat(LOCAL_RUN_PANEL_LIMITS.chunkChars)}`)?.chunk.text.includes('a'), false);
  const chunks = Array.from({ length: LOCAL_RUN_PANEL_LIMITS.batchChunks + 5 }, (_, at) => ({
    processId,
    stream: 'stderr',
    text: `${at}`,
  }));
  assert.equal(sanitizeProcessOutputEvent({ runId: 'r1', chunks })?.chunks[0]?.text, '5');
  assert.equal(sanitizeProcessOutputEvent({ runId: 'r1', chunks: [{}] }), null);
});

test('one bad process makes the whole view unreadable', () => {
  const process = {
    processId,
    commandId: 'c1',
    state: 'exited',
    exitCode: -1,
    signal: null,
    stdout: '',
    stderr: '',
    truncated: false,
  };
  const view = (...processes: object[]) => sanitizeLocalRunProcessView({ processes, truncated: false });
  assert.deepEqual(view(process)?.processes, [process]);
  for (const bad of [{ exitCode: 256 }, { signal: 'sigkill' }, { state: 'running' }, { stdout: null }]) {
    assert.equal(view(process, { ...process, ...bad }), null, JSON.stringify(bad));
  }
  assert.equal(view(...Array(9).fill(process)), null);
});

test('small facts of a run', () => {
  assert.deepEqual(chatRefOf({ parent_run_id: 'r1' }), { parentRunId: 'r1', conversationId: null });
  assert.deepEqual(chatRefOf({ parentRunId: null }), { parentRunId: null, conversationId: null });
  assert.deepEqual(chatRefOf({ id: 1 }), {});
  const item = (runId: string, ref: string, capturedAt: string | null) => ({
    runId,
    evidence: { ref, bytes: null, capturedAt },
  });
  const { runs, usage } = localRunEvidenceList(
    [item('a', '1', '2026-02'), item('b', '2', null), item('a', '3', '2026-01')],
    { bytes: 9 },
  );
  assert.deepEqual(
    runs.map(run => [run.runId, run.refs, run.latestAt]),
    [
      ['a', ['1', '3'], '2026-02'],
      ['b', ['2'], null],
    ],
  );
  assert.deepEqual(usage, { bytes: 9, count: 3 });
});

test('a local model is on this computer', () => {
  const check = (endpoint: string, model = 'm') => {
    const result = validateLocalModelConfig({ endpoint, model });
    return result.ok ? result.value.endpoint : result.code;
  };
  const cases: [string, string][] = [
    [' http://localhost:11434 ', 'http://localhost:11434/'],
    ['https://localhost/', 'local_model_endpoint_not_http'],
    ['http://192.168.1.2/', 'local_model_endpoint_not_loopback'],
    ['http://localhost/?a', 'local_model_endpoint_invalid'],
    ['http://me@localhost/', 'local_model_endpoint_invalid'],
    ['localhost', 'local_model_endpoint_invalid'],
  ];
  for (const [endpoint, expected] of cases) assert.equal(check(endpoint), expected);
  assert.equal(check('http://localhost/', 'm'.repeat(201)), 'local_model_name_invalid');
});
