import assert from 'node:assert/strict';
import { cpSync, mkdirSync, readdirSync, renameSync, rmdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../../../shared/testing/until.ts';
import { writeOptions } from '../../../window-contract/requests/runner/fileOptions.ts';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { LocalRunnerRpcError } from '../connection/rpcClient.ts';
import type { RunnerConnection } from '../connection/runnerLink.ts';
import { boundDesk } from '../testing/boundDesk.ts';
import { createFolderRecords } from './folderRecords.ts';
import type { StoredBinding } from './hostStore.ts';
import { protectedBindingReason } from './protectedFolders.ts';

test('a folder is bound, known to Core and to the Runner, and let go', async t => {
  const desk = await boundDesk(t);
  const { rootId, binding } = await desk.bind({ 'a.txt': 'one', 'src/b.txt': 'two' });
  const { label, displayPath, attached, coreRegistration, runtimeSpec, manifest } = binding;
  assert.deepEqual([label, displayPath, attached, manifest?.fileCount], ['site', '~/site', true, 2]);
  assert.deepEqual([coreRegistration.state, runtimeSpec.state], ['registered', 'issued']);
  assert.deepEqual(desk.services.runTargets.runTargetForFolder(join(desk.home, 'site/src')), {
    kind: 'workspace_binding',
    workspaceBindingId: binding.workspaceBindingId,
  });

  await desk.services.refreshBindings();
  const [listed] = desk.handlers['localRunner:listBindings'](null);
  assert.deepEqual({ ...listed, manifest }, binding);
  const gone = await desk.handlers['localRunner:revokeBinding'](null, rootId);
  assert.deepEqual(gone, { ok: true, value: { rootId, coreRevoked: true, coreCode: null } });
  assert.deepEqual(desk.handlers['localRunner:listBindings'](null), []);
});

test('a folder that moved keeps its project, and one that may not be bound is refused everywhere', async t => {
  // An older Runner: Core hears of the folder from here.
  const desk = await boundDesk(t, { switches: { refuse: { 'binding.register': 'method_not_found' } } });
  const { rootId, binding } = await desk.bind();
  mkdirSync(join(desk.home, 'moved'));
  desk.person.picks = join(desk.home, 'moved');
  const moved = await desk.handlers['localRunner:rebindFolder'](null, rootId);
  assert.ok(moved.ok);
  const { displayPath, generation, projectId, attached, coreRegistration } = moved.value.binding;
  assert.deepEqual([displayPath, generation, projectId, attached], ['~/moved', 2, binding.projectId, true]);
  assert.equal(coreRegistration.state, 'registered');

  desk.person.picks = join(desk.home, '.ssh', 'keys');
  for (const channel of ['localRunner:bindFolder', 'localRunner:rebindFolder'] as const) {
    assert.deepEqual(await desk.asPage(channel, rootId), { ok: false, code: 'binding_path_protected' }, channel);
  }
  desk.person.picks = null;
  assert.deepEqual(await desk.asPage('localRunner:bindFolder', null), { ok: false, code: 'cancelled' });
});

test('while the drive of a folder is gone, nothing is read, written or begun in its place', async t => {
  const desk = await boundDesk(t);
  const { rootId, binding } = await desk.bind({ 'a.txt': 'one' });
  const { files, boundFiles, changes, records, runTargets } = desk.services;
  const [site, drive] = [join(desk.home, 'site'), join(desk.home, 'drive')];
  renameSync(site, drive);
  mkdirSync(site);
  const away = { ok: false, code: 'binding_root_unavailable' };
  const asked = {
    list: () => files.filesList(rootId),
    write: () => files.filesWrite(rootId, 'b.txt', 'two', writeOptions(null)!),
    delete: () => files.filesDelete(rootId, 'a.txt', { expectedRevision: null }),
    reveal: () => boundFiles.revealBoundFile(rootId, '', 'reveal'),
    revert: () => changes.revert(rootId, 'run_1', null),
  };
  for (const [what, ask] of Object.entries(asked)) assert.deepEqual(await ask(), away, what);
  const { projectId } = binding;
  assert.deepEqual([runTargets.runTargetForProject(projectId), records.rootIdForProject(projectId)], [null, null]);
  assert.deepEqual(readdirSync(site), []);
  const isAway = () => desk.handlers['localRunner:listBindings'](null)[0]?.isAway === true;
  await until('The window says that the folder is away', isAway);

  desk.person.picks = site;
  assert.deepEqual(await desk.handlers['localRunner:rebindFolder'](null, rootId), away, 'not even when it is picked');

  rmdirSync(site);
  // The Runner finds nothing to work in, and the person is told.
  assert.notEqual(runTargets.runTargetForProject(projectId), null);
  renameSync(drive, site);
  assert.ok((await files.filesWrite(rootId, 'b.txt', 'two', writeOptions(null)!)).ok);
  assert.deepEqual(readdirSync(site).sort(), ['a.txt', 'b.txt']);
  // It came back from a backup: the person chooses it again.
  renameSync(site, drive);
  cpSync(drive, site, { recursive: true });
  assert.deepEqual(await files.filesList(rootId), away);
  desk.person.picks = site;
  assert.ok((await desk.handlers['localRunner:rebindFolder'](null, rootId)).ok);
  assert.ok((await files.filesList(rootId)).ok);

  // One that was made anew may have got the number of the old one.
  const { root } = records.hostRecord(rootId)!;
  records.change(rootId, { root: { ...root!, born: '1' } });
  assert.deepEqual([await files.filesList(rootId), records.rootPathOf(rootId)], [away, null]);
});

test('Core away: the folder is bound all the same, and says why Core does not know it', async t => {
  const desk = await boundDesk(t, {
    coreRequest: async () => Promise.reject({ code: 'core_unreachable' }),
    coreUrl: 'http://127.0.0.1:9',
  });
  const { binding } = await desk.bind();
  assert.deepEqual(binding.coreRegistration, { state: 'failed', code: 'core_unreachable', currentGeneration: null });
  assert.equal(binding.runtimeSpec.state, 'not_registered');
});

test('a folder that Core knows works, although the answer that says so was lost', async t => {
  // Core hears of it from here.
  const desk = await boundDesk(t, { switches: { refuse: { 'binding.register': 'method_not_found' } } });
  const { core } = desk.device;
  const isRegistration = ({ method, path }: { method: string; path: string }) =>
    method === 'POST' && path.endsWith('/workspace-bindings');
  core.steerAll({ lose: 'cut', when: isRegistration, times: 1 });
  const stateOf = ({ attached, coreRegistration, runtimeSpec }: LocalRunnerBindingSummary) =>
    [attached, coreRegistration.state, runtimeSpec.state] as const;
  assert.deepEqual(stateOf((await desk.bind()).binding), [true, 'registered', 'issued']);

  // The line stays away for a while.
  core.steerAll({ lose: 'cut', when: isRegistration, times: 1 });
  const undo = core.steerAll({
    status: 503,
    when: ({ method, path }) => method === 'GET' && path.endsWith('/workspace-bindings'),
  });
  const { binding } = await desk.bind({}, 'shop');
  assert.deepEqual(stateOf(binding), [false, 'failed', 'not_registered']);
  undo();
  await desk.services.binding.lookForRegistered();
  assert.deepEqual(desk.handlers['localRunner:listBindings'](null).map(stateOf)[1], [true, 'registered', 'issued']);

  // While Core is asked, the person chooses the folder again.
  const { records } = desk.services;
  core.steerAll({ lose: 'cut', when: isRegistration, times: 1 });
  core.steerAll({
    when({ method, path }) {
      if (method === 'GET' && path.endsWith('/workspace-bindings')) {
        records.change(records.all().at(-1)!.rootId, { generation: 9 });
      }
      return false;
    },
  });
  const { binding: moved } = await desk.bind({}, 'field');
  assert.deepEqual([moved.workspaceBindingId, moved.coreRegistration.state], [null, 'failed']);
});

test('a folder that the Runner has bound too late is let go again', async t => {
  const limits = { healthTimeoutMs: 10_000, coreRequestTimeoutMs: 10_000, previewStartTimeoutMs: 10_000 };
  const desk = await boundDesk(t, {
    timings: { ...limits, bindingCreateTimeoutMs: 300 },
    switches: { lose: { 'binding.create': 'slow' } },
  });
  await assert.rejects(desk.bind(), /runner_request_timeout/);
  await until(
    'The folder is let go',
    () => desk.log.lines.some(line => line.includes('was let go')),
    () => desk.ask('binding.list'),
  );
  const { bindings } = (await desk.ask('binding.list')) as { bindings: { state: string }[] };
  assert.deepEqual(
    bindings.map(({ state }) => state),
    ['revoked'],
  );
});

test('what the Runner did with a folder counts, also when its answer was lost', async t => {
  const desk = await boundDesk(t, { requestTimeoutMs: 1_000 });
  const { rootId } = await desk.bind();
  const { handlers } = desk;
  const revoke = () => handlers['localRunner:revokeBinding'](null, rootId);
  desk.runner.set({ stall: ['binding.revoke'] });
  assert.deepEqual(await revoke().then(answer => answer.ok || answer.code), 'runner_request_timeout');
  assert.equal(handlers['localRunner:listBindings'](null).length, 1, 'it is bound, and Core was told nothing');
  desk.runner.set({ lose: { 'binding.revoke': 'late' } });
  assert.deepEqual(await revoke(), { ok: true, value: { rootId, coreRevoked: true, coreCode: null } });
  assert.deepEqual(handlers['localRunner:listBindings'](null), []);
});

test('no folder is forgotten for a bad answer, and none comes back that was unbound', async t => {
  const desk = await boundDesk(t);
  const { rootId } = await desk.bind();
  const list = desk.handlers['localRunner:listBindings'];
  desk.runner.set({ refuse: { 'binding.list': 'runner_busy' } });
  await desk.services.refreshBindings();
  assert.equal(list(null).length, 1);
  const { records } = desk.services;
  records.remove(rootId);
  assert.equal(records.change(rootId, { attached: true }), null);
  assert.deepEqual(list(null), []);
});

test('a folder of which a newer Runner says something else stays bound', async () => {
  const [rootId, gone] = ['local_root_1', 'local_root_2'];
  let kept: StoredBinding[] = [{ rootId }, { rootId: gone }];
  const rpc = { closed: false, request: async () => ({ bindings: [{ rootId, generation: 'second' }] }) };
  const records = createFolderRecords({
    store: { getBindings: () => kept, setBindings: bindings => (kept = [...bindings]) },
    link: { current: () => ({ rpc }) as unknown as RunnerConnection },
    timings: { healthTimeoutMs: 1 },
    ownerKey: () => null,
    emit() {},
  });
  await records.refreshBindings();
  assert.deepEqual(kept, [{ rootId }]);
});

test('a folder belongs to who chose it, whoever has signed in since', async t => {
  const desk = await boundDesk(t, {
    async pickFolder() {
      desk.owner.key = 'owner-b';
      return desk.person.picks;
    },
  });
  await assert.rejects(desk.bind(), /cancelled/);
  assert.deepEqual(desk.services.records.all(), []);
});

test('Core gives nobody a folder that somebody else was still adding', async t => {
  const told = { 'binding.create': [], 'binding.manifest': [], 'binding.register': ['workspace-bindings'] };
  for (const [method, paths] of Object.entries(told)) {
    const isOlder = method === 'binding.manifest';
    const desk = await boundDesk(
      t,
      isOlder ? { switches: { refuse: { 'binding.register': 'method_not_found' } } } : {},
    );
    const { rpc } = desk.runner.connection;
    const { request } = rpc;
    rpc.request = async (asked, ...more) => {
      const answer = await request.call(rpc, asked, ...more);
      if (asked === method) desk.owner.key = 'owner-b';
      return answer;
    };
    desk.device.core.forgetRequests();
    await desk.bind({ 'mine.txt': 'one' }).catch(error => assert.match(String(error), /not_signed_in/));
    const owners = desk.services.records.all().map(({ ownerKey }) => ownerKey);
    assert.deepEqual(owners, ['owner-a'], 'it belongs to who chose it');
    const asked = desk.device.core.requests().map(({ path }) => path.split('/').at(-1));
    assert.deepEqual(asked, paths, method);
  }
});

test("another account's folder is none, whoever asks for it", async t => {
  const desk = await boundDesk(t);
  const { rootId, binding } = await desk.bind({ 'a.txt': 'mine' });
  desk.owner.key = 'owner-b';
  const refused = { ok: false, code: 'binding_not_found' };
  assert.deepEqual(await desk.asPage('localRunner:filesRead', rootId, 'a.txt', null), refused);
  assert.deepEqual(await desk.handlers['localRunner:listChanges'](null, rootId), refused);
  assert.deepEqual(await desk.handlers['localRunner:revealFile'](null, rootId, 'a.txt', 'reveal'), refused);
  assert.deepEqual(desk.handlers['localRunner:listBindings'](null), []);
  assert.deepEqual(await desk.handlers['localRunner:setPreset'](null, rootId, 'analysis_only'), refused);
  assert.deepEqual(await desk.handlers['localRunner:revokeBinding'](null, rootId), refused);
  assert.equal(desk.services.runTargets.runTargetForProject(binding.projectId), null);
});

test('files are read, written with what was last read, searched and deleted', async t => {
  const desk = await boundDesk(t);
  const { rootId } = await desk.bind({ 'a.txt': 'one\ntwo\n' });
  const { handlers } = desk;
  const read = await desk.asPage('localRunner:filesRead', rootId, 'a.txt', null);
  assert.ok(read.ok);
  const stale = { expectedRevision: 'ab'.repeat(32) };
  const refused = await desk.asPage('localRunner:filesWrite', rootId, 'a.txt', 'x', stale);
  assert.deepEqual(refused.ok ? null : [refused.code, refused.details], [
    'revision_conflict',
    { currentRevision: read.value.revision },
  ]);
  const written = await desk.asPage('localRunner:filesWrite', rootId, 'a.txt', 'one\nthree\n', {
    expectedRevision: read.value.revision,
    summary: 'a\nnote',
  });
  assert.ok(written.ok);
  const found = await desk.asPage('localRunner:filesSearch', rootId, 'three', null);
  assert.deepEqual(found.ok && found.value.matches, [{ path: 'a.txt', line: 2, preview: 'three' }]);
  const deleted = await desk.asPage('localRunner:filesDelete', rootId, 'a.txt', {
    expectedRevision: written.value.revision,
  });
  assert.ok(deleted.ok);
  const listed = await handlers['localRunner:filesList'](null, rootId, '');
  assert.deepEqual(listed.ok && listed.value.entries, []);
  const bad: [string, unknown][] = [
    ['../a', null],
    ['a.txt', { length: 0 }],
    ['a.txt', { offset: 0.5 }],
    ['a'.repeat(1_025), null],
  ];
  for (const [path, options] of bad) {
    assert.deepEqual(
      await desk.asPage('localRunner:filesRead', rootId, path, options),
      {
        ok: false,
        code: 'files_request_invalid',
      },
      path,
    );
  }
  const large = 'x'.repeat(4 * 1024 * 1024 + 1);
  assert.deepEqual(await desk.asPage('localRunner:filesWrite', rootId, 'b', large, null), {
    ok: false,
    code: 'file_too_large',
  });
});

test('a change of a file that never reached the Runner is not told as done', async t => {
  const desk = await boundDesk(t);
  const { rootId, path } = await desk.bind({ 'a.txt': 'one' });
  const { rpc } = desk.runner.connection;
  const { request } = rpc;
  rpc.request = async (method, ...more) => {
    if (/^files\.(?:write|delete)$/.test(method)) throw new LocalRunnerRpcError('runner_request_timeout', 'No answer.');
    return request.call(rpc, method, ...more);
  };
  const asks = {
    write: () => desk.asPage('localRunner:filesWrite', rootId, 'a.txt', 'two', null),
    create: () => desk.asPage('localRunner:filesWrite', rootId, 'b.txt', 'two', null),
    delete: () => desk.asPage('localRunner:filesDelete', rootId, 'a.txt', null),
  };
  for (const [what, ask] of Object.entries(asks)) {
    const answer = await ask();
    assert.equal(!answer.ok && answer.code, 'runner_request_timeout', what);
  }
  assert.deepEqual(readdirSync(path), ['a.txt']);
});

test('a Runner that turns out to lack deletion still reads', async t => {
  const desk = await boundDesk(t);
  const { rootId } = await desk.bind({ a: '1' });
  desk.runner.set({ refuse: { 'files.delete': 'method_not_found' } });
  const remove = () => desk.asPage('localRunner:filesDelete', rootId, 'a', null);
  assert.deepEqual(await remove(), { ok: false, code: 'runner_files_delete_unsupported' });
  desk.runner.set({});
  assert.deepEqual(await remove(), { ok: false, code: 'runner_files_delete_unsupported' });
  assert.ok((await desk.asPage('localRunner:filesRead', rootId, 'a', null)).ok);
});

test('what would run is shown in its folder, and no link leads out', async t => {
  const opened: string[] = [];
  const desk = await boundDesk(t, {
    async openPath(path) {
      opened.push(path);
      return '';
    },
  });
  const { rootId, path } = await desk.bind({ 'a.txt': '1', 'run.sh': '1', 'App.app/doc.txt': '1' });
  writeFileSync(join(path, 'tool'), '', { mode: 0o755 });
  symlinkSync('/etc/hosts', join(path, 'link'));
  const open = async (name: string) => {
    const answer = await desk.handlers['localRunner:revealFile'](null, rootId, name, 'open');
    return answer.ok ? answer.value.shown : answer.code;
  };
  const cases = {
    'a.txt': 'open',
    'run.sh': 'reveal',
    tool: 'reveal',
    'App.app/doc.txt': 'reveal',
    '': 'reveal',
    link: 'reveal_outside_root',
    '../x': 'reveal_request_invalid',
    none: 'reveal_not_found',
  };
  for (const [name, expected] of Object.entries(cases)) assert.equal(await open(name), expected, name);
  assert.deepEqual(opened, [join(path, 'a.txt')]);
});

test('folders in which nothing may ever work', () => {
  const cases: [string, string | null][] = [
    ['/home/me/site', null],
    ['/home', null],
    ['/home/me', 'binding_path_home'],
    ['/home/me/', 'binding_path_home'],
    ['/home/me/.ssh/keys', 'binding_path_protected'],
    ['/home/me/.sshx', null],
    ['/home/me/site/../.aws', 'binding_path_protected'],
    ['/', 'binding_path_protected'],
    ['/usr/../home/me/site', null],
    ['/data/app/x', 'binding_path_protected'],
    ['work', 'binding_path_not_absolute'],
  ];
  for (const [path, expected] of cases)
    assert.equal(protectedBindingReason(path, '/home/me', '/data/app'), expected, path);
});
