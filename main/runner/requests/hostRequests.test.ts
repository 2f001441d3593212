import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HostResponseV1 } from '../../../core-contracts/runner/hostRequest.ts';
import { recordingLog } from '../../../shared/log.ts';
import { hostError } from '../connection/hostError.ts';
import type { RunnerConnection } from '../connection/runnerLink.ts';
import { AppControlHost, type TerminalHost } from './appControlHost.ts';
import type { ReattachedFolder } from './bindingReattach.ts';
import { createHostRequests } from './hostRequests.ts';

const rootId = `local_root_${'a'.repeat(32)}`;
const bindingId = `workspace_binding_${'b'.repeat(32)}`;
const folder: ReattachedFolder = {
  ownerKey: 'me',
  ownerNodeId: 'node',
  storageLocation: 'device',
  workspaceBindingId: bindingId,
  generation: 2,
  projectId: 'project',
  coreRegistration: { state: 'registered', code: null, currentGeneration: null },
};

function setUp(change: Partial<ReattachedFolder> | null = {}) {
  const log = recordingLog();
  const asked: [method: string, params: unknown][] = [];
  const emitted: unknown[] = [];
  const held = {
    folder: change && { ...folder, ...change },
    stopping: false,
    now: 0,
    attach: async (): Promise<unknown> => ({}),
  };
  const connection = {
    rpc: {
      closed: false,
      async request(method: string, params: unknown) {
        asked.push([method, params]);
        return method === 'binding.attach' ? held.attach() : { resumed: 2 };
      },
    },
  } as unknown as RunnerConnection;
  const link = { current: (): RunnerConnection | null => connection };
  const requests = createHostRequests({
    link,
    log,
    healthTimeoutMs: 1,
    ownerKey: () => 'me',
    deviceNodeId: () => 'node',
    now: () => held.now,
    isStopping: () => held.stopping,
    emit: (_channel, payload) => emitted.push(payload),
    records: {
      hostRecord: id => (id === rootId ? held.folder : null),
      change: (_id, changes) => (held.folder ? Object.assign(held.folder, changes) : null),
      emitBindings() {},
    },
  });
  const ask = (kind: string, args: unknown = {}, requestId: unknown = 'r1') =>
    requests.answerHostRequest({ requestId, kind, args }, connection);
  return { ...requests, log, asked, emitted, held, link, connection, ask };
}
const codeOf = (answer: HostResponseV1 | null) => (answer === null ? 'no answer' : answer.ok ? 'ok' : answer.code);

test('who asks badly, or for what is not here, is told so where that is possible', async () => {
  const { ask, serveOthers, serve, connection, link } = setUp();
  const cases: [kind: string, requestId: unknown, expected: string][] = [
    ['unknown', 'r1', 'app_invalid_input'],
    ['unknown', 'with blank', 'no answer'],
    ['terminal.list', 'r1', 'app_source_unavailable'],
    ['terminal.tail', 'r1', 'app_invalid_input'],
    ['browser.action', `${'x'.repeat(300)}@`, 'app_invalid_input'],
    ['terminal.list', `${'x'.repeat(300)}@`, 'no answer'],
    ['mcp.oauthRefresh', 'r1', 'app_source_unavailable'],
    ['preview.capture', 'r1', 'ok'],
  ];
  for (const [kind, requestId, expected] of cases) assert.equal(codeOf(await ask(kind, {}, requestId)), expected, kind);

  serveOthers(() => ({ requestId: 'r1', ok: true, result: 'others' }));
  assert.equal(codeOf(await ask('terminal.list')), 'ok');
  serve('preview.capture', async () => {
    link.current = () => null;
    return { requestId: 'r1', ok: true, result: 'bytes' };
  });
  assert.equal(codeOf(await ask('preview.capture')), 'app_source_unavailable', 'nobody waits for the picture any more');
  link.current = () => connection;
});

test('a folder is attached again only for the account, the device and the binding that it belongs to', async () => {
  const args = { rootId, workspaceBindingId: bindingId, bindingGeneration: 2 };
  const cases: [change: Partial<ReattachedFolder> | null, reason: string][] = [
    [null, 'no_local_record'],
    [{ ownerKey: 'other', generation: 1 }, 'other_identity'],
    [{ ownerNodeId: 'other' }, 'other_device'],
    [{ storageLocation: 'cloud' }, 'not_device_binding'],
    [{ coreRegistration: { state: 'failed', code: 'x', currentGeneration: null } }, 'not_registered'],
    [{ workspaceBindingId: null }, 'binding_id_mismatch'],
    [{ generation: 3 }, 'generation_mismatch'],
    [{ projectId: null }, 'no_project'],
  ];
  for (const [change, reason] of cases) {
    const { ask, log, asked } = setUp(change);
    assert.equal(codeOf(await ask('binding.reattach', args)), 'app_target_not_owned');
    assert.ok(log.lines[0]?.endsWith(`(${reason}).`), `${log.lines[0]} ${reason}`);
    assert.deepEqual(asked, []);
  }

  const { ask, held, asked } = setUp();
  let attached = (_: unknown) => {};
  held.attach = () => new Promise(resolve => (attached = resolve));
  const both = [ask('binding.reattach', args), ask('binding.reattach', args, 'r2')];
  await new Promise(resolve => setImmediate(resolve));
  attached({});
  assert.deepEqual((await Promise.all(both)).map(codeOf), ['ok', 'ok']);
  assert.equal(asked.length, 1, 'the second joined the first');

  held.attach = async () => {
    held.folder = null;
  };
  assert.equal(codeOf(await ask('binding.reattach', args)), 'app_target_not_owned', 'an unbound folder stays so');
  await ask('binding.reattach', args);
  assert.equal(codeOf(await ask('binding.reattach', args)), 'app_source_unavailable', 'too often');
  held.now = 10 * 60_000;
  assert.equal(codeOf(await ask('binding.reattach', args)), 'app_target_not_owned');
});

test('a file is shown for who bound its folder, and its path stays out of the log', async () => {
  const { ask, emitted, log } = setUp();
  const file = { rootId, path: 'src/secret.ts', line: 3 };
  assert.equal(codeOf(await ask('preview.open', file)), 'ok');
  assert.deepEqual(emitted, [{ ...file, projectId: 'project' }]);
  assert.ok(!log.lines.join().includes('secret'));
  assert.equal(codeOf(await setUp({ ownerKey: 'other' }).ask('preview.open', file)), 'app_target_not_owned');
  const bare = setUp({ projectId: null });
  assert.deepEqual(await bare.ask('preview.open', file), { requestId: 'r1', ok: true, result: { opened: false } });
  assert.equal(codeOf(await ask('preview.open', { rootId, path: '../x' })), 'app_invalid_input');
  assert.equal(await bare.resumeBrowserControl({ runId: 'run_1', resolution: 'end' }), 2);
  assert.equal(await bare.resumeBrowserControl({ runId: 'run_1', resolution: 'pause' }), null);
});

test('the assistant types into a terminal only where the person let it, and sees no folder', async () => {
  const log = recordingLog();
  const typed: unknown[] = [];
  const sessions = Array.from({ length: 60 }, (_, at) => ({
    sessionId: `s${at}`,
    projectId: `workspace_project_${String(at % 2).repeat(32)}`,
    startedAt: '',
    rootPath: '/home',
    ...(at === 59 && { exited: { code: 1 } }),
  }));
  const [first, second] = [sessions[0]!.projectId, sessions[1]!.projectId];
  const terminal: TerminalHost = {
    listSessions: () => sessions,
    tail(_id, options) {
      typed.push(options);
      throw hostError('terminal_session_ended');
    },
    async send(...sent) {
      typed.push(sent);
      return {};
    },
  };
  const host = new AppControlHost({
    terminal: () => terminal,
    log,
    logTail: async () => assert.fail('not asked'),
    async authorizeTerminal(projectId) {
      if (projectId !== first) throw hostError('terminal_project_unbound');
    },
  });
  const ask = async (kind: string, args: object = {}) => host.handle({ requestId: 'r1', kind, args });
  const send = async (args: object) =>
    codeOf(await ask('terminal.send', { explicitPanelRequest: true, input: 'ls', ...args }));

  const listed = await ask('terminal.list');
  assert.ok(listed?.ok);
  const { sessions: shown } = listed.result as { sessions: object[] };
  assert.deepEqual([shown.length, shown[0]], [50, { sessionId: 's10', projectId: first, startedAt: '' }]);
  assert.partialDeepStrictEqual(shown.at(-1), { exited: { code: 1, signal: null } });
  assert.equal(
    codeOf(await ask('terminal.tail', { sessionId: 's1', tailBytes: 100_000, stripAnsi: false })),
    'app_state_conflict',
  );
  assert.deepEqual(typed.splice(0), [{ tailBytes: 16_384, stripAnsi: true }]);

  assert.equal(await send({ explicitPanelRequest: false, sessionId: 's0' }), 'app_invalid_input');
  assert.equal(await send({ input: 'a\nb', sessionId: 's0' }), 'app_invalid_input');
  assert.equal(await send({}), 'app_target_not_owned');
  assert.equal(await send({ sessionId: 's1' }), 'app_target_not_owned', 'of a folder that is not bound');
  assert.equal(
    await send({ sessionId: 's0', projectId: second }),
    'app_target_not_owned',
    'allowed for another project',
  );
  assert.deepEqual(typed, []);
  const late = {
    requestId: 'r1',
    kind: 'terminal.send',
    args: { explicitPanelRequest: true, input: 'ls', sessionId: 's0' },
  };
  assert.equal(codeOf(await host.handle(late, () => false)), 'app_source_unavailable', 'who asked has gone');
  assert.deepEqual(typed, []);
  assert.equal(await send({ sessionId: 's0', input: 'ls\n' }), 'ok');
  assert.equal(typed.length, 1);
  assert.equal(codeOf(await ask('command.privileged.status', { operationId: 'x' })), 'app_source_unavailable');
  assert.deepEqual(log.lines, [
    'warn: Local Runner host request terminal.send failed (terminal_host_unavailable).',
    'warn: Local Runner host request command.privileged.status failed (privileged_commands_unavailable).',
  ]);
});
