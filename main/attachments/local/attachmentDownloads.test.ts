import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { AttachmentDownloads } from './attachmentDownloads.ts';

test('a download has its name only once it is whole, and never that of another file', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const there = () => readdirSync(folder).sort();
  let body = new TransformStream<Uint8Array, Uint8Array>();
  const downloads = new AttachmentDownloads({
    bffBaseUrl: 'http://core.test',
    userToken: () => 'token',
    scopeHeaders: () => ({}),
    downloadsDir: () => folder,
    sensitivePathReason: () => null,
    showItemInFolder() {},
    revealable: { note() {} } as never,
    fetch: async () => new Response(body.readable),
  });
  /** Resolves in the middle of the file. */
  const begin = async (downloadId: string) => {
    body = new TransformStream();
    const writer = body.writable.getWriter();
    const began = Promise.withResolvers<void>();
    const input = {
      downloadId,
      attachmentId: `assistant_attachment_${'a'.repeat(32)}`,
      conversationId: 'c1',
      name: 'a.txt',
    };
    const outcome = downloads.download(input, () => began.resolve());
    await Promise.race([Promise.all([writer.write(Buffer.from('half')), began.promise]), outcome]);
    return { outcome, writer };
  };

  const cut = await begin('cut');
  assert.match(there().join(), /^\.veskbrell-\w+\.partial$/, 'a process that ends now leaves no empty a.txt');
  downloads.cancel({ downloadId: 'cut' });
  cut.writer.abort(new Error('cancelled')).catch(() => {});
  assert.equal((await cut.outcome).success, false);
  assert.deepEqual(there(), []);

  const whole = await begin('whole');
  writeFileSync(join(folder, 'a.txt'), 'theirs');
  await Promise.all([whole.writer.write(Buffer.from(' and half')), whole.writer.close()]);
  const outcome = await whole.outcome;
  assert.ok(outcome.success, JSON.stringify(outcome));
  assert.equal(outcome.name, 'a (1).txt');
  assert.deepEqual(there(), ['a (1).txt', 'a.txt']);
  assert.deepEqual(
    there().map(name => readFileSync(join(folder, name), 'utf8')),
    ['half and half', 'theirs'],
  );
});
