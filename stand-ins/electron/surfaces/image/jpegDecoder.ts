import { type Bitmap, isReasonableSize, newBitmap } from './bitmap.ts';
import { ZIGZAG } from './jpegTables.ts';

interface Component {
  id: number;
  across: number;
  down: number;
  steps: Uint16Array | undefined;
  dc: Decoding | undefined;
  ac: Decoding | undefined;
  last: number;
  /** Samples of whole blocks, so wider and higher than what is shown. */
  stride: number;
  samples: Uint8Array;
}

interface Frame {
  width: number;
  height: number;
  across: number;
  down: number;
  components: Component[];
}

export const isJpeg = (bytes: Buffer) => bytes[0] === 0xff && bytes[1] === 0xd8 && bytes[2] === 0xff;

/** Reads baseline JPEG pictures, grey or coloured; throws on any other form and on damaged ones. */
export function decodeJpeg(bytes: Buffer): Bitmap {
  const steps: Uint16Array[] = [];
  const codes = new Map<number, Decoding>();
  let frame: Frame | null = null;
  let restart = 0;
  let isRgb = false;

  for (let at = 2; at + 4 <= bytes.length; ) {
    if (bytes[at] !== 0xff) throw new Error('The JPEG is damaged.');
    const marker = bytes[at + 1]!;
    if (marker === 0xff) {
      at++;
      continue;
    }
    if (marker === 0xd9) break;
    const end = at + 2 + bytes.readUInt16BE(at + 2);
    const body = bytes.subarray(at + 4, end);
    if (end > bytes.length) throw new Error('The JPEG ends too early.');
    if (marker === 0xdb) readSteps(body, steps);
    else if (marker === 0xc4) readCodes(body, codes);
    else if (marker === 0xdd) restart = body.readUInt16BE(0);
    else if (marker === 0xee) isRgb = body.toString('latin1', 0, 5) === 'Adobe' && body[11] === 0;
    else if (marker === 0xc0 || marker === 0xc1) frame = readFrame(body, steps);
    else if (marker > 0xc1 && marker <= 0xcf && marker !== 0xc8 && marker !== 0xcc) {
      throw new Error('Only baseline JPEG pictures can be read.');
    }
    at = end;
    if (marker === 0xda) {
      if (!frame) throw new Error('The JPEG has no frame.');
      const scanned = readScan(body, frame, codes);
      at = decodeScan(bytes, at, frame, scanned, restart);
    }
  }
  if (!frame) throw new Error('The JPEG has no frame.');
  return draw(frame, isRgb);
}

function readSteps(body: Buffer, steps: Uint16Array[]) {
  for (let at = 0; at < body.length; ) {
    const wide = body[at]! >> 4 !== 0;
    const table = new Uint16Array(64);
    steps[body[at++]! & 15] = table;
    for (const place of ZIGZAG) {
      table[place] = wide ? body.readUInt16BE(at) : body.readUInt8(at);
      at += wide ? 2 : 1;
    }
  }
}

/** For each word length: the smallest word, the one after the largest, and where their values begin. */
interface Decoding {
  first: Int32Array;
  end: Int32Array;
  offset: Int32Array;
  values: Uint8Array;
}

function readCodes(body: Buffer, codes: Map<number, Decoding>) {
  for (let at = 0; at + 17 <= body.length; ) {
    const id = body[at]!;
    const code = { first: new Int32Array(17), end: new Int32Array(17), offset: new Int32Array(17) };
    let word = 0;
    let count = 0;
    for (let length = 1; length <= 16; length++) {
      code.first[length] = word;
      code.offset[length] = count;
      word += body[at + length]!;
      count += body[at + length]!;
      code.end[length] = word;
      word <<= 1;
    }
    codes.set(id, { ...code, values: body.subarray(at + 17, at + 17 + count) });
    at += 17 + count;
  }
}

function readFrame(body: Buffer, steps: Uint16Array[]): Frame {
  const height = body.readUInt16BE(1);
  const width = body.readUInt16BE(3);
  const count = body.readUInt8(5);
  if (body[0] !== 8 || (count !== 1 && count !== 3) || !isReasonableSize(width, height)) {
    throw new Error('The JPEG has a form that cannot be read.');
  }
  const components = Array.from({ length: count }, (_, index) => {
    const sampling = body.readUInt8(7 + index * 3);
    // With one component alone, blocks follow each other whatever its sampling says.
    const [across, down] = count === 1 ? [1, 1] : [sampling >> 4, sampling & 15];
    if (across < 1 || across > 4 || down < 1 || down > 4) throw new Error('The JPEG is damaged.');
    const part = { id: body[6 + index * 3]!, across, down, steps: steps[body.readUInt8(8 + index * 3)] };
    return { ...part, dc: undefined, ac: undefined, last: 0, stride: 0, samples: new Uint8Array() } as Component;
  });
  const across = Math.max(...components.map(component => component.across));
  const down = Math.max(...components.map(component => component.down));
  for (const component of components) {
    component.stride = Math.ceil(width / (8 * across)) * component.across * 8;
    component.samples = new Uint8Array(component.stride * Math.ceil(height / (8 * down)) * component.down * 8);
  }
  return { width, height, across, down, components };
}

function readScan(body: Buffer, frame: Frame, codes: Map<number, Decoding>): Component[] {
  return Array.from({ length: body.readUInt8(0) }, (_, index) => {
    const component = frame.components.find(one => one.id === body.readUInt8(1 + index * 2));
    if (!component) throw new Error('The JPEG is damaged.');
    const tables = body.readUInt8(2 + index * 2);
    component.dc = codes.get(tables >> 4);
    component.ac = codes.get(0x10 | (tables & 15));
    return component;
  });
}

/** Answers where the next marker stands. */
function decodeScan(bytes: Buffer, start: number, frame: Frame, scanned: Component[], restart: number): number {
  const bits = new BitReader(bytes, start);
  const block = new Float32Array(64);
  const alone = scanned.length === 1 ? scanned[0] : undefined;
  // A component scanned alone leaves out the blocks that lie wholly beyond the edge.
  const unitWidth = alone ? (8 * frame.across) / alone.across : 8 * frame.across;
  const unitHeight = alone ? (8 * frame.down) / alone.down : 8 * frame.down;
  const columns = Math.ceil(frame.width / unitWidth);
  const units = columns * Math.ceil(frame.height / unitHeight);
  for (let unit = 0; unit < units; unit++) {
    if (restart > 0 && unit > 0 && unit % restart === 0) {
      bits.restart();
      for (const component of scanned) component.last = 0;
    }
    for (const component of scanned) {
      const across = alone ? 1 : component.across;
      const down = alone ? 1 : component.down;
      for (let inner = 0; inner < across * down; inner++) {
        readBlock(bits, component, block);
        const column = (unit % columns) * across + (inner % across);
        const row = Math.floor(unit / columns) * down + Math.floor(inner / across);
        toSamples(block, component.samples, row * 8 * component.stride + column * 8, component.stride);
      }
    }
  }
  for (const component of scanned) component.last = 0;
  return bits.end();
}

function readBlock(bits: BitReader, component: Component, block: Float32Array) {
  const { steps, dc, ac } = component;
  if (!steps || !dc || !ac) throw new Error('The JPEG is damaged.');
  block.fill(0);
  component.last += bits.signed(bits.value(dc));
  block[0] = component.last * steps[0]!;
  for (let at = 1; at < 64; at++) {
    const value = bits.value(ac);
    const length = value & 15;
    const zeros = value >> 4;
    if (length === 0 && zeros < 15) return;
    at += zeros;
    if (at > 63) throw new Error('The JPEG is damaged.');
    const place = ZIGZAG[at]!;
    block[place] = bits.signed(length) * steps[place]!;
  }
}

class BitReader {
  readonly #bytes: Buffer;
  #at: number;
  #byte = 0;
  #left = 0;

  constructor(bytes: Buffer, at: number) {
    this.#bytes = bytes;
    this.#at = at;
  }

  bit(): number {
    if (this.#left === 0) {
      const byte = this.#bytes[this.#at++];
      if (byte === undefined) throw new Error('The JPEG ends too early.');
      if (byte === 0xff && this.#bytes[this.#at++] !== 0) throw new Error('The JPEG is damaged.');
      this.#byte = byte;
      this.#left = 8;
    }
    return (this.#byte >> --this.#left) & 1;
  }

  value(code: Decoding): number {
    let word = 0;
    for (let length = 1; length <= 16; length++) {
      word = (word << 1) | this.bit();
      if (word < code.end[length]!) return code.values[code.offset[length]! + word - code.first[length]!] ?? 0;
    }
    throw new Error('The JPEG is damaged.');
  }

  signed(length: number): number {
    let value = 0;
    for (let n = 0; n < length; n++) value = (value << 1) | this.bit();
    return length > 0 && value < 1 << (length - 1) ? value - (1 << length) + 1 : value;
  }

  restart() {
    this.#left = 0;
    const marker = this.#bytes[this.#at + 1] ?? 0;
    if (this.#bytes[this.#at] !== 0xff || marker < 0xd0 || marker > 0xd7) throw new Error('The JPEG is damaged.');
    this.#at += 2;
  }

  end(): number {
    return this.#at;
  }
}

const COSINES = Float32Array.from({ length: 64 }, (_, at) => {
  const frequency = at & 7;
  return (frequency === 0 ? Math.SQRT1_2 : 1) * 0.5 * Math.cos(((2 * (at >> 3) + 1) * frequency * Math.PI) / 16);
});
const halfway = new Float32Array(64);

function toSamples(block: Float32Array, samples: Uint8Array, to: number, stride: number) {
  for (let row = 0; row < 8; row++) {
    for (let x = 0; x < 8; x++) {
      let sum = 0;
      for (let n = 0; n < 8; n++) sum += block[row * 8 + n]! * COSINES[x * 8 + n]!;
      halfway[row * 8 + x] = sum;
    }
  }
  for (let y = 0; y < 8; y++) {
    for (let x = 0; x < 8; x++) {
      let sum = 128.5;
      for (let n = 0; n < 8; n++) sum += halfway[n * 8 + x]! * COSINES[y * 8 + n]!;
      samples[to + y * stride + x] = Math.max(0, Math.min(255, sum));
    }
  }
}

function draw({ width, height, across, down, components }: Frame, isRgb: boolean): Bitmap {
  const picture = newBitmap(width, height);
  const [first, second, third] = components as [Component, Component?, Component?];
  const sampleOf = (component: Component, x: number, y: number) =>
    component.samples[
      Math.floor((y * component.down) / down) * component.stride + Math.floor((x * component.across) / across)
    ]!;
  const { data } = picture;
  const clamp = (value: number) => Math.round(Math.max(0, Math.min(255, value)));
  for (let y = 0, to = 0; y < height; y++) {
    for (let x = 0; x < width; x++, to += 4) {
      const light = sampleOf(first, x, y);
      data[to + 3] = 255;
      if (!second || !third) {
        data[to] = data[to + 1] = data[to + 2] = light;
        continue;
      }
      const blueness = sampleOf(second, x, y);
      const redness = sampleOf(third, x, y);
      data[to] = isRgb ? redness : clamp(light + 1.772 * (blueness - 128));
      data[to + 1] = isRgb ? blueness : clamp(light - 0.344136 * (blueness - 128) - 0.714136 * (redness - 128));
      data[to + 2] = isRgb ? light : clamp(light + 1.402 * (redness - 128));
    }
  }
  return picture;
}
