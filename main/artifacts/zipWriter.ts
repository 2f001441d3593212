/** A ZIP archive, made in memory. */
import { promisify } from 'node:util';
import { crc32, deflateRaw } from 'node:zlib';
import { nativePackageRelativePath } from './artifactNames.ts';

export interface ZipEntry {
  /** Its path, with `/` between folders. */
  name: string;
  bytes: Uint8Array;
}

const deflate = promisify<Uint8Array, Buffer>(deflateRaw);
const UTF8_NAME = 0x0800;
const MAX_32 = 0xffff_ffff;
const MAX_16 = 0xffff;

export const zipEntryNameValid = (name: string): boolean => nativePackageRelativePath(name) === name;

/** In local time, from 1980 on. */
export function dosDateTime(at: Date): { time: number; date: number } {
  if (at.getFullYear() < 1980) return { time: 0, date: 0x21 };
  return {
    time: at.getHours() * 2048 + at.getMinutes() * 32 + Math.floor(at.getSeconds() / 2),
    date: (Math.min(at.getFullYear(), 2107) - 1980) * 512 + (at.getMonth() + 1) * 32 + at.getDate(),
  };
}

/** The numbers as they stand in a header, each with its width in bytes. */
function header(...fields: readonly (readonly [bytes: 2 | 4, value: number])[]): Buffer {
  const made = Buffer.alloc(fields.reduce((sum, [bytes]) => sum + bytes, 0));
  let at = 0;
  for (const [bytes, value] of fields) {
    if (value > (bytes === 2 ? MAX_16 : MAX_32)) throw new Error('The archive is too large.');
    at = made.writeUIntLE(value, at, bytes);
  }
  return made;
}

/** The archive in pieces, which nobody has to join before it is written. */
export async function zipPieces(entries: readonly ZipEntry[], moment = new Date()): Promise<Uint8Array[]> {
  const names = new Set(entries.map(({ name }) => name));
  if (names.size < entries.length || ![...names].every(zipEntryNameValid)) throw new Error('Invalid ZIP entry name.');
  const { time, date } = dosDateTime(moment);
  const files: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  let offset = 0;
  for (const { name, bytes } of entries) {
    const deflated = await deflate(bytes);
    const isShorter = deflated.length < bytes.length;
    const data = isShorter ? deflated : bytes;
    const nameBytes = Buffer.from(name);
    const common = [
      [2, UTF8_NAME],
      [2, isShorter ? 8 : 0],
      [2, time],
      [2, date],
      [4, crc32(bytes)],
      [4, data.length],
      [4, bytes.length],
      [2, nameBytes.length],
      [2, 0],
    ] as const;
    const local = header([4, 0x04034b50], [2, 20], ...common);
    const central = header(
      ...([[4, 0x02014b50], [2, 0x031e], [2, 20], ...common, [2, 0], [2, 0], [2, 0]] as const),
      ...([
        [4, 0x81a40000],
        [4, offset],
      ] as const),
    );
    files.push(local, nameBytes, data);
    directory.push(central, nameBytes);
    offset += local.length + nameBytes.length + data.length;
  }
  const directorySize = directory.reduce((sum, { length }) => sum + length, 0);
  const count = [2, entries.length] as const;
  const end = header([4, 0x06054b50], [2, 0], [2, 0], count, count, [4, directorySize], [4, offset], [2, 0]);
  return [...files, ...directory, end];
}

/** @public */
export const buildZip = async (entries: readonly ZipEntry[], moment?: Date): Promise<Buffer> =>
  Buffer.concat(await zipPieces(entries, moment));
