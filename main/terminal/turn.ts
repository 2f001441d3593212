/**
 * Where a line of the assistant's may go: to a shell that waits for a command with nothing typed, or to the very program
 * that its own last line began.
 */
import { type DrawnRow, isInsideCommand, isShellPrompt } from './drawnRow.ts';
import type { Front } from './processTree.ts';
import type { TypedLine } from './typedLine.ts';

/** `line`: the person writes one. `program`: the keys go to one of theirs. `busy`: the assistant's own one doesn't read yet. */
export type Turn = 'free' | 'line' | 'program' | 'busy';

interface Seen {
  front: Front | null;
  row: DrawnRow;
}

/** A shell without a line editor reads its commands in such blocks. What its `read` waits for is less. */
const COMMAND_BYTES = 8192;

export function waitsForCommand({ front, row }: Seen): boolean {
  if (front?.is === 'carrier') return isShellPrompt(row);
  if (front?.is !== 'shell') return false;
  // For a command it has a line editor, and for anything else it puts the terminal back.
  if (front.isEditor) return true;
  return front.asksFor === null ? isShellPrompt(row) : front.asksFor >= COMMAND_BYTES;
}

/** The shell waits for the rest of a command: what comes next becomes a part of it. */
export const goesOn = (line: TypedLine, row: DrawnRow): boolean => isInsideCommand(row) && !line.isFirstPrompt(row);

const reads = ({ isByKey, isListening, asksFor }: Front) => isByKey || isListening || (asksFor ?? 0) > 0;

interface Typed extends Seen {
  line: TypedLine;
  /** What was pressed last may not have been shown or begun yet. */
  isTyping: boolean;
  /** The programs that had the keys when somebody first typed after the assistant's last line. */
  ownGroup: number | null;
}

/** Once somebody has typed since the assistant's last line. */
export function turnAt({ line, isTyping, ownGroup, ...seen }: Typed): Turn {
  const { front, row } = seen;
  if (front?.is === 'program' && front.group !== ownGroup) return 'program';
  if (isTyping || line.isOpen(row)) return 'line';
  if (waitsForCommand(seen)) return goesOn(line, row) ? 'line' : 'free';
  if (front?.is !== 'program') return 'program';
  // Otherwise what was typed ahead may still lie before it, and begin something else.
  return reads(front) ? 'free' : 'busy';
}

/** Where the system doesn't tell whether it reads, it may. */
export const mayRead = (front: Front): boolean => reads(front) || front.asksFor === null;

const READ_MS = 500;

interface Shown extends Seen {
  front: Front;
  /** So long its last output has stood there. */
  stoodMs: number;
  /** So long ago its line was sent. */
  ranMs: number;
  /** It draws the whole screen, now and then by itself. */
  hasScreen: boolean;
}

/** Whether a command could be seen to ask. */
export function couldAsk({ front, row, stoodMs, ranMs, hasScreen }: Shown): boolean {
  if (!mayRead(front)) return false;
  // What takes keys beside its work prints at any moment, and asks nothing by that.
  const isBeside = hasScreen || (row.before === '' && !((front.asksFor ?? 0) > 0));
  return (isBeside ? ranMs : stoodMs) >= READ_MS;
}
