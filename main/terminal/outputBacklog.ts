/**
 * A terminal's output on its way to the view. Of a flood, the lines that would leave the view's memory before anybody could
 * see them never get there: drawing them all would take many times as long as printing them.
 */
import { LOCAL_TERMINAL_LIMITS, TERMINAL_SCROLLBACK } from '../../window-contract/terminal/localTerminalContracts.ts';

/** After so many more, nothing of a line is left. */
const LINES_KEPT = TERMINAL_SCROLLBACK + LOCAL_TERMINAL_LIMITS.maxRows + 1;
/** So much after anything but lines may still be the rest of an escape sequence. */
const REST_CHARS = 64;
const ONLY_LINES = /^[\t\n\r\x20-\x7e\xa0-\uffff]*$/;
const COLOUR = /\x1b\[[\d;]*m/g;
const NO_COLOUR = /^\x1b\[0*m$/;
/** A sequence whose rest comes with the next piece. */
const BEGUN = /\x1b(?:\[[\d;]{0,40})?$/;
/** Long messages are slow on their way, and what is typed waits until the one before it is drawn. */
export const MESSAGE_CHARS = 16 * 1024;
/** So much may wait, and a line's length more for each line: most lines of a flood are left out in the end. */
const WAITING_CHARS = 16 * 1024;
const LINE_CHARS = 200;
const LINE_END = '\r\n';

interface Piece {
  text: string;
  lines: number;
}

function linesIn(text: string): number {
  let lines = 0;
  for (let at = text.indexOf(LINE_END); at >= 0; at = text.indexOf(LINE_END, at + 2)) lines++;
  return lines;
}

export class OutputBacklog {
  #held: Piece[] = [];
  #length = 0;
  #begun = '';
  /** What came since the last that was more than coloured lines. */
  #plainChars = 0;
  /** From here on there are only such lines, and nothing before them that they could complete. */
  #linesFrom = 0;
  #lines = 0;
  /** Stands for what was left out: the colours in which it would have gone on, each once, the last one last. */
  #gap: { piece: Piece; colours: Set<string> } | null = null;

  get length(): number {
    return this.#length + this.#begun.length;
  }

  /** Above 1 the shell should wait. */
  get fullness(): number {
    return this.length / (WAITING_CHARS + this.#lines * LINE_CHARS);
  }

  push(output: string): void {
    for (let at = 0; at < output.length; at += MESSAGE_CHARS) this.#add(output.slice(at, at + MESSAGE_CHARS));
  }

  #add(output: string) {
    const all = this.#begun + output;
    this.#begun = BEGUN.exec(all.slice(-50))?.[0] ?? '';
    const text = all.slice(0, all.length - this.#begun.length);
    const isPlain = ONLY_LINES.test(text.includes('\x1b') ? text.replace(COLOUR, '') : text);
    const canGo = isPlain && this.#plainChars >= REST_CHARS;
    const lines = canGo ? linesIn(text) : 0;
    this.#held.push({ text, lines });
    this.#length += text.length;
    this.#plainChars = isPlain ? this.#plainChars + text.length : 0;
    if (canGo) {
      this.#lines += lines;
      this.#leaveOut();
    } else this.#beginLines(this.#held.length);
  }

  #beginLines(from: number) {
    this.#closeGap();
    this.#linesFrom = from;
    this.#lines = 0;
  }

  #leaveOut() {
    for (let first = this.#held[this.#linesFrom]!; this.#lines - first.lines >= LINES_KEPT; ) {
      if (this.#gap) this.#held.splice(this.#linesFrom, 1);
      else {
        this.#gap = { piece: { text: '', lines: 0 }, colours: new Set() };
        this.#held[this.#linesFrom++] = this.#gap.piece;
      }
      const { colours } = this.#gap;
      for (const colour of first.text.match(COLOUR) ?? []) {
        if (NO_COLOUR.test(colour)) colours.clear();
        colours.delete(colour);
        colours.add(colour);
      }
      this.#length -= first.text.length;
      this.#lines -= first.lines;
      first = this.#held[this.#linesFrom]!;
    }
  }

  /** What follows begins at the left, as it would have. */
  #closeGap() {
    if (!this.#gap) return;
    const { piece, colours } = this.#gap;
    piece.text = [...colours, LINE_END].join('');
    this.#length += piece.text.length;
    this.#gap = null;
  }

  /** The next message for the view. */
  take(): string {
    let message = '';
    while (this.#held.length > 0 && (message === '' || message.length + this.#held[0]!.text.length <= MESSAGE_CHARS)) {
      if (this.#held[0] === this.#gap?.piece) this.#closeGap();
      const { text, lines } = this.#held.shift()!;
      message += text;
      this.#length -= text.length;
      if (this.#linesFrom > 0) this.#linesFrom--;
      else this.#lines -= lines;
    }
    if (this.#held.length > 0 || this.#begun === '') return message;
    message += this.#begun;
    this.#begun = '';
    this.#plainChars = 0;
    return message;
  }
}
