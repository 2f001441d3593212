import { type Clock, systemClock } from './clock.ts';

export interface BodyBounds {
  /** The most bytes taken; a longer body is refused, as soon as its length is declared if that tells it. */
  max: number;
  /** The longest wait for the next bytes; without it the request's own time limit has to cover the body. */
  idleMs?: number;
  /** Hears every byte in order, as a hash does. */
  digest?: { update(bytes: Uint8Array): unknown };
  clock?: Clock;
  /** Awaited after each piece: a fast line always has the next one, and nobody else would get a turn. */
  nextPiece?(): Promise<void>;
}

/** Why a body was not taken. That its connection broke is told by the connection's own error. */
export class BodyError extends Error {
  readonly code: 'body_too_large' | 'body_silent';
  constructor(code: BodyError['code']) {
    super(code === 'body_too_large' ? 'The answer is too large.' : 'The server stopped answering.');
    this.name = 'BodyError';
    this.code = code;
  }
}

/** The pieces of an answer's body. Whoever stops reading, or is refused, ends the transfer as well. */
export async function* boundedPieces(
  { body, headers }: Pick<Response, 'body' | 'headers'>,
  { max, idleMs, digest, clock = systemClock, nextPiece }: BodyBounds,
): AsyncGenerator<Uint8Array, void> {
  if (!body) return;
  const reader = body.getReader();
  let taken = 0;
  try {
    if (Number(headers.get('content-length') ?? 0) > max) throw new BodyError('body_too_large');
    while (true) {
      const { done, value } = await (idleMs === undefined ? reader.read() : inTime(clock, idleMs, reader.read()));
      if (done) return;
      taken += value.byteLength;
      if (taken > max) throw new BodyError('body_too_large');
      digest?.update(value);
      yield value;
      if (nextPiece) await nextPiece();
    }
  } finally {
    reader.cancel().catch(() => {});
  }
}

/** The whole body in memory, or a `BodyError`. */
export async function boundedBody(answer: Pick<Response, 'body' | 'headers'>, bounds: BodyBounds): Promise<Uint8Array> {
  const said = Number(answer.headers.get('content-length') ?? 0);
  // Filled piece by piece: to put a large body together at its end would hold the process.
  const told = new Uint8Array(Number.isSafeInteger(said) && said > 0 && said <= bounds.max ? said : 0);
  // What was compressed on its way is longer than it was said to be.
  const rest: Uint8Array[] = [];
  let filled = 0;
  let length = 0;
  for await (const piece of boundedPieces(answer, bounds)) {
    length += piece.byteLength;
    if (rest.length > 0 || length > told.length) {
      rest.push(piece);
      continue;
    }
    told.set(piece, filled);
    filled = length;
  }
  if (length === told.length) return told;
  if (filled === 0 && rest.length === 1) return rest[0]!;
  const whole = new Uint8Array(length);
  let at = 0;
  for (const piece of [told.subarray(0, filled), ...rest]) {
    whole.set(piece, at);
    at += piece.byteLength;
  }
  return whole;
}

/** Far above any JSON that Core answers. */
const JSON_BODY_MAX_BYTES = 64 * 1024 * 1024;

/** The same as text, without a byte order mark. */
export const boundedText = async (
  answer: Pick<Response, 'body' | 'headers'>,
  bounds: BodyBounds = { max: JSON_BODY_MAX_BYTES },
): Promise<string> => new TextDecoder().decode(await boundedBody(answer, bounds));

function inTime<T>(clock: Clock, ms: number, work: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const cancel = clock.after(ms, () => reject(new BodyError('body_silent')));
    work.then(resolve, reject).finally(cancel);
  });
}
