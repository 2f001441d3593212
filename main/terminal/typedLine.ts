import { type DrawnRow, endsAtCursor, isShellPrompt } from './drawnRow.ts';

const MAX_INPUT = 2000;
const INTERRUPT = '\x03';
export const CLEAR_LINE = '\x15';
/** Ctrl+D ends what a program reads, and Ctrl+L only draws the line again. */
const WRITE_NOTHING = ['\x04', '\f'];

/** The time and the like change in a prompt. */
const lasting = (shown: string) => shown.trim().replace(/\d+/g, '0');
const promptOf = (row: DrawnRow) => (endsAtCursor(row) ? lasting(row.before) : '');
/** So much of what was typed and is shown is no accident. */
const TELLING_CHARS = 6;

/** The line that a person has begun in a terminal, as far as their keys tell, and otherwise what is shown of it. */
export class TypedLine {
  #text = '';
  /** So many characters stand behind the cursor. */
  #behind = 0;
  /** A key did something else there, such as to bring back an earlier line. */
  #isUnknown = false;
  /** What stood there when a line began. */
  readonly #prompts = new Set<string>();
  /** Those of them that only shells have. */
  readonly #shells = new Set<string>();
  /** The line before. The shell may not have answered its Return yet, and then it still stands there. */
  #last = '';

  get text(): string {
    return this.#text;
  }
  get isEmpty(): boolean {
    return this.#text === '' && !this.#isUnknown;
  }

  /** Nothing has been typed yet. */
  begin(row: DrawnRow): void {
    this.#text = '';
    this.#behind = 0;
    this.#isUnknown = false;
    this.meet(row);
  }
  /** A line begins there, of whoever it is. */
  meet(row: DrawnRow): void {
    const prompt = promptOf(row);
    const shown = row.before.trim();
    // A long one goes on in further rows.
    const isOld = this.#last !== '' && (shown.endsWith(this.#last) || this.#last.endsWith(shown));
    if (prompt === '' || isOld) return;
    this.#prompts.add(prompt);
    if (isShellPrompt(row)) this.#shells.add(prompt);
  }

  /** What stands there was typed, or brought back by a key, and said by no program. */
  isShownIn(row: DrawnRow): boolean {
    const shown = lasting(row.before);
    const end = this.#text.trimEnd().slice(-TELLING_CHARS);
    const isTyped = end.length === TELLING_CHARS && row.before.trimEnd().endsWith(end);
    return isTyped || [...this.#shells].some(prompt => shown.startsWith(prompt));
  }
  isAtShell = (row: DrawnRow): boolean => this.#shells.has(promptOf(row));

  /** Keys may have gone to a program that has ended, or have taken back what others wrote: then only the prompt is left. */
  isOpen(row: DrawnRow): boolean {
    if (this.isEmpty || this.#prompts.has(promptOf(row))) return false;
    // That prompt may be a new one. What was typed last would stand right before the cursor.
    return this.#isUnknown || !isShellPrompt(row) || row.before.at(-1) === this.#text.at(-1);
  }

  /** Some people's prompt looks like what others see within a command. */
  isFirstPrompt(row: DrawnRow): boolean {
    const [first = promptOf(row)] = this.#prompts;
    return first === promptOf(row);
  }

  /** Gives the line that this key has ended, if it did. */
  press(key: string): string | null {
    if (WRITE_NOTHING.includes(key)) return null;
    if (!['\r', '\n', INTERRUPT, CLEAR_LINE].includes(key)) {
      this.#edit(key);
      return null;
    }
    const text = this.#text;
    this.#last = text.trim();
    // Of a line with the cursor in its midst some shells keep the rest.
    this.#isUnknown = key === CLEAR_LINE && (this.#behind > 0 || this.#isUnknown);
    this.#text = '';
    this.#behind = 0;
    return text;
  }

  /** As programs with an editable line take it: what is corrected in its midst goes out whole. */
  #edit(key: string) {
    const characters = [...this.#text];
    const at = characters.length - this.#behind;
    switch (key.replace(/^\x1b[[O]/, 'ESC ')) {
      case 'ESC D':
        this.#behind = Math.min(this.#behind + 1, characters.length);
        break;
      case 'ESC C':
        this.#behind = Math.max(this.#behind - 1, 0);
        break;
      case 'ESC H':
      case '\x01':
        this.#behind = characters.length;
        break;
      case 'ESC F':
      case '\x05':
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
        else this.#isUnknown = true;
    }
    this.#text = characters.slice(-MAX_INPUT).join('');
  }
}
