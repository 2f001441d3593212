import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildAssistantRunLocalFolderReferenceText as build,
  type LocalFolderDraft,
  type LocalFolderReference,
  ASSISTANT_RUN_LOCAL_FOLDER_MARKER as MARKER,
  presentAssistantRunLocalFolderReferences,
  presentLocalFolderReference,
  splitAssistantRunLocalFolderReferenceText as split,
} from './localFolderReferences.ts';

const folder = (of: Partial<LocalFolderDraft>): LocalFolderDraft => ({ id: 'f', type: 'folder', ...of });
const labels = (...drafts: LocalFolderDraft[]) =>
  presentAssistantRunLocalFolderReferences(drafts).map(({ name }) => name);

test('folders are shown once each, by names that tell them apart', () => {
  const cases: [LocalFolderDraft[], string[]][] = [
    [[folder({ name: 'docs', rootPath: '/a/docs' }), folder({ name: 'docs', path: '/a//docs/' })], ['docs']],
    [
      [folder({ name: 'docs', rootPath: '/a/docs' }), folder({ name: 'docs', rootPath: 'C:\\b\\docs' })],
      ['a/docs', 'b/docs'],
    ],
    [
      [folder({ name: 'docs' }), folder({ name: 'docs', type: 'workspace' })],
      ['docs', 'docs (2)'],
    ],
    [[folder({ name: 'docs' }), folder({ name: 'docs' })], ['docs']],
    [
      [folder({ rootPath: '/home/me/notes' }), folder({ name: '\u0000\n' })],
      ['notes', 'folder'],
    ],
    [[folder({ type: 'file' }), folder({ type: 'x', mimeType: 'inode/directory', name: 'd' })], ['d']],
    [[folder({ name: 'a'.repeat(300) })], [`${'a'.repeat(252)}…`]],
    [[folder({ name: '夹'.repeat(100) })], [`${'夹'.repeat(84)}…`]],
  ];
  for (const [drafts, expected] of cases) assert.deepEqual(labels(...drafts), expected, JSON.stringify(drafts));
});

test('what the text says of folders is read back', () => {
  const references: LocalFolderReference[] = [
    { kind: 'folder', name: 'a "quoted" name', entryCount: 0 },
    { kind: 'workspace', name: 'b' },
  ];
  const text = build('Look at these.', references);
  assert.ok(
    text.startsWith(`Look at these.\n\n${MARKER}\n[{"kind":"folder","name":"a \\"quoted\\" name","entryCount":0}`),
  );
  assert.deepEqual(split(text), { text: 'Look at these.', references });
  assert.deepEqual(split(build('', references)), { text: '', references });
  assert.equal(build('x', []), 'x');

  // More than is read back is not written.
  const many = Array.from({ length: 40 }, (_, at): LocalFolderReference => ({ kind: 'folder', name: `f${at}` }));
  assert.deepEqual(split(build('x', many)), { text: 'x', references: many.slice(0, 32) });

  for (const whole of [
    `x\n${MARKER}\n[]`,
    `x\n\n${MARKER}\n[{"kind":"folder","name":"a"},{"kind":"file","name":"b"}]`,
    `x\n\n${MARKER}\n[{"kind":"folder","name":" "}]`,
    `x\n\n${MARKER}\n{}`,
    `x\n\n${MARKER}\n[`,
    `x\n\n${MARKER}`,
  ]) {
    assert.deepEqual(split(whole), { text: whole, references: [] });
  }
});

test('a folder in the window has no content', () => {
  assert.deepEqual(presentLocalFolderReference({ kind: 'workspace', name: 'b', entryCount: 3 }, 'id'), {
    id: 'id',
    name: 'b',
    type: 'workspace',
    mimeType: 'application/x-veskbrell-workspace',
    base64: '',
    size: 0,
    entryCount: 3,
  });
});
