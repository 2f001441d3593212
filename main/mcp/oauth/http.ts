/** The requests of a sign-in to one connector. Each goes only to an address that the guard has just checked. */
import http from 'node:http';
import https from 'node:https';
import { isIP, type LookupFunction } from 'node:net';
import { rootCertificates } from 'node:tls';
import { McpOAuthFailure } from './failure.ts';
import type { GuardAnswer, McpOAuthGuard, McpOAuthPurpose } from './guard.ts';

export const MCP_OAUTH_HTTP_LIMITS = Object.freeze({
  timeoutMs: 15_000,
  bodyBytes: 1024 * 1024,
  redirects: 3,
  errorDescription: 300,
});

export interface McpOAuthAnswer {
  status: number;
  /** Null where there is none: an empty body, or another text. */
  json: unknown;
}

export interface McpOAuthHttpOptions {
  guard: McpOAuthGuard;
  /** Certificate authorities beside the usual ones. */
  ca?: readonly string[] | undefined;
  /** Another way to a checked address. */
  route?: ((answer: GuardAnswer) => { address: string; port: number } | null) | undefined;
  onRequest?: ((request: { method: string; url: string; purpose: McpOAuthPurpose }) => void) | undefined;
  /** Ends what is under way, and all that would come. */
  signal?: AbortSignal | undefined;
}

export type McpOAuthHttp = ReturnType<typeof createMcpOAuthHttp>;

interface Request {
  method: 'GET' | 'POST';
  headers: Record<string, string>;
  body?: string;
}

const REDIRECTS = [301, 302, 303, 307, 308];

export function createMcpOAuthHttp({ guard, ca, route, onRequest, signal }: McpOAuthHttpOptions) {
  async function send(url: URL, purpose: McpOAuthPurpose, via: McpOAuthPurpose | undefined, request: Request) {
    signal?.throwIfAborted();
    const target = await guard.resolveForRequest(url, { purpose, ...(via && { via }) });
    const { method, headers, body } = request;
    onRequest?.({ method, url: target.url.origin + target.url.pathname, purpose });
    const other = route?.(target);
    // Not asked again: the name may stand for another computer by now.
    const lookup: LookupFunction = (_name, options, done) => {
      const [first] = target.addresses;
      if (options.all) done(null, [...target.addresses]);
      else done(null, first!.address, first!.family);
    };
    return new Promise<http.IncomingMessage>((resolve, reject) => {
      const { request: open } = target.url.protocol === 'http:' ? http : https;
      const sent = open({
        method,
        lookup,
        agent: false,
        path: target.url.pathname + target.url.search,
        host: other?.address ?? target.hostname,
        port: other?.port ?? target.port,
        ...(!isIP(target.hostname) && { servername: target.hostname }),
        ...(ca && { ca: [...rootCertificates, ...ca] }),
        headers: {
          host: target.url.host,
          accept: 'application/json',
          'accept-encoding': 'identity',
          // Some servers refuse whoever sends none.
          'user-agent': 'VeskBrell Desktop',
          ...headers,
          ...(body !== undefined && { 'content-length': Buffer.byteLength(body) }),
        },
        signal: AbortSignal.any([AbortSignal.timeout(MCP_OAUTH_HTTP_LIMITS.timeoutMs), ...(signal ? [signal] : [])]),
      });
      sent.on('response', resolve).on('error', reject).end(body);
    });
  }

  async function ask(address: string, purpose: McpOAuthPurpose, request: Request): Promise<McpOAuthAnswer> {
    let url = URL.parse(address);
    for (let hop = 0; ; hop++) {
      // An address that is none is refused by the guard, in its own words.
      const response = await send(
        url ?? (address as never),
        hop ? 'redirect' : purpose,
        hop ? purpose : undefined,
        request,
      );
      const { statusCode: status = 0, headers } = response;
      if (!REDIRECTS.includes(status)) return { status, json: await jsonOf(response) };
      response.destroy();
      if (purpose === 'token_endpoint') {
        throw new McpOAuthFailure('oauth_token_endpoint_redirect', 'The token endpoint answered with a redirect.');
      }
      // What is posted is for nobody else.
      const next =
        request.method === 'GET' && hop < MCP_OAUTH_HTTP_LIMITS.redirects && URL.parse(headers.location ?? '', url!);
      if (!next) return { status, json: null };
      url = next;
    }
  }

  const post = (type: string, body: string, headers: Record<string, string> = {}): Request => ({
    method: 'POST',
    body,
    headers: { ...headers, 'content-type': type },
  });

  return {
    getJson: (url: string, purpose: McpOAuthPurpose) => ask(url, purpose, { method: 'GET', headers: {} }),
    postJson: (url: string, purpose: McpOAuthPurpose, body: object) =>
      ask(url, purpose, post('application/json', JSON.stringify(body))),
    postForm: (url: string, purpose: McpOAuthPurpose, form: Record<string, string>, headers?: Record<string, string>) =>
      ask(url, purpose, post('application/x-www-form-urlencoded', new URLSearchParams(form).toString(), headers)),
  };
}

async function jsonOf(response: http.IncomingMessage): Promise<unknown> {
  const pieces: Buffer[] = [];
  let length = 0;
  for await (const piece of response) {
    length += piece.length;
    // Leaving the loop ends the connection.
    if (length > MCP_OAUTH_HTTP_LIMITS.bodyBytes) return null;
    pieces.push(piece);
  }
  try {
    return JSON.parse(Buffer.concat(pieces).toString('utf8'));
  } catch {
    return null;
  }
}
