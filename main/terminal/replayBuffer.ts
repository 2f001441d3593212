/** The end of a terminal's output, as text. */
import { byteLength } from '../../shared/reading/values.ts';

export class ReplayBuffer {
  readonly #limit: number;
  #chunks: { text: string; bytes: number }[] = [];
  #bytes = 0;

  constructor(limit: number) {
    this.#limit = limit;
  }

  get byteLength(): number {
    return this.#bytes;
  }

  push(text: string, bytes = byteLength(text)): void {
    if (text === '') return;
    this.#chunks.push({ text, bytes });
    this.#bytes += bytes;
    let dropped = 0;
    while (this.#bytes > this.#limit && this.#chunks.length - dropped > 1)
      this.#bytes -= this.#chunks[dropped++]!.bytes;
    if (dropped > 0) this.#chunks.splice(0, dropped);
    const [only] = this.#chunks;
    if (this.#bytes <= this.#limit || !only) return;
    only.text = only.text.slice(-this.#limit);
    this.#bytes = only.bytes = byteLength(only.text);
  }

  text(): string {
    return this.#chunks.map(({ text }) => text).join('');
  }

  /** The last characters only: it is asked after each chunk of a flood. */
  end(characters: number): string {
    let end = '';
    for (let at = this.#chunks.length - 1; at >= 0 && end.length < characters; at--) end = this.#chunks[at]!.text + end;
    return end.slice(-characters);
  }
}
