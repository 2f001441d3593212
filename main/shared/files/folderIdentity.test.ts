import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type FolderIdentity, identityFrom, identityOf, isChosenFolder, isSameFolder } from './folderIdentity.ts';

test('a folder is known again by what it is, on every kind of drive', () => {
  const [EXT4, EXFAT] = [0xef53n, 0x2011bab0n];
  type Facts = [ino: number, born: number, changed: number, drive?: bigint, blocks?: number];
  const of = ([ino, born, changed, type = EXT4, blocks = 1]: Facts) =>
    identityFrom(
      { ino: BigInt(ino), birthtimeNs: BigInt(born), ctimeNs: BigInt(changed) },
      { type, blocks: BigInt(blocks) },
    );
  const rows: [what: string, before: Facts, now: Facts, isSame: boolean][] = [
    ['changed since', [7, 10, 20], [7, 10, 99], true],
    ['new when it was chosen', [7, 10, 10], [7, 10, 20], true],
    ['another one', [7, 10, 20], [8, 10, 20], false],
    ['the first folder of another drive', [2, 10, 20], [2, 11, 20], false],
    ['made anew under its number', [7, 10, 10], [7, 30, 40], false],
    ['no time of birth', [7, 0, 20], [7, 0, 30], true],
    ['the last change told as birth', [7, 20, 20], [7, 30, 30], true],
    ['a birth that is told no more', [7, 10, 20], [7, 0, 20], false],
    ['exFAT, numbered anew', [5, 10, 20, EXFAT], [9, 10, 30, EXFAT], true],
    ['the first folder of exFAT, born when it comes', [1, 10, 20, EXFAT], [1, 50, 60, EXFAT], true],
    ['the first folder of a larger exFAT', [1, 10, 20, EXFAT], [1, 10, 20, EXFAT, 2], false],
    ['the place where exFAT was', [1, 10, 20, EXFAT], [1, 10, 20], false],
  ];
  for (const [what, before, now, isSame] of rows) assert.equal(isSameFolder(of(now), of(before)), isSame, what);
  const large = identityFrom({ ino: 2n ** 63n + 1n, birthtimeNs: 1n, ctimeNs: 2n }, null);
  assert.equal(large.number, '9223372036854775809');
});

test('an older grant takes the identity of a folder that holds something, and of no empty one', t => {
  const root = fs.mkdtempSync(join(tmpdir(), 'identity-'));
  t.after(() => fs.rmSync(root, { recursive: true }));
  const path = join(root, 'notes');
  let known: FolderIdentity | null = null;
  const ask = () => isChosenFolder(path, known, identity => (known = identity));
  assert.equal(ask(), false, 'there is none');
  fs.mkdirSync(path);
  fs.writeFileSync(join(path, '.DS_Store'), '');
  assert.deepEqual([ask(), known], [false, null]);
  fs.writeFileSync(join(path, 'a.md'), '');
  assert.deepEqual([ask(), known], [true, identityOf(path)]);

  fs.renameSync(path, join(root, 'drive'));
  fs.mkdirSync(path);
  assert.equal(ask(), false, 'the drive is gone');
  fs.rmdirSync(path);
  fs.symlinkSync(join(root, 'drive'), path);
  assert.equal(ask(), true, 'by whatever way');
  fs.rmSync(join(root, 'drive', 'a.md'));
  assert.equal(ask(), true, 'the person may empty it');
});
