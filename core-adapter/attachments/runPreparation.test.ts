import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { ASSISTANT_ATTACHMENT_V1_LIMITS } from '../../core-contracts/attachments/attachment.ts';
import { ShapeError } from '../../shared/reading/pinned.ts';
import { AssistantAttachmentValidationError, type AssistantRunAttachmentDraft } from './attachmentDrafts.ts';
import { ASSISTANT_RUN_LOCAL_FOLDER_MARKER } from './localFolderReferences.ts';
import { buildAssistantMarkdownAttachmentPlan, reconstructAssistantMarkdown } from './longMarkdown.ts';
import {
  AssistantAttachmentPreparationError,
  prepareAssistantRunAttachments,
  type RunAttachmentsInput,
} from './runPreparation.ts';
import { storedAttachment } from './testing/storedAttachment.ts';

const PART = ASSISTANT_ATTACHMENT_V1_LIMITS.markdownDecodedBytes;
const hex = 'a'.repeat(32);
const held = { attachmentId: `assistant_attachment_${hex}`, contentHash: hex + hex };
const text = (id: string): AssistantRunAttachmentDraft => ({
  id,
  name: `${id}.txt`,
  size: 3,
  base64: Buffer.from(id).toString('base64'),
});

function prepare(of: Partial<RunAttachmentsInput>) {
  const keys: string[] = [];
  const prepared = prepareAssistantRunAttachments({
    content: '',
    attachments: [],
    conversationId: 'c',
    clientMessageId: 'm',
    async register(request, key) {
      keys.push(key);
      return storedAttachment(request);
    },
    ...of,
  });
  return { prepared, keys };
}

test('what Core does not have is registered under its place in the list', async () => {
  const folder = { id: 'dir', type: 'folder', name: 'docs', rootPath: '/home/me/docs' } as const;
  const gone = { id: 'x', availability: 'unavailable' };
  const attachments = [text('one'), folder, { ...text('two'), ...held }, gone, text('three')];
  const { prepared, keys } = prepare({ attachments });
  const { userText, displayContent, refs, newlyRegisteredRefs, attachments: shown } = await prepared;
  assert.deepEqual(keys, ['m:attachment:0', 'm:attachment:2']);
  assert.deepEqual([refs.length, refs[1]], [3, held]);
  assert.deepEqual(newlyRegisteredRefs, [refs[0], refs[2]]);
  assert.equal(displayContent, '');
  assert.equal(
    userText,
    `[User attached 3 Core-managed files.]\n\n${ASSISTANT_RUN_LOCAL_FOLDER_MARKER}\n[{"kind":"folder","name":"docs"}]`,
  );
  assert.deepEqual(
    shown.map(({ id, name, type, base64 }) => [id, name, type, base64]),
    [
      [refs[0]?.attachmentId, 'one.txt', 'file', ''],
      ['two', 'two.txt', 'file', ''],
      [refs[2]?.attachmentId, 'three.txt', 'file', ''],
      ['dir', 'docs', 'folder', ''],
    ],
  );
  assert.ok(!JSON.stringify([userText, shown]).includes('/home/me'));
  const one = await prepare({ content: ' ', attachments: [text('one')] }).prepared;
  assert.equal(one.userText, '[User attached 1 Core-managed file.]');
});

test('a folder that the text names already is not named twice', async () => {
  const content = `Hi\n\n${ASSISTANT_RUN_LOCAL_FOLDER_MARKER}\n[{"kind":"folder","name":"docs"},{"kind":"folder","name":"b"}]`;
  const { prepared } = prepare({ content, attachments: [{ id: 'd', type: 'folder', name: 'docs' }] });
  const { userText, displayContent, attachments } = await prepared;
  assert.deepEqual([userText, displayContent], [content, 'Hi']);
  assert.deepEqual(
    attachments.map(({ id }) => id),
    ['d', 'm:folder:1'],
  );
});

test('a long message goes in parts and is the same again', async () => {
  const short = 'x'.repeat(49_152);
  assert.deepEqual(buildAssistantMarkdownAttachmentPlan(short, 'c'), { userText: short, parts: [] });
  // Characters of three bytes never end with a part, and one part begins with what looks like a byte-order mark.
  const long = `${'€'.repeat(Math.floor(PART / 3))}\ufeff${'𝄞'.repeat(PART / 4)}`;
  const { prepared } = prepare({ content: long, attachments: [text('one')] });
  const { userText, displayContent, attachments, refs } = await prepared;
  assert.equal(userText, '[Long Markdown attached in 3 Core-managed parts.]');
  assert.ok(displayContent === long);
  assert.equal(refs.length, 4);
  const places = attachments.map(({ name, markdownPartIndex, markdownPartCount }) => [
    name,
    markdownPartIndex,
    markdownPartCount,
  ]);
  assert.deepEqual(places.slice(1), [
    ['message-part-01-of-03.md', 1, 3],
    ['message-part-02-of-03.md', 2, 3],
    ['message-part-03-of-03.md', 3, 3],
  ]);

  const { parts } = buildAssistantMarkdownAttachmentPlan(long, 'c');
  assert.ok(parts.every(({ byteLength }) => byteLength > PART - 4 || byteLength < 10));
  const reads = parts.map(({ byteLength: _, ...request }) => ({ ...request, ...storedAttachment(request) }));
  assert.ok(reconstructAssistantMarkdown(reads) === long);
  const [one, two, three] = reads as [(typeof reads)[0], (typeof reads)[0], (typeof reads)[0]];
  const typed = { ...two, attachment: { ...two.attachment, mimeType: 'text/plain' } };
  const broken = { ...two, contentBase64: 'gICA' };
  for (const [wrong, message] of [
    [[], /incomplete/],
    [[one, two], /incomplete/],
    [[one, three, two], /order is invalid/],
    [[one, typed, three], /metadata is invalid/],
    [[one, broken, three], /encoded data/],
  ] as const) {
    assert.throws(() => reconstructAssistantMarkdown(wrong), message);
  }
  assert.equal(
    buildAssistantMarkdownAttachmentPlan(`${short}x`, 'c').userText,
    '[Long Markdown attached in 1 Core-managed part.]',
  );
});

test('nothing is registered of a message that cannot go', async () => {
  const files = Array.from({ length: 31 }, (_, at) => text(`f${at}`));
  const cases: [Partial<RunAttachmentsInput>, Parameters<typeof assert.rejects>[1]][] = [
    [{ content: 'x'.repeat(32 * PART + 1) }, /^Error: Long Markdown exceeds the Assistant Run attachment limit\.$/],
    [
      { content: 'x'.repeat(PART + 1), attachments: files },
      /^Error: Assistant Run attachments exceed the canonical limit\.$/,
    ],
    [{ attachments: [text('one'), { id: 'bad', base64: '' }] }, AssistantAttachmentValidationError],
    [{ attachments: [text('one'), { ...text('two'), ...held, contentHash: 'x' }] }, ShapeError],
    [{ attachments: [text('one'), { ...text('two'), assistantAttachmentKind: 'x' }] }, ShapeError],
    [
      { attachments: [{ id: 'u', transport: 'upload', ...held, uploadConversationId: 'other' }] },
      (error: AssistantAttachmentValidationError) => error.issues[0]?.code === 'upload_incomplete',
    ],
  ];
  for (const [of, expected] of cases) {
    const { prepared, keys } = prepare(of);
    await assert.rejects(prepared, expected);
    assert.deepEqual(keys, []);
  }
});

test('after a failure it is known what Core has', async () => {
  const cause = new Error('Core is busy.');
  for (const second of [
    () => Promise.reject(cause),
    // An answer about another conversation is none.
    async (request: object) => storedAttachment({ ...request, conversationId: 'other' }),
  ]) {
    let calls = 0;
    const { prepared } = prepare({
      attachments: [text('one'), text('two'), text('three')],
      register: async request => (++calls === 2 ? second(request) : storedAttachment(request)),
    });
    await assert.rejects(prepared, error => {
      assert.ok(error instanceof AssistantAttachmentPreparationError);
      const contentHash = createHash('sha256').update('one').digest('hex');
      assert.deepEqual([calls, error.newlyRegisteredRefs.map(ref => ref.contentHash)], [2, [contentHash]]);
      return true;
    });
  }
});
