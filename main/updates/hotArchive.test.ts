import assert from 'node:assert/strict';
import { test } from 'node:test';
import { makeReleaseKey, type PageUpdateOptions, signedPages, tarEntry, tarOf } from '../../scripts/releases.ts';
import { readHotTar, verifyHotArchive } from './hotArchive.ts';
import { assertHotCompatibility, verifiedHotManifest } from './hotManifest.ts';
import { compareVersion, contractAccepted } from './versions.ts';

const key = makeReleaseKey();
const page = (text: string) => Buffer.from(text);
const pages = new Map([
  ['index.html', page('<!doctype html>')],
  ['assets/app-1a2b.js', page('x'.repeat(1000))],
]);
const made = (options: Partial<PageUpdateOptions> = {}) => signedPages(pages, { key, ...options });
const accept = async (options: Partial<PageUpdateOptions>) => {
  const { raw, signature, archive } = await made(options);
  return verifyHotArchive(archive, verifiedHotManifest(raw, signature, key.publicKey));
};

test('a signed update gives its files', async () => {
  assert.deepEqual(await accept({}), pages);
});

test('a manifest counts only when it is signed and every field of it fits', async () => {
  const good = await made();
  const { raw, signature } = good;
  const read = (bytes: Buffer, by: Buffer, publicKey = key.publicKey) => verifiedHotManifest(bytes, by, publicKey);
  assert.deepEqual(read(raw, signature), good.manifest);
  assert.throws(() => read(raw, signature.subarray(1)), /^Error: invalid_manifest$/);
  assert.throws(() => read(Buffer.alloc(8193), signature), /^Error: invalid_manifest$/);
  assert.throws(() => read(raw, signature, makeReleaseKey().publicKey), /^Error: invalid_signature$/);
  assert.throws(() => read(Buffer.concat([raw, page(' ')]), signature), /^Error: invalid_signature$/);

  const bad: [Record<string, unknown>, RegExp][] = [
    [{ schema: 2 }, /invalid_manifest/],
    [{ bundle_id: '0'.repeat(64) }, /invalid_manifest/],
    [{ commit: 'a'.repeat(39) }, /invalid_manifest/],
    [{ version: 0 }, /invalid_manifest/],
    [{ size: 64 * 1024 * 1024 + 1 }, /invalid_manifest/],
    [{ createdAt: 'soon' }, /invalid_manifest/],
    [{ minShell: '2.0.0', maxShell: '1.9.9' }, /invalid_manifest/],
    [{ contract: { min: 'c2.50.0', max: 'c3.0.0' } }, /invalid_manifest/],
    [{ minCore: 'newest' }, /invalid_version/],
  ];
  for (const [fields, refusal] of bad) await assert.rejects(accept(fields), refusal, JSON.stringify(fields));
});

test('versions and contracts fit by their numbers, and a newer minor of Core always does', async () => {
  assert.deepEqual(
    [compareVersion('1.10.0', '1.9.9'), compareVersion('c1.2.3', '1.2.3'), compareVersion('0.9.9', '1.0.0')],
    [1, 0, -1],
  );
  const accepted = ['c2.48.0', 'c2.49.7', 'c2.60.0', 'c2.47.9', 'c3.0.0'].map(it => contractAccepted(it, 'c2.48.0'));
  assert.deepEqual(accepted, [true, true, true, false, false]);
  assert.throws(() => contractAccepted('2.48.0', 'c2.48.0'), /invalid_version/);

  const { manifest } = await made({ minShell: '1.0.0', maxShell: '1.2.0', minCore: '1.0.0' });
  const fits = (shell: string, version = '1.0.0', contractVersion = 'c2.900.0') =>
    assertHotCompatibility(manifest, shell, { version, contractVersion });
  fits('1.2.0');
  for (const refused of [['1.2.1'], ['0.9.9'], ['1.1.0', '0.9.0'], ['1.1.0', '1.0.0', 'c2.47.0']] as const)
    assert.throws(() => fits(...(refused as [string])), /hot_update_incompatible/, JSON.stringify(refused));
});

test('an archive counts only as it was signed, and with nothing in it but pages', async () => {
  const { archive, manifest } = await made();
  const altered = Buffer.from(archive);
  altered[20]! ^= 1;
  for (const bytes of [altered, archive.subarray(1)])
    await assert.rejects(verifyHotArchive(bytes, manifest), /archive_digest_mismatch/);
  await assert.rejects(accept({ treeDigest: '0'.repeat(64) }), /tree_digest_mismatch/);

  const index = tarEntry('index.html', page('x'));
  const misread = Buffer.from(index);
  misread[0]! ^= 1;
  const long = `assets/${'folder/'.repeat(20)}a.js`;
  const tars: [Buffer, RegExp | null][] = [
    [tarOf([tarEntry('assets/', page(''), '5'), index, tarEntry(long, page('y'))]), null],
    [tarOf([index, tarEntry('assets/l.js', page(''), '2')]), /unsafe_tar_entry/],
    [tarOf([index, tarEntry('assets/l.js', page(''), '1')]), /unsafe_tar_entry/],
    [tarOf([tarEntry('PaxHeader', page('x'), 'x'), index]), /unsafe_tar_entry/],
    [tarOf([index, index]), /unsafe_tar_entry/],
    [tarOf([index, tarEntry('../main.js', page('x'))]), /unsafe_tar_entry/],
    [tarOf([tarEntry('scripts/', page(''), '5'), index]), /unsafe_tar_path/],
    [tarOf([tarEntry('assets/a.js', page('x'))]), /invalid_tar/],
    [tarOf([misread]), /invalid_tar/],
    [index, /invalid_tar/],
    [Buffer.concat([tarOf([index]), Buffer.alloc(512, 1)]), /invalid_tar/],
    [index.subarray(0, 700), /invalid_tar/],
  ];
  for (const [at, [tar, refusal]] of tars.entries()) {
    if (refusal) assert.throws(() => readHotTar(tar), refusal, `row ${at}`);
    else assert.equal(readHotTar(tar).get(long)?.toString(), 'y');
  }
});
