const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/** The last `max` bytes of UTF-8 as text, begun at a character, without NUL. */
export function tailText(bytes: Uint8Array, max: number): string {
  let start = Math.max(0, bytes.length - max);
  // Continuation bytes have the form 10xxxxxx.
  if (start > 0) while (start < bytes.length && (bytes[start]! & 0xc0) === 0x80) start++;
  return decoder.decode(bytes.subarray(start)).replaceAll('\0', '');
}

/** Keeps the end of a stream of bytes, and counts them all. */
export class OutputTail {
  readonly #limit: number;
  #chunks: Uint8Array[] = [];
  #kept = 0;
  #total = 0;

  constructor(limit: number) {
    this.#limit = limit;
  }

  get total(): number {
    return this.#total;
  }

  push(chunk: Uint8Array): void {
    this.#total += chunk.length;
    this.#kept += chunk.length;
    this.#chunks.push(chunk);
    while (this.#chunks.length > 1 && this.#kept - this.#chunks[0]!.length >= this.#limit) {
      this.#kept -= this.#chunks.shift()!.length;
    }
  }

  /** The last `bytes` bytes as text, without what is no character: a cut one at the end disappears. */
  text(bytes = this.#limit): string {
    const whole = new Uint8Array(this.#kept);
    let at = 0;
    for (const chunk of this.#chunks) {
      whole.set(chunk, at);
      at += chunk.length;
    }
    return tailText(whole, bytes).replaceAll('\uFFFD', '');
  }
}
