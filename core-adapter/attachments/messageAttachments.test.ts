import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ASSISTANT_ATTACHMENT_V1_LIMITS } from '../../core-contracts/attachments/attachment.ts';
import { buildAssistantRunLocalFolderReferenceText } from './localFolderReferences.ts';
import { buildAssistantMarkdownAttachmentPlan } from './longMarkdown.ts';
import { hydrateAssistantMessageAttachmentPresentations, type ReadMessageAttachment } from './messageAttachments.ts';
import { readAttachment } from './testing/storedAttachment.ts';

const user = (id: string, content: string, ...answers: { attachmentRef: object }[]) => ({
  id,
  role: 'user',
  content,
  ...(answers.length > 0 && { attachments: answers.map(({ attachmentRef }) => attachmentRef) }),
});

test('a conversation shows again what was sent', async () => {
  const long = '长'.repeat(ASSISTANT_ATTACHMENT_V1_LIMITS.markdownDecodedBytes / 2);
  const plan = buildAssistantMarkdownAttachmentPlan(long, 'c');
  const parts = plan.parts.map(({ byteLength: _, ...part }) => readAttachment(part));
  const image = readAttachment({ fileName: 'a.png', mimeType: 'image/png', contentBase64: 'YWJj' });
  const [slow, gone, lost] = ['b', 'c', 'd'].map(name => readAttachment({ fileName: name, contentBase64: 'YWJj' }));
  const held = new Map<string, unknown>([...parts, image].map(one => [one.attachmentRef.attachmentId, one]));
  const codes = new Map([[gone!.attachmentRef.attachmentId, 'assistant_attachment_not_found']]);

  const folders = [{ kind: 'folder', name: 'docs' }] as const;
  const messages = [
    user('1', 'Hi'),
    user('2', buildAssistantRunLocalFolderReferenceText('[User attached 1 Core-managed file.]', folders), image),
    user('3', plan.userText, image, ...parts),
    user('4', plan.userText, ...parts.slice(1), lost!),
    user('5', 'Two', slow!, gone!, image),
    { ...user('6', '[User attached 1 Core-managed file.]', image), role: 'assistant' },
  ];
  let reads = 0;
  const known = new Map<string, ReadMessageAttachment | null>();
  const hydrate = () =>
    hydrateAssistantMessageAttachmentPresentations({
      conversationId: 'c',
      messages,
      known,
      async read({ attachmentId }) {
        reads++;
        const answer = held.get(attachmentId);
        if (answer) return answer;
        throw Object.assign(new Error('No.'), { code: codes.get(attachmentId) });
      },
    });
  const shown = await hydrate();
  assert.equal(reads, 6);
  assert.equal(shown[0], messages[0]);
  const seen = shown.map(({ content, attachments }) => {
    const files = (attachments ?? []) as { name: string; markdownPartIndex?: number; availability?: string }[];
    const names = files.map(({ name, markdownPartIndex = '', availability = '' }) =>
      `${name} ${markdownPartIndex}${availability}`.trim(),
    );
    return [content === long ? 'long' : content, ...names];
  });
  assert.deepEqual(seen, [
    ['Hi'],
    ['', 'a.png', 'docs'],
    ['long', 'a.png', 'message-part-01-of-02.md 1', 'message-part-02-of-02.md 2'],
    [plan.userText, 'message-part-02-of-02.md', 'Uploaded file available'],
    ['Two', 'Uploaded file available', 'Uploaded file unavailable', 'a.png'],
    ['[User attached 1 Core-managed file.]', 'a.png'],
  ]);

  // Only what may still be there is asked for again, and no file's content stays in memory.
  reads = 0;
  assert.deepEqual(await hydrate(), shown);
  assert.equal(reads, 2);
  assert.equal(known.get(image.attachmentRef.attachmentId)?.contentBase64, '');
});
