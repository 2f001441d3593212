/** A terminal's output as the assistant reads it. */
import { tailText } from '../../shared/outputTail.ts';
import { byteLength } from '../../shared/reading/values.ts';

const COMMANDS = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)/g;
const STRINGS = /\x1b[PX^_][^\x1b]*\x1b\\/g;
const SEQUENCES = /\x1b\[[0-?]*[ -/]*[@-~]/g;
const SHORT = /\x1b[ -/]+[0-~]|\x1b[0-OQ-WYZ`-~\\]/g;
/** Begun at the end, and not yet complete. */
const DANGLING = /\x1b(?:\[[0-?]*[ -/]*|[\]PX^_][^\x07\x1b]*\x1b?|[ -/]*)?$/;
const INVISIBLE = /[\0-\x08\x0b-\x1f\x7f-\x9f]/g;

function lineAsDrawn(line: string): string {
  if (!/[\r\b]/.test(line)) return line;
  let drawn: string[] = [];
  for (const character of line) {
    if (character === '\r') drawn = [];
    else if (character === '\b') drawn.pop();
    else drawn.push(character);
  }
  return drawn.join('');
}

export const withoutSequences = (raw: string): string =>
  raw.replace(COMMANDS, '').replace(STRINGS, '').replace(SEQUENCES, '').replace(SHORT, '').replace(DANGLING, '');

export const stripTerminalControl = (raw: string): string =>
  withoutSequences(raw).replace(/\r+\n/g, '\n').split('\n').map(lineAsDrawn).join('\n').replace(INVISIBLE, '');

const encoder = new TextEncoder();

/** The last bytes of a text, begun at a character. */
export const utf8Tail = (text: string, maxBytes: number): { text: string; cut: boolean } =>
  byteLength(text) <= maxBytes ? { text, cut: false } : { text: tailText(encoder.encode(text), maxBytes), cut: true };

/** Clears what may stand on the prompt (Ctrl-U) and places the line there. Nothing in it can run it. */
export function terminalPromptLinePayload(line: string): string {
  return line === '' || /[\0-\x1f\x7f-\x9f\u2028\u2029]/.test(line) ? '' : `\x15${line}`;
}

const PASTED = /^(\x1b\[200~)([\s\S]*)(\x1b\[201~)$/;
const KEYS_IN_TEXT = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g;

/**
 * What stands between the marks of a paste runs only once the person presses Return. A page from which they copied it could
 * have put an end mark or an interrupt into it, after which the rest would count as typed.
 */
export const pastedAsText = (input: string): string =>
  input.replace(
    PASTED,
    (_all, begin: string, text: string, end: string) => begin + text.replace(KEYS_IN_TEXT, '') + end,
  );
