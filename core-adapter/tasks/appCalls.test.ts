import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type AppAccessRun,
  appAccessCallsOf,
  appAccessTarget,
  cloudAppAccessRunsOf,
  LOCAL_APP_ACCESS_LIMITS,
  mergeAppAccessRuns,
  sanitizeAppAccessCall,
  sanitizeCloudAppAccessCall,
} from './appAccess.ts';
import {
  appRemoteCallPath,
  appRemoteControlCallPath,
  parseAppRemoteCallResponse,
  parseAppRemoteNodeStatus,
  parseAppRemoteToolResult,
} from './appRemoteCalls.ts';

const callId = (number: number) => `agent_tool_call_${String(number).padStart(32, '0')}`;

test('a target names what a call was about, and nothing that a person wrote', () => {
  const run = `run_${'a'.repeat(24)}12345678`;
  const cases: [unknown, string | null][] = [
    [`app.run.get {"runId":"${run}","text":"private","port":80}`, 'runId=#12345678 · port=80'],
    ['app.run.get {"path":" a\\u0007b ","level":""}', 'path=a b'],
    ['app.run.get', null],
    ['app.run.get {"half":', null],
    ['app.logs.tail {"port":80}', null],
    [undefined, null],
  ];
  for (const [summary, target] of cases) assert.equal(appAccessTarget(summary, 'app.run.get'), target, String(summary));
  const long = appAccessTarget(
    `app.run.get ${JSON.stringify({ path: '字'.repeat(300), rootId: 'r'.repeat(300) })}`,
    'app.run.get',
  );
  assert.equal([...(long ?? '')].length, 'rootId='.length + 80 + 3 + 'path='.length + 80);
});

test('a row is one of a known tool; what else it says falls back field by field', () => {
  const row = {
    tool_call_id: callId(1),
    tool_name: 'app.logs.tail',
    lifecycle: 'awaiting_confirmation',
    started_at: '2026-01-01T00:00:00Z',
    result_code: 'not a code',
    result_summary: 'Read 12 item(s), 340 bytes.',
  };
  const expected = {
    toolCallId: callId(1),
    tool: 'app.logs.tail',
    appClass: 'observe',
    target: null,
    at: Date.parse('2026-01-01T00:00:00Z'),
    outcome: 'awaiting',
    resultCode: null,
    bytes: 340,
    items: 12,
    origin: 'local',
    viaRelay: false,
  };
  assert.deepEqual(sanitizeAppAccessCall(row), expected);
  for (const change of [{ tool_name: 'shell.run' }, { tool_call_id: 'x' }]) {
    assert.equal(sanitizeAppAccessCall({ ...row, ...change }), null, JSON.stringify(change));
  }
  const cloud = {
    toolCallId: callId(2),
    runId: 'run-1',
    tool: 'app.run.cancel',
    outcome: 'expired',
    bytes: -1,
    count: 3,
  };
  const read = (change: object) => sanitizeCloudAppAccessCall({ ...cloud, ...change });
  const { outcome, bytes, items, target, viaRelay } = read({ target: 'runId=#1 · port=80', viaRelay: 'yes' })!;
  assert.deepEqual([outcome, bytes, items, target, viaRelay], ['interrupted', null, 3, 'runId=#1 · port=80', false]);
  assert.equal(read({ target: 'port=80 · text=private' })?.target, null);
  assert.equal(read({ outcome: 'new' })?.outcome, 'running');
  assert.equal(read({ runId: 'a/b' }), null);
});

test('both sources make one list, in which the ledger of the Runner wins', () => {
  const row = (number: number, runId: string, at: number, viaRelay = false) => ({
    toolCallId: callId(number),
    runId,
    tool: 'app.run.get',
    at,
    viaRelay,
  });
  const calls = [row(1, 'c1', 50, true), row(2, 'c2', 30), row(3, 'c2', 20), 'unreadable'];
  const cloud = cloudAppAccessRunsOf({ ok: true, calls, truncated: true })!;
  assert.equal(cloud.truncated, true);
  assert.deepEqual(
    cloud.runs.map(run => [run.runId, run.updatedAt, run.calls.map(call => call.at)]),
    [
      ['c1', 50, [50]],
      ['c2', 30, [20, 30]],
    ],
  );
  assert.equal(cloudAppAccessRunsOf({ ok: false, calls }), null);

  const local: AppAccessRun = {
    runId: 'l1',
    rootId: 'root',
    folder: 'Work',
    updatedAt: 10,
    calls: appAccessCallsOf({ toolCalls: [{ tool_call_id: callId(1), tool_name: 'app.run.get', started_at: 50 }] }),
  };
  const merged = mergeAppAccessRuns([local], cloud.runs);
  assert.deepEqual(
    merged.map(run => [run.runId, run.calls.map(call => [call.origin, call.viaRelay])]),
    [
      [
        'c2',
        [
          ['web', false],
          ['web', false],
        ],
      ],
      ['l1', [['local', true]]],
    ],
  );
  const many = Array.from({ length: 300 }, (_, at) => ({
    tool_call_id: callId(at),
    tool_name: 'app.run.get',
    started_at: at + 1,
  }));
  assert.equal(appAccessCallsOf({ toolCalls: many }).length, LOCAL_APP_ACCESS_LIMITS.callsPerRun);
  assert.equal(appAccessCallsOf({ toolCalls: many }).at(-1)?.at, 300);
});

const node = `device_node_${'a'.repeat(32)}`;

test('the paths of remote calls lead to a known tool of a device, and wait no longer than Core does', () => {
  assert.equal(
    appRemoteCallPath('observe', node, 'app.run.get'),
    `/api/local-runner/nodes/${node}/observe/app.run.get`,
  );
  assert.equal(appRemoteCallPath('observe', node, 'app.run.cancel'), null);
  assert.equal(appRemoteCallPath('control', '..', 'app.run.cancel'), null);
  const poll = `/api/local-runner/nodes/${node}/control/calls/c1`;
  assert.equal(appRemoteControlCallPath(node, 'c1'), poll);
  assert.equal(appRemoteControlCallPath(node, 'c1', 0), `${poll}?waitMs=0`);
  for (const wait of [-1, 0.5, 25_001, '5', null])
    assert.equal(appRemoteControlCallPath(node, 'c1', wait), null, JSON.stringify(wait));
  assert.equal(appRemoteControlCallPath(node, '..'), null);
});

test('answers of the relay', () => {
  const data = { source: 'runner', observedAt: 5, items: [{ a: 1 }], truncated: false, bytes: 3, redactions: 0 };
  const answer = {
    ok: true,
    callId: 'c1',
    tool: 'app.run.get',
    kind: 'observe',
    state: 'done',
    dataPolicyId: 'p',
    more: 1,
  };
  const call = parseAppRemoteCallResponse({ ...answer, result: { ok: true, data } });
  assert.deepEqual(call, {
    callId: 'c1',
    tool: 'app.run.get',
    kind: 'observe',
    state: 'done',
    dataPolicyId: 'p',
    result: { ok: true, data: { ...data, omitted: [] } },
    resultCode: null,
    awaitingApproval: false,
    expiresAt: null,
  });
  for (const wrong of [
    { awaitingApproval: 'yes' },
    { result: {} },
    { ok: false },
    { resultCode: 'a b' },
    { kind: 'x' },
  ]) {
    assert.equal(parseAppRemoteCallResponse({ ...answer, ...wrong }), null, JSON.stringify(wrong));
  }
  assert.deepEqual(parseAppRemoteToolResult({ ok: false, code: 'off', reason: 'a b', message: 'Off.' }), {
    ok: false,
    code: 'off',
    reason: null,
    message: 'Off.',
  });
  const status = (more: object) =>
    parseAppRemoteNodeStatus({ ok: true, status: { nodeId: node, connected: true, ...more } });
  assert.deepEqual(status({ settings: { allowRemoteControl: false } }), {
    nodeId: node,
    connected: true,
    allowRemoteControl: false,
  });
  assert.equal(status({})?.allowRemoteControl, null);
  assert.equal(status({ settings: { allowRemoteControl: 1 } }), null);
});
