/**
 * Knows which keys the person really pressed in a page, since the system tells this process before the page. Text is
 * accepted only when it is made of them, each used once.
 */
import { type Clock, steadyClock, systemClock } from '../../shared/clock.ts';
import { type KeyCandidates, type KeyPress, keystrokeCandidates } from './keystrokes.ts';

/** A page may be stuck for a while on a busy computer. Without the begin of a line, its rest would be another command. */
const RECENT_MS = 10_000;
const MAX_PRESSES = 256;
/** Somebody may look through the choices of an input method for a while. */
const IME_MS = 30_000;
const PASTE_MS = 5000;
const MAX_IME_CHARS = 1000;

const NAMED_KEY = /^\x1b(?:\[[\d;]{0,16}[A-Za-z~]|O[A-Za-z])/;
const WHEEL = /^(?:\x1b[[O][AB])+/;
const BRACKETED = /^\x1b\[200~([\s\S]*)\x1b\[201~$/;
const NOT_ASCII = /^[^\0-\x9f]+/;

type Press = (KeyCandidates | { texts: readonly string[]; isWheel: true }) & { at: number };

/** As the emulator hands a pasted text on. */
const asPasted = (text: string) => text.replace(/\r?\n/g, '\r');

export interface KeystrokeLedgerOptions {
  /** Failures are empty texts. */
  readClipboard?(): Promise<string>;
  clock?: Clock;
}

export class KeystrokeLedger {
  readonly #clock: Clock;
  #readClipboard: () => Promise<string>;
  #presses: Press[] = [];
  #pastes: { text: string; at: number }[] = [];
  #reading: Promise<void> | null = null;
  #imeAt = Number.NEGATIVE_INFINITY;

  constructor({ readClipboard = async () => '', clock = systemClock }: KeystrokeLedgerOptions = {}) {
    this.#readClipboard = readClipboard;
    this.#clock = steadyClock(clock);
  }

  setClipboardReader(reader: () => Promise<string>): void {
    this.#readClipboard = reader;
  }

  note(input: KeyPress): void {
    const candidates = keystrokeCandidates(input);
    if (!candidates) return;
    const at = this.#clock.now();
    if (candidates.isIme) this.#imeAt = at;
    if (candidates.isPaste) this.#readPaste();
    else this.#add({ ...candidates, at });
  }

  /** A key that an input method has taken, of which the system says no more than where it lies. */
  noteComposing(code = ''): void {
    const of = { type: 'keyDown', code, shift: false, control: false, alt: false, meta: false } as const;
    this.note({ ...of, key: 'Process', isComposing: true });
    // An accent by itself.
    this.note({ ...of, key: 'Dead', isComposing: false });
  }

  /** Full-screen programs get it as arrow keys. */
  noteWheel(): void {
    this.#add({ texts: [], isWheel: true, at: this.#clock.now() });
  }

  noteNativePaste(text: string): void {
    this.#pastes = [...this.#pastes.slice(-3), { text: asPasted(text), at: this.#clock.now() }];
  }

  /** Settles when the clipboard has been read that a paste needs; null when none is. */
  pendingPasteReads(): Promise<void> | null {
    return this.#reading;
  }

  consume(text: string): boolean {
    return text !== '' && (this.#consumePaste(text) || this.#consumePresses(text));
  }

  #add(press: Press) {
    this.#presses = [...this.#presses.slice(1 - MAX_PRESSES), press];
  }

  #readPaste() {
    const reading = this.#readClipboard()
      .then(
        text => this.noteNativePaste(text),
        () => {},
      )
      .finally(() => {
        if (this.#reading === reading) this.#reading = null;
      });
    this.#reading = reading;
  }

  #consumePaste(text: string): boolean {
    const plain = BRACKETED.exec(text)?.[1] ?? text;
    const now = this.#clock.now();
    const at = this.#pastes.findIndex(paste => now - paste.at <= PASTE_MS && paste.text !== '' && paste.text === plain);
    if (at >= 0) this.#pastes = this.#pastes.toSpliced(at, 1);
    return at >= 0;
  }

  #consumePresses(text: string): boolean {
    const now = this.#clock.now();
    const isComposed = now - this.#imeAt <= IME_MS && text.length <= MAX_IME_CHARS;
    const recent = this.#presses.filter(press => now - press.at <= ('isIme' in press ? IME_MS : RECENT_MS));
    let [rest, used] = [text, 0];
    while (rest !== '') {
      const composed = isComposed ? NOT_ASCII.exec(rest)?.[0] : undefined;
      if (composed) {
        rest = rest.slice(composed.length);
        continue;
      }
      // A press in between that sent nothing, such as one that only scrolled, is passed over.
      const next = recent.findIndex((press, at) => at >= used && sentBy(press, rest) !== null);
      if (next < 0) return false;
      rest = rest.slice(sentBy(recent[next]!, rest)!.length);
      used = next + 1;
    }
    this.#presses = recent.slice(used).filter(press => !isComposed || !('isIme' in press));
    return true;
  }
}

/** What the text begins with when this press made it. */
function sentBy(press: Press, text: string): string | null {
  if ('isWheel' in press) return WHEEL.exec(text)?.[0] ?? null;
  if (press.isNamed) return NAMED_KEY.exec(text)?.[0] ?? null;
  return press.texts.find(one => text.startsWith(one)) ?? null;
}
