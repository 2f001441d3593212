import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import * as core from '../../core-adapter/projects/testing/coreProjects.ts';
import { TestClock } from '../../shared/testClock.ts';
import type { JsonAnswer } from '../shared/core-requests/fetchJson.ts';
import { askAsPage } from '../shared/window/testing/askAsPage.ts';
import type { LocalFolderInfo } from './folder-import/folderBindings.ts';
import { canonicalProjectFileEntries, canonicalProjectSummary } from './projectProjection.ts';
import { createProjectRequests } from './projectRequests.ts';
import { createProjectRulesBridge } from './projectRulesBridge.ts';

const { hex, projectId } = core;
const folder = core.project({ binding: core.LOCAL_FOLDER });

test('a project is listed with what this computer knows of its folder', () => {
  const listed = (info: LocalFolderInfo | null, block?: object) =>
    canonicalProjectSummary({ ...folder, localFolder: block }, () => info).localFolder;
  const here = { rootLabel: 'garden', lastImportAt: core.TIME };
  const none = { rootLabel: null, onThisDevice: false, writeBackEnabled: false, lastImportAt: null };
  assert.deepEqual(listed(null), none);
  assert.deepEqual(listed({ ...here, localChangesPending: true }), {
    rootLabel: 'garden',
    onThisDevice: true,
    writeBackEnabled: true,
    lastImportAt: Date.parse(core.TIME),
    localChangesPending: true,
    source: 'import',
  });
  const source = 'runner' as const;
  assert.deepEqual(listed({ rootLabel: 'shed', lastImportAt: null, source }), { ...none, rootLabel: 'shed', source });
  const block = { storageLocation: 'device', deviceNodeId: hex('device_node') };
  assert.deepEqual(listed(null, block), { ...none, ...block });
  assert.deepEqual(listed(null, { storageLocation: 'disk', deviceNodeId: 'x' }), none);
  const foreign = [
    ...[{ product: 'other' }, { type: 'x' }, { projectId: 'p' }, { binding: { ...core.LOCAL_FOLDER, more: 1 } }],
    { binding: { domain: 'assistant', artifactId: 'a' } },
  ];
  const message = 'Project Workspace crossed the VeskBrell Assistant boundary.';
  for (const changes of foreign)
    assert.throws(() => canonicalProjectSummary(core.project(changes)), { message }, JSON.stringify(changes));
});

test('the files of a project, and those that only its folder has', () => {
  const file = (relativePath: string, more: object = {}) => ({
    projectId,
    fileId: 'f',
    relativePath,
    lifecycle: 'active',
    currentFileVersionId: 'v',
    updatedAt: core.TIME,
    ...more,
  });
  const placeholders = ['src/film.mp4', 'src/a.ts', '/etc/hosts', 'a//b', '../x'].map(relativePath => ({
    relativePath,
  }));
  const told = core.hydrate({
    project: folder,
    origin: { kind: 'local_folder', placeholders },
    files: [file('src2/x'), file('src/b/c.ts'), file('src/a.ts'), file('src/old.ts', { lifecycle: 'deleted' })],
    fileVersions: [{ fileVersionId: 'v', byteLength: 7 }],
  }).hydrate;
  const { entries } = canonicalProjectFileEntries(told, projectId, 'src/');
  assert.deepEqual(
    entries.map(one => [one.relativePath, one.size, one.omitted]),
    [
      ['src/a.ts', 7, undefined],
      ['src/b/c.ts', 7, undefined],
      ['src/film.mp4', 0, true],
    ],
  );
  const device = { kind: 'local_folder', storageLocation: 'device', generation: '3' };
  const ids = { bindingId: hex('workspace_binding'), rootId: hex('local_root') };
  const onDevice = canonicalProjectFileEntries({ ...told, origin: { ...device, ...ids } }, projectId, '');
  assert.deepEqual([onDevice.entries, onDevice.deviceBinding], [[], { ...ids, generation: 3 }]);
  assert.equal(canonicalProjectFileEntries({ ...told, origin: device }, projectId, '').deviceBinding, undefined);
  for (const other of [null, { ...told, origin: undefined }, { ...told, project: core.project() }]) {
    assert.throws(
      () => canonicalProjectFileEntries(other, projectId, ''),
      {
        message: 'Project Workspace hydrate is invalid.',
      },
      JSON.stringify(other),
    );
  }
});

test('requests go to the routes of projects alone, in the name of whoever is signed in', async t => {
  const sent: [url: string, method: string | undefined, body: unknown][] = [];
  let token = 'token';
  let next = token;
  let answer: JsonAnswer = { ok: true, status: 200, data: { ok: true, projects: [folder] } };
  const target = fs.mkdtempSync(join(tmpdir(), 'package-'));
  t.after(() => fs.rmSync(target, { recursive: true, force: true }));
  const saved = join(target, 'a.veskproject.json.gz');
  let bytes = new Response('package', { headers: { 'content-type': 'application/gzip' } });
  const requests = createProjectRequests({
    async fetchJson(url, { method, body, headers }) {
      assert.equal(new Headers(headers).get('authorization'), 'Bearer token');
      sent.push([url, method, body]);
      return answer;
    },
    gatewayBaseUrl: 'http://core',
    userToken: () => token,
    ownerKey: () => token,
    localFolderInfoFor: () => null,
    clock: new TestClock(),
    pickSavePath: async () => saved,
    fetch: async () => {
      token = next;
      return bytes;
    },
  });
  const list = requests.handleListCanonicalProjectWorkspaces;
  assert.equal((await list())[0]?.id, projectId);
  answer = { ok: false, status: 500, data: {} };
  await assert.rejects(list(), { message: 'VeskBrell returned HTTP 500' });

  const path = `/v1/project-workspaces/${projectId}`;
  const ask = requests.handleProjectWorkspaceRequest;
  for (const [other, method] of [
    ['/v1/memory', 'GET'],
    [`${path}/hydrate`, 'POST'],
    [`${path}/../x`, 'GET'],
    [`${path}/local-folder-imports`, 'POST'],
  ] as const) {
    assert.deepEqual(
      await ask(other, { method }),
      { success: false, error: 'project_workspace_path_not_allowed' },
      JSON.stringify(other),
    );
  }
  answer = { ok: true, status: 200, data: 1, headers: new Headers({ 'x-vesk-hydrate-truncation': '{}' }) };
  assert.equal(((await ask(`${path}/hydrate`, {})) as { hydrateTruncation?: string }).hydrateTruncation, '{}');
  await ask(`${path}/adopt-artifact`, { method: 'POST', body: { a: 1 } });
  assert.deepEqual(sent.at(-1), [`http://core${path}/adopt-artifact`, 'POST', '{"a":1}']);

  const download = (name = 'a.veskproject.json.gz', query = '?t=1') =>
    requests.handleProjectWorkspacePackageDownload(`${path}/runtime-bindings/r/package-download${query}`, name);
  assert.deepEqual(await download(), { success: true, path: saved });
  assert.equal(fs.readFileSync(saved, 'utf8'), 'package');
  const refused: [Promise<object>, string][] = [
    [download('a b.veskproject.json.gz'), 'project_workspace_download_name_invalid'],
    [download('a.zip'), 'project_workspace_download_name_invalid'],
    [download(undefined, '#x'), 'project_workspace_download_path_invalid'],
  ];
  for (const [work, error] of refused) assert.deepEqual(await work, { success: false, error });
  bytes = new Response('<html>', { headers: { 'content-type': 'text/html' } });
  assert.deepEqual(await download(), { success: false, error: 'VeskBrell returned HTTP 200' });
  bytes = new Response('', { headers: { 'content-type': 'Application/GZIP' } });
  assert.deepEqual(await download(), { success: false, error: 'project_workspace_download_size_invalid' });
  // Somebody else is here when it has come.
  next = 'other';
  bytes = new Response('package', { headers: { 'content-type': 'application/gzip' } });
  assert.deepEqual(await download(), { success: false, error: 'project_workspace_auth_required' });
  token = 'token';

  await requests.readArtifactFact('/v1/a');
  assert.equal(sent.at(-1)![0], 'http://core/v1/a');
  token = '';
  assert.deepEqual(await ask(`${path}/hydrate`, {}), { success: false, error: 'project_workspace_auth_required' });
  assert.equal((await requests.readArtifactFact('/v1/a')).status, 401);
});

test('rules are asked for by what is meant, never by a path', async () => {
  const sent: unknown[] = [];
  let answer = { ok: true, status: 200, data: { ok: true } as unknown };
  const rules = createProjectRulesBridge(async (...request) => {
    sent.push(request);
    return answer;
  });
  const ask = askAsPage({ 'projectRules:request': (_event, asked) => rules(asked) });
  const bridge = (operation: unknown) => ask('projectRules:request', operation);
  const entrySha256 = 'e'.repeat(64);
  const base = `/v1/project-workspaces/${projectId}/rules`;
  await bridge({ op: 'rules', projectId });
  await bridge({ op: 'addEntry', projectId, text: ' Use tabs. ' });
  await bridge({ op: 'deleteEntry', projectId, entrySha256 });
  await bridge({ op: 'addAgentsImport', projectId });
  assert.deepEqual(sent.splice(0), [
    ['GET', base],
    ['POST', `${base}/memory`, { text: 'Use tabs.' }],
    ['DELETE', `${base}/memory/${entrySha256}`],
    ['POST', `${base}/claude/agents-import`, {}],
  ]);
  const refused: [unknown, string][] = [
    [{ op: 'addEntry', projectId, text: 'x', entrySha256 }, 'project_rules_request_invalid'],
    [{ op: 'editEntry', projectId, entrySha256: 'x', text: '' }, 'project_rules_request_invalid'],
    [{ op: 'rules', projectId: projectId.toUpperCase() }, 'project_rules_request_invalid'],
    [{ op: 'toString', projectId }, 'project_rules_request_invalid'],
    [{ op: 'addEntry', projectId, text: ' ' }, 'rule_entry_invalid'],
  ];
  for (const [operation, error] of refused) assert.deepEqual(await bridge(operation), { success: false, error });
  assert.deepEqual(sent, []);
  const data = { ok: false, error: { code: 'project_rules_device_write', message: 'On the device.' } };
  answer = { ok: false, status: 409, data };
  const told = await bridge({ op: 'addAgentsImport', projectId });
  assert.deepEqual(told, { success: false, status: 409, payload: data, error: 'On the device.' });
});
