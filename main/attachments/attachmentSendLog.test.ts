import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AssistantAttachmentPreparationError } from '../../core-adapter/attachments/runPreparation.ts';
import { ShapeError } from '../../shared/reading/pinned.ts';
import { TestClock } from '../../shared/testClock.ts';
import {
  attachmentSendRegisteredLine,
  attachmentSendRejectionLine,
  chatSendFailureLine,
  createSendFailureLogSink,
  logAttachmentSendRegistered,
  realAttachmentCount,
} from './attachmentSendLog.ts';
import { localImageMimeType, mimeTypeFromPath } from './fileMimeTypes.ts';
import { folderChipPaths } from './folderChips.ts';

const identity = { conversationId: 'c', clientMessageId: 'm' };

test('a refusal is told without names or content', () => {
  const facts = { ...identity, attachments: 2, status: 413, code: 'assistant_attachment_too_large' };
  const prefix = '[VeskBrell] chat send refused by attachments: ';
  assert.equal(
    attachmentSendRejectionLine('core', { ...facts, mimeType: 'image/png', kind: 'user_file_attachment' }),
    `${prefix}phase=core_refused stage=core conversation=c message=m attachments=2 chunks=0 status=413 ` +
      'code=assistant_attachment_too_large mime=image/png kind=user_file_attachment',
  );
  const hostile = { conversationId: 'a b', attachments: 1.5, code: 'x'.repeat(121), mimeType: 'png', kind: {} };
  assert.equal(
    attachmentSendRejectionLine('drafts', { ...hostile, chunks: -1, issues: ['empty', 'a\nb', 'too_many'] }),
    `${prefix}phase=prepare stage=drafts chunks=0 issues=empty,too_many`,
  );
});

test('a failure says how far the send came', () => {
  const shape = new ShapeError([
    { code: 'invalid', path: ['attachments', 0, 'mimeType'] },
    { code: 'invalid', path: ['attachments', 0, 'mimeType'] },
    { code: 'invalid', path: ['Meine Datei.pdf'] },
  ]);
  const cases: [object, string][] = [
    [
      { error: new AssistantAttachmentPreparationError(shape, []), status: 500 },
      'phase=parse stage=s conversation=c message=m attachments=0 chunks=0 error=ShapeError status=500 paths=attachments.0.mimeType',
    ],
    [
      { error: new TypeError('/home/me/secret.txt'), status: 503, attachments: 1, chunks: 2, code: 'core_busy' },
      'phase=core_refused stage=s conversation=c message=m attachments=1 chunks=2 error=TypeError status=503 code=core_busy',
    ],
    [{ error: 'text' }, 'phase=prepare stage=s conversation=c message=m attachments=0 chunks=0'],
  ];
  for (const [facts, items] of cases) {
    const line = chatSendFailureLine('s', { ...identity, ...facts });
    assert.equal(line, `[VeskBrell] chat send failed before a run: ${items}`);
  }
  assert.equal(
    attachmentSendRegisteredLine({ ...identity, attachments: 3, newlyRegistered: 2, references: 'x' }),
    'Chat send registered its attachments (conversation=c, message=m, attachments=3, registered=2, references=0, chunks=0).',
  );
  logAttachmentSendRegistered(identity, () => {
    throw new Error('The disk is full.');
  });
});

test('only so many lines a minute are written', () => {
  const clock = new TestClock();
  const lines: string[] = [];
  const write = createSendFailureLogSink({ warn: (module, line) => void lines.push(`${module}: ${line}`) }, clock);
  for (let line = 1; line <= 31; line++) write(`${line}`);
  assert.deepEqual([lines.length, lines.at(-1)], [30, 'ChatSend: 30']);
  clock.set(clock.now() + 60_000);
  write('next');
  assert.deepEqual(lines.slice(30), [
    'ChatSend: Suppressed 1 more chat send failure lines in the last minute.',
    'ChatSend: next',
  ]);
});

test('what a send brings', () => {
  const folder = (rootPath: string) => ({ type: 'folder', rootPath });
  const sent = [{ id: 'a' }, {}, null, folder('/a'), { assistantAttachmentKind: 'user_markdown_attachment' }];
  assert.equal(realAttachmentCount([...sent, { availability: 'unavailable' }]), 2);
  assert.equal(realAttachmentCount(undefined), 0);
  const paths = Array.from({ length: 9 }, (_, at) => `/f${at}`);
  assert.deepEqual(
    folderChipPaths([{ type: 'file', path: '/x' }, folder('a/b'), { type: 'folder', path: 5 }, ...paths.map(folder)]),
    paths.slice(0, 8),
  );
  assert.deepEqual(folderChipPaths({ length: 1 }), []);
});

test('types by extension', () => {
  const cases: [string, string][] = [
    ['/a/REPORT.PDF', 'application/pdf'],
    ['/a/x.tar.gz', 'application/octet-stream'],
    ['/a/.png', 'application/octet-stream'],
    ['/a/x.tsx', 'text/typescript'],
    ['/a/x.jfif', 'image/jpeg'],
  ];
  for (const [path, type] of cases) assert.equal(mimeTypeFromPath(path), type);
  assert.deepEqual(['/x.svg', '/x.pdf'].map(localImageMimeType), ['image/svg+xml', 'application/octet-stream']);
});
