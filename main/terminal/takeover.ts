/**
 * Who may write into a terminal. While a program asks for a password or a code, the assistant is kept out, and what the
 * person types then is hidden from it for as long as the terminal lives.
 */
import type { TerminalHand } from '../../window-contract/terminal/localTerminalContracts.ts';
import type { DrawnRow } from './drawnRow.ts';
import { fillsScreen } from './terminalReplies.ts';
import { withoutSequences } from './terminalText.ts';
import { TypedLine } from './typedLine.ts';

export const TAKEOVER_MARK = '[needs_user_takeover]';
const MASK = '••••';
/** A pasted text, with what a program has asked to stand around it. Where a line of it ends, such a program runs nothing. */
const PASTED = /\x1b\[200~([\s\S]*?)(?:\x1b\[201~|$)/g;
/** One press each, as the emulator hands it on. */
const KEYS = /\x1b(?:\[[\d;]*[A-Za-z~]|O[A-Za-z])|[\s\S]/gu;
/** Whether to go on, or which of a few ways to take, is no secret. Hidden, each such letter would be gone from all output. */
export const CHOICE = /^(?:y|n|yes|no|\d)$/i;
/** Less than that gives nothing away by itself. */
const TELLING_CHARS = 3;

/** An editable line goes on in the next row with a character that draws the cursor there, and is written over at once. */
const overRows = (secret: string) =>
  new RegExp([...secret].map(character => RegExp.escape(character)).join('(?:[^\\r\\n]?\\r)?'), 'gu');

interface Written {
  /** Of all output so far. */
  bytesTotal: number;
  /** The output ends with a question for a secret. */
  isAsked: boolean;
  row: DrawnRow;
  /** It was typed earlier, and goes to a shell that waits for a command. */
  isCommand: boolean;
}

export class Takeover {
  readonly line = new TypedLine();
  #isLocked = false;
  #answeredAt: number | null = null;
  #isOver = false;
  readonly #secrets = new Set<string>();
  /** Of the line that is being typed: whether it answers a question for a secret, and what had been typed before that. */
  #isAsked = false;
  #before = '';
  /** What of it the terminal has shown. */
  #typed = '';
  #shown = 0;
  /** Lines that came whole, in a paste: what the terminal shows of them comes later. */
  #pasted: { text: string; left: string }[] = [];
  #hasScreen = false;
  #isSending = false;

  get isLocked(): boolean {
    return this.#isLocked;
  }

  /** A program fills the screen. */
  get hasScreen(): boolean {
    return this.#hasScreen;
  }

  lock(): void {
    this.#isLocked = true;
    if (this.line.text !== '') this.#ask();
  }
  /** What stands there was typed before it was asked for, or is a key that something else has taken. */
  #ask() {
    if (!this.#isAsked) this.#before = this.line.text;
    this.#isAsked = true;
  }

  /** The assistant types, or has done so. */
  sending(isSending: boolean): void {
    this.#isSending = isSending;
  }

  /** Nothing has been typed yet. Keys that a program has taken since the last line belong to no other. */
  begin(row: DrawnRow): void {
    this.line.begin(row);
    this.#forgetLine();
  }
  #forgetLine() {
    [this.#typed, this.#shown, this.#isAsked, this.#before] = ['', 0, false, ''];
  }

  /** Each write of a person, and a command that was placed for one. */
  noteWritten(text: string, { bytesTotal, isAsked, row, isCommand }: Written): void {
    if (this.line.isEmpty) this.begin(row);
    if (isAsked) this.#ask();
    let isWhole = this.#typed === '';
    const typed = text.replace(PASTED, (_all, pasted: string) => pasted.replace(/[\r\n]/g, ''));
    for (const key of typed.match(KEYS) ?? []) {
      const line = this.line.press(key);
      if (line === null) {
        if (key >= ' ' && key !== '\x7f') this.#typed += key;
        continue;
      }
      if (line !== '' && !isCommand) this.#judge(line, isWhole);
      // An empty line and an interrupt answer, too; a cleared one is typed again.
      if (this.#isLocked && key !== '\x15') this.#answeredAt = bytesTotal;
      this.#forgetLine();
      isWhole = true;
    }
  }

  /**
   * A line is secret where a secret was asked for, or the terminal didn't show it as it was typed. Programs that fill the
   * screen take most keys without showing them.
   */
  #judge(line: string, isWhole: boolean) {
    if (CHOICE.test(line)) return;
    if (this.#isAsked) this.#keep(line);
    else if (this.#hasScreen || line.length < TELLING_CHARS || this.#shown * 2 >= this.#typed.length) return;
    else if (isWhole) this.#pasted.push({ text: line, left: line });
    else this.#secrets.add(line);
  }

  #keep(answer: string) {
    for (const secret of this.#secretsOf(answer)) this.#secrets.add(secret);
  }
  #secretsOf(answer: string): string[] {
    const since = answer.startsWith(this.#before) ? answer.slice(this.#before.length) : '';
    return since.length < TELLING_CHARS ? [answer] : [answer, since];
  }

  noteOutput(chunk: string): void {
    this.#hasScreen = fillsScreen(chunk, this.#hasScreen);
    // The program went on to another line by itself: what was typed until then may stand there alone.
    const { text } = this.line;
    if (this.#isAsked && text.length >= TELLING_CHARS && chunk.includes('\n')) this.#keep(text);
    if (this.#shown === this.#typed.length && this.#pasted.length === 0) return;
    const plain = withoutSequences(chunk);
    for (const character of plain) if (character === this.#typed[this.#shown]) this.#shown++;
    this.#notePasted(plain);
  }

  /** What is shown of them comes first, and in one piece. */
  #notePasted(output: string) {
    let rest = output.replace(/^[\r\n]+/, '');
    while (this.#pasted.length > 0 && rest !== '') {
      const [one] = this.#pasted as [{ text: string; left: string }];
      const length = Math.min(one.left.length, rest.length);
      if (one.left.slice(0, length) !== rest.slice(0, length)) {
        for (const { text } of this.#pasted.splice(0)) this.#secrets.add(text);
        return;
      }
      one.left = one.left.slice(length);
      rest = rest.slice(length).replace(/^[\r\n]+/, '');
      if (one.left === '') this.#pasted.shift();
    }
  }

  /**
   * Whether the program has been answered, and went on, or has given up. What is typed after that answers nothing, until it
   * asks again.
   */
  isAnswered({ bytesTotal, isAsked, row }: Omit<Written, 'isCommand'>): boolean {
    const isPassed = this.#answeredAt !== null && bytesTotal > this.#answeredAt;
    const hasGoneOn = this.line.text === '' && (isPassed || this.line.isAtShell(row));
    this.#isOver = !isAsked && (this.#isOver || hasGoneOn);
    return this.#isOver;
  }

  release(): void {
    this.#answeredAt = null;
    this.#isOver = false;
    this.#isLocked = false;
  }

  /** Of output as it came: once it is drawn, half of what went on in a second row is gone, and nobody knows the other. */
  mask(text: string): string {
    const hidden = [...this.#secrets, ...this.#pasted.map(one => one.text)];
    if (this.#isAsked && this.line.text.length >= TELLING_CHARS) hidden.push(...this.#secretsOf(this.line.text));
    hidden.sort((a, b) => b.length - a.length);
    return hidden.reduce((shown, secret) => shown.replace(overRows(secret), MASK), text);
  }

  /** What the person is told. `waitsFor`: why the assistant was refused. */
  hand(isAsked: boolean, waitsFor: 'line' | 'program' | null): TerminalHand {
    if (this.#isLocked) return isAsked ? 'person' : null;
    return this.#isSending ? 'assistant' : waitsFor;
  }
}
