import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildLocalWorkspaceBindingRebind,
  buildLocalWorkspaceBindingRegistration,
  buildLocalWorkspaceManifest,
  buildRunnerNodeSettingsUpdate,
  buildRuntimeSpecIssueRequest,
  classifyLocalWorkspaceBindingFailure,
  localWorkspaceBindingPath,
  parseRunnerNodeSettingsResponse,
  parseRuntimeSpecIssueResponse,
  parseWorkspaceBindingListResponse,
} from './localWorkspaceBinding.ts';

const hex = '0a'.repeat(16);
const digest = 'ab'.repeat(32);
const sha256Hex = () => digest;
const file = (path: string, sha256: string | null = digest) => ({ path, size: 2, sha256 });
const manifest = (...files: ReturnType<typeof file>[]) =>
  buildLocalWorkspaceManifest(files, { runnerTruncated: false, sha256Hex });
const fails = (work: () => unknown, code: string, message?: string) =>
  assert.throws(
    work,
    (error: Error & { code: string }) => error.code === code && (!message || error.message === message),
  );

test('a manifest lists the first files and counts all', () => {
  const many = manifest(...Array.from({ length: 2_001 }, (_, at) => file(`f${at}`)));
  assert.deepEqual([many.files.length, many.truncated, many.fileCount, many.totalBytes], [2_000, true, 2_001, 4_002]);
  const unhashed = manifest(file('b'), file('a'), file('c', null));
  assert.deepEqual(
    [unhashed.files.map(({ path }) => path), unhashed.truncated, unhashed.fileCount],
    [['a', 'b'], true, 3],
  );
  for (const path of ['', '/a', 'a/../b', 'a//b', 'C:a', 'a\\b'])
    fails(() => manifest(file(path)), 'workspace_binding_manifest_path_invalid');
  fails(() => manifest(file('a'), file('a')), 'workspace_binding_manifest_invalid', 'A manifest path is listed twice.');
});

test('a registration names the folder and never its place', () => {
  const input = {
    rootId: `local_root_${hex}`,
    generation: 1,
    editStrategy: 'direct',
    rootLabel: '  my \n site ',
    manifest: manifest(file('a')),
  };
  const body = buildLocalWorkspaceBindingRegistration(input);
  assert.deepEqual(
    [body.rootLabel, body.protectedPathsRevision, body.project],
    ['my site', 1, { mode: 'create', title: 'my site' }],
  );
  assert.ok(!('toolchainProfileId' in body));
  const refused: [object, string, string?][] = [
    [{ rootLabel: 'a/b' }, 'workspace_binding_label_invalid', 'The binding label must not be a path.'],
    [{ rootLabel: '\u0007' }, 'workspace_binding_label_invalid', 'The binding needs a root label.'],
    [{ generation: 0 }, 'workspace_binding_generation_invalid'],
    [{ project: { mode: 'attach', projectId: 'p1' } }, 'workspace_binding_project_invalid'],
    [
      { manifest: { ...input.manifest, fileCount: 2 } },
      'workspace_binding_manifest_invalid',
      'An untruncated manifest lists every file.',
    ],
  ];
  for (const [change, code, message] of refused) {
    fails(() => buildLocalWorkspaceBindingRegistration({ ...input, ...change }), code, message);
  }
  assert.deepEqual(buildLocalWorkspaceBindingRebind({ rootId: input.rootId, generation: 2, rootLabel: '' }), {
    rootId: input.rootId,
    generation: 2,
  });
  assert.ok(
    localWorkspaceBindingPath(`workspace_binding_${hex}`, 'revoke').endsWith(`/workspace_binding_${hex}/revoke`),
  );
  fails(() => localWorkspaceBindingPath('../x', 'rebind'), 'workspace_binding_id_invalid');
});

test('only switches that were set reach Core', () => {
  assert.deepEqual(
    buildRunnerNodeSettingsUpdate({ allowRemoteControl: true, other: true, allowRemoteTaskStart: 'yes' }),
    { allowRemoteControl: true },
  );
  fails(
    () => buildRunnerNodeSettingsUpdate({ allowRemoteControl: 1 }),
    'runner_settings_invalid',
    'Change at least one switch.',
  );
  const settings = {
    nodeId: `device_node_${hex}`,
    allowRemoteStatusView: true,
    allowRemoteTaskStart: true,
    allowRemoteDirectoryGrant: false,
    allowRemotePermissionEscalation: true,
    updatedAt: '2026-01-02T03:04:05Z',
  };
  assert.deepEqual(parseRunnerNodeSettingsResponse({ ok: true, settings }), settings);
  fails(
    () => parseRunnerNodeSettingsResponse({ ...settings, allowRemoteControl: 'yes' }),
    'runner_settings_response_invalid',
  );
});

test("Core's bindings are taken exactly, and a bad one costs only itself", () => {
  const binding = {
    bindingId: `workspace_binding_${hex}`,
    projectId: `workspace_project_${hex}`,
    ownerNodeId: `device_node_${hex}`,
    rootId: `local_root_${hex}`,
    generation: 1,
    rootLabel: 'site',
    protectedPathsRevision: 1,
    createdAt: '2026-01-02T03:04:05Z',
    storageLocation: 'device',
    editStrategy: 'direct',
  };
  const manifestDigestOnly = true;
  const listed = parseWorkspaceBindingListResponse({
    bindings: [
      { binding, manifestDigestOnly },
      { binding: { ...binding, path: '/home/me' } },
      { binding, manifest: { fileCount: 2, totalBytes: 3, digest: '?' } },
    ],
  });
  assert.deepEqual(listed, [
    { binding, manifest: null, manifestDigestOnly },
    {
      binding,
      manifest: { digest: null, fileCount: 2, totalBytes: 3, ignoredCount: 0, truncated: false },
      manifestDigestOnly: false,
    },
  ]);
  fails(
    () => parseWorkspaceBindingListResponse({}),
    'workspace_binding_response_invalid',
    'Core returned an invalid binding list.',
  );
});

test('a runtime spec is asked for with what is well formed, and read whole', () => {
  const request = buildRuntimeSpecIssueRequest({
    workspaceBindingId: `workspace_binding_${hex}`,
    bindingGeneration: 1,
    preset: 'project_work',
    networkPolicyId: 'any',
    toolchainProfileId: `toolchain_profile_${hex}`,
  });
  assert.deepEqual(Object.keys(request), ['workspaceBindingId', 'bindingGeneration', 'preset', 'toolchainProfileId']);
  fails(
    () => buildRuntimeSpecIssueRequest({ ...request, preset: 'one_shot_extension' }),
    'runtime_spec_preset_invalid',
  );
  const runtimeSpec = { runtimeSpecId: 's1', toolchainProfileId: `toolchain_profile_${hex}`, network: 'off' };
  const answer = { runtimeSpec, permissionGrant: { permissionGrantId: 'g1', preset: 'project_work' }, issued: true };
  assert.deepEqual(parseRuntimeSpecIssueResponse(answer), {
    runtimeSpec,
    runtimeSpecId: 's1',
    permissionGrantId: 'g1',
    preset: 'project_work',
    issued: true,
  });
});

test('why Core did not take a folder', () => {
  const cases: [string | undefined, number | undefined, string][] = [
    ['workspace_binding_not_found', 404, 'rejected'],
    ['core_http_404', 404, 'unsupported'],
    ['workspace_binding_generation_conflict', 409, 'generation_conflict'],
    ['anything', 426, 'protocol_unsupported'],
    ['device_offline', 409, 'device_unavailable'],
    [undefined, 401, 'not_signed_in'],
    ['core_unreachable', undefined, 'unreachable'],
    [undefined, 500, 'rejected'],
  ];
  for (const [code, status, expected] of cases)
    assert.equal(classifyLocalWorkspaceBindingFailure({ code, status }), expected, JSON.stringify(code));
});
