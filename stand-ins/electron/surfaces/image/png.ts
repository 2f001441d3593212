import { crc32, deflateSync, inflateSync } from 'node:zlib';
import { type Bitmap, isReasonableSize, newBitmap } from './bitmap.ts';

const SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const CHANNELS: Record<number, number> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 };
// Column and row where each pass of an interlaced picture starts, and its steps.
const PASSES: readonly (readonly [number, number, number, number])[] = [
  [0, 0, 8, 8],
  [4, 0, 8, 8],
  [0, 4, 4, 8],
  [2, 0, 4, 4],
  [0, 2, 2, 4],
  [1, 0, 2, 2],
  [0, 1, 1, 2],
];

export const isPng = (bytes: Buffer) => bytes.subarray(0, 8).equals(SIGNATURE);

export function encodePng({ width, height, data }: Bitmap): Buffer {
  const stride = width * 4;
  const lines = Buffer.alloc((stride + 1) * height);
  for (let y = 0; y < height; y++) {
    const line = y * (stride + 1);
    // Every line holds the differences to its left neighbour: screens have long even stretches.
    lines[line] = 1;
    for (let x = 0; x < width; x++) {
      const from = y * stride + x * 4;
      const to = line + 1 + x * 4;
      for (let channel = 0; channel < 4; channel++) {
        const source = from + (channel < 3 ? 2 - channel : 3);
        lines[to + channel] = data[source]! - (x > 0 ? data[source - 4]! : 0);
      }
    }
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 6, 0, 0, 0], 8);
  return Buffer.concat([
    SIGNATURE,
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(lines, { level: 6 })),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(type: string, data: Buffer): Buffer {
  const framed = Buffer.alloc(data.length + 12);
  framed.writeUInt32BE(data.length, 0);
  framed.write(type, 4, 'latin1');
  data.copy(framed, 8);
  framed.writeUInt32BE(crc32(framed.subarray(4, data.length + 8)), data.length + 8);
  return framed;
}

interface Layout {
  depth: number;
  colour: number;
  palette: Buffer;
  transparency: Buffer | null;
}

/** Throws on bytes that are no whole PNG picture. */
export function decodePng(bytes: Buffer): Bitmap {
  let header: Buffer | null = null;
  let palette: Buffer = Buffer.alloc(0);
  let transparency: Buffer | null = null;
  const packed: Buffer[] = [];
  for (let at = 8; at + 12 <= bytes.length; ) {
    const end = at + 8 + bytes.readUInt32BE(at);
    const type = bytes.toString('latin1', at + 4, at + 8);
    if (end + 4 > bytes.length) throw new Error('The PNG ends too early.');
    if (crc32(bytes.subarray(at + 4, end)) !== bytes.readUInt32BE(end)) throw new Error('The PNG is damaged.');
    const data = bytes.subarray(at + 8, end);
    if (type === 'IHDR') header = data;
    else if (type === 'PLTE') palette = data;
    else if (type === 'tRNS') transparency = data;
    else if (type === 'IDAT') packed.push(data);
    else if (type === 'IEND') break;
    at = end + 4;
  }
  if (header?.length !== 13) throw new Error('The PNG has no header.');
  const width = header.readUInt32BE(0);
  const height = header.readUInt32BE(4);
  const layout: Layout = { depth: header[8]!, colour: header[9]!, palette, transparency };
  const bits = (CHANNELS[layout.colour] ?? 0) * layout.depth;
  if (!isReasonableSize(width, height) || bits === 0 || ![1, 2, 4, 8, 16].includes(layout.depth)) {
    throw new Error('The PNG has a form that cannot be read.');
  }

  const picture = newBitmap(width, height);
  const passes = header[12] === 1 ? PASSES : [[0, 0, 1, 1] as const];
  const sizes = passes.map(([x, y, dx, dy]) => {
    const columns = Math.ceil((width - x) / dx);
    return {
      columns,
      rows: columns > 0 ? Math.max(0, Math.ceil((height - y) / dy)) : 0,
      bytes: Math.ceil((columns * bits) / 8),
    };
  });
  const total = sizes.reduce((sum, size) => sum + size.rows * (size.bytes + 1), 0);
  const lines = inflateSync(Buffer.concat(packed), { maxOutputLength: total });
  if (lines.length < total) throw new Error('The PNG ends too early.');
  let at = 0;
  for (const [pass, [x, y, dx, dy]] of passes.entries()) {
    const { columns, rows, bytes: length } = sizes[pass]!;
    let above = new Uint8Array(length);
    for (let row = 0; row < rows; row++, at += length + 1) {
      const line = lines.subarray(at + 1, at + 1 + length);
      unfilter(lines[at]!, line, above, Math.max(1, bits >> 3));
      above = line;
      const to = ((y + row * dy) * width + x) * 4;
      drawLine(line, columns, layout, picture.data, to, dx * 4);
    }
  }
  return picture;
}

function unfilter(filter: number, line: Uint8Array, above: Uint8Array, step: number) {
  if (filter > 4) throw new Error('The PNG is damaged.');
  if (filter === 0) return;
  for (let at = 0; at < line.length; at++) {
    const left = at >= step ? line[at - step]! : 0;
    const up = above[at]!;
    const corner = at >= step ? above[at - step]! : 0;
    if (filter === 1) line[at]! += left;
    else if (filter === 2) line[at]! += up;
    else if (filter === 3) line[at]! += (left + up) >> 1;
    else line[at]! += nearest(left, up, corner);
  }
}

function nearest(left: number, up: number, corner: number) {
  const guess = left + up - corner;
  const toLeft = Math.abs(guess - left);
  const toUp = Math.abs(guess - up);
  const toCorner = Math.abs(guess - corner);
  if (toLeft <= toUp && toLeft <= toCorner) return left;
  return toUp <= toCorner ? up : corner;
}

function drawLine(line: Uint8Array, columns: number, layout: Layout, data: Uint8Array, to: number, step: number) {
  const { depth, colour, palette, transparency } = layout;
  const channels = CHANNELS[colour]!;
  const scale = 255 / (2 ** Math.min(depth, 8) - 1);
  const raw = (index: number) => {
    if (depth === 8) return line[index]!;
    if (depth === 16) return (line[index * 2]! << 8) | line[index * 2 + 1]!;
    const bit = index * depth;
    return (line[bit >> 3]! >> (8 - depth - (bit & 7))) & ((1 << depth) - 1);
  };
  if (depth === 8 && channels >= 3 && !transparency) {
    for (let x = 0, from = 0; x < columns; x++, from += channels, to += step) {
      data[to] = line[from + 2]!;
      data[to + 1] = line[from + 1]!;
      data[to + 2] = line[from]!;
      data[to + 3] = channels === 4 ? line[from + 3]! : 255;
    }
    return;
  }
  // One colour may stand for "nothing here".
  const clear = colour === 0 || colour === 2 ? transparency : null;
  const isClear = (first: number) =>
    clear !== null &&
    clear.length >= channels * 2 &&
    Array.from({ length: channels }, (_, n) => raw(first + n) === clear.readUInt16BE(n * 2)).every(Boolean);
  const level = (index: number) => (depth === 16 ? line[index * 2]! : Math.round(raw(index) * scale));

  for (let x = 0; x < columns; x++, to += step) {
    const first = x * channels;
    if (colour === 3) {
      const entry = raw(first);
      if (entry * 3 + 2 >= palette.length) throw new Error('The PNG is damaged.');
      for (let n = 0; n < 3; n++) data[to + 2 - n] = palette[entry * 3 + n]!;
      data[to + 3] = transparency?.[entry] ?? 255;
      continue;
    }
    const coloured = channels >= 3;
    data[to + 2] = level(first);
    data[to + 1] = level(first + (coloured ? 1 : 0));
    data[to] = level(first + (coloured ? 2 : 0));
    data[to + 3] = channels === 2 || channels === 4 ? level(first + channels - 1) : isClear(first) ? 0 : 255;
  }
}
