import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { TestClock } from '../../../shared/testClock.ts';
import type { CoreReads } from '../../shared/core-requests/readBytes.ts';
import { artifactMediaForAppRenderer, readArtifactMedia, readArtifactSource } from './artifactFiles.ts';
import { artifactMediaTypeOf } from './artifactMediaType.ts';
import { readAttachmentPicture } from './attachmentContent.ts';
import {
  readBrowserTaskAttachmentDataUrl,
  readDeviceAttachmentDataUrl,
  readVideoPosterDataUrl,
} from './keptPictures.ts';

const HEX = 'a'.repeat(32);
const PNG = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 0, 0, 0, 0]);
const codeOf = (answer: object) => ('code' in answer ? answer.code : 'read');

const answers = (body: Uint8Array | string, headers: Record<string, string>, status = 200): CoreReads => ({
  baseUrl: 'https://core.test/',
  token: () => 'token',
  fetch: async () => new Response(body as string, { status, headers }),
});
const file = (bytes: Buffer, changes: Record<string, string> = {}) =>
  answers(bytes, {
    'content-type': 'application/octet-stream',
    'content-length': String(bytes.length),
    'content-digest': `sha-256=:${createHash('sha256').update(bytes).digest('base64')}:`,
    ...changes,
  });
const asked = (byteLength: number, more: object = {}) => ({
  artifactId: 'a',
  artifactVersionId: 'v',
  filePath: 'src/main.ts',
  mimeType: 'text/plain',
  byteLength,
  ...more,
});

test('a file of an artifact is shown only when it is the one that was listed', async () => {
  const text = Buffer.from('\ufeffhello');
  const whole = await readArtifactSource(asked(text.length), file(text));
  assert.deepEqual(whole, { success: true, text: '\ufeffhello' });
  const cases: [ReturnType<typeof asked>, CoreReads, string][] = [
    [asked(text.length, { filePath: 'a/../b' }), file(text), 'artifact_source_request_invalid'],
    [asked(text.length, { filePath: 'c:x' }), file(text), 'artifact_source_request_invalid'],
    [asked(text.length, { artifactId: '..' }), file(text), 'artifact_source_request_invalid'],
    [asked(1_000_001), file(text), 'artifact_source_unavailable'],
    [asked(text.length, { mimeType: 'image/png' }), file(text), 'artifact_source_unavailable'],
    [asked(text.length + 1), file(text), 'artifact_source_response_invalid'],
    [asked(text.length), file(text, { 'content-length': `0${text.length}` }), 'artifact_source_response_invalid'],
    [asked(text.length), file(text, { 'content-digest': 'abc' }), 'artifact_source_response_invalid'],
    [
      asked(text.length),
      file(text, { 'content-digest': `sha-256=:${'A'.repeat(43)}=:` }),
      'artifact_source_digest_mismatch',
    ],
    [asked(1), file(Buffer.from([0xff])), 'artifact_source_not_text'],
    [asked(1), answers('{}', {}, 401), 'not_signed_in'],
    [asked(1), answers('{}', {}, 503), 'core_http_503'],
  ];
  for (const [of, core, code] of cases) assert.equal(codeOf(await readArtifactSource(of, core)), code);
});

test('the page gets no sound or film, and a picture only where that is allowed', async () => {
  const picture = await readArtifactMedia(asked(PNG.length), file(PNG));
  assert.equal(codeOf(artifactMediaForAppRenderer(picture, () => false)), 'artifact_media_image_isolated');
  assert.equal(codeOf(artifactMediaForAppRenderer(picture, () => true)), 'read');
  const song = await readArtifactMedia(asked(12), file(Buffer.from('ID3 and more')));
  assert.equal(codeOf(artifactMediaForAppRenderer(song, () => true)), 'artifact_media_av_isolated');
  const types: [string, string | null][] = [
    ['\0\0\0\x20ftypheic', null],
    ['\0\0\0\x20ftypisom', 'video/mp4'],
    ['\0\0\0\x20ftypM4A ', 'audio/mp4'],
    ['RIFF\0\0\0\0WAVE', 'audio/wav'],
    ['<svg xmlns="">', null],
    ['short', null],
  ];
  for (const [bytes, type] of types) assert.equal(artifactMediaTypeOf(Buffer.from(bytes, 'latin1')), type, bytes);
});

test('a picture of a message may take its time, as long as something of it comes', async () => {
  const clock = new TestClock();
  const inPieces = (...pauses: number[]): CoreReads => ({
    baseUrl: 'https://core.test/',
    token: () => 'token',
    clock,
    async fetch(_url, { signal } = {}) {
      let at = 0;
      const body = new ReadableStream({
        async pull(controller) {
          await clock.advance(pauses[at] ?? 0);
          if (signal!.aborted) return controller.error(signal!.reason);
          if (at === pauses.length) return controller.close();
          controller.enqueue(PNG.subarray(4 * at, 4 * ++at));
        },
      });
      return new Response(body, { headers: { 'content-type': 'image/png' } });
    },
  });
  const read = (...pauses: number[]) => readAttachmentPicture(`assistant_attachment_${HEX}`, {}, inPieces(...pauses));
  assert.equal(codeOf(await read(50_000, 50_000, 50_000)), 'read');
  assert.equal(codeOf(await read(0, 60_000, 0)), 'assistant_attachment_late');
});

test('a kept picture is what its sender and its first bytes say', async () => {
  const png = { 'content-type': 'image/png; charset=binary' };
  const task = `browser_task_${HEX}`;
  const screenshot = (core: CoreReads) => readBrowserTaskAttachmentDataUrl(task, ` browser_attachment_${HEX} `, core);
  assert.equal(codeOf(await screenshot(answers(PNG, png))), 'read');
  assert.equal(
    codeOf(await screenshot(answers(PNG, { 'content-type': 'image/jpeg' }))),
    'browser_task_screenshot_invalid',
  );
  const large = Buffer.concat([PNG, Buffer.alloc(2 * 1024 * 1024)]);
  assert.equal(codeOf(await screenshot(answers(large, png))), 'browser_task_screenshot_too_large');
  assert.equal(codeOf(await readBrowserTaskAttachmentDataUrl('x', 'y', answers(PNG, png))), 'browser_task_id_invalid');

  const device = (core: CoreReads) => readDeviceAttachmentDataUrl(`device_attachment_${HEX}`, core);
  const copied = await device(answers('\ufeffcopied', { 'content-type': 'text/plain' }));
  assert.equal('text' in copied && copied.text, 'copied');
  assert.equal(codeOf(await device(answers('<p>', { 'content-type': 'text/html' }))), 'device_attachment_not_image');
  const json = { 'content-type': 'application/json' };
  assert.equal(codeOf(await device(answers('{"error":{"code":"rate limited"}}', json, 429))), 'http_429');
  assert.equal(codeOf(await device(answers('{"error":{"code":"gone"}}', json, 410))), 'gone');
  assert.equal(codeOf(await readVideoPosterDataUrl(`assistant_attachment_${HEX}`, answers(PNG, png))), 'read');
});
