/** A request to Core that may take as long as its signal allows. The platform's own client gives up after five minutes. */
import { request as httpRequest } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { hostError } from '../connection/hostError.ts';

export const CORE_LONG_RESPONSE_MAX_BYTES = 12 * 1024 * 1024;

export interface CoreFetchInit {
  method: string;
  headers: Readonly<Record<string, string>>;
  body?: string;
  signal: AbortSignal;
}
export interface CoreFetched {
  status: number;
  /** The header of that name. */
  retryAfter: string | null;
  text(): string;
}

/** Follows no redirect. The whole body is there before it resolves. */
export async function nodeHttpCoreFetch(address: string, init: CoreFetchInit): Promise<CoreFetched> {
  const { method, body, signal } = init;
  const url = new URL(address);
  const send = { 'http:': httpRequest, 'https:': httpsRequest }[url.protocol];
  if (!send) throw hostError('core_request_protocol_invalid');
  const length = body === undefined ? {} : { 'content-length': String(Buffer.byteLength(body)) };

  return new Promise((resolve, reject) => {
    const request = send(url, { method, headers: { ...init.headers, ...length } }, response => {
      const pieces: Buffer[] = [];
      let taken = 0;
      response.on('data', (piece: Buffer) => {
        taken += piece.length;
        if (taken > CORE_LONG_RESPONSE_MAX_BYTES) request.destroy(hostError('core_response_too_large'));
        else pieces.push(piece);
      });
      response.on('error', reject);
      response.on('end', () =>
        resolve({
          status: response.statusCode ?? 0,
          retryAfter: response.headers['retry-after'] ?? null,
          text: () => Buffer.concat(pieces).toString('utf8'),
        }),
      );
    });
    const abort = () => request.destroy(Object.assign(new Error('aborted'), { name: 'AbortError' }));
    request.on('error', reject);
    request.on('close', () => {
      signal.removeEventListener('abort', abort);
      // Does nothing once it has been answered.
      reject(hostError('core_unreachable'));
    });
    if (signal.aborted) return abort();
    signal.addEventListener('abort', abort);
    request.end(body);
  });
}
