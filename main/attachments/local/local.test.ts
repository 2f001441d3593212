import assert from 'node:assert/strict';
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import type { FolderFilesAsked } from '../../../window-contract/requests/attachments.ts';
import { onWindows } from '../../shared/files/testing/onWindows.ts';
import { startTestFiles } from '../testing/testFiles.ts';
import { safeDownloadFileName } from './attachmentDownloads.ts';
import { sensitiveLocalPathReason } from './attachmentPathPolicy.ts';
import { filePathFromUrl, parseFilenamesPlist, parsePastedPathText } from './clipboardPaths.ts';
import { FOLDER_PACK_LIMITS } from './folderAttachmentPack.ts';

type Files = Awaited<ReturnType<typeof startTestFiles>>;
function fill(home: string, files: Record<string, string | Buffer>) {
  for (const [path, content] of Object.entries(files)) {
    fs.mkdirSync(dirname(join(home, path)), { recursive: true });
    fs.writeFileSync(join(home, path), content);
  }
}
const page = { sender: { on() {}, isDestroyed: () => false, send() {} } };
const ask = ({ service }: Files) => ({
  choose: () => service.handlers['attachment:chooseFolder'](),
  drop: (path: string) => service.handlers['attachment:droppedFolder'](page, path),
  list: (folder: string) => service.handlers['attachment:folderManifest'](page, folder),
  read: (asked: FolderFilesAsked) => service.handlers['attachment:folderFiles'](page, asked),
  paste: () => service.handlers['attachment:pastedPaths'](page, { maxBytes: 1_000 }),
});
const codeOf = (answer: object) => ('code' in answer ? answer.code : answer);

test('private places are refused under every name', async t => {
  const { home } = await startTestFiles(t);
  fill(home, { '.ssh/id_rsa': '', 'app-data/store.json': '', 'work/notes.txt': '', 'work/.env': '' });
  fill(home, { 'work/server.key': 'key', 'work/Talk.key': Buffer.alloc(70_000), 'work/all.p12': Buffer.alloc(70_000) });
  fs.symlinkSync(join(home, 'work/all.p12'), join(home, 'work/Linked.key'));
  fs.symlinkSync(join(home, '.ssh'), join(home, 'work/keys'));
  fs.symlinkSync('/', join(home, 'work/all'));
  const context = { homeDir: home, appDataDirs: [join(home, 'app-data')] };
  const reasons: [unknown, string | null][] = [
    [join(home, 'work/notes.txt'), null],
    [` ${join(home, 'work')} `, null],
    ['work', 'invalid_path'],
    [`${home}\0`, 'invalid_path'],
    [home, 'too_broad'],
    [dirname(home), 'too_broad'],
    [join(home, 'work/all'), 'too_broad'],
    [join(home, 'work/../.ssh/known_hosts'), 'credential_store'],
    [join(home, 'work/keys/id_rsa'), 'credential_store'],
    [join(home, 'work/.env'), 'credential_file'],
    [join(home, 'work/server.key'), 'credential_file'],
    [join(home, 'work/Linked.key'), 'credential_file'],
    [join(home, 'work/Talk.key'), null],
    [join(home, 'app-data/store.json'), 'app_data'],
    ['/etc/passwd', 'system_location'],
  ];
  for (const [path, reason] of reasons) assert.equal(sensitiveLocalPathReason(path, context), reason, String(path));
  assert.equal(sensitiveLocalPathReason(join(home, '.SSH/x'), { ...context, platform: 'darwin' }), 'credential_store');
});

test('on Windows its own folders are the system’s, and no others', async t => {
  const { sensitiveLocalPathReason: reasonOf } = await onWindows(t)<{
    sensitiveLocalPathReason: typeof sensitiveLocalPathReason;
  }>(join(import.meta.dirname, 'attachmentPathPolicy.ts'));
  const context = { homeDir: 'C:\\Users\\mia' };
  const reasons: Record<string, string | null> = {
    'C:\\dev\\site': null,
    'C:\\usr\\a.txt': null,
    'D:\\lib': null,
    'C:\\Users\\mia\\notes': null,
    'c:\\programdata\\x': 'system_location',
    'C:\\Program Files (x86)\\x': 'system_location',
    'C:\\WINDOWS\\win.ini': 'system_location',
    'C:\\Users\\mia\\AppData\\Roaming\\gnupg\\x': 'credential_store',
    'C:\\': 'too_broad',
  };
  for (const [path, reason] of Object.entries(reasons)) assert.equal(reasonOf(path, context), reason, path);
});

test('a link that takes the place of a folder while it is listed or read leads to nothing', async t => {
  const files = await startTestFiles(t);
  const { choose, list, read, paste } = ask(files);
  const flat = join(files.home, 'flat');
  fill(files.home, { 'flat/plans/deep.txt': 'deep', 'private/deep.txt': 'secret' });
  files.boxes.picked = flat;
  await choose();
  const swap = () => {
    fs.renameSync(join(flat, 'plans'), join(files.home, 'was'));
    fs.symlinkSync('../private', join(flat, 'plans'));
  };
  const { readdir } = fs.promises;
  const listing = t.mock.method(fs.promises, 'readdir', async (path: string, ...more: []) => {
    const listed = await readdir(path, ...more);
    if (!fs.existsSync(join(files.home, 'was'))) swap();
    return listed;
  });
  const listed = await list(flat);
  assert.deepEqual(listed.success && [listed.entries, listed.skipped], [
    [],
    [{ relativePath: 'plans', reason: 'unreadable' }],
  ]);
  listing.mock.restore();
  const swapBack = () => {
    fs.rmSync(join(flat, 'plans'));
    fs.renameSync(join(files.home, 'was'), join(flat, 'plans'));
  };
  swapBack();
  const { realpathSync } = fs;
  const finding = t.mock.method(realpathSync, 'native', (path: string) => {
    const real = realpathSync(path);
    if (path.endsWith('deep.txt')) swap();
    return real;
  });
  const answer = await read({ folder: flat, relativePaths: ['plans/deep.txt'], maxFileBytes: 1_000 });
  assert.deepEqual(answer, {
    success: true,
    files: [],
    refused: [{ relativePath: 'plans/deep.txt', reason: 'unreadable' }],
  });
  finding.mock.restore();
  swapBack();
  const { stat } = fs.promises;
  t.mock.method(fs.promises, 'stat', (path: string, ...more: []) => {
    if (path.endsWith('deep.txt')) swap();
    return stat(path, ...more);
  });
  files.boxes.copied = join(flat, 'plans/deep.txt');
  const pasted = await paste();
  assert.deepEqual(pasted, { success: true, items: [], refused: [{ name: 'deep.txt', code: 'unreadable' }] });
});

test('only a folder that was shown is listed, and nothing outside it is read', async t => {
  const files = await startTestFiles(t);
  const { home, boxes, endSession } = files;
  const { choose, drop, list, read, paste } = ask(files);
  fill(home, {
    'flat/b.txt': 'b',
    'flat/a.txt': 'a',
    'flat/plans/deep.txt': 'deep',
    'flat/node_modules/x.js': 'x',
    'flat/.git/config': 'x',
    'flat/big.txt': Buffer.alloc(2_000),
    'secret.txt': 'secret',
  });
  const flat = join(home, 'flat');
  fs.symlinkSync(join(home, 'secret.txt'), join(flat, 'link.txt'));
  assert.equal(codeOf(await list(flat)), 'folder_not_granted');
  boxes.picked = home;
  assert.equal(codeOf(await choose()), 'too_broad');
  boxes.picked = flat;
  assert.ok((await choose()).success);
  const listed = await list(flat);
  assert.ok(listed.success);
  assert.deepEqual(
    listed.entries.map(one => one.relativePath),
    ['a.txt', 'b.txt', 'big.txt', 'plans/deep.txt'],
  );
  assert.deepEqual(new Set(listed.skipped.map(one => one.reason)), new Set(['symlink', 'hidden', 'dependency_folder']));

  const wanted = [
    'plans/deep.txt',
    'big.txt',
    '../secret.txt',
    'link.txt',
    '/etc/passwd',
    'plans//deep.txt',
    'gone.txt',
  ];
  const answer = await read({ folder: flat, relativePaths: wanted, maxFileBytes: 1_000 });
  assert.ok(answer.success);
  assert.deepEqual(
    answer.files.map(one => Buffer.from(one.bytes).toString()),
    ['deep'],
  );
  assert.deepEqual(
    answer.refused.map(one => one.reason),
    ['too_large', ...Array(5).fill('invalid')],
  );
  const tree = await files.service.handlers['attachment:projectTree'](page, flat);
  assert.ok(tree.success);
  assert.deepEqual(
    tree.entries.map(({ name, skipped, children }) => [name, skipped ?? children?.length]),
    [
      ...[
        ['.git', true],
        ['node_modules', true],
        ['plans', 1],
      ],
      ...['a.txt', 'b.txt', 'big.txt', 'link.txt'].map(name => [name, undefined]),
    ],
  );
  await endSession();
  assert.equal(codeOf(await list(flat)), 'folder_not_granted', 'not for the next account');
  boxes.answer = 'cancelled';
  assert.equal(codeOf(await drop(flat)), 'cancelled');
  boxes.answer = 'confirmed';
  assert.ok((await drop(flat)).success);

  // Somebody else is there before it was looked at.
  boxes.copied = flat;
  for (const show of [() => drop(flat), choose, paste]) {
    const shown = show();
    await endSession();
    await shown;
    assert.equal(codeOf(await list(flat)), 'folder_not_granted');
  }
  const leave = () => {
    void endSession();
    return 'confirmed';
  };
  Object.defineProperty(boxes, 'answer', { get: leave, configurable: true });
  assert.equal(codeOf(await drop(flat)), 'cancelled');
  Object.defineProperty(boxes, 'answer', { value: 'confirmed' });
  assert.ok((await drop(flat)).success);

  fill(
    flat,
    Object.fromEntries(Array.from({ length: FOLDER_PACK_LIMITS.maxListed }, (_, at) => [`many/${at}.txt`, ''])),
  );
  const many = await list(flat);
  assert.ok(many.success && many.truncated);
  assert.equal(many.entries.length + many.skipped.length, FOLDER_PACK_LIMITS.maxListed);
});

test('a paste takes the files that the clipboard names, once, and only the person’s own', async t => {
  const files = await startTestFiles(t);
  const { home, boxes } = files;
  const { paste } = ask(files);
  fill(home, { 'work/a b.txt': 'text', 'work/big.txt': Buffer.alloc(2_000), '.ssh/id_rsa': 'key' });
  boxes.copied = `"${join(home, 'work/a b.txt')}"\n${join(home, 'work/big.txt')}\n${join(home, '.ssh/id_rsa')}\n/etc/passwd`;
  boxes.hasPasted = false;
  assert.equal(codeOf(await paste()), 'paste_gesture_required');
  boxes.hasPasted = true;
  const answer = await paste();
  assert.ok(answer.success);
  assert.deepEqual(
    answer.items.map(item => item.kind === 'file' && [item.name, item.bytes?.length, item.tooLarge]),
    [
      ['a b.txt', 4, undefined],
      ['big.txt', undefined, true],
    ],
  );
  assert.deepEqual(answer.refused, [
    { name: 'id_rsa', code: 'attachment_path_sensitive' },
    { name: 'passwd', code: 'attachment_path_outside' },
  ]);
  boxes.copied = `Look at ${join(home, 'work/a b.txt')}`;
  assert.equal(codeOf(await paste()), 'pasted_paths_none');
});

test('documents are pasted from their project without a proof, by their names too, and from nowhere else', async t => {
  const { home, boxes, service } = await startTestFiles(t);
  fill(home, { 'taxes/2025.txt': '', 'taxes/a/twice.txt': '', 'taxes/b/twice.txt': '', 'taxes/.old/gone.txt': '' });
  fill(home, { 'Lease.txt': '' });
  fs.symlinkSync(join(home, 'Lease.txt'), join(home, 'taxes/link.txt'));
  const projectRoot = fs.realpathSync(join(home, 'taxes'));
  const paste = async (copied: string, root: string | null = projectRoot, pagePaths: string[] = []) => {
    boxes.copied = copied;
    const answer = await service.pastedDocuments({ pagePaths, projectRoot: root });
    return answer.success ? [answer.paths.length, ...answer.refused.map(({ code }) => code)] : answer.code;
  };
  boxes.hasPasted = false;
  assert.deepEqual(await paste(join(home, 'taxes/2025.txt')), [1]);
  assert.deepEqual(await paste('2025.txt'), [1]);
  assert.deepEqual(await paste('', projectRoot, [join(home, 'taxes/a')]), [0, 'device_local_format_unsupported']);
  for (const outside of ['Lease.txt', 'taxes/link.txt']) {
    assert.deepEqual(await paste(join(home, outside)), [0, 'attachment_path_outside_project'], outside);
  }
  for (const names of ['twice.txt', 'gone.txt', '2025.txt\nmissing.txt', '../Lease.txt']) {
    assert.equal(await paste(names), 'pasted_paths_none', names);
  }
  assert.equal(await paste(join(home, 'Lease.txt'), null), 'paste_gesture_required');
  boxes.hasPasted = true;
  assert.deepEqual(await paste(join(home, 'Lease.txt'), null), [1]);
});

test('paths are told from texts that merely hold one', () => {
  const texts: [string, string[]][] = [
    ['/a/b\n\n /c ', ['/a/b', '/c']],
    ['/a/with\\ blank.txt', ['/a/with blank.txt']],
    ['/a/back\\slash', ['/a/back\\slash']],
    ['//server/share', []],
    ['see /a/b', []],
    [Array.from({ length: 17 }, (_, at) => `/${at}`).join('\n'), []],
    ['file://localhost/a%20b/', ['/a b']],
    ['file://elsewhere/a', []],
  ];
  for (const [text, paths] of texts) assert.deepEqual(parsePastedPathText(text), paths, text);
  assert.equal(filePathFromUrl('file:///'), '/');
  assert.deepEqual(parseFilenamesPlist('<string>/a &amp; b</string><string>no</string><string>/&#x41;</string>'), [
    '/a & b',
    '/A',
  ]);
});

test('a download never replaces a file, leaves none half written, and is all that can be shown', async t => {
  const files = await startTestFiles(t);
  const { core, home, service, shown, upload } = files;
  const bytes = Buffer.alloc(5 * 1024 * 1024, 'a');
  const { outcome } = await upload('a', 'Report.pdf', bytes);
  assert.ok(outcome.success);
  fill(home, { 'Report.pdf': 'mine' });
  const { attachmentId } = outcome.attachmentRef;
  const asked = { downloadId: 'd', attachmentId, conversationId: 'c1', name: '../Report.pdf' };
  const download = () => service.handlers['attachment:download'](page, asked);
  const reveal = (path: string) => service.handlers['attachment:reveal'](page, { path });
  const got = await download();
  assert.ok(got.success);
  assert.equal(got.name, 'Report (1).pdf');
  assert.ok(bytes.equals(fs.readFileSync(got.path)));
  assert.equal(fs.readFileSync(join(home, 'Report.pdf'), 'utf8'), 'mine');
  assert.ok((await reveal(got.path)).success);
  assert.equal(codeOf(await reveal(join(home, 'Report.pdf'))), 'attachment_reveal_not_known');
  assert.equal(codeOf(await reveal(`file://${got.path}`)), 'attachment_reveal_path_invalid');
  assert.equal(shown.length, 1);

  const { attachmentRoutes } = await import('../../../core-contracts/attachments/routes.ts');
  core.steer(attachmentRoutes.content, { cutAfterBytes: 1_000_000, times: 1 });
  const before = fs.readdirSync(home).length;
  assert.equal((await download()).success, false);
  assert.equal(fs.readdirSync(home).length, before);
});

test('names from elsewhere become plain names of files', () => {
  const names: [unknown, string][] = [
    ['a/b\\c.txt', 'c.txt'],
    ['..', 'attachment'],
    ['.bashrc', 'bashrc'],
    ['cod\u202etxt.exe', 'codtxt.exe'],
    ['a:b?.pdf ', 'a_b_.pdf'],
    [7, 'attachment'],
  ];
  for (const [raw, name] of names) assert.equal(safeDownloadFileName(raw), name);
  const long = safeDownloadFileName(`${'猫'.repeat(200)}.pdf`);
  assert.ok(long.endsWith('猫.pdf') && Buffer.byteLength(long) <= 240);
});
