import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProductContext } from '../core-access/productContext.ts';
import {
  type ClientRequest,
  canonicalCommandBusEditPlanRequest,
  createCommandBusEditingClient,
  type EditPlanRequest,
} from './commandBusEditingClient.ts';
import { readProjectRuleEntries, readProjectRulesPreview, readProjectRulesView } from './projectRulesContract.ts';
import {
  parseProjectWorkspaceArtifactAdoptionResponse,
  projectWorkspaceArtifactAdoptionRequest,
} from './projectWorkspaceArtifactAdoption.ts';
import { createProjectWorkspaceClient } from './projectWorkspaceClient.ts';
import {
  classifyProjectWorkspaceConversationPromotionFailure as classify,
  parseProjectWorkspaceConversationPromotionRequest,
  parseProjectWorkspaceConversationPromotionResponse,
  projectWorkspaceFailureCode,
} from './projectWorkspacePromotion.ts';
import * as core from './testing/coreProjects.ts';

const { context: held, DIGEST, hex, projectId } = core;
const context = { ...held, sessionGeneration: 1 } as ProductContext;
const fileId = hex('workspace_file');

/** Answers every request alike, and tells what was sent. */
function peer(answer: unknown = null) {
  const sent: [path: string, body: unknown, key: string | undefined][] = [];
  const transport = async (path: string, request?: ClientRequest) => {
    sent.push([path, request && JSON.parse(request.body), request?.headers['Idempotency-Key']]);
    return answer;
  };
  return { sent, transport };
}

test('a wish to change files is checked before it leaves', () => {
  const source = { runId: 'r', artifactId: 'a', artifactVersionId: 'v' };
  const patch = { baseContentHash: DIGEST, unifiedDiff: 'x' };
  const seen = { expectedFileId: fileId, expectedFileVersionId: 'v' };
  const run = { runId: 'r', conversationId: 'c' };
  const asked = (operation: object, changes: object = {}) => ({
    intent: ' Tidy up ',
    projectId,
    operations: [{ effect: 'read', relativePath: 'a', ...operation }],
    ...changes,
  });
  const rows: [object, string | null][] = [
    [asked({}), null],
    [asked({ effect: 'patch', patch }), null],
    [asked({ effect: 'create', source }, { source: run }), null],
    [asked({}, { intent: ' ' }), 'Edit intent is invalid.'],
    [asked({}, { intent: '改'.repeat(6_000) }), 'Edit intent is invalid.'],
    [asked({}, { projectId: 'p' }), 'Edit project is invalid.'],
    [asked({}, { source: { ...run, more: 1 } }), 'Edit source binding is invalid.'],
    [asked({}, { operations: [] }), 'Edit operations are invalid.'],
    [asked({}, { operations: Array(2).fill({ effect: 'read', relativePath: 'a' }) }), 'Edit operation is invalid.'],
    [asked({ effect: 'replace', source, expectedFileId: fileId }), 'Expected file identities are paired.'],
    [asked({ effect: 'patch' }), 'Only a patch operation carries a patch spec.'],
    [asked({ source }), 'Only create / replace carry a source, and they must.'],
    [asked({ effect: 'create', source, ...seen }), 'Create cannot assert an existing file.'],
    [asked({ effect: 'replace', source }), 'Replace asserts the current file version.'],
    [asked({ effect: 'create', source: { ...source, more: 1 } }), 'Edit source is invalid.'],
    [
      asked({ effect: 'create', source: { ...source, conversationId: 'd' } }, { source: run }),
      'Edit sources must come from the bound run.',
    ],
  ];
  for (const [input, message] of rows) {
    const work = () => canonicalCommandBusEditPlanRequest(input as EditPlanRequest);
    if (message === null) assert.equal(work().intent, 'Tidy up');
    else assert.throws(work, { message });
  }
});

test('the editing client sends what Core expects, once', async () => {
  const { sent, transport } = peer();
  const client = createCommandBusEditingClient({ transport, context: () => context });
  const input: EditPlanRequest = { intent: 'x', projectId, operations: [{ effect: 'read', relativePath: 'a' }] };
  const command = { commandId: hex('command'), planId: hex('command_plan') } as never;
  const refused: [Promise<unknown>, string][] = [
    [client.fileTree('other'), 'Core project is invalid.'],
    [client.editPlan(input, ''), 'Edit plans require an idempotency key.'],
    [client.editPlan(input, 'a key'), 'Idempotency key is invalid.'],
    [client.restoreCheckpoint({ projectId, checkpointId: 'c' }, ''), 'Checkpoint restore requires an idempotency key.'],
    [client.confirm(command, {} as never), 'Command confirmation no longer matches the immutable Core plan.'],
  ];
  for (const [work, message] of refused) await assert.rejects(work, { message });
  assert.equal(sent.length, 0);
  const asked = [
    client.search(projectId, 'x', 'symbol'),
    client.search(projectId, 'x'),
    client.readFile(projectId, fileId),
    client.hydrate('a/b'),
    client.restoreCheckpoint({ projectId, checkpointId: 'c', expectedHeadCheckpointId: null }, 'key'),
  ];
  for (const [at, work] of asked.entries()) {
    await assert.rejects(work, { message: 'Command Bus response envelope is invalid.' }, `row ${at}`);
  }
  assert.deepEqual(sent, [
    ['/api/commands/search/symbol', { projectId, query: 'x', limit: 50 }, undefined],
    ['/api/commands/search/code', { projectId, query: 'x', limit: 50 }, undefined],
    ['/api/commands/file/read', { projectId, fileId }, undefined],
    ['/api/commands/a%2Fb/hydrate', undefined, undefined],
    ['/api/commands/checkpoint/restore', { projectId, checkpointId: 'c', expectedHeadCheckpointId: null }, 'key'],
  ]);
});

test('the project client acts only where Core offers it', async () => {
  const { sent, transport } = peer({ ok: true, more: 1 });
  const client = createProjectWorkspaceClient({ transport, basePath: '/b' });
  const runtime = core.runtime() as never as Parameters<typeof client.createProxyGrant>[0];
  const { actions, runtimeBindingId } = runtime;
  const other = { ...runtime, actions: { ...actions, proxyGrantUrl: actions.packageDownloadRequestUrl! } };
  const shut = { ...runtime, actions: { ...actions, canOpen: false, canEmbed: false, canDownload: false } };
  const refused: [Promise<unknown>, string][] = [
    [client.createProxyGrant(other), 'Project Workspace runtime action is invalid.'],
    [client.createProxyGrant(shut), 'Project Workspace preview is unavailable.'],
    [client.requestPackageDownload(shut, 'c'), 'Project Workspace package download is unavailable.'],
  ];
  for (const [work, message] of refused) await assert.rejects(work, { message });
  assert.equal(sent.length, 0);
  const asked = [
    client.fileContent(projectId, fileId),
    client.runtimeLogs(projectId, runtimeBindingId),
    client.bindRuntime(projectId, 's'),
    client.createProxyGrant(runtime),
  ];
  for (const [at, work] of asked.entries()) {
    await assert.rejects(work, { message: 'Project Workspace response envelope is invalid.' }, `row ${at}`);
  }
  const under = `/b/${projectId}`;
  assert.deepEqual(
    sent.map(([path, body]) => [path, body]),
    [
      [`${under}/files/${fileId}/content`, undefined],
      [`${under}/runtime-bindings/${runtimeBindingId}/logs?cursor=0&limit=200`, undefined],
      [`${under}/preview-sessions/s/runtime-bindings`, {}],
      [`${under}/runtime-bindings/${runtimeBindingId}/proxy-grants`, { generation: 1, fence: 2, revision: 3 }],
    ],
  );
  const path = `/v1/project-workspaces/${projectId}/runtime-bindings/${runtimeBindingId}/package-download?q=1`;
  const descriptor = { projectId, runtimeBindingId, downloadUrl: path };
  assert.equal(
    client.packageDownloadUrl(descriptor),
    `${under}/runtime-bindings/${runtimeBindingId}/package-download?q=1`,
  );
  assert.throws(() => client.packageDownloadUrl({ ...descriptor, runtimeBindingId: 'x' }), {
    message: 'Project Workspace package download URL is invalid.',
  });
});

test('a conversation becomes the project that was asked for', () => {
  const asked = { title: 'Garden', source: { conversationId: 'chat' }, importMode: 'empty', idempotencyKey: 'k' };
  const rows: [object, string | null][] = [
    [{}, null],
    [{ importMode: null, source: core.ARTIFACT, expectedConversationVersion: 0 }, null],
    [{ more: 1, title: '' }, 'Project promotion request contains unsupported fields.'],
    [{ title: '题'.repeat(171) }, 'Project promotion title is invalid.'],
    [{ importMode: 'all' }, 'Project promotion import mode is invalid.'],
    [
      { source: { conversationId: 'chat', runId: null } },
      'An empty project promotion names only the source conversation.',
    ],
    [
      { importMode: 'primary', source: { ...core.ARTIFACT, conversationId: null } },
      'Project promotion requires the source conversation.',
    ],
    [{ idempotencyKey: '' }, 'Project promotion idempotency key is invalid.'],
    [{ expectedConversationVersion: null }, 'Project promotion expected version is invalid.'],
  ];
  for (const [changes, message] of rows) {
    const work = () => parseProjectWorkspaceConversationPromotionRequest({ ...asked, ...changes });
    if (message === null) assert.doesNotThrow(work);
    else assert.throws(work, { message });
  }
  const empty = core.project({ binding: { ...core.LOCAL_FOLDER, conversationId: 'chat' } });
  const answer =
    (changes: object = {}, conversation: object = {}) =>
    () =>
      parseProjectWorkspaceConversationPromotionResponse(
        {
          ok: true,
          replayed: false,
          project: empty,
          ...changes,
          conversation: { conversationId: 'chat', projectId, version: 2, createdBy: 'x', ...conversation },
        },
        context,
        asked.source,
      );
  assert.equal('createdBy' in answer()().conversation, false);
  assert.throws(answer({}, { projectId: null }), /must bind the conversation/);
  assert.doesNotThrow(answer({ replayed: true }, { projectId: null }));
  assert.throws(answer({}, { conversationId: 'other' }), /does not match the project source/);
  assert.throws(answer({ project: core.project() }, { conversationId: 'chat-1' }), /does not match the promoted/);
  const failure = { code: 'x_y', error: { code: 'rate_limited' } };
  assert.equal(classify(projectWorkspaceFailureCode(failure)), 'retryable');
  assert.equal(
    classify(projectWorkspaceFailureCode({ code: 'assistant_conversation_run_active', error: {} })),
    'run_active',
  );
  assert.deepEqual([classify('toString'), classify(null)], ['unknown', 'retryable']);
});

test('an artifact on its way into a project', () => {
  const adoption = {
    projectId,
    artifactId: 'a',
    artifactVersionId: 'v',
    targetDir: 'generated/a',
    paths: ['generated/a/b.html'],
    status: 'awaiting_confirmation',
    commandId: hex('command'),
    checkpointId: null,
    checkpointOrdinal: null,
    confirmation: {
      commandId: hex('command'),
      planId: hex('command_plan'),
      authorizationVersion: 1,
      confirmationChallenge: DIGEST,
      risk: 'medium',
      changes: [],
    },
  };
  const read =
    (changes: object, more: object = {}) =>
    () =>
      parseProjectWorkspaceArtifactAdoptionResponse({ ok: true, adoption: { ...adoption, ...changes }, ...more });
  assert.deepEqual(read({})(), adoption);
  const { confirmation } = adoption;
  const wrong = [
    ...[{ paths: [] }, { paths: ['a//b'] }, { paths: ['../a'] }, { paths: ['a\tb'] }, { checkpointOrdinal: 0 }],
    ...[{ confirmation: { ...confirmation, risk: 'high' } }, { more: 1 }],
  ];
  for (const changes of wrong)
    assert.throws(
      read(changes),
      { message: 'Project workspace artifact adoption is invalid.' },
      JSON.stringify(changes),
    );
  assert.throws(read({}, { more: 1 }), { message: 'Project workspace artifact adoption response is invalid.' });
  const asked = { artifactId: 'a', artifactVersionId: 'v', more: 1 };
  assert.deepEqual(projectWorkspaceArtifactAdoptionRequest(asked), { artifactId: 'a', artifactVersionId: 'v' });
  assert.throws(() => projectWorkspaceArtifactAdoptionRequest({ ...asked, targetDir: '/a' }), /target directory/);
});

test('the rules of a project, as Core tells them', () => {
  const file = { layer: 'project', kind: 'agents', path: 'AGENTS.md', sha256: DIGEST, truncated: false };
  const view = {
    location: 'cloud',
    files: [
      { ...file, bytes: 1.5 },
      { ...file, path: '' },
    ],
    mirror: { entries: 2 },
  };
  const read = readProjectRulesView({ ok: true, rules: view });
  assert.deepEqual([read?.files, read?.mirrorEntries, read?.skipped], [[{ ...file, bytes: null }], 2, []]);
  assert.equal(readProjectRulesView({ rules: { ...view, location: 'device' } })?.files, null);
  assert.deepEqual(readProjectRulesView({ rules: { location: 'cloud' } })?.files, []);
  assert.equal(readProjectRulesView({ rules: { location: 'moon' } }), null);
  const preview = readProjectRulesPreview({ preview: { location: 'cloud', parts: [{ ...file, text: '' }, file] } });
  assert.deepEqual(preview?.parts, [{ ...file, text: '' }]);
  const entries = [{ text: 'Use tabs.', date: '2026-1-1', sha256: DIGEST }, { text: '' }];
  const told = readProjectRuleEntries({ location: 'cloud', source: 'other', entries });
  assert.deepEqual([told?.source, told?.entries], ['file', [{ text: 'Use tabs.', date: null, sha256: DIGEST }]]);
  // Else a page would say that there are none.
  for (const unread of [undefined, {}])
    assert.equal(readProjectRuleEntries({ location: 'cloud', entries: unread }), null, JSON.stringify(unread));
});
