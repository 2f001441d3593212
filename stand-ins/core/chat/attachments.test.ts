import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../../core-contracts/headers.ts';
import { createLocalCore } from '../localCore.ts';
import { createTestDesktop } from '../testDesktop.ts';

test('a file that is too large for a message comes by itself', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const { content, get, startUpload, upload, uploadContent } = attachmentRoutes;
  const file = { fileName: 'a.txt', mimeType: 'text/plain', kind: 'user_file_attachment', byteLength: 8 };
  const body = { conversationId: 'conversation-1', ...file };
  const open = (key: string, body: object) =>
    desktop.ask(startUpload, startUpload.path(), { headers: { [IDEMPOTENCY_KEY_HEADER]: key }, body });
  const { uploadId, state } = (await open('a', body)).body.upload;
  assert.equal((await open('a', body)).body.upload.uploadId, uploadId);
  assert.equal(state, 'receiving');

  const put = (text: string) => desktop.ask(uploadContent, uploadContent.path({ uploadId }), { body: text });
  assert.equal((await put('short')).body.error.code, 'attachment_upload_length_mismatch');
  const { attachmentRef } = (await put('größer')).body;
  assert.deepEqual((await put('größer')).body.attachmentRef, attachmentRef);
  assert.deepEqual((await desktop.ask(upload, upload.path({ uploadId }))).body.upload.attachmentRef, attachmentRef);
  const { attachmentId } = attachmentRef;
  assert.equal(
    (await desktop.ask(get, get.path({ attachmentId }))).body.error.code,
    'assistant_attachment_content_only',
  );
  assert.equal((await desktop.ask(content, content.path({ attachmentId }))).body, 'größer');

  assert.equal((await open('b', { ...body, mimeType: 'model/obj' })).status, 400);
});
