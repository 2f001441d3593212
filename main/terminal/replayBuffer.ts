/** The end of a terminal's output, as text. */
import { byteLength } from '../../shared/reading/values.ts';

/** How a program wants the terminal: a screen of its own, the mouse, marks around what is pasted. Or all as at the start. */
const MODES = /\x1b(?:c|\[\?([\d;]+)([hl]))/g;
const OWN_SCREEN = ['47', '1047', '1049'];

export class ReplayBuffer {
  readonly #limit: number;
  /** As they were when what is left here began. */
  readonly #modes = new Map<string, string>();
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
    while (this.#bytes > this.#limit && this.#chunks.length - dropped > 1) {
      this.#drop(this.#chunks[dropped]!.text);
      this.#bytes -= this.#chunks[dropped++]!.bytes;
    }
    if (dropped > 0) this.#chunks.splice(0, dropped);
    const [only] = this.#chunks;
    if (this.#bytes <= this.#limit || !only) return;
    this.#drop(only.text.slice(0, -this.#limit));
    only.text = only.text.slice(-this.#limit);
    this.#bytes = only.bytes = byteLength(only.text);
  }

  #drop(text: string) {
    if (!text.includes('\x1b')) return;
    for (const [, modes, end] of text.matchAll(MODES)) {
      if (!modes) this.#modes.clear();
      for (const mode of modes?.split(';') ?? []) {
        this.#modes.delete(mode);
        this.#modes.set(mode, end!);
      }
    }
  }

  /** A program has drawn on a screen of its own, and not all of that is left. */
  get isScreenCut(): boolean {
    return OWN_SCREEN.some(mode => this.#modes.get(mode) === 'h');
  }

  text(): string {
    const modes = [...this.#modes].map(([mode, end]) => `\x1b[?${mode}${end}`);
    return [...modes, ...this.#chunks.map(({ text }) => text)].join('');
  }

  /** The last characters only: it is asked after each chunk of a flood. */
  end(characters: number): string {
    let end = '';
    for (let at = this.#chunks.length - 1; at >= 0 && end.length < characters; at--) end = this.#chunks[at]!.text + end;
    return end.slice(-characters);
  }
}
