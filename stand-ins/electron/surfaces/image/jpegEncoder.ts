import type { Bitmap } from './bitmap.ts';
import { COLOUR_AC, COLOUR_DC, type HuffmanCode, LUMINANCE_AC, LUMINANCE_DC, stepsFor, ZIGZAG } from './jpegTables.ts';

/** Writes a baseline JPEG, every colour at full resolution: text on screens stays clean. */
export function encodeJpeg({ width, height, data }: Bitmap, quality: number): Buffer {
  const { luminance, colour } = stepsFor(quality);
  const out = new JpegWriter(width * height);
  out.bytes(0xff, 0xd8);
  out.segment(0xe0, [0x4a, 0x46, 0x49, 0x46, 0, 1, 1, 0, 0, 1, 0, 1, 0, 0]);
  out.segment(0xdb, [0, ...ZIGZAG.map(at => luminance[at]!), 1, ...ZIGZAG.map(at => colour[at]!)]);
  const size = [height >> 8, height & 255, width >> 8, width & 255];
  out.segment(0xc0, [8, ...size, 3, 1, 0x11, 0, 2, 0x11, 1, 3, 0x11, 1]);
  const codes: [number, HuffmanCode][] = [
    [0x00, LUMINANCE_DC],
    [0x10, LUMINANCE_AC],
    [0x01, COLOUR_DC],
    [0x11, COLOUR_AC],
  ];
  out.segment(
    0xc4,
    codes.flatMap(([id, code]) => [id, ...code.lengths, ...code.values]),
  );
  out.segment(0xda, [3, 1, 0, 2, 0x11, 3, 0x11, 0, 63, 0]);

  const planes = [
    { factors: factorsOf(luminance), dc: wordsOf(LUMINANCE_DC), ac: wordsOf(LUMINANCE_AC), last: 0 },
    { factors: factorsOf(colour), dc: wordsOf(COLOUR_DC), ac: wordsOf(COLOUR_AC), last: 0 },
    { factors: factorsOf(colour), dc: wordsOf(COLOUR_DC), ac: wordsOf(COLOUR_AC), last: 0 },
  ];
  const blocks = [new Float32Array(64), new Float32Array(64), new Float32Array(64)] as const;
  const kept = new Int32Array(64);
  for (let top = 0; top < height; top += 8) {
    for (let left = 0; left < width; left += 8) {
      for (let at = 0; at < 64; at++) {
        // Beyond the edge the last row and column go on.
        const x = Math.min(width - 1, left + (at & 7));
        const y = Math.min(height - 1, top + (at >> 3));
        const from = (y * width + x) * 4;
        const opaque = data[from + 3]! / 255;
        const blue = data[from]! * opaque;
        const green = data[from + 1]! * opaque;
        const red = data[from + 2]! * opaque;
        blocks[0][at] = 0.299 * red + 0.587 * green + 0.114 * blue - 128;
        blocks[1][at] = -0.168736 * red - 0.331264 * green + 0.5 * blue;
        blocks[2][at] = 0.5 * red - 0.418688 * green - 0.081312 * blue;
      }
      for (const [index, plane] of planes.entries()) {
        const block = blocks[index]!;
        toFrequencies(block);
        for (let at = 0; at < 64; at++) {
          const place = ZIGZAG[at]!;
          kept[at] = Math.round(block[place]! * plane.factors[place]!);
        }
        writeBlock(out, kept, plane);
      }
    }
  }
  out.flush();
  out.bytes(0xff, 0xd9);
  return out.result();
}

interface Plane {
  dc: Uint32Array;
  ac: Uint32Array;
  last: number;
}

function writeBlock(out: JpegWriter, kept: Int32Array, plane: Plane) {
  const difference = kept[0]! - plane.last;
  plane.last = kept[0]!;
  const size = 32 - Math.clz32(Math.abs(difference));
  out.word(plane.dc[size]!);
  out.bits(difference < 0 ? difference + (1 << size) - 1 : difference, size);
  let zeros = 0;
  for (let at = 1; at < 64; at++) {
    const value = kept[at]!;
    if (value === 0) {
      zeros++;
      continue;
    }
    for (; zeros > 15; zeros -= 16) out.word(plane.ac[0xf0]!);
    const length = 32 - Math.clz32(Math.abs(value));
    out.word(plane.ac[(zeros << 4) | length]!);
    out.bits(value < 0 ? value + (1 << length) - 1 : value, length);
    zeros = 0;
  }
  if (zeros > 0) out.word(plane.ac[0]!);
}

class JpegWriter {
  #out: Uint8Array;
  #at = 0;
  #pending = 0;
  #count = 0;

  constructor(expected: number) {
    this.#out = new Uint8Array(expected + 4096);
  }

  bytes(...bytes: number[]) {
    for (const byte of bytes) this.#push(byte);
  }

  segment(marker: number, body: number[]) {
    const length = body.length + 2;
    this.bytes(0xff, marker, length >> 8, length & 255, ...body);
  }

  /** A code word: its length in the upper half, its bits in the lower one. */
  word(word: number) {
    this.bits(word & 0xffff, word >>> 16);
  }

  bits(value: number, length: number) {
    this.#pending = (this.#pending << length) | value;
    this.#count += length;
    while (this.#count >= 8) {
      this.#count -= 8;
      const byte = (this.#pending >>> this.#count) & 255;
      this.#push(byte);
      // A full byte would read as the start of a marker.
      if (byte === 255) this.#push(0);
    }
    this.#pending &= (1 << this.#count) - 1;
  }

  flush() {
    if (this.#count > 0) this.bits((1 << (8 - this.#count)) - 1, 8 - this.#count);
  }

  result(): Buffer {
    return Buffer.from(this.#out.subarray(0, this.#at));
  }

  #push(byte: number) {
    if (this.#at === this.#out.length) {
      const larger = new Uint8Array(this.#out.length * 2);
      larger.set(this.#out);
      this.#out = larger;
    }
    this.#out[this.#at++] = byte;
  }
}

function wordsOf({ lengths, values }: HuffmanCode): Uint32Array {
  const words = new Uint32Array(256);
  let word = 0;
  let next = 0;
  for (const [index, count] of lengths.entries()) {
    for (let n = 0; n < count; n++) words[values[next++]!] = ((index + 1) << 16) | word++;
    word <<= 1;
  }
  return words;
}

// The fast transform below leaves each value scaled by the factors of its row and column.
const SCALES = [1, 1.387039845, 1.306562965, 1.175875602, 1, 0.785694958, 0.5411961, 0.275899379];
const factorsOf = (steps: Uint8Array) =>
  Float32Array.from(steps, (step, at) => 1 / (step * SCALES[at >> 3]! * SCALES[at & 7]! * 8));

/** The fast cosine transform of Arai, Agui and Nakajima, on rows and then on columns. */
function toFrequencies(block: Float32Array) {
  for (let row = 0; row < 64; row += 8) transformLine(block, row, 1);
  for (let column = 0; column < 8; column++) transformLine(block, column, 8);
}

function transformLine(block: Float32Array, start: number, step: number) {
  const at = (index: number) => start + index * step;
  const sum0 = block[at(0)]! + block[at(7)]!;
  const diff0 = block[at(0)]! - block[at(7)]!;
  const sum1 = block[at(1)]! + block[at(6)]!;
  const diff1 = block[at(1)]! - block[at(6)]!;
  const sum2 = block[at(2)]! + block[at(5)]!;
  const diff2 = block[at(2)]! - block[at(5)]!;
  const sum3 = block[at(3)]! + block[at(4)]!;
  const diff3 = block[at(3)]! - block[at(4)]!;

  const outer = sum0 + sum3;
  const inner = sum1 + sum2;
  const slope = sum0 - sum3;
  const turn = (sum1 - sum2 + slope) * Math.SQRT1_2;
  block[at(0)] = outer + inner;
  block[at(4)] = outer - inner;
  block[at(2)] = slope + turn;
  block[at(6)] = slope - turn;

  const low = diff3 + diff2;
  const middle = diff2 + diff1;
  const high = diff1 + diff0;
  const shared = (low - high) * 0.382683433;
  const odd2 = 0.5411961 * low + shared;
  const odd4 = 1.306562965 * high + shared;
  const odd3 = middle * Math.SQRT1_2;
  const near = diff0 + odd3;
  const far = diff0 - odd3;
  block[at(5)] = far + odd2;
  block[at(3)] = far - odd2;
  block[at(1)] = near + odd4;
  block[at(7)] = near - odd4;
}
