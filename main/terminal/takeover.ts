/**
 * Who may write into a terminal. While a program asks for a password or a code, the assistant is kept out, and what the
 * person types then is hidden from it for as long as the terminal lives.
 */
import type { TerminalHand } from '../../window-contract/terminal/localTerminalContracts.ts';

export const TAKEOVER_MARK = '[needs_user_takeover]';
const MASK = '••••';
const MAX_INPUT = 2000;
const INTERRUPT = '\x03';
const CLEAR_LINE = '\x15';
/** What a program may have asked to stand around a pasted text. */
const PASTE_MARKS = /\x1b\[20[01]~/g;

export class Takeover {
  #isLocked = false;
  #input = '';
  #submittedAt: number | null = null;
  readonly #secrets = new Set<string>();
  /** Something was written since the last line ended: it must not be completed by the assistant. */
  #hasOpenLine = false;
  #isSending = false;

  get isLocked(): boolean {
    return this.#isLocked;
  }
  get hasOpenLine(): boolean {
    return this.#hasOpenLine;
  }

  lock(): void {
    this.#isLocked = true;
  }

  /** The assistant types, or has done so. */
  sending(isSending: boolean): void {
    this.#isSending = isSending;
  }

  /** Each write of a person, and a command that was placed for one. */
  noteWritten(text: string, bytesTotal: number): void {
    for (const character of text.replace(PASTE_MARKS, '')) {
      const isSubmit = character === '\r' || character === '\n';
      const endsLine = isSubmit || character === INTERRUPT || character === CLEAR_LINE;
      this.#hasOpenLine = !endsLine;
      if (this.#isLocked) this.#noteSecret(character, { isSubmit, endsLine, bytesTotal });
    }
  }

  #noteSecret(
    character: string,
    { isSubmit, endsLine, bytesTotal }: { isSubmit: boolean; endsLine: boolean; bytesTotal: number },
  ) {
    if (endsLine) {
      if (this.#input !== '') {
        this.#secrets.add(this.#input);
        if (isSubmit) this.#submittedAt = bytesTotal;
      }
      this.#input = '';
    } else if (character === '\x7f' || character === '\b') this.#input = [...this.#input].slice(0, -1).join('');
    else if (character >= ' ') this.#input = (this.#input + character).slice(-MAX_INPUT);
  }

  /** The program went on to another line by itself: what was typed until then may stand there alone. */
  noteNewLine(): void {
    // Less than that gives nothing away, and would hide half of what the assistant reads.
    if (this.#input.length > 2) this.#secrets.add(this.#input);
  }

  /** Whether what was asked for has been typed, and the program went on. */
  isAnswered(bytesTotal: number, asksStill: boolean): boolean {
    return this.#input === '' && this.#submittedAt !== null && bytesTotal > this.#submittedAt && !asksStill;
  }

  release(): void {
    if (this.#input !== '') this.#secrets.add(this.#input);
    this.#input = '';
    this.#submittedAt = null;
    this.#isLocked = false;
  }

  mask(text: string): string {
    const secrets = [...this.#secrets].sort((a, b) => b.length - a.length);
    return secrets.reduce((shown, secret) => shown.replaceAll(secret, MASK), text);
  }

  /** What the person is told. `waitsForLine`: the assistant was refused because of a line that is not complete. */
  hand(isAsked: boolean, waitsForLine: boolean): TerminalHand {
    if (this.#isLocked) return isAsked ? 'person' : null;
    if (this.#isSending) return 'assistant';
    return waitsForLine && this.#hasOpenLine ? 'line' : null;
  }
}
