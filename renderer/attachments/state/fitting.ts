/** Which of the files that somebody adds can go along. Loaded with the first of them. */

import type { AssistantAttachmentLimits } from '../../../core-adapter/attachments/attachmentLimits.ts';
import {
  type PickedFile,
  planAssistantAttachmentAdd,
  preflightAssistantAttachment,
} from '../../../core-adapter/attachments/attachmentPreflight.ts';
import {
  isLegacyOfficeMimeType,
  legacyOfficeKindOfMime,
  sniffLegacyOffice,
} from '../../../core-adapter/attachments/legacyOffice.ts';
import { encodeBase64 } from '../../../shared/base64.ts';
import { pictureTypeOf } from '../../../shared/firstBytes.ts';
import type { ChosenFile, FileTrouble } from './chosenFiles.ts';

/** Enough to know a text by. */
const LOOK_AT_BYTES = 16_384;

/** The beginning of a file that neither its name nor its sender explains, without half a character at its end. */
async function beginning(file: File): Promise<string> {
  const bytes = new Uint8Array(await file.slice(0, LOOK_AT_BYTES).arrayBuffer());
  const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes, { stream: bytes.length < file.size });
  return encodeBase64(text.includes('\ufffd') ? bytes : new TextEncoder().encode(text));
}

const dedupKeyOf = ({ name, size, lastModified }: File) => `${name}\0${size}\0${lastModified}`;

export interface FittedFile {
  file: File;
  chosen: ChosenFile;
}

/** Core refuses a damaged or renamed one, but only once it has all of it. */
async function officeTrouble(file: File, mimeType: string): Promise<FileTrouble | null> {
  const found = sniffLegacyOffice(new Uint8Array(await file.arrayBuffer()));
  if (found.ok && found.kind === legacyOfficeKindOfMime(mimeType)) return null;
  return { code: !found.ok && found.reason === 'encrypted_ooxml' ? 'office_encrypted' : 'other_content' };
}

/** Goes up only as what its first bytes say. */
const HELD_AGAINST_BYTES: ReadonlySet<string> = new Set(['image/png', 'image/jpeg', 'image/webp']);
const BRANDS = { heic: /^ftyp(?:hei[cxms]|hev[cxms]|mif1|msf1)/, avif: /^ftypavi[fs]/ } as const;

/** What a picture is: many are saved under the ending of another kind. */
async function pictureType(file: File): Promise<string | null> {
  const bytes = new Uint8Array(await file.slice(0, 12).arrayBuffer());
  const box = String.fromCharCode(...bytes.subarray(4));
  if (BRANDS.heic.test(box)) return 'image/heic';
  return BRANDS.avif.test(box) ? 'image/avif' : pictureTypeOf(bytes);
}

export async function fitFiles(
  current: readonly ChosenFile[],
  files: readonly File[],
  limits: AssistantAttachmentLimits,
  makeId: () => string,
): Promise<FittedFile[]> {
  const looked = await Promise.all(
    files.map(async file => {
      const { name, size, type: mimeType } = file;
      const fits = (picked: Partial<PickedFile>) =>
        preflightAssistantAttachment({ name, size, mimeType, ...picked }, limits);
      let found = fits({});
      const isUnknown = () => !found.ok && found.code === 'unsupported_type';
      // The browser takes the type from the ending, and each system has other ones for the same.
      if (isUnknown()) found = fits({ mimeType: '' });
      // Where Excel or Word are installed, tables of text and other documents may have their type, too.
      if (found.ok && isLegacyOfficeMimeType(found.mimeType)) {
        const named = fits({ mimeType: '' });
        if (named.ok) found = named;
      }
      let trouble: FileTrouble | null = null;
      try {
        await file.slice(0, 1).arrayBuffer();
        if (isUnknown() && size > 0) found = fits({ mimeType: '', base64: await beginning(file) });
        if (found.ok && isLegacyOfficeMimeType(found.mimeType)) trouble = await officeTrouble(file, found.mimeType);
        if (found.ok && found.mimeType.startsWith('image/')) {
          const is = await pictureType(file);
          if (is === null && HELD_AGAINST_BYTES.has(found.mimeType)) trouble = { code: 'other_content' };
          if (is !== null && is !== found.mimeType) found = fits({ mimeType: is });
        }
      } catch {
        trouble = { code: 'unreadable' };
      }
      const base = { id: makeId(), name, size, dedupKey: dedupKeyOf(file) };
      const unfit = { ...base, mimeType, kind: '', isVideo: false, state: 'unfit' as const };
      if (trouble) return { file, chosen: { ...unfit, trouble } };
      if (!found.ok) {
        const maximum = found.code === 'too_large' ? { maximum: found.maxBytes } : {};
        return { file, chosen: { ...unfit, trouble: { code: found.code, ...maximum } } };
      }
      const { kind, transport } = found;
      const isVideo = found.sizeClass === 'video';
      return { file, chosen: { ...base, mimeType: found.mimeType, kind, isVideo, transport, state: 'here' as const } };
    }),
  );
  const asAdded = ({ dedupKey, size, isVideo }: ChosenFile) => ({
    ...(dedupKey && { dedupKey }),
    size,
    video: isVideo,
  });
  const candidates = looked
    .filter(({ chosen }) => chosen.state === 'here')
    .map(one => ({ ...asAdded(one.chosen), id: one.chosen.id }));
  const { rejected } = planAssistantAttachmentAdd(
    current.filter(({ place }) => !place).map(asAdded),
    candidates,
    limits,
  );
  const refusals = new Map(rejected.map(({ id, code, maximum }) => [id, { code, maximum }]));
  return looked.map(({ file, chosen }) => {
    const trouble = refusals.get(chosen.id);
    return { file, chosen: trouble ? { ...chosen, state: 'unfit', trouble } : chosen };
  });
}
