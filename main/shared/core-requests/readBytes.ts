/** Reads a file of Core in the signed-in user's name: bounded, in time, and from Core itself alone. */
import type { Fetch } from '../../../core-adapter/core-access/clientContractFetch.ts';
import { type BodyBounds, BodyError, boundedBody, boundedText } from '../../../shared/boundedBody.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { parsedJson } from '../../../shared/json.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { workInTurns } from '../files/inTurns.ts';

export interface CoreReads {
  baseUrl: string;
  /** Empty when nobody is signed in. */
  token(): string;
  fetch?: Fetch;
  timeoutMs?: number;
  clock?: Clock;
}

export interface BytesAsked {
  path: string;
  accept: string;
  max: number;
  /** Where the type of an answer decides how much of it is taken. */
  maxOf?(mimeType: string): number;
  timeoutMs: number;
  /** The time counts anew from each piece on: a large file comes on a slow line, too. */
  isPatient?: true;
  headers?: Readonly<Record<string, string>>;
  /** Hears the bytes as they come: afterwards, a large file would hold this process. */
  digest?: BodyBounds['digest'];
  /** Looks at the head of an answer: a text refuses it before its body is read. */
  refuse?(answer: { mimeType: string; headers: Headers; status: number }): string | null;
}

export type BytesRead =
  | { state: 'read'; status: number; mimeType: string; headers: Headers; bytes: Uint8Array }
  /** Core's own code, or `http_404`. */
  | { state: 'refused'; status: number; code: string }
  /** The answer is not what was asked for. */
  | { state: 'unfit'; status: number; code: string }
  | { state: 'too_large'; status: number }
  | { state: 'not_signed_in' | 'unavailable' | 'late' }
  | { state: 'failed'; message: string };

const SAFE_CODE = /^[A-Za-z0-9_.:@-]{1,160}$/;
const REFUSAL_MAX_BYTES = 8_192;

export const mimeTypeOfAnswer = (headers: Headers): string =>
  (headers.get('content-type') ?? '').split(';', 1)[0]!.trim().toLowerCase();

/** The code in a refusal, else its status. */
export function refusalCode(body: unknown, status: number): string {
  const error = isRecord(body) ? own(body, 'error') : null;
  const codes = [isRecord(error) ? own(error, 'code') : null, isRecord(body) ? own(body, 'code') : null];
  const code = codes.find(one => one !== null && one !== undefined);
  return typeof code === 'string' && SAFE_CODE.test(code) ? code : `http_${status}`;
}

function signedIn({ token }: CoreReads): string {
  try {
    return token().trim();
  } catch {
    return '';
  }
}

export async function readBytes(core: CoreReads, asked: BytesAsked): Promise<BytesRead> {
  const token = signedIn(core);
  if (token === '') return { state: 'not_signed_in' };
  const baseUrl = core.baseUrl.replace(/\/+$/, '');
  if (!/^https?:\/\//.test(baseUrl)) return { state: 'unavailable' };
  const { clock = systemClock, fetch = globalThis.fetch } = core;
  const late = new AbortController();
  const startTimer = () => clock.after(core.timeoutMs ?? asked.timeoutMs, () => late.abort());
  let stopTimer = startTimer();
  const inTurns = workInTurns();
  async function nextPiece() {
    if (asked.isPatient) {
      stopTimer();
      stopTimer = startTimer();
    }
    await inTurns();
  }
  let status = 0;
  try {
    const answer = await fetch(baseUrl + asked.path, {
      // Compressed on the way, a file would not have the length that it is said to have.
      headers: {
        ...asked.headers,
        Accept: asked.accept,
        Authorization: `Bearer ${token}`,
        'Accept-Encoding': 'identity',
      },
      redirect: 'error',
      signal: late.signal,
    });
    ({ status } = answer);
    const { headers } = answer;
    const mimeType = mimeTypeOfAnswer(headers);
    if (!answer.ok) {
      const isSaid = mimeType.includes('json');
      const body = isSaid ? await boundedText(answer, { max: REFUSAL_MAX_BYTES }).catch(() => '') : '';
      await answer.body?.cancel().catch(() => {});
      return { state: 'refused', status, code: refusalCode(parsedJson(body), status) };
    }
    const unfit = asked.refuse?.({ mimeType, headers, status });
    if (unfit) {
      await answer.body?.cancel();
      return { state: 'unfit', status, code: unfit };
    }
    const max = asked.maxOf?.(mimeType) ?? asked.max;
    const bytes = await boundedBody(answer, {
      max,
      nextPiece,
      ...(asked.digest && { digest: asked.digest }),
    });
    return { state: 'read', status, mimeType, headers, bytes };
  } catch (error) {
    if (error instanceof BodyError) return { state: 'too_large', status };
    return late.signal.aborted ? { state: 'late' } : { state: 'failed', message: messageOf(error) };
  } finally {
    stopTimer();
  }
}
