const LINE_FEED = 10;
// Text may begin with a byte order mark; what reads the line decides about it.
const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/**
 * Cuts a stream of UTF-8 bytes into lines. What waits for its line feed is kept as the pieces that came, with a
 * counter: joining and measuring it again with every piece would cost the square of a long line.
 */
export class LineFramer {
  readonly #maxBytes: number;
  #pieces: Uint8Array[] = [];
  #pendingBytes = 0;
  #isTooLong = false;

  /** `maxBytes` bounds the line that has begun and not ended. */
  constructor(maxBytes = Number.POSITIVE_INFINITY) {
    this.#maxBytes = maxBytes;
  }

  /** True once a line grew past the bound. It is forgotten then, and nothing more is read. */
  get isTooLong(): boolean {
    return this.#isTooLong;
  }

  /** The lines that this piece completes, without their line feeds; empty ones too. */
  push(piece: Uint8Array): string[] {
    if (this.#isTooLong) return [];
    const end = piece.lastIndexOf(LINE_FEED);
    if (end < 0) {
      this.#keep(piece);
      return [];
    }
    const lines = decoder.decode(this.#joined(piece.subarray(0, end))).split('\n');
    this.#keep(piece.subarray(end + 1));
    return lines;
  }

  /** What came after the last line feed. The framer begins anew. */
  rest(): string {
    return decoder.decode(this.#joined(new Uint8Array()));
  }

  #keep(piece: Uint8Array) {
    if (piece.length === 0) return;
    this.#pieces.push(piece);
    this.#pendingBytes += piece.length;
    if (this.#pendingBytes <= this.#maxBytes) return;
    this.#isTooLong = true;
    this.#forget();
  }

  #joined(last: Uint8Array): Uint8Array {
    if (this.#pieces.length === 0) return last;
    const whole = new Uint8Array(this.#pendingBytes + last.length);
    let at = 0;
    for (const piece of [...this.#pieces, last]) {
      whole.set(piece, at);
      at += piece.length;
    }
    this.#forget();
    return whole;
  }

  #forget() {
    this.#pieces = [];
    this.#pendingBytes = 0;
  }
}
