import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import {
  type AssistantMessageAttachmentDetail,
  assistantContentDoneAttachmentCards,
  parseAssistantMessageAnyAttachmentDetail,
  readAssistantMessageAttachmentContent,
  restoreConversationMessageAttachmentDetails,
  withholdContentDoneAttachments,
  withholdConversationMessageAttachmentDetails,
} from './assistantRunMessageAttachments.ts';

const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
const idOf = (at: number) => `assistant_attachment_${at.toString(16).padStart(32, '0')}`;
const bytes = Buffer.from('größe 😀!');
const reference = (at = 1) => ({ attachmentId: idOf(at), contentHash: sha256(bytes) });
const detail = (at = 1) => ({
  ...reference(at),
  kind: 'clipboard_text',
  mimeType: 'text/plain',
  byteLength: bytes.length,
  fileName: 'clipboard.txt',
  readPath: `/v1/chat/attachments/${idOf(at)}`,
  source: { kind: 'desktop_control', stepOrdinal: 1, deviceAttachmentId: `device_attachment_${'b'.repeat(32)}` },
});
const crawl = {
  ...detail(),
  kind: 'web_crawl_page_set',
  mimeType: 'application/json',
  readPath: `/v1/chat/attachments/${idOf(1)}/content`,
  source: {
    kind: 'web_crawl',
    toolCallId: `agent_tool_call_${'c'.repeat(32)}`,
    crawlId: `crawl-${'d'.repeat(16)}`,
    startUrl: 'HTTPS://example.test/',
    pages: { total: 3, fetched: 2, blocked: 1, failed: 0 },
  },
};

test('a detail reads as what it says it is', () => {
  const plain = detail();
  assert.deepEqual(parseAssistantMessageAnyAttachmentDetail({ ...plain, later: 1 }), plain);
  assert.deepEqual(parseAssistantMessageAnyAttachmentDetail(crawl), crawl);
  const read = { ...plain, readState: 'partial', readReason: ' cut ' };
  assert.deepEqual(parseAssistantMessageAnyAttachmentDetail(read), read);
  assert.deepEqual(parseAssistantMessageAnyAttachmentDetail({ ...read, readState: 'some' }), plain);
  assert.deepEqual(parseAssistantMessageAnyAttachmentDetail({ ...read, readReason: 'a\nb' }), {
    ...plain,
    readState: 'partial',
  });
  for (const change of [
    { kind: 'screenshot' },
    { mimeType: 'image/png' },
    { mimeType: 'application/json' },
    { readPath: `${plain.readPath}/content` },
    { source: { ...plain.source, more: 1 } },
    { byteLength: 0 },
    { fileName: '../clipboard.txt' },
    { fileName: '..' },
  ]) {
    assert.equal(parseAssistantMessageAnyAttachmentDetail({ ...plain, ...change }), null, JSON.stringify(change));
  }
  assert.equal(parseAssistantMessageAnyAttachmentDetail({ ...crawl, readPath: plain.readPath }), null);
  assert.equal(parseAssistantMessageAnyAttachmentDetail({ ...crawl, mimeType: 'text/plain' }), null);
});

test('a finished reply keeps each file once, and details only of files that it refers to', () => {
  const event = (payload: object) => ({ type: 'assistant_content_done', payload: { content: '', ...payload } });
  const references = Array.from({ length: 40 }, (_, at) => reference(at === 5 || at === 9 ? 0 : at));
  const many = withholdContentDoneAttachments(event({ attachments: references }));
  assert.deepEqual([many.attachments?.length, many.dropped], [30, 10]);
  assert.deepEqual(many.event, event({}));

  const details = [detail(), detail(), { ...detail(2), contentHash: sha256(Buffer.from('other')) }];
  const kept = withholdContentDoneAttachments(
    event({ attachments: [reference(1), reference(2)], attachmentDetails: details }),
  );
  assert.deepEqual([kept.attachmentDetails, kept.dropped], [[detail()], 2]);
  assert.deepEqual(withholdContentDoneAttachments(event({ attachmentDetails: details })).dropped, 3);
  assert.deepEqual(withholdContentDoneAttachments(event({ attachments: {}, attachmentDetails: details })).dropped, 4);
  const plain = event({});
  assert.equal(withholdContentDoneAttachments(plain).event, plain);

  const [card] = assistantContentDoneAttachmentCards(
    event({ attachments: [reference()], attachmentDetails: [detail()] }),
  );
  assert.deepEqual(
    [card?.name, card?.type, card?.assistantAttachmentKind],
    ['clipboard.txt', 'file', 'assistant_desktop_clipboard'],
  );
});

test('only a reply gets details back', () => {
  const message = (messageId: string, role: string) => ({
    messageId,
    role,
    attachments: [reference(), 'none'],
    attachmentDetails: [detail()],
  });
  const body = { messages: [message('a', 'assistant'), message('u', 'user')] };
  const withheld = withholdConversationMessageAttachmentDetails(body);
  assert.equal(withheld.dropped, 1);
  const restored = restoreConversationMessageAttachmentDetails(withheld.body.messages, withheld.detailsByMessageId);
  assert.deepEqual(restored[0], body.messages[0]);
  assert.equal('attachmentDetails' in restored[1]!, false);
});

test('content is shown once it has proved to be the one that was meant', async () => {
  const text = detail() as AssistantMessageAttachmentDetail;
  const answer = (content: Uint8Array, of: AssistantMessageAttachmentDetail, change: object = {}) => ({
    ok: true,
    attachment: {
      attachmentId: of.attachmentId,
      mimeType: of.mimeType,
      contentHash: of.contentHash,
      byteLength: of.byteLength,
      lifecycle: 'active',
      kind: of.kind === 'screenshot' ? 'assistant_desktop_screenshot' : 'assistant_desktop_clipboard',
      ...change,
    },
    contentBase64: Buffer.from(content).toString('base64'),
  });
  const read = readAssistantMessageAttachmentContent;
  assert.deepEqual(await read(answer(bytes, text), text), { kind: 'text', text: 'größe 😀!' });
  const image = { ...text, kind: 'screenshot', mimeType: 'image/png' } as AssistantMessageAttachmentDetail;
  assert.deepEqual(await read(answer(bytes, image), image), {
    kind: 'image',
    dataUrl: `data:image/png;base64,${bytes.toString('base64')}`,
  });

  const broken = Buffer.from([0xff, 0xfe, 0x41]);
  const ofBroken = { ...text, contentHash: sha256(broken), byteLength: 3 };
  const sent = answer(bytes, text);
  for (const [payload, of] of [
    [answer(bytes, text, { lifecycle: 'tombstoned' }), text],
    [answer(bytes.subarray(1), text), text],
    [answer(Buffer.from(bytes).fill(65, 0, 1), text), text],
    [answer(broken, ofBroken), ofBroken],
    [{ ...sent, contentBase64: sent.contentBase64.replace(/=+$/, '') }, text],
    [{ ...sent, ok: false }, text],
    [null, text],
  ] as const) {
    assert.equal(await read(payload, of), null, JSON.stringify(payload));
  }
});
