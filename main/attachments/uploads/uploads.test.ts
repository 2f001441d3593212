import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import { startTestFiles } from '../testing/testFiles.ts';
import { probeVideoAttachment } from './videoProbe.ts';

const MB = 1024 * 1024;
const { startUpload, uploadContent, upload: uploadState } = attachmentRoutes;
const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
const codeOf = (outcome: { success: boolean; error?: { code: string; retryable: boolean } }) =>
  outcome.error && [outcome.error.code, outcome.error.retryable];
const puts = (core: Awaited<ReturnType<typeof startTestFiles>>['core']) => core.requests(uploadContent);

test('a large document goes up whole, and the same content again is no second attachment', async t => {
  const { core, upload } = await startTestFiles(t);
  const bytes = randomBytes(5 * MB + 7);
  const first = await upload('chip-1', 'report.pdf', bytes);
  assert.ok(first.outcome.success);
  assert.equal(first.outcome.attachmentRef.contentHash, sha256(bytes));
  assert.equal(first.progress.at(-1)?.sentBytes, bytes.length);
  const again = await upload('chip-1', 'report.pdf', bytes);
  assert.equal(puts(core).length, 1, 'a chip that was tried again sends no byte that Core has');
  const other = await upload('chip-2', 'copy.pdf', bytes);
  for (const { outcome } of [again, other]) {
    assert.ok(outcome.success, JSON.stringify(outcome));
    assert.deepEqual(outcome.attachmentRef, first.outcome.attachmentRef, JSON.stringify(outcome));
  }
});

test('a file that does not fit, or is not what it was, never becomes an attachment', async t => {
  const { core, service, upload, push } = await startTestFiles(t);
  const { uploader } = service;
  const asked = { uploadKey: 'k', conversationId: 'c1', fileName: 'a.pdf', mimeType: '', stream: { size: 5 * MB } };
  const refusals: [string, object, Uint8Array, [string, boolean]][] = [
    ['an empty file', {}, randomBytes(0), ['attachment_file_unreadable', false]],
    ['an unknown type', { fileName: 'a.xyz' }, randomBytes(9), ['assistant_attachment_type_unsupported', false]],
    ['a size over the limit', { stream: { size: 51 * MB } }, randomBytes(9), ['assistant_attachment_too_large', false]],
    ['a file that shrank', { stream: { size: 10 } }, randomBytes(9), ['attachment_file_changed', true]],
    ['a file that grew', { stream: { size: 8 } }, randomBytes(9), ['attachment_file_changed', true]],
    ['a false picture', { mimeType: 'image/png' }, randomBytes(9), ['assistant_attachment_content_invalid', false]],
  ];
  for (const [what, more, bytes, expected] of refusals) {
    const { outcome } = await upload('k', 'a.pdf', bytes, more);
    assert.deepEqual(codeOf(outcome), expected, what);
    assert.deepEqual(await uploader.pushChunk('k', randomBytes(1), true), { ok: false, stop: true });
  }
  const running = uploader.upload(asked, () => {});
  assert.deepEqual(codeOf(await uploader.upload(asked, () => {})), ['assistant_attachment_upload_in_progress', true]);
  assert.ok(uploader.cancel('k'));
  assert.deepEqual(codeOf(await running), ['attachment_upload_cancelled', true]);
  assert.equal(await push('k', randomBytes(9)), false);
  assert.ok(puts(core).every(({ status }) => (status ?? 500) >= 400));
});

test('no file goes up from a strict-local conversation, and none is left over at the end of the session', async t => {
  const { core, service, upload, endSession } = await startTestFiles(t);
  const facts = { conversationId: 'c1', dataPolicyId: 'strict_local', policySource: 'bound_folder' };
  const rest = { notice: 'strict_local', attachmentParsing: 'device', contentToCloudModel: 'no' };
  core.steer(attachmentRoutes.dataHandling, {
    body: { ok: true, ...facts, ...rest, confirmationsRequired: [] },
    when: ({ path }) => path.includes('/c1/'),
  });
  core.steer(attachmentRoutes.dataHandling, { status: 503, times: 1 });
  const unknown = await upload('a', 'a.pdf', randomBytes(5 * MB));
  assert.deepEqual(codeOf(unknown.outcome), ['attachment_upload_network', true]);
  const { outcome } = await upload('a', 'a.pdf', randomBytes(5 * MB));
  assert.deepEqual(codeOf(outcome), ['assistant_attachment_upload_refused_strict_local', false]);
  assert.ok(core.requests(startUpload).length === 0);

  const file = { conversationId: 'c2', fileName: 'a.pdf', mimeType: '', stream: { size: 5 * MB } };
  const running = ['1', '2', '3', '4', '5'].map(uploadKey => service.uploader.upload({ ...file, uploadKey }, () => {}));
  await core.requestTo(startUpload);
  await endSession();
  for (const ended of await Promise.all(running)) {
    assert.deepEqual(codeOf(ended), ['attachment_upload_cancelled', true], JSON.stringify(ended));
  }
  assert.equal(service.uploader.activeCount, 0);
});

test('uploads that are cancelled while they wait leave the places to others', { timeout: 20_000 }, async t => {
  const { service, upload } = await startTestFiles(t);
  const file = { conversationId: 'c1', fileName: 'a.pdf', mimeType: '', stream: { size: 9 } };
  const keys = ['1', '2', '3', '4', '5', '6'];
  const begun = keys.map(uploadKey => service.uploader.upload({ ...file, uploadKey }, () => {}));
  // The last ones wait for the first.
  for (const key of keys.reverse()) assert.ok(service.uploader.cancel(key));
  for (const one of await Promise.all(begun)) assert.deepEqual(codeOf(one), ['attachment_upload_cancelled', true]);
  assert.ok((await upload('next', 'a.pdf', randomBytes(MB))).outcome.success);
});

test('a file of a named agent’s conversation goes up in that agent’s name', async t => {
  const { core, scopes, upload } = await startTestFiles(t);
  const agent = `personal_agent_${'a'.repeat(32)}`;
  assert.ok(scopes.register('c1', agent));
  assert.ok((await upload('a', 'a.pdf', randomBytes(5 * MB))).outcome.success);
  assert.ok((await upload('v', 'film.mp4', randomBytes(MB))).outcome.success);
  const sent = [startUpload, uploadContent].flatMap(route => core.requests(route));
  assert.deepEqual(
    sent.map(({ headers }) => headers['x-vesk-id']),
    Array(4).fill(agent),
  );
});

test('where the line breaks, Core is asked what it has', async t => {
  const { core, upload } = await startTestFiles(t);
  const bytes = randomBytes(5 * MB);
  core.steer(uploadContent, { cutAfterReceived: MB, times: 1 });
  assert.deepEqual(codeOf((await upload('a', 'a.pdf', bytes)).outcome), ['assistant_attachment_upload_aborted', true]);
  const retried = await upload('a', 'a.pdf', bytes);
  assert.ok(retried.outcome.success);

  // Stored, but the answer is lost on its way.
  core.steer(uploadContent, { cutAfterBytes: 1, times: 1 });
  const { outcome } = await upload('b', 'b.pdf', randomBytes(5 * MB));
  assert.ok(outcome.success);
  core.steer(startUpload, {
    status: 413,
    body: { ok: false, code: 'quota_full', message: 'No room is left.' },
    times: 1,
  });
  assert.deepEqual(codeOf((await upload('c', 'c.pdf', bytes)).outcome), ['quota_full', false]);
});

test('a video goes on from where Core’s bytes end', async t => {
  const { core, upload } = await startTestFiles(t);
  const bytes = randomBytes(70 * MB + 3);
  const ranges = () => puts(core).map(({ headers }) => headers['content-range']?.replace(/\/.*/, ''));
  // The first part arrives. The second one breaks off twice: the first time is overcome without anybody.
  core.steer(uploadContent, {
    cutAfterReceived: MB,
    when: ({ headers }) => headers['content-range']?.startsWith('bytes 33554432-') ?? false,
    times: 2,
  });
  const first = await upload('v', 'film.mp4', bytes);
  assert.deepEqual(codeOf(first.outcome), ['assistant_attachment_upload_aborted', true]);
  assert.deepEqual(ranges(), ['bytes 0-33554431']);
  const second = await upload('v', 'film.mp4', bytes);
  assert.ok(second.outcome.success);
  assert.equal(second.outcome.attachmentRef.contentHash, sha256(bytes));
  assert.deepEqual(ranges(), ['bytes 0-33554431', 'bytes 33554432-67108863', 'bytes 67108864-73400322']);
  assert.ok(core.requests(uploadState).length > 0);
});

test('a video is looked into where it lies, and only one that the person gave', async () => {
  const video = {
    attachmentId: `assistant_attachment_${'a'.repeat(32)}`,
    contentHash: 'b'.repeat(64),
    path: '/film.mp4',
  };
  const fails = (code: string) => Promise.reject(Object.assign(new Error('no'), { code }));
  const cases: [object, () => Promise<unknown>, object, string[]][] = [
    [{}, async () => ({ ok: true, stored: true }), { ok: true, stored: true }, ['finished (stored=true)']],
    [{}, async () => ({ ok: true }), { ok: false, code: 'video_probe_answer_invalid' }, ['answered off-contract']],
    [{}, () => fails('runner_busy'), { ok: false, code: 'runner_busy' }, ['not done (runner_busy)']],
    [{}, () => fails('/a path'), { ok: false, code: 'video_probe_failed' }, ['not done (video_probe_failed)']],
    [{}, () => fails('rpc_method_not_found'), { ok: false, code: 'runner_method_unsupported' }, []],
    [{ path: '' }, assert.fail, { ok: false, code: 'attachment_path_not_user_selected' }, []],
  ];
  for (const [more, runnerRequest, outcome, lines] of cases) {
    const logged: string[] = [];
    const deps = { runnerRequest, log: (line: string) => void logged.push(line) };
    assert.deepEqual(await probeVideoAttachment({ ...video, ...more }, deps), outcome);
    assert.deepEqual(
      logged,
      lines.map(line => `Video attachment probe ${line}.`),
    );
  }
});
