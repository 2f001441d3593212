/** What a program has printed, put together from what came live and from the last lines that the Runner keeps. */
import type { ProcessOutputChunk } from '../../../core-contracts/runner/runs/processOutput.ts';

export type PrintedPart = Pick<ProcessOutputChunk, 'stream' | 'text'>;

const MAX_CHARACTERS = 200_000;

/** With what came after it. The oldest of it goes when it becomes long. */
export function withPrintedPart(parts: readonly PrintedPart[], next: PrintedPart): readonly PrintedPart[] {
  const last = parts.at(-1);
  const joined =
    last?.stream === next.stream ? [...parts.slice(0, -1), { ...last, text: last.text + next.text }] : [...parts, next];
  let length = joined.reduce((sum, { text }) => sum + text.length, 0);
  while (length > MAX_CHARACTERS) {
    const [oldest, ...rest] = joined as [PrintedPart, ...PrintedPart[]];
    const cut = Math.min(oldest.text.length, length - MAX_CHARACTERS);
    length -= cut;
    joined.splice(
      0,
      joined.length,
      ...(cut < oldest.text.length ? [{ ...oldest, text: oldest.text.slice(cut) }] : []),
      ...rest,
    );
  }
  return joined;
}

/** With what was printed before somebody listened: the end of a stream, which may be known already as a whole or in part. */
export function withStreamEnd(parts: readonly PrintedPart[], end: PrintedPart): readonly PrintedPart[] {
  const known = parts.flatMap(({ stream, text }) => (stream === end.stream ? [text] : [])).join('');
  if (known.includes(end.text)) return parts;
  let common = Math.min(known.length, end.text.length);
  while (common > 0 && !known.endsWith(end.text.slice(0, common))) common--;
  return withPrintedPart(parts, { ...end, text: end.text.slice(common) });
}

/** What programs mark colours with, without the character that begins it: that was taken out on the way. */
const MARK = /\[(?:[0-4]|[2-49]\d|10[0-7])(?:;\d{1,3})*m/g;
const MARKS_END = /\[(?:0|22|39|49)m/;

/** As a terminal would leave it: without the marks of colours, and each line as it was last written. */
export const terminalText = (text: string): string =>
  (MARKS_END.test(text) ? text.replace(MARK, '') : text)
    .split('\n')
    .map(line => {
      const written = line.endsWith('\r') ? line.slice(0, -1) : line;
      return written.slice(written.lastIndexOf('\r') + 1);
    })
    .join('\n');
