/** Requests to Core whose bodies are too large to be held: they are written piece by piece, as fast as Core takes them. */
import { type ClientRequest, type IncomingMessage, request as sendHttp } from 'node:http';
import { request as sendHttps } from 'node:https';
import { Writable } from 'node:stream';
import { noteCoreUrl } from '../../../core-adapter/core-access/coreRequestMeter.ts';
import { CLIENT_CONTRACT, CLIENT_CONTRACT_HEADER } from '../../../core-contracts/headers.ts';
import { parsedJson } from '../../../shared/json.ts';
import { CORE_REQUEST_BASES } from './coreAddresses.ts';
import { notifyAuthResponseObserver } from './fetchJson.ts';

export interface StreamedRequest {
  token: string;
  method?: 'PUT' | 'POST';
  /** With a `Content-Length`: without one the body goes out in chunks of unknown number. */
  headers: Readonly<Record<string, string>>;
  signal?: AbortSignal;
  /** The longest time without any traffic on the connection. */
  idleMs?: number;
  maxAnswerBytes?: number;
}

export interface StreamedAnswer {
  status: number;
  headers: IncomingMessage['headers'];
  /** Null when the body is no JSON. */
  data: unknown;
}

export class StreamedRequestError extends Error {
  readonly code: 'silent' | 'answer_too_large';
  constructor(code: StreamedRequestError['code']) {
    super(code === 'silent' ? 'The server did not answer in time.' : code);
    this.name = 'StreamedRequestError';
    this.code = code;
  }
}

export interface StreamedRequestsOptions {
  baseUrl?: string;
  notifyAuth?: (headers: unknown, status: number, data: unknown) => void;
}

/** Writes the body, which is whole when this resolves. Its stream is destroyed as soon as nothing more of it is wanted. */
export type BodyWriter = (body: Writable) => void | Promise<void>;

export function createStreamedRequests({
  baseUrl = CORE_REQUEST_BASES.bff,
  notifyAuth = notifyAuthResponseObserver,
}: StreamedRequestsOptions = {}) {
  /**
   * Resolves with Core's answer, also with one that comes before the whole body was sent. Rejects with the signal's
   * reason, with what the writer threw, or with what broke the connection. Redirects are answers and not followed.
   */
  return (path: string, options: StreamedRequest, write: BodyWriter): Promise<StreamedAnswer> => {
    const { token, method = 'PUT', signal, idleMs = 60_000, maxAnswerBytes = 262_144 } = options;
    const url = baseUrl + path;
    const headers = {
      ...options.headers,
      Accept: 'application/json',
      Authorization: `Bearer ${token}`,
      [CLIENT_CONTRACT_HEADER]: CLIENT_CONTRACT,
    };
    return new Promise((resolve, reject) => {
      if (signal?.aborted) return reject(signal.reason);
      noteCoreUrl(url, CORE_REQUEST_BASES);
      const request = (url.startsWith('https:') ? sendHttps : sendHttp)(url, { method, headers });
      const body = bodyOf(request);

      let isSettled = false;
      let isAnswered = false;
      const settle = (act: () => void) => {
        if (isSettled) return;
        isSettled = true;
        signal?.removeEventListener('abort', cancel);
        body.destroy();
        request.destroy();
        act();
      };
      const fail = (error: unknown) => settle(() => reject(error));
      const cancel = () => fail(signal?.reason);
      signal?.addEventListener('abort', cancel);

      request.setTimeout(idleMs, () => fail(new StreamedRequestError('silent')));
      request.on('error', fail);
      request.on('response', response => {
        // Nothing more of the body is wanted, whatever the answer says.
        isAnswered = true;
        body.destroy();
        readAnswer(response, maxAnswerBytes).then(answer => {
          notifyAuth(headers, answer.status, answer.data);
          settle(() => resolve(answer));
        }, fail);
      });
      Promise.resolve()
        .then(() => write(body))
        .then(
          () => void body.end(),
          error => {
            if (!isAnswered) fail(error);
          },
        );
    });
  };
}

/** The body as a stream of its own: when it is destroyed, the answer can still be read. */
function bodyOf(request: ClientRequest): Writable {
  const body = new Writable({
    highWaterMark: 262_144,
    write(piece, _encoding, taken) {
      // Called once the connection took the piece, so a slow connection slows the writer.
      request.write(piece, taken);
    },
    final(ended) {
      request.end(ended);
    },
  });
  // Whoever writes hears of it by the writer's own promise.
  body.on('error', () => {});
  return body;
}

async function readAnswer(response: IncomingMessage, max: number): Promise<StreamedAnswer> {
  const pieces: Buffer[] = [];
  let length = 0;
  for await (const piece of response as AsyncIterable<Buffer>) {
    length += piece.length;
    if (length > max) throw new StreamedRequestError('answer_too_large');
    pieces.push(piece);
  }
  const data = parsedJson(Buffer.concat(pieces).toString('utf8')) ?? null;
  return { status: response.statusCode ?? 0, headers: response.headers, data };
}
