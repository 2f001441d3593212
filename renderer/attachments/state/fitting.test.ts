import assert from 'node:assert/strict';
import test from 'node:test';
import { LEGACY_ASSISTANT_ATTACHMENT_LIMITS } from '../../../core-adapter/attachments/attachmentLimits.ts';
import { compound } from '../../../core-adapter/attachments/testing/compoundFile.ts';
import { fitFiles } from './fitting.ts';

const held = LEGACY_ASSISTANT_ATTACHMENT_LIMITS;
const sizeClass = (mimeTypes: string[]) => ({ maxBytes: 50_000_000, mimeTypes });
const limits = {
  ...held,
  upload: { ttlSeconds: 60 },
  classes: {
    ...held.classes,
    document: sizeClass(['application/pdf', 'application/msword', 'application/vnd.ms-excel']),
    image: sizeClass(['image/png', 'image/heic']),
  },
};

test('what a file is called and what it holds decide, whatever type the system has for it', async () => {
  const word = compound(['WordDocument']);
  const cases: [name: string, type: string, content: BlobPart, becomes: string][] = [
    ['a.heic', 'image/heif', '\0\0\0 ftypheic', 'image/heic'],
    ['a.HEIF', 'image/heif', '\0\0\0 ftypmif1', 'image/heic'],
    ['a.jpg', 'image/jpeg', '\0\0\0 ftypheic', 'image/heic'],
    ['a.jpg', 'image/jpeg', 'RIFFsizeWEBP', 'image/webp'],
    ['a.heic', '', new Uint8Array([0xff, 0xd8, 0xff, 0xe0]), 'image/jpeg'],
    ['a.png', 'image/png', '<html>', 'other_content'],
    ['a.pl', 'application/x-perl', 'print "so"', 'text/plain'],
    ['a.bin', 'application/x-perl', '\0\u0001', 'unsupported_type'],
    ['a.doc', 'application/msword', word, 'application/msword'],
    ['a.xls', 'application/vnd.ms-excel', word, 'other_content'],
    ['a.csv', 'application/vnd.ms-excel', 'a,b', 'text/plain'],
    ['a.doc', '', 'PK and so on', 'other_content'],
    ['a.doc', '', compound(['EncryptionInfo', 'EncryptedPackage']), 'office_encrypted'],
  ];
  for (const [name, type, content, becomes] of cases) {
    const [fitted] = await fitFiles([], [new File([content], name, { type })], limits, () => 'id');
    const { trouble, mimeType } = fitted!.chosen;
    assert.equal(trouble?.code ?? mimeType, becomes, name);
  }
});
