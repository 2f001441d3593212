import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseProjectWorkspaceHydrateResponse } from '../../../core-adapter/projects/projectWorkspaceHydrate.ts';
import * as core from '../../../core-adapter/projects/testing/coreProjects.ts';
import { planEndOf, plansOf } from '../core/plans.ts';
import { changesOf, listingOf } from './coreStates.ts';

const { hex, projectId } = core;

test('a folder is made of the paths of its files', () => {
  const file = (relativePath: string, more: object = {}) => ({
    name: '',
    relativePath,
    type: 'file' as const,
    ...more,
  });
  const files = [
    file('b.txt', { size: 2 }),
    file('a/c/d.txt'),
    file('a/10.txt'),
    file('a/9.txt', { omitted: true }),
    file('ab'),
  ];
  const names = (folder: string) =>
    listingOf(files, folder).entries.map(({ path, type, ignored }) => `${path} ${type}${ignored ? ' named' : ''}`);
  assert.deepEqual(names(''), ['a directory', 'ab file', 'b.txt file']);
  assert.deepEqual(names('a'), ['a/c directory', 'a/9.txt file named', 'a/10.txt file']);
  assert.deepEqual(names('x'), []);
});

test('each state tells what it changed, and what waits', () => {
  const entry = (relativePath: string, digit: string) => ({
    relativePath,
    fileId: hex('workspace_file'),
    fileVersionId: hex('workspace_file_version', digit),
    contentDigest: digit.repeat(64),
  });
  const state = (ordinal: number, changesetId: string | null, ...entries: object[]) => {
    return { projectId, checkpointId: hex('workspace_checkpoint', String(ordinal)), ordinal, changesetId, entries };
  };
  const none = { runId: null, conversationId: null, artifactId: null, artifactVersionId: null };
  const source = { ...none, domain: 'local_folder', localImportId: hex('local_import') };
  const set = { projectId, changesetId: 'set', title: 'Plan the spring', commandId: 'c' };
  const whole = parseProjectWorkspaceHydrateResponse(
    core.hydrate({
      project: core.project({ binding: core.LOCAL_FOLDER }),
      fileVersions: ['a', 'd'].map(digit =>
        core.version({ fileVersionId: hex('workspace_file_version', digit), source }),
      ),
      changesets: [set, { ...set, changesetId: 'next', lifecycle: 'awaiting_confirmation' }],
      checkpoints: [
        state(2, 'set', entry('a', 'b'), entry('c', 'c')),
        state(1, null, entry('a', 'a'), entry('b', 'a')),
        state(3, null, entry('c', 'c')),
        // What the import brought is there again, under versions of its own or the ones of then.
        state(4, null, entry('b', 'a'), { ...entry('a', 'a'), fileVersionId: hex('workspace_file_version', 'd') }),
      ],
      origin: { kind: 'local_folder' },
    }),
    core.context,
  );
  const told = changesOf(whole, { fromFolder: 'folder', wentBack: 'back', changed: 'changed' });
  assert.deepEqual(
    told.map(one => [one.title, ...one.files.map(({ path, change }) => `${path} ${change}`)]),
    [
      ['back', 'b added', 'a added', 'c deleted'],
      ['changed', 'a deleted'],
      ['Plan the spring', 'a modified', 'c added', 'b deleted'],
      ['folder', 'a added', 'b added'],
    ],
  );
  assert.deepEqual(plansOf(whole), [{ commandId: 'c', title: 'Plan the spring' }]);
});

test('how a plan ended is in the words of its command', () => {
  const ends = ['awaiting_confirmation', 'succeeded', 'conflicted', 'cancelled', 'declined', 'running', undefined];
  const told = ends.map(lifecycle => planEndOf({ command: { lifecycle } as never }));
  assert.deepEqual(told, ['open', 'applied', 'conflicted', 'left', 'left', 'open', 'open']);
});
