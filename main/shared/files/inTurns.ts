/** Long work on the main process, done so that whatever else waits there is never held up. */
import { createHash } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';

const TURN_MS = 4;
/** Takes a millisecond at most, also where the system is slow to hand out memory. */
const PIECE = 64 * 1024;

/** To be awaited after each small piece of the work: lets others go first once a turn has lasted long enough. */
export type NextPiece = () => Promise<void>;

export function workInTurns(): NextPiece {
  let since = performance.now();
  return async () => {
    if (performance.now() - since < TURN_MS) return;
    await setImmediate();
    since = performance.now();
  };
}

export async function sha256InTurns(bytes: Uint8Array, nextPiece: NextPiece): Promise<string> {
  const hash = createHash('sha256');
  for (let at = 0; at < bytes.length; at += PIECE) {
    hash.update(bytes.subarray(at, at + PIECE));
    await nextPiece();
  }
  return hash.digest('hex');
}

/** All pieces in one. */
export async function joinInTurns(pieces: readonly Uint8Array[], nextPiece: NextPiece): Promise<Uint8Array> {
  const whole = Buffer.allocUnsafeSlow(pieces.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const piece of pieces) {
    for (let from = 0; from < piece.length; from += PIECE) {
      whole.set(piece.subarray(from, from + PIECE), at + from);
      await nextPiece();
    }
    at += piece.length;
  }
  return whole;
}

/** Of text that was found to be base64. */
export async function decodedInTurns(base64: string, nextPiece: NextPiece): Promise<Uint8Array> {
  const bytes = Buffer.allocUnsafeSlow(Math.floor((base64.length * 3) / 4));
  let length = 0;
  // Four characters make three bytes, and a piece holds whole groups of them.
  for (let at = 0; at < base64.length; at += PIECE) {
    length += bytes.write(base64.slice(at, at + PIECE), length, 'base64');
    await nextPiece();
  }
  return bytes.subarray(0, length);
}
