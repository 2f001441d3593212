import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type ProjectWorkspaceDiagnostic,
  ProjectWorkspacePreviewOriginError,
  parseProjectWorkspaceListResponse,
  parseProjectWorkspaceProjection,
  parseProjectWorkspaceProxyGrant,
  parseProjectWorkspaceRuntime,
  setProjectWorkspaceListDiagnosticSink,
} from './projectWorkspace.ts';
import {
  attachProjectWorkspaceHydrateTruncation,
  parseProjectWorkspaceEventPageResponse,
  parseProjectWorkspaceHydrateResponse,
  parseProjectWorkspaceHydrateTruncation,
} from './projectWorkspaceHydrate.ts';
import {
  applyProjectWorkspaceHydrate,
  applyProjectWorkspaceList,
  createProjectWorkspaceState,
} from './projectWorkspaceState.ts';
import * as core from './testing/coreProjects.ts';

const { context, hex, projectId } = core;
const bound = (changes: object) => core.project({ binding: { ...core.LOCAL_FOLDER, ...changes } });
const folder = core.project({ binding: core.LOCAL_FOLDER });

async function told<T>(work: () => T): Promise<[T, ProjectWorkspaceDiagnostic[]]> {
  const heard: ProjectWorkspaceDiagnostic[] = [];
  setProjectWorkspaceListDiagnosticSink(one => heard.push(one));
  try {
    return [work(), heard];
  } finally {
    setProjectWorkspaceListDiagnosticSink(() => {});
  }
}

test('projects of newer kinds read, and others do not pass for them', () => {
  const rows: [object, boolean][] = [
    [bound({}), true],
    [bound({ conversationId: 'chat' }), true],
    [bound({ conversationId: ' chat' }), false],
    [bound({ conversationId: 'chat', more: null }), false],
    [core.project({ pathScope: undefined }), false],
  ];
  for (const [sent, reads] of rows) {
    const read = () => parseProjectWorkspaceProjection(sent);
    if (reads) assert.deepEqual(read().binding, (sent as { binding: object }).binding);
    else assert.throws(read);
  }
  const deviceNodeId = hex('device_node');
  const kept = (localFolder: object) => parseProjectWorkspaceProjection({ ...folder, localFolder }).localFolder;
  assert.deepEqual(kept({ storageLocation: 'cloud', deviceNodeId }), { storageLocation: 'cloud', deviceNodeId });
  assert.equal(kept({ storageLocation: 'disk', deviceNodeId }), undefined);
  assert.equal(kept({ storageLocation: 'cloud', deviceNodeId, more: 1 }), undefined);
});

test('an unreadable project is skipped, one of somebody else fails the list', async () => {
  const list = (...projects: object[]) => parseProjectWorkspaceListResponse({ ok: true, cursor: 1, projects }, context);
  const [projects, heard] = await told(() => list(folder, { projectId: 'p' }));
  assert.equal(projects.length, 1);
  assert.deepEqual(
    heard.map(({ code, index, projectId: id, key }) => [code, index, id, key]),
    [
      ['project_workspace_list_key_ignored', null, null, 'cursor'],
      ['project_workspace_list_item_skipped', 1, 'p', null],
    ],
  );
  const foreign = /does not belong to the current VeskBrell/;
  assert.throws(() => list(folder, core.project({ contextId: hex('context', '2') })), foreign);
});

test('the newer facts of a runtime are kept where they read', () => {
  const timings = { claimedAt: core.TIME, packageReadyAt: 'soon', more: 1 };
  const read = parseProjectWorkspaceRuntime(core.runtime({ timings, reused: 'yes', failureDetail: 'x'.repeat(201) }));
  const none = { packageReadyAt: null, sessionReadyAt: null, launchReadyAt: null };
  assert.deepEqual(read.timings, { claimedAt: core.TIME, ...none });
  assert.equal('reused' in read || 'failureDetail' in read, false);
});

test('a preview lies on its renderer', () => {
  const rendererOrigin = 'https://renderer.example';
  const grant =
    (embedUrl: string, origin: unknown = rendererOrigin) =>
    () =>
      parseProjectWorkspaceProxyGrant({ rendererOrigin: origin, openUrl: `${rendererOrigin}/open`, embedUrl });
  assert.equal(grant(`${rendererOrigin}/embed`)().rendererOrigin, rendererOrigin);
  for (const other of [
    '/embed',
    'http://renderer.example/',
    'https://me:pw@renderer.example/',
    'https://renderer.example.com/',
  ]) {
    assert.throws(grant(other), ProjectWorkspacePreviewOriginError, other);
  }
  assert.throws(grant(`${rendererOrigin}/embed`, null), ProjectWorkspacePreviewOriginError);
});

test('a whole project holds what is its own', async () => {
  const read = (changes: Parameters<typeof core.hydrate>[0], truncation?: object) => () => {
    const answer = core.hydrate(changes);
    attachProjectWorkspaceHydrateTruncation(answer, truncation && JSON.stringify(truncation));
    return parseProjectWorkspaceHydrateResponse(answer, context);
  };
  const none = { runId: null, conversationId: null, artifactId: null, artifactVersionId: null };
  const imported = core.version({ source: { ...none, domain: 'local_folder', localImportId: hex('local_import') } });
  const rules = core.version({ source: { ...none, domain: 'veskbrell_rules' } });
  const origin = { kind: 'local_folder', rootLabel: 'garden' };
  const event = (seq: number) => ({ projectId, seq });
  const operation = { projectId, changesetId: 'gone' };
  const cut = { changesets: { returned: 1, total: 9 } };
  const cross = 'Project Workspace hydrate contains cross-workspace facts.';
  const source = 'Project Workspace source binding is inconsistent.';
  const origins = 'Project Workspace local-folder origin is inconsistent.';
  const gaps = 'Project Workspace events are not contiguous and ascending.';
  const rows: [string, () => unknown, string | RegExp | null][] = [
    ['a folder', read({ project: folder, origin, fileVersions: [imported, rules, core.version()] }), null],
    ['without its origin', read({ project: folder }), origins],
    ['an origin too many', read({ origin }), origins],
    ['an import elsewhere', read({ fileVersions: [imported] }), source],
    ['rules anywhere', read({ fileVersions: [rules] }), null],
    ['a file of another project', read({ files: [{ projectId: hex('workspace_project', '2'), fileId: 'f' }] }), cross],
    ['an operation of no change set', read({ operations: [operation] }), cross],
    ['of one that was cut off', read({ operations: [operation] }, cut), null],
    ['a gap', read({ events: [event(1), event(3)] }), gaps],
    ['an event that does not read', read({ events: [event(1), {}, event(3)] }), null],
    ['too many runtimes', read({ runtimeBindings: Array(513).fill(core.runtime()) }), /Unexpected shape/],
  ];
  for (const [name, work, message] of rows) {
    if (message === null) assert.doesNotThrow(work, name);
    else assert.throws(work, message instanceof RegExp ? message : { message }, name);
  }

  const later = core.runtime({ runId: 'run-2', failureDetail: 'It did not start.' });
  const ofLater = core.version({ source: { domain: 'assistant', ...core.ARTIFACT, runId: 'run-2' } });
  const runtimes = (changes: object, truncation?: object) =>
    read({ runtimeBindings: [core.runtime({ reused: true }), later, { projectId }], ...changes }, truncation)()
      .runtimeBindings;
  const [shown, heard] = await told(() => runtimes({}));
  assert.deepEqual(
    shown.map(one => [one.runId, one.reused]),
    [['run-1', true]],
  );
  assert.deepEqual(
    heard.map(one => one.index),
    [2, 1],
  );
  assert.equal(runtimes({ fileVersions: [ofLater] }).length, 2);
  assert.equal(runtimes({}, { fileVersions: { returned: 1, total: 9 } }).length, 2);
});

test('which lists are cut, and the events that follow', () => {
  const fileVersions = { returned: 200, total: 900 };
  const read = (value: unknown) => parseProjectWorkspaceHydrateTruncation(value);
  assert.deepEqual(read(JSON.stringify({ fileVersions, later: fileVersions })), { collections: { fileVersions } });
  for (const other of [
    null,
    '',
    '[]',
    '{}',
    JSON.stringify({ files: { returned: 2, total: 1 } }),
    `{"a":"${' '.repeat(4_096)}"}`,
  ]) {
    assert.equal(read(other), null, JSON.stringify(other));
  }
  const page =
    (afterSeq: number, latestSeq: number, ...seqs: number[]) =>
    () =>
      parseProjectWorkspaceEventPageResponse(
        { ok: true, page: { projectId, afterSeq, latestSeq, events: seqs.map(seq => ({ projectId, seq })) } },
        { projectId },
      );
  assert.doesNotThrow(page(10, 12, 11, 12));
  assert.throws(page(10, 12, 12), /not contiguous/);
  assert.throws(page(10, 9), { message: 'Project Workspace event cursor is inconsistent.' });
});

test('the open project stays open while the list has it', () => {
  const [garden, house] = ['1', '2'].map(digit =>
    parseProjectWorkspaceProjection(core.project({ projectId: hex('workspace_project', digit) })),
  ) as [ReturnType<typeof parseProjectWorkspaceProjection>, ReturnType<typeof parseProjectWorkspaceProjection>];
  const hydrate = { ...parseProjectWorkspaceHydrateResponse(core.hydrate(), context), project: house };
  const open = applyProjectWorkspaceHydrate(
    applyProjectWorkspaceList(createProjectWorkspaceState(), [garden]),
    hydrate,
  );
  assert.deepEqual([open.projects, open.activeProjectId, open.latestEventSeq], [[house, garden], house.projectId, 2]);
  assert.equal(applyProjectWorkspaceList(open, [garden, house]).hydrate, hydrate);
  const without = applyProjectWorkspaceList(open, [garden]);
  assert.deepEqual([without.activeProjectId, without.hydrate, without.latestEventSeq], [garden.projectId, null, 0]);
});
