/**
 * A terminal's output on its way to the view. Of a flood, the lines that would leave the view's memory before anybody could
 * see them never get there: drawing them all would take many times as long as printing them.
 */
import { LOCAL_TERMINAL_LIMITS, TERMINAL_SCROLLBACK } from '../../window-contract/terminal/localTerminalContracts.ts';

/** After so many more, nothing of a line is left. */
const LINES_KEPT = TERMINAL_SCROLLBACK + LOCAL_TERMINAL_LIMITS.maxRows + 1;
/** What is shorter may be the rest of an escape sequence, and is no flood. */
const FLOOD_CHARS = 1024;
const ONLY_LINES = /^[\t\n\r\x20-\x7e\xa0-\uffff]*$/;
/** The way to the view takes long texts badly. */
const MESSAGE_CHARS = 256 * 1024;
const LINE_END = '\r\n';

function linesIn(text: string): number {
  let lines = 0;
  for (let at = text.indexOf(LINE_END); at >= 0; at = text.indexOf(LINE_END, at + 2)) lines++;
  return lines;
}

export class OutputBacklog {
  #held: { text: string; lines: number }[] = [];
  #length = 0;
  /** From here on there are only lines, and nothing before them that they could complete. */
  #linesFrom = 1;
  #lines = 0;

  get length(): number {
    return this.#length;
  }

  push(text: string): void {
    const isLines = text.length >= FLOOD_CHARS && ONLY_LINES.test(text);
    const lines = isLines ? linesIn(text) : 0;
    this.#held.push({ text, lines });
    this.#length += text.length;
    if (!isLines) {
      this.#linesFrom = this.#held.length + 1;
      this.#lines = 0;
    } else if (this.#held.length > this.#linesFrom) {
      this.#lines += lines;
      this.#leaveOut();
    }
  }

  #leaveOut() {
    for (let first = this.#held[this.#linesFrom]!; this.#lines - first.lines >= LINES_KEPT; ) {
      // What is kept begins at the left as well.
      const isBegun = this.#held[this.#linesFrom - 1]?.text === LINE_END;
      this.#held.splice(this.#linesFrom, 1, ...(isBegun ? [] : [{ text: LINE_END, lines: 0 }]));
      if (!isBegun) this.#linesFrom++;
      this.#length -= first.text.length - (isBegun ? 0 : LINE_END.length);
      this.#lines -= first.lines;
      first = this.#held[this.#linesFrom]!;
    }
  }

  /** All of it, as the messages that bring it to the view. */
  take(): string[] {
    const messages: string[] = [];
    let message = '';
    for (const { text } of this.#held) {
      if (message !== '' && message.length + text.length > MESSAGE_CHARS) {
        messages.push(message);
        message = '';
      }
      message += text;
    }
    if (message !== '') messages.push(message);
    this.#linesFrom = Math.max(0, this.#linesFrom - this.#held.length);
    this.#held = [];
    this.#length = this.#lines = 0;
    return messages;
  }
}
