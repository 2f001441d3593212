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
/** Ctrl+D ends what a program reads, and writes nothing. */
const END_OF_INPUT = '\x04';
const BACKSPACES = ['\x7f', '\b'];
/** A pasted text, with what a program has asked to stand around it. Where a line of it ends, such a program runs nothing. */
const PASTED = /\x1b\[200~([\s\S]*?)(?:\x1b\[201~|$)/g;
/** One press each, as the emulator hands it on. */
const KEYS = /\x1b(?:\[[\d;]*[A-Za-z~]|O[A-Za-z])|[\s\S]/gu;

/** An editable line goes on in the next row with a character that draws the cursor there, and is written over at once. */
const overRows = (secret: string) =>
  new RegExp([...secret].map(character => RegExp.escape(character)).join('(?:[^\\r\\n]?\\r)?'), 'gu');

export class Takeover {
  #isLocked = false;
  #input = '';
  /** So many characters stand behind the cursor. */
  #behind = 0;
  #submittedAt: number | null = null;
  readonly #secrets = new Set<string>();
  /**
   * So many characters stand on the line that the person has begun, which the assistant must not complete: without end
   * once a key did something else there, such as to bring back an earlier line.
   */
  #typed = 0;
  #isSending = false;

  get isLocked(): boolean {
    return this.#isLocked;
  }
  get hasOpenLine(): boolean {
    return this.#typed > 0;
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
    const typed = text.replace(PASTED, (_all, pasted: string) => pasted.replace(/[\r\n]/g, ''));
    for (const key of typed.match(KEYS) ?? []) {
      const isSubmit = key === '\r' || key === '\n';
      const endsLine = isSubmit || key === INTERRUPT || key === CLEAR_LINE;
      if (endsLine) this.#typed = 0;
      else if (BACKSPACES.includes(key)) this.#typed = Math.max(0, this.#typed - 1);
      else if (key !== END_OF_INPUT) this.#typed += key >= ' ' ? 1 : Number.POSITIVE_INFINITY;
      if (this.#isLocked) this.#noteSecret(key, { isSubmit, endsLine, bytesTotal });
    }
  }

  #noteSecret(
    key: string,
    { isSubmit, endsLine, bytesTotal }: { isSubmit: boolean; endsLine: boolean; bytesTotal: number },
  ) {
    if (endsLine) {
      if (this.#input !== '') {
        this.#secrets.add(this.#input);
        if (isSubmit) this.#submittedAt = bytesTotal;
      }
      this.#input = '';
      this.#behind = 0;
    } else this.#edit(key);
  }

  /** As programs with an editable line take it: what is corrected in its midst goes out whole. */
  #edit(key: string) {
    const characters = [...this.#input];
    const at = characters.length - this.#behind;
    switch (key.replace(/^\x1b[[O]/, 'ESC ')) {
      case 'ESC D':
        this.#behind = Math.min(this.#behind + 1, characters.length);
        break;
      case 'ESC C':
        this.#behind = Math.max(this.#behind - 1, 0);
        break;
      case 'ESC H':
        this.#behind = characters.length;
        break;
      case 'ESC F':
        this.#behind = 0;
        break;
      case 'ESC 3~':
        this.#behind -= characters.splice(at, 1).length;
        break;
      case '\x7f':
      case '\b':
        if (at > 0) characters.splice(at - 1, 1);
        break;
      default:
        if (key >= ' ') characters.splice(at, 0, key);
    }
    this.#input = characters.slice(-MAX_INPUT).join('');
  }

  /** The program went on to another line by itself: what was typed until then may stand there alone. */
  noteNewLine(): void {
    // Less than that gives nothing away, and would hide half of what the assistant reads.
    if (this.#input.length > 2) this.#secrets.add(this.#input);
  }

  /** All that was typed went to a program that has ended: none of it stands on the prompt. */
  noteKeysRead(): void {
    this.#typed = 0;
  }

  /** Whether what was asked for has been typed, and the program went on. */
  isAnswered(bytesTotal: number, asksStill: boolean): boolean {
    return this.#input === '' && this.#submittedAt !== null && bytesTotal > this.#submittedAt && !asksStill;
  }

  release(): void {
    if (this.#input !== '') this.#secrets.add(this.#input);
    this.#input = '';
    this.#behind = 0;
    this.#submittedAt = null;
    this.#isLocked = false;
  }

  /** Of output as it came: once it is drawn, half of what went on in a second row is gone, and nobody knows the other. */
  mask(text: string): string {
    const secrets = [...this.#secrets].sort((a, b) => b.length - a.length);
    return secrets.reduce((shown, secret) => shown.replace(overRows(secret), MASK), text);
  }

  /** What the person is told. `waitsFor`: why the assistant was refused. */
  hand(isAsked: boolean, waitsFor: 'line' | 'program' | null): TerminalHand {
    if (this.#isLocked) return isAsked ? 'person' : null;
    if (this.#isSending) return 'assistant';
    return waitsFor === 'line' && !this.hasOpenLine ? null : waitsFor;
  }
}
