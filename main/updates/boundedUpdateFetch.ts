import { BodyError, boundedPieces } from '../../shared/boundedBody.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { joinInTurns, workInTurns } from '../shared/files/inTurns.ts';

const FETCH_MAX_MS = 30_000;

/** One file of a release host, or the little that Core says of itself: bounded in size and time, and from there alone. */
export async function boundedUpdateFetch(
  url: string,
  maxBytes: number,
  withinMs = FETCH_MAX_MS,
  clock: Clock = systemClock,
): Promise<Uint8Array> {
  const late = new AbortController();
  const stopTimer = clock.after(withinMs, () => late.abort());
  try {
    const answer = await fetch(url, {
      redirect: 'error',
      credentials: 'omit',
      // What was signed is what was sent.
      headers: { 'Accept-Encoding': 'identity' },
      signal: late.signal,
    });
    if (!answer.ok || !answer.body || Number(answer.headers.get('content-length') ?? 0) > maxBytes) {
      answer.body?.cancel().catch(() => {});
      throw new Error('update_fetch_failed');
    }
    const pieces: Uint8Array[] = [];
    for await (const piece of boundedPieces(answer, { max: maxBytes })) pieces.push(piece);
    return await joinInTurns(pieces, workInTurns());
  } catch (error) {
    throw error instanceof BodyError ? new Error('update_response_too_large') : error;
  } finally {
    stopTimer();
  }
}
