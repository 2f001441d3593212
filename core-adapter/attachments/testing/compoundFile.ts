export const END = 0xffff_fffe;

/** A compound file with these streams: its allocation table is sector 0, its directory the sectors after it. */
export function compound(
  streams: string[],
  { version = 3, change }: { version?: 3 | 4; change?: (file: Buffer) => void } = {},
) {
  const size = version === 3 ? 512 : 4_096;
  const perSector = size / 128;
  const names = ['Root Entry', ...streams];
  const sectors = Math.ceil(names.length / perSector);
  const file = Buffer.alloc(size * (2 + sectors));
  file.write('d0cf11e0a1b11ae1', 'hex');
  file.writeUInt16LE(version, 0x1a);
  file.writeUInt16LE(0xfffe, 0x1c);
  file.writeUInt16LE(version === 3 ? 9 : 12, 0x1e);
  file.writeUInt16LE(6, 0x20);
  file.writeUInt32LE(1, 0x2c);
  file.writeUInt32LE(1, 0x30);
  file.writeUInt32LE(END, 0x44);
  file.fill(0xff, 0x50, 512);
  for (let sector = 1; sector <= sectors; sector++) {
    file.writeUInt32LE(sector === sectors ? END : sector + 1, size + sector * 4);
  }
  for (const [at, name] of names.entries()) {
    const entry = size * 2 + at * 128;
    file.write(name, entry, 'utf16le');
    file.writeUInt16LE(name.length * 2 + 2, entry + 0x40);
    file[entry + 0x42] = at === 0 ? 5 : 2;
  }
  change?.(file);
  return file;
}
