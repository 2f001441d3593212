/**
 * The binary Office files from before 2007. They are uploaded, and read on the user's device only. A look at their bytes
 * finds a renamed or damaged one before it goes; Core looks again and decides.
 */
import { declaredMimeType, fileExtension } from './declaredType.ts';

export const LEGACY_OFFICE_ATTACHMENT_MIME = {
  doc: 'application/msword',
  xls: 'application/vnd.ms-excel',
  ppt: 'application/vnd.ms-powerpoint',
} as const;
export type LegacyOfficeKind = keyof typeof LEGACY_OFFICE_ATTACHMENT_MIME;
export const LEGACY_OFFICE_ATTACHMENT_EXTENSIONS: Readonly<Record<LegacyOfficeKind, readonly string[]>> = {
  doc: ['doc', 'dot'],
  xls: ['xls', 'xlt'],
  ppt: ['ppt', 'pps', 'pot'],
};
const KINDS = Object.keys(LEGACY_OFFICE_ATTACHMENT_MIME) as LegacyOfficeKind[];

export const legacyOfficeKindOfMime = (value: unknown): LegacyOfficeKind | null =>
  KINDS.find(kind => LEGACY_OFFICE_ATTACHMENT_MIME[kind] === value) ?? null;
export const isLegacyOfficeMimeType = (value: unknown): boolean => legacyOfficeKindOfMime(value) !== null;

const GENERIC_TYPES = new Set(['', 'application/octet-stream', 'application/x-ole-storage', 'application/cdfv2']);

export function legacyOfficeMimeTypeFor({ mimeType, name }: { mimeType?: string; name?: string }): string | null {
  const declared = declaredMimeType(mimeType);
  if (isLegacyOfficeMimeType(declared)) return declared;
  if (!GENERIC_TYPES.has(declared)) return null;
  const extension = fileExtension(name);
  const kind = KINDS.find(one => LEGACY_OFFICE_ATTACHMENT_EXTENSIONS[one].includes(extension));
  return kind ? LEGACY_OFFICE_ATTACHMENT_MIME[kind] : null;
}

export type LegacyOfficeSniff =
  | { ok: true; kind: LegacyOfficeKind }
  | { ok: false; reason: 'not_cfb' | 'cfb_invalid' | 'encrypted_ooxml' | 'ambiguous' | 'other_ole' };

const HEADER_BYTES = 512;
const SIGNATURE = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1];
const HEADER_FAT_ENTRIES = 109;
const FREE = 0xffff_ffff;
const END_OF_CHAIN = 0xffff_fffe;
const MAX_SECTORS = 2 ** 20;
const MAX_ENTRIES = 100_000;
const ENTRY_BYTES = 128;
/** Storages, streams and the root. */
const NAMED_ENTRIES = new Set([1, 2, 5]);

const STREAMS: Readonly<Record<LegacyOfficeKind, readonly string[]>> = {
  doc: ['WordDocument'],
  xls: ['Workbook', 'Book'],
  ppt: ['PowerPoint Document'],
};

/** A compound file breaks the rules of its format. */
class InvalidCompoundFile extends Error {}

function check(holds: boolean): asserts holds {
  if (!holds) throw new InvalidCompoundFile();
}

/** The names in the directory of a compound file. */
function directoryNames(bytes: Uint8Array): Set<string> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const u16 = (at: number) => view.getUint16(at, true);
  const u32 = (at: number) => view.getUint32(at, true);

  const sectorShift = u16(0x1e);
  const isKnown = (u16(0x1a) === 3 && sectorShift === 9) || (u16(0x1a) === 4 && sectorShift === 12);
  check(u16(0x1c) === 0xfffe && isKnown && u16(0x20) === 6);
  const sectorSize = 2 ** sectorShift;
  const sectors = Math.ceil((bytes.length - sectorSize) / sectorSize);
  const fatSectors = u32(0x2c);
  check(sectors >= 1 && sectors <= MAX_SECTORS && fatSectors >= 1 && fatSectors <= sectors);

  /** Where a sector starts that lies wholly inside the file. */
  function startOf(sector: number): number {
    const start = (sector + 1) * sectorSize;
    check(sector < sectors && start + sectorSize <= bytes.length);
    return start;
  }
  /** The same for the next sector of a chain, which never comes back to an earlier one. */
  function walker() {
    const seen = new Set<number>();
    return (sector: number) => {
      check(!seen.has(sector));
      seen.add(sector);
      return startOf(sector);
    };
  }

  const fat: number[] = [];
  for (let entry = 0; entry < HEADER_FAT_ENTRIES && fat.length < fatSectors; entry++) {
    const sector = u32(0x4c + entry * 4);
    if (sector === FREE) break;
    fat.push(sector);
  }
  const listStart = walker();
  const perList = sectorSize / 4 - 1;
  let list = u32(0x44);
  for (let left = u32(0x48); fat.length < fatSectors && left > 0; left--) {
    if (list === END_OF_CHAIN || list === FREE) break;
    const start = listStart(list);
    for (let entry = 0; entry < perList && fat.length < fatSectors; entry++) {
      const sector = u32(start + entry * 4);
      if (sector !== FREE) fat.push(sector);
    }
    list = u32(start + perList * 4);
  }
  check(fat.length === fatSectors);
  const fatStarts = fat.map(startOf);

  const names = new Set<string>();
  const directoryStart = walker();
  let entries = 0;
  for (let sector = u32(0x30); sector !== END_OF_CHAIN; ) {
    const start = directoryStart(sector);
    for (let at = start; at < start + sectorSize; at += ENTRY_BYTES) {
      check(++entries <= MAX_ENTRIES);
      const nameBytes = u16(at + 0x40);
      if (!NAMED_ENTRIES.has(bytes[at + 0x42]!) || nameBytes % 2 !== 0 || nameBytes < 2 || nameBytes > 64) continue;
      const units = Array.from({ length: nameBytes / 2 - 1 }, (_, unit) => u16(at + unit * 2));
      names.add(String.fromCharCode(...units));
    }
    const fatStart = fatStarts[Math.floor((sector * 4) / sectorSize)];
    check(fatStart !== undefined);
    sector = u32(fatStart + ((sector * 4) % sectorSize));
  }
  return names;
}

/** What the bytes are, by the streams that they hold. The work is bounded, whatever they are. */
export function sniffLegacyOffice(bytes: Uint8Array): LegacyOfficeSniff {
  if (bytes.length < HEADER_BYTES || SIGNATURE.some((byte, at) => bytes[at] !== byte)) {
    return { ok: false, reason: 'not_cfb' };
  }
  let names: Set<string>;
  try {
    names = directoryNames(bytes);
  } catch (error) {
    if (error instanceof InvalidCompoundFile) return { ok: false, reason: 'cfb_invalid' };
    throw error;
  }
  if (names.has('EncryptionInfo') && names.has('EncryptedPackage')) return { ok: false, reason: 'encrypted_ooxml' };
  const [kind, ...others] = KINDS.filter(one => STREAMS[one].some(stream => names.has(stream)));
  if (!kind) return { ok: false, reason: 'other_ole' };
  return others.length > 0 ? { ok: false, reason: 'ambiguous' } : { ok: true, kind };
}

export function legacyOfficeMimeMatches(bytes: Uint8Array, mimeType: string): boolean {
  const found = sniffLegacyOffice(bytes);
  return found.ok && found.kind === legacyOfficeKindOfMime(mimeType);
}
