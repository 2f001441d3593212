import assert from 'node:assert/strict';
import { test } from 'node:test';
import { issuePlace, type Reader, reasons } from '../../shared/reading/read.ts';
import {
  COMMAND_BUS_ACTIONS,
  CommandBusActionPlanOperationV1 as operation,
  CommandBusActionOperationRequestV1 as request,
} from './commandBusActions.ts';
import {
  ProjectWorkspaceBindingV1,
  ProjectWorkspaceHydrateV1,
  ProjectWorkspacePathScopeV1,
  PROJECT_WORKSPACE_PATH_SCOPE as SCOPE,
} from './projectWorkspace.ts';

const id = (prefix: string) => `${prefix}_${'0'.repeat(32)}`;
const time = '2026-01-01T00:00:00Z';
const told = (read: Reader<unknown>, value: unknown) =>
  reasons(read, value).map(issue => [issuePlace(issue), issue.message ?? issue.code].join(': '));

test('a project names its conversation exactly when the assistant made it', () => {
  const binding = { domain: 'assistant', runId: 'r', conversationId: 'c', artifactId: 'a', artifactVersionId: 'v' };
  const { conversationId: _, ...without } = binding;
  const rows: [object, string[]][] = [
    [binding, []],
    [{ ...binding, domain: 'runtime' }, ['conversationId: Domain binding is inconsistent.']],
    [{ ...binding, conversationId: null }, ['conversationId: Domain binding is inconsistent.']],
    [{ ...binding, domain: 'runtime', conversationId: null }, []],
    [without, ['conversationId: missing']],
  ];
  for (const [value, expected] of rows) assert.deepStrictEqual(told(ProjectWorkspaceBindingV1, value), expected);
});

test('a whole project, with the one layout that its sandbox has', () => {
  const pathScope = { scopeId: id('path_scope'), ...SCOPE };
  const changed = { ...pathScope, deniedPaths: SCOPE.deniedPaths.toReversed(), maximumFiles: 4_095 };
  assert.deepStrictEqual(told(ProjectWorkspacePathScopeV1, changed), ['deniedPaths: invalid', 'maximumFiles: invalid']);
  const binding = { domain: 'runtime', runId: 'r', conversationId: null, artifactId: 'a', artifactVersionId: 'v' };
  const projectId = id('workspace_project');
  const project = {
    type: 'project_workspace.v1',
    projectId,
    contextId: id('context'),
    product: 'veskbrell',
    pathScope,
    binding,
    productForm: 'veskbrell_desktop_macos',
    ownerUserId: 'u',
    title: 't',
    lifecycle: 'active',
    latestEventSeq: 0,
    mutationGeneration: 0,
    headCheckpointId: null,
    createdAt: time,
    updatedAt: time,
  };
  const none = { files: [], fileVersions: [], changesets: [], operations: [], reviews: [], checkpoints: [] };
  const hydrate = { project, ...none, previewSessions: [], runtimeBindings: [], events: [] };
  const event = { projectId, seq: 1, addedLater: true };
  assert.deepStrictEqual(told(ProjectWorkspaceHydrateV1, hydrate), []);
  assert.deepStrictEqual(ProjectWorkspaceHydrateV1({ ...hydrate, events: [event] })?.events, [event]);
  assert.equal(ProjectWorkspaceHydrateV1({ ...hydrate, events: Array(201).fill(event) }), undefined);
  assert.equal(ProjectWorkspaceHydrateV1({ ...hydrate, previewSessions: [{ projectId, reused: true }] }), undefined);
});

test('terminal and SSH operations carry exactly the facts that they need', () => {
  const session = { terminalSessionId: 's', terminalGeneration: 1, terminalFence: 1 };
  const rows: [string, object, boolean][] = [
    ['terminal.session.open', {}, true],
    ['terminal.session.open', { sshTargetId: 't' }, false],
    ['ssh.session.open', { sshTargetId: 't' }, true],
    ['ssh.session.open', {}, false],
    ['ssh.session.open', { sshTargetId: 't', terminalSessionId: 's' }, false],
    ['ssh.stdin.write', { ...session, terminalInput: 'ls' }, true],
    ['terminal.resize', { ...session, terminalRows: 1, terminalColumns: undefined }, true],
    ['terminal.signal', session, false],
    ['terminal.close', session, true],
    ['file.read', { fileId: 'f', terminalRows: 1 }, true],
  ];
  const inconsistent = ': Terminal device operation facts are inconsistent.';
  for (const [capability, facts, isFine] of rows) {
    const expected = isFine ? [] : [inconsistent];
    assert.deepStrictEqual(told(request, { action: 'device.execute', capability, ...facts }), expected, capability);
    const args = { capability, ...facts };
    assert.deepStrictEqual(told(operation, { ordinal: 1, action: 'device.execute', args }), expected, capability);
  }
});

test('an action refuses what belongs to another one, and passes what all may share', () => {
  assert.equal(COMMAND_BUS_ACTIONS.length, 15);
  const start = { projectId: id('workspace_project'), checkpointId: id('workspace_checkpoint'), api: 'none' };
  const rows: [object, string[]][] = [
    [{ action: 'preview.start', ...start, operationId: 'o' }, []],
    [{ action: 'preview.start', ...start, decision: 'approve' }, ['decision: unrecognized_keys']],
    [{ action: 'changeset.review', decision: 'approve', summaryCode: 'ok', changesetId: 'c' }, []],
    [{ action: 'changeset.review', decision: 'maybe', summaryCode: 'ok' }, ['decision: invalid']],
    [{ action: 'constructor' }, ['action: invalid']],
    [{}, ['action: missing']],
  ];
  for (const [value, expected] of rows) assert.deepStrictEqual(told(request, value), expected);
  const planned = { ordinal: 2, action: 'preview.stop', args: { runtimeBindingId: 'r' }, effect: 'preview' };
  assert.equal(operation(planned), planned);
});
