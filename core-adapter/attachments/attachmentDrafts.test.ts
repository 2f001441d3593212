import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  AssistantAttachmentValidationError,
  type AssistantRunAttachmentDraft,
  DEFAULT_ATTACHMENT_DRAFT_LIMITS,
  fitAssistantAttachmentFileName,
  uploadIsStale,
  validateAssistantRunAttachmentDrafts,
} from './attachmentDrafts.ts';
import { assistantRunUploadMimeType } from './inlineMimeType.ts';

const base64 = (content: string | Uint8Array) => Buffer.from(content as string).toString('base64');

test('the type that a file travels as', () => {
  const docx = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';
  const cases: [name: string, declared: string, content: string | Uint8Array, type: string | null][] = [
    ['a', ' Image/JPG; q=1', '', 'image/jpeg'],
    ['a.md', 'application/octet-stream', '', 'text/plain'],
    ['a.svg', 'image/svg+xml', '', 'text/plain'],
    ['a.ts', 'video/mp2t', '', 'text/plain'],
    ['a.DOCX', '', '', docx],
    ['a.png', 'image/gif', '', null],
    ['a.docx', 'application/zip', '', null],
    ['README', '', 'größe\n', 'text/plain'],
    ['README', 'application/x-unknown', 'text', null],
    ['core', '', new Uint8Array([0x7f, 0x45, 0, 1]), null],
    ['latin', '', new Uint8Array([0xe4, 0x20]), null],
    ['empty', '', '', null],
  ];
  for (const [name, mimeType, content, type] of cases) {
    assert.equal(assistantRunUploadMimeType({ name, mimeType, base64: base64(content) }), type, `${name} ${mimeType}`);
  }
});

test('file names are made fit for Core', () => {
  const cases: [string, string][] = [
    ['Bericht.pdf', 'Bericht.pdf'],
    ['a/b\\c\n.txt', 'a_b_c_.txt'],
    ['///', '___'],
    [' .. ', 'attachment'],
    ['', 'attachment'],
    [`${'a'.repeat(296)}.PDF`, `${'a'.repeat(248)}….PDF`],
    [`${'𝄞'.repeat(80)}.pdf`, `${'𝄞'.repeat(62)}….pdf`],
    [`${'a'.repeat(240)}.${'b'.repeat(17)}`, `${'a'.repeat(240)}.${'b'.repeat(11)}…`],
    [`a${' '.repeat(300)}b.pdf`, 'a….pdf'],
  ];
  for (const [name, fitted] of cases) {
    assert.equal(fitAssistantAttachmentFileName(name), fitted, JSON.stringify(name));
    assert.ok(Buffer.byteLength(fitted) <= 255, fitted);
  }
});

test('an upload is stale ten minutes before Core drops it', () => {
  const upload = { id: 'a', transport: 'upload', uploadCompletedAt: 1_000, uploadTtlSeconds: 3_600 } as const;
  assert.deepEqual(
    [3_000_999, 3_001_000].map(now => uploadIsStale(upload, now)),
    [false, true],
  );
  assert.equal(uploadIsStale({ ...upload, uploadTtlSeconds: 0 }, 1e15), false);
});

test('each draft has at most its first issue', () => {
  const now = 1e12;
  const text = { name: 'a.txt', base64: base64('abc') };
  const held = { attachmentId: 'a', contentHash: 'h' };
  const uploaded = { transport: 'upload', ...held, uploadCompletedAt: now, uploadTtlSeconds: 3_600 } as const;
  const cases: [Partial<AssistantRunAttachmentDraft>, string | undefined][] = [
    [text, undefined],
    [{ ...text, base64: '' }, 'empty'],
    [{ ...text, base64: '', size: 10 }, 'unreadable'],
    [{ ...text, base64: 'abc' }, 'unreadable'],
    [{ ...text, base64: 'ab-_' }, 'unreadable'],
    [{ ...text, base64: 'YWJj\n' }, 'unreadable'],
    [{ ...text, base64: base64('abcdef') }, 'too_large'],
    [{ ...text, name: 'a.gif', mimeType: 'image/gif' }, 'unsupported_type'],
    [{ ...text, size: 101 }, 'total_too_large'],
    [{ ...held, size: 1 }, undefined],
    [{ transport: 'upload' }, 'upload_incomplete'],
    [uploaded, undefined],
    [{ ...uploaded, uploadCompletedAt: now - 50 * 60_000 }, 'upload_stale'],
    [{ ...uploaded, uploadConversationId: 'c2' }, 'upload_incomplete'],
    [{ ...uploaded, uploadConversationId: 'c1' }, undefined],
    [{ ...held, size: 2 ** 31, assistantAttachmentKind: 'user_video_attachment' }, undefined],
    [{ base64: '', availability: 'unavailable' }, undefined],
    [{ base64: '', type: 'folder' }, undefined],
    [{ base64: '', assistantAttachmentKind: 'user_markdown_attachment' }, undefined],
  ];
  const { inline, perMessage } = DEFAULT_ATTACHMENT_DRAFT_LIMITS;
  const limits = { inline: { ...inline, fileMaxBytes: 5 }, perMessage: { ...perMessage, maxTotalBytes: 100 } };
  for (const [of, code] of cases) {
    const issues = validateAssistantRunAttachmentDrafts([{ id: 'd', ...of }], limits, { now, conversationId: 'c1' });
    assert.deepEqual(issues, code ? [{ id: 'd', name: of.name ?? '', code }] : [], JSON.stringify(of));
  }
  const pending = { id: 'd', transport: 'upload' } as const;
  assert.deepEqual(validateAssistantRunAttachmentDrafts([pending], limits, { allowPendingUploads: true }), []);
});

test('a message has room for so many files and bytes', () => {
  const file = (id: number, size = 1) => ({ id: `${id}`, name: `${id}`, size, attachmentId: 'a', contentHash: 'h' });
  const { inline, perMessage } = DEFAULT_ATTACHMENT_DRAFT_LIMITS;
  const codes = (sizes: number[], of: Partial<typeof perMessage>) =>
    validateAssistantRunAttachmentDrafts([{ id: 'x', type: 'folder' }, ...sizes.map((size, at) => file(at, size))], {
      inline,
      perMessage: { ...perMessage, ...of },
    }).map(({ id, code }) => `${id} ${code}`);
  assert.deepEqual(codes([1, 1, 1], { maxFiles: 2 }), ['2 too_many']);
  assert.deepEqual(codes(Array(33).fill(1), { maxFiles: 1_000 }), ['32 too_many']);
  // What does not fit leaves room for a smaller one.
  assert.deepEqual(codes([6, 5, 4], { maxTotalBytes: 10 }), ['1 total_too_large']);
});

test('all that is wrong is said at once', () => {
  const error = new AssistantAttachmentValidationError([
    { id: '1', name: 'a.txt', code: 'empty' },
    { id: '2', name: 'b.txt', code: 'upload_stale' },
  ]);
  assert.equal(
    error.message,
    '"a.txt" cannot be attached: the file is empty. "b.txt" cannot be attached: its upload has expired; add it again.',
  );
  assert.equal(error.code, 'assistant_attachment_invalid');
});
