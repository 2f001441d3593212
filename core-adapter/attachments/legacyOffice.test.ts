import assert from 'node:assert/strict';
import { test } from 'node:test';
import { convertibleAttachmentMimeTypeFor, isConvertibleAttachmentMimeType } from './convertibleTypes.ts';
import { legacyOfficeMimeMatches, legacyOfficeMimeTypeFor, sniffLegacyOffice } from './legacyOffice.ts';
import { compound, END } from './testing/compoundFile.ts';

test('which conversion a file needs', () => {
  const xlsb = 'application/vnd.ms-excel.sheet.binary.macroEnabled.12';
  const cases: [name: string, declared: string, type: string | null][] = [
    ['a.tar.gz', 'application/zip', null],
    ['a.TAR.GZ', '', 'application/gzip'],
    ['a.tar.xz', '', 'application/x-xz'],
    ['a.woff2', 'font/woff2; x', 'font/woff2'],
    ['a', 'application/epub+zip', 'application/epub+zip'],
    ['a.bin', 'application/epub+zip', 'application/epub+zip'],
    ['.zip', '', null],
    ['dir.zip/a', '', null],
    ['a.gif', 'image/png', null],
    ['a.xlsb', xlsb, xlsb],
    ['a.constructor', '', null],
  ];
  for (const [name, mimeType, type] of cases) {
    assert.equal(convertibleAttachmentMimeTypeFor({ name, mimeType }), type, name);
    assert.ok(type === null || isConvertibleAttachmentMimeType(type), JSON.stringify(type));
  }
});

test('which files are old Office documents by name', () => {
  const cases: [name: string, declared: string, type: string | null][] = [
    ['Report.DOC', 'application/octet-stream', 'application/msword'],
    ['Report.DOC', 'application/pdf', null],
    ['a.pot', '', 'application/vnd.ms-powerpoint'],
    ['a.txt', 'application/vnd.ms-excel', 'application/vnd.ms-excel'],
    ['.doc', '', null],
    ['doc.', '', null],
  ];
  for (const [name, mimeType, type] of cases) assert.equal(legacyOfficeMimeTypeFor({ name, mimeType }), type, name);
});

test('what an old Office document really is', () => {
  const doc = ['1Table', 'Data', 'CompObj', 'SummaryInformation', 'WordDocument'];
  const at = (offset: number, value: number) => (file: Buffer) => void file.writeUInt32LE(value, offset);
  const cases: [Uint8Array, string][] = [
    [compound(doc), 'doc'],
    [compound(doc, { version: 4 }), 'doc'],
    [compound(['Book']), 'xls'],
    [compound(['PowerPoint Document', 'Pictures']), 'ppt'],
    [compound(['WordDocument', 'Workbook']), 'ambiguous'],
    [compound(['EncryptionInfo', 'EncryptedPackage', 'WordDocument']), 'encrypted_ooxml'],
    [compound(['__properties_version1.0']), 'other_ole'],
    [compound(doc).subarray(0, 511), 'not_cfb'],
    [Buffer.alloc(600, 'PK'), 'not_cfb'],
    [compound(doc).subarray(0, 1_700), 'cfb_invalid'],
    [compound(doc, { change: file => void file.writeUInt16LE(4, 0x1a) }), 'cfb_invalid'],
    // The directory leads back to its beginning, or out of the file.
    [compound(doc, { change: at(512 + 8, 1) }), 'cfb_invalid'],
    [compound(doc, { change: at(512 + 8, 77) }), 'cfb_invalid'],
    [compound(doc, { change: at(0x2c, 3) }), 'cfb_invalid'],
    [compound(doc, { change: at(0x2c, 0xffff_ffff) }), 'cfb_invalid'],
    [compound(doc, { change: at(0x4c, 900) }), 'cfb_invalid'],
  ];
  for (const [place, [bytes, expected]] of cases.entries()) {
    const found = sniffLegacyOffice(bytes);
    assert.equal(found.ok ? found.kind : found.reason, expected, `case ${place}`);
  }
  assert.equal(legacyOfficeMimeMatches(compound(['Workbook']), 'application/vnd.ms-excel'), true);
  assert.equal(legacyOfficeMimeMatches(compound(['Workbook']), 'application/msword'), false);
});

test('a table whose sectors are listed outside the header is followed, and only once', () => {
  // 110 sectors of table: the last one stands in sector 110, the directory in sector 111.
  function large(change?: (file: Buffer) => void) {
    const file = Buffer.alloc(512 * 113);
    compound(['Workbook']).copy(file, 0, 0, 512);
    file.writeUInt32LE(110, 0x2c);
    file.writeUInt32LE(111, 0x30);
    file.writeUInt32LE(110, 0x44);
    file.writeUInt32LE(1, 0x48);
    for (let entry = 0; entry < 109; entry++) file.writeUInt32LE(entry, 0x4c + entry * 4);
    file.fill(0xff, 512 * 111, 512 * 112);
    file.writeUInt32LE(109, 512 * 111);
    file.writeUInt32LE(END, 512 + 111 * 4);
    compound(['Workbook']).copy(file, 512 * 112, 1_024);
    change?.(file);
    return file;
  }
  assert.deepEqual(sniffLegacyOffice(large()), { ok: true, kind: 'xls' });
  const looping = large(file => {
    file.writeUInt32LE(0xffff_ffff, 512 * 111);
    file.writeUInt32LE(110, 512 * 112 - 4);
    file.writeUInt32LE(9, 0x48);
  });
  assert.deepEqual(sniffLegacyOffice(looping), { ok: false, reason: 'cfb_invalid' });
});
