import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { libraryFileName } from '../../core-contracts/artifacts/library.ts';
import { recordingLog } from '../../shared/log.ts';
import { TestClock } from '../../shared/testClock.ts';
import type { CoreRequest } from '../device-node/coreRequest.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import { createArtifactLibrary, writeIntoLibrary } from './artifactLibrary.ts';
import { libraryCategoryDirForContentType, nativePackageRelativePath, safeArtifactFileName } from './artifactNames.ts';
import { createDeliveries } from './deliveries.ts';
import { createLandedCopies, PERSISTED_TTL_MS } from './landedCopies.ts';

const root = await fs.realpath(await fs.mkdtemp(join(tmpdir(), 'library-')));
after(() => fs.rm(root, { recursive: true, force: true }));
const sha256 = (text: string, as: 'hex' | 'base64' = 'hex') => createHash('sha256').update(text).digest(as);

function memoryStore() {
  const held = new Map<string, string>();
  return {
    get: (key: string) => (held.has(key) ? JSON.parse(held.get(key)!) : undefined),
    set: (key: string, value: unknown) => void held.set(key, JSON.stringify(value)),
  };
}

test('names and places for what may be called anything', () => {
  const names: [unknown, string][] = [
    ['../a:b', 'a b'],
    [' ..  ', 'VeskBrell artifact'],
    [undefined, 'VeskBrell artifact'],
    ['报告？.pdf', '报告 .pdf'],
    ['x'.repeat(200), 'x'.repeat(160)],
    ['Con.md', '_Con.md'],
    ['Contents.md', 'Contents.md'],
    ['Plan \u202etxt.html', 'Plan txt.html'],
  ];
  for (const [value, name] of names) assert.equal(safeArtifactFileName(value), name);
  for (const path of [
    '',
    '/a',
    'a//b',
    '../a',
    'a/.git/b',
    'a/\u2060.git/b',
    'a\\b',
    'a:b',
    'a\0',
    'a/',
    5,
    '字'.repeat(342),
  ]) {
    assert.equal(nativePackageRelativePath(path), null, String(path));
  }
  assert.equal(nativePackageRelativePath('img/e\u0301.png'), 'img/\u00e9.png');
  assert.equal(nativePackageRelativePath('a/Plan \u202etxt.html'), 'a/Plan txt.html');
  assert.equal(libraryFileName('Plan \u202etxt.html'), 'Plan txt.html');
  for (const name of ['\u202e.hidden', '\u200e', 'a/b', ' a', 5]) assert.equal(libraryFileName(name), null);
  const types = ['text/html; charset=utf-8', 'image/svg+xml', 'application/pdf', 'text/csv'];
  assert.deepEqual(types.map(libraryCategoryDirForContentType), ['Web pages', 'Posters', 'Documents', 'Other']);
});

test('a file lands verified and under a free name, or not at all', async () => {
  const library = join(root, 'new', 'library');
  const file = { categoryDir: 'Documents', fileName: 'report.pdf', leaseId: 'lease/../1', bytes: Buffer.from('text') };
  const write = (change = {}) => writeIntoLibrary(library, { ...file, contentDigest: sha256('text'), ...change });
  assert.deepEqual(await write(), { path: join(library, 'Documents', 'report.pdf'), fileName: 'report.pdf' });
  assert.deepEqual((await Promise.all([write(), write()])).map(({ fileName }) => fileName).sort(), [
    'report (2).pdf',
    'report (3).pdf',
  ]);
  const refused: [object, string][] = [
    [{ contentDigest: sha256('other') }, 'native_artifact_digest_mismatch'],
    [{ categoryDir: '../x' }, 'native_artifact_request_invalid'],
    [{ fileName: '.hidden' }, 'native_artifact_request_invalid'],
  ];
  for (const [change, code] of refused) await assert.rejects(write(change), { code });
  assert.equal((await fs.readdir(join(library, 'Documents'))).length, 3);

  await fs.symlink(root, join(library, 'Other'));
  await assert.rejects(write({ categoryDir: 'Other' }), {
    code: 'native_artifact_write_failed',
    message: 'The library folder is not inside the library root.',
  });
});

test('the person says once where results go, however many land at that moment', async () => {
  const answers = [null, '/other/place'];
  let asked = 0;
  const library = createArtifactLibrary({
    store: memoryStore(),
    documentsDir: '/home/jo/Documents',
    homeDir: '/home/jo',
    async chooseArtifactLibraryRoot({ displayRoot }) {
      assert.equal(displayRoot, '~/Documents/VeskBrell Artifacts');
      return answers[asked++] ?? null;
    },
    showOpenDialog: async () => [],
  });
  await assert.rejects(library.ensureLibraryRoot(), { code: 'native_artifact_save_cancelled' });
  assert.equal(library.libraryRootState().confirmed, false);
  const both = await Promise.all([library.ensureLibraryRoot(), library.ensureLibraryRoot()]);
  assert.deepEqual([both, asked], [['/other/place', '/other/place'], 2]);
  assert.deepEqual(library.libraryRootState(), { root: '/other/place', isDefault: false, confirmed: true });
  assert.equal(await library.chooseLibraryRoot(), null);
});

test('while the drive of the chosen place is gone, no result lands there', async () => {
  const [place, drive] = [join(root, 'disk'), join(root, 'drive')];
  await fs.mkdir(place);
  const library = createArtifactLibrary({
    store: memoryStore(),
    documentsDir: root,
    homeDir: root,
    showOpenDialog: async () => [place],
  });
  await library.chooseLibraryRoot();
  assert.equal(await library.ensureLibraryRoot(), place);
  await fs.rename(place, drive);
  const isGone = { code: 'native_artifact_write_failed', detail: { trouble: 'folder_gone' } };
  await assert.rejects(library.ensureLibraryRoot(), isGone);
  await fs.mkdir(place);
  await assert.rejects(library.ensureLibraryRoot(), isGone);
  await library.chooseLibraryRoot();
  assert.equal(await library.ensureLibraryRoot(), place);
});

test('a saved copy is shown and used only while it is what was saved, for the account that saved it', async () => {
  const clock = new TestClock();
  const log = recordingLog();
  const shown: string[] = [];
  let account: string | null = sha256('me');
  const store = memoryStore();
  const copies = createLandedCopies({
    store,
    log,
    clock,
    showItemInFolder: path => void shown.push(path),
    contextKey: () => account,
  });
  const path = join(root, 'page.html');
  await fs.writeFile(path, '<p>');
  const copy = {
    path,
    digest: sha256('<p>'),
    categoryDir: 'Web pages',
    fileName: 'page.html',
    selfContained: true,
    contextKey: account,
  };
  copies.rememberPersisted('v1', copy);
  copies.rememberSavedCopy('task', copy);
  const bytes = async (max = 3) => (await copies.persistedDeliverableBytes('v1', max))?.toString();

  assert.deepEqual([await bytes(), await bytes(2)], ['<p>', undefined]);
  account = sha256('somebody else');
  assert.equal(await bytes(), undefined);
  account = copy.contextKey;
  await copies.reveal('first', 'task');
  const { outputDigest, destinationEvidenceDigest } = await copies.reveal('reveal', 'task');
  assert.deepEqual([shown, outputDigest, destinationEvidenceDigest.length], [[path, path], copy.digest, 64]);
  await assert.rejects(copies.reveal('reveal', 'none'), { message: 'The saved copy is not on this Mac.' });

  await fs.writeFile(path, '<b>');
  assert.equal(await bytes(), undefined);
  assert.equal(log.lines.length, 1);
  await assert.rejects(copies.reveal('reveal', 'task'), { code: 'native_artifact_saved_copy_changed' });
  await fs.rm(path);
  await assert.rejects(copies.reveal('reveal', 'task'), { code: 'native_artifact_saved_copy_missing' });

  for (let at = 0; at < 510; at++) copies.rememberPersisted(`n${at}`, copy);
  assert.deepEqual(
    [copies.persistedRecord('v1'), copies.persistedRecord('n9'), copies.persistedRecord('n10')?.path],
    [null, null, path],
  );
  clock.set(clock.now() + PERSISTED_TTL_MS);
  copies.rememberPersisted('later', copy);
  assert.equal(copies.persistedRecord('n500'), null);
});

test('grants are kept until they end, and read back with what holds of them', () => {
  const clock = new TestClock();
  const store = memoryStore();
  const copies = createLandedCopies({
    store,
    clock,
    log: recordingLog(),
    showItemInFolder() {},
    contextKey: () => null,
  });
  const grant = {
    fileName: 'a',
    contentDigest: 'd',
    byteLength: 1,
    expiresAt: new Date(clock.now() + 1000).toISOString(),
  };
  copies.rememberGrants(
    new Map([['g1', { ...grant, packageId: 'a'.repeat(24), relativePath: '../x', openAfter: true as const }]]),
  );
  assert.deepEqual(copies.pendingGrant('g1'), { ...grant, openAfter: true });
  clock.set(clock.now() + 1000);
  copies.rememberGrants(new Map([['g2', grant]]));
  assert.deepEqual([copies.pendingGrant('g1'), copies.pendingGrant('g2')?.fileName], [null, 'a']);
  copies.forgetGrants();
  assert.equal(copies.pendingGrant('g2'), null);
});

test('what Core says of deliveries', async () => {
  let answer: () => unknown = () => ({});
  const request = (async () => {
    const data = answer();
    return data instanceof Response
      ? { status: 200, data: null, response: data }
      : { status: 200, data, response: new Response() };
  }) as CoreRequest;
  const log = recordingLog();
  const core = createDeliveries({ request, deviceNodeId: () => 'node', log });
  const refuse =
    (code: string, status: number, detail = {}) =>
    () => {
      throw new NativeArtifactError(code, code, { status, detail });
    };

  const fact = {
    type: 'artifact.delivered',
    artifactVersionId: 'v',
    path: 'p',
    location: 'project_folder',
    category: 'c',
  };
  answer = () => ({ deliveries: [fact, { ...fact, location: 'cloud' }, { ...fact, artifactVersionId: 'w' }, 5] });
  assert.deepEqual(await core.deliveries('a', 'v'), [
    { category: 'c', location: 'project_folder', via: '', path: 'p', selfContained: false, deliveredAt: '' },
  ]);
  answer = refuse('not_found', 404);
  assert.deepEqual(await core.deliveries('a', 'v'), []);
  await assert.rejects(core.deliveries('..', 'v'), { code: 'native_artifact_request_invalid' });

  const version = { artifactId: 'a', artifactVersionId: 'v' };
  const destination = {
    rootKind: 'artifacts_library',
    categoryDir: 'Documents',
    fileName: 'a.pdf',
    onNameTaken: 'rename_file',
  };
  const instruction = { location: 'artifacts_library', deliverable: {}, deviceNodeId: 'node', destination };
  const cases: [() => unknown, object | string][] = [
    [() => ({ instruction }), { instruction, notSelfContainedReason: null }],
    [() => ({}), { instruction: null, notSelfContainedReason: null }],
    [refuse('not_found', 404), { instruction: null, notSelfContainedReason: null }],
    [
      refuse('artifact_deliverable_not_self_contained', 409, { reason: 'Has Capitals' }),
      { instruction: null, notSelfContainedReason: 'artifact_deliverable_not_self_contained' },
    ],
    [() => ({ instruction: null }), 'artifact_deliver_instruction_invalid'],
    [() => ({ instruction: { ...instruction, deviceNodeId: 'other' } }), 'artifact_deliver_instruction_invalid'],
    [refuse('core_unreachable', 0), 'core_unreachable'],
  ];
  for (const [given, expected] of cases) {
    answer = given;
    if (typeof expected === 'string') await assert.rejects(core.deliverInstruction(version), { code: expected });
    else assert.deepEqual(await core.deliverInstruction(version), expected);
  }

  const page =
    (text: string, digestOf = text, type = 'text/html; charset=utf-8') =>
    () =>
      new Response(text, {
        headers: { 'content-type': type, 'content-digest': `sha-256=:${sha256(digestOf, 'base64')}:` },
      });
  const fetched = async (given: () => unknown, max = 3) => {
    answer = given;
    return (await core.fetchSelfContainedDeliverable('a', 'v', max)) !== null;
  };
  assert.deepEqual(
    [
      await fetched(page('<p>')),
      await fetched(page('<p>', 'x')),
      await fetched(page('<p>'), 2),
      await fetched(page('', '')),
      await fetched(page('<p>', '<p>', 'text/plain')),
    ],
    [true, false, false, false, false],
  );
  assert.deepEqual(log.lines, ['warn: Self-contained deliverable unavailable (core_request_failed).']);
});
