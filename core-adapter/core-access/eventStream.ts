import { createParser } from 'eventsource-parser';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { parsedJson } from '../../shared/json.ts';
import { parseRetryAfterMs } from '../../shared/retryAfter.ts';
import { untilAborted } from '../../shared/untilAborted.ts';
import type { Fetch } from './clientContractFetch.ts';

const PATIENCE = { openMs: 60_000, silenceMs: 60_000 };
export const EVENT_STREAM_MESSAGE_LIMIT = 8 * 1024 * 1024;
const REFUSAL_LIMIT = 64 * 1024;

export type EventStreamEnd =
  | { end: 'aborted' }
  /** The line went away, or never was one: come back later. */
  | { end: 'dropped'; why: 'unreachable' | 'closed' | 'silent' | 'not_a_stream' | 'message_too_long' }
  /** Core answered, and not with a stream. `body` is null when it is no JSON. */
  | { end: 'refused'; status: number; body: unknown; retryAfterMs: number | null; retryAfter: string | null };

export interface EventStreamOptions {
  url: string;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  /** Hears the data of each whole message. What it throws ends the stream and comes out of `readEventStream`. */
  onMessage: (data: string) => void;
  /** Hears that the line is open, before any message. */
  onOpen?: () => void;
  clock?: Clock;
  fetch?: Fetch;
  /** How long nothing may come before the line counts as dead: until it is open, and from then on. */
  patience?: { openMs: number; silenceMs: number };
}

/** Follows one connection of server-sent events until it ends, and says how it did. It never connects again by itself. */
export async function readEventStream(options: EventStreamOptions): Promise<EventStreamEnd> {
  const { url, headers, signal, onMessage, onOpen, clock = systemClock, patience = PATIENCE } = options;
  // Looked up at each call, since others add headers of their own to the global one.
  const send: Fetch = options.fetch ?? ((input, init) => globalThis.fetch(input, init));
  if (signal?.aborted) return { end: 'aborted' };

  const line = new AbortController();
  const stop = () => line.abort();
  signal?.addEventListener('abort', stop);
  let silent = false;
  let endWait = () => {};
  const waitFor = (ms: number) => {
    endWait();
    endWait = clock.after(ms, () => {
      silent = true;
      line.abort();
    });
  };
  const dropped = (why: 'unreachable' | 'closed'): EventStreamEnd =>
    signal?.aborted ? { end: 'aborted' } : { end: 'dropped', why: silent ? 'silent' : why };

  const heard = () => waitFor(patience.silenceMs);
  let reader: ReadableStreamDefaultReader<Uint8Array> | undefined;
  try {
    waitFor(patience.openMs);
    let answer: Response;
    try {
      answer = await untilAborted(
        send(url, {
          headers: { Accept: 'text/event-stream', ...headers },
          redirect: 'error',
          cache: 'no-store',
          signal: line.signal,
        }),
        line.signal,
      );
    } catch {
      return dropped('unreachable');
    }
    heard();
    reader = answer.body?.getReader();
    /** The next piece, or null at an end of any kind. */
    const next = async () => {
      try {
        const piece = reader && (await untilAborted(reader.read(), line.signal));
        if (!piece || piece.done) return null;
        heard();
        return piece.value;
      } catch {
        return null;
      }
    };

    if (!answer.ok) {
      const text = await readText(next);
      if (line.signal.aborted) return dropped('closed');
      const retryAfter = answer.headers.get('retry-after');
      const retryAfterMs = parseRetryAfterMs(retryAfter, clock.now());
      return { end: 'refused', status: answer.status, body: parsedJson(text) ?? null, retryAfterMs, retryAfter };
    }
    if (!/^text\/event-stream\b/i.test(answer.headers.get('content-type') ?? '')) {
      return { end: 'dropped', why: 'not_a_stream' };
    }

    onOpen?.();
    let tooLong = false;
    const parser = createParser({
      maxBufferSize: EVENT_STREAM_MESSAGE_LIMIT,
      onEvent: ({ data }) => {
        if (!line.signal.aborted) onMessage(data);
      },
      onError: ({ type }) => {
        tooLong ||= type === 'max-buffer-size-exceeded';
      },
    });
    const decoder = new TextDecoder();
    // What is left unfinished when the line is cut stays in the parser and is never read.
    for (let bytes = await next(); bytes; bytes = await next()) {
      parser.feed(decoder.decode(bytes, { stream: true }));
      if (tooLong) return { end: 'dropped', why: 'message_too_long' };
    }
    return dropped('closed');
  } finally {
    endWait();
    signal?.removeEventListener('abort', stop);
    reader?.cancel().catch(() => {});
    line.abort();
  }
}

async function readText(next: () => Promise<Uint8Array | null>) {
  const decoder = new TextDecoder();
  let text = '';
  for (let bytes = await next(); bytes && text.length <= REFUSAL_LIMIT; bytes = await next()) {
    text += decoder.decode(bytes, { stream: true });
  }
  return text;
}
