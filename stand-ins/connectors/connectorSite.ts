/**
 * A connector and the server that signs people in to it, under names of the web that lead to this computer. What it
 * serves can be tampered with: everything in it is, after all, somebody else's.
 */
import { createHash, X509Certificate } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import http, { type IncomingMessage, type ServerResponse } from 'node:http';
import https from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import { type Answer, openAuthorization } from './authorization.ts';
import { makeCertificate } from './certificate.ts';

export const CONNECTOR_HOST = 'notes.example.com';
export const SIGN_IN_HOST = 'signin.example.com';
export const CONNECTOR_URL = `https://${CONNECTOR_HOST}/mcp`;
export const ISSUER = `https://${SIGN_IN_HOST}`;

/** Changes what is served; none of them is there at first. */
export interface Tampering {
  resource?(told: JsonRecord): JsonRecord;
  metadata?(told: JsonRecord): JsonRecord;
  /** The address that the browser is sent back to. */
  back?(url: URL): void;
  /** Another answer for a path: a status, or an address to go to. */
  instead?(path: string): number | string | null;
}

export type ConnectorSite = Awaited<ReturnType<typeof openConnectorSite>>;

function passOn(request: IncomingMessage, response: ServerResponse, port: number) {
  const { method, url: path, headers } = request;
  const own = { ...headers, host: `127.0.0.1:${port}` };
  const asked = http.request({ host: '127.0.0.1', port, method, path, headers: own }, answer => {
    response.writeHead(answer.statusCode ?? 502, answer.headers);
    answer.pipe(response);
  });
  asked.once('error', () => response.destroy());
  request.pipe(asked);
}

const escaped = (text: string) => text.replace(/[&<>"]/g, sign => `&#${sign.charCodeAt(0)};`);
const document = (title: string, body: string) =>
  `<!doctype html><html lang="en"><meta charset="utf-8"><title>${title}</title><style>body{max-width:24em;margin:15vh auto;font:16px/1.5 system-ui}button{margin-right:8px;padding:8px 18px;font:inherit}</style><h1>${title}</h1>${body}</html>`;

export async function openConnectorSite({ folder }: { folder?: string } = {}) {
  // Applications keep for good what they were registered as, so a server that starts again has to know them.
  const file = folder === undefined ? null : join(folder, 'connector-clients.json');
  const authorization = openAuthorization({
    ...(file && {
      clients: {
        get: () => (existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}),
        set: clients => writeFileSync(file, JSON.stringify(clients)),
      },
    }),
  });
  const tampering: Tampering = {};
  const requests: string[] = [];
  const certificate = makeCertificate([CONNECTOR_HOST, SIGN_IN_HOST]);

  /** Sites of others that answer under their own names here, by the port of each. */
  const others = new Map<string, number>();

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const { method = 'GET', headers } = request;
    const url = new URL(request.url ?? '/', `https://${headers.host}`);
    requests.push(`${method} ${url.host}${url.pathname}`);
    let text = '';
    for await (const part of request) text += part;
    const send = ({ status, body }: Answer, more: Record<string, string> = {}) =>
      response
        .writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store', ...more })
        .end(body === null ? '' : JSON.stringify(body));
    const sendPage = (status: number, title: string, body: string) =>
      response.writeHead(status, { 'content-type': 'text/html; charset=utf-8' }).end(document(title, body));

    const instead = tampering.instead?.(url.pathname) ?? null;
    if (typeof instead === 'number') return void send({ status: instead, body: null });
    if (instead !== null) return void response.writeHead(307, { location: instead }).end();
    const form = new URLSearchParams(text);

    switch (`${method} ${url.host.split(':')[0]}${url.pathname}`) {
      case `GET ${CONNECTOR_HOST}/.well-known/oauth-protected-resource/mcp`: {
        const told = { resource: CONNECTOR_URL, authorization_servers: [ISSUER], scopes_supported: ['notes.read'] };
        return void send({ status: 200, body: tampering.resource?.(told) ?? told });
      }
      case `POST ${CONNECTOR_HOST}/mcp`:
        return void send(...callConnector(text, headers.authorization ?? ''));
      // It has nothing to tell by itself.
      case `GET ${CONNECTOR_HOST}/mcp`:
        return void send({ status: 405, body: null });
      case `GET ${SIGN_IN_HOST}/.well-known/oauth-authorization-server`: {
        const told = {
          issuer: ISSUER,
          authorization_endpoint: `${ISSUER}/authorize`,
          token_endpoint: `${ISSUER}/token`,
          registration_endpoint: `${ISSUER}/register`,
          revocation_endpoint: `${ISSUER}/revoke`,
          code_challenge_methods_supported: ['S256'],
          token_endpoint_auth_methods_supported: ['none'],
          scopes_supported: ['notes.read', 'notes.write', 'offline_access'],
          authorization_response_iss_parameter_supported: true,
        };
        return void send({ status: 200, body: tampering.metadata?.(told) ?? told });
      }
      case `POST ${SIGN_IN_HOST}/register`: {
        const body: unknown = JSON.parse(text);
        return void send(authorization.register(isRecord(body) ? body : {}));
      }
      case `GET ${SIGN_IN_HOST}/authorize`: {
        const asked = authorization.asked(url.searchParams);
        if (!asked) return void sendPage(400, 'This request is not valid', '<p>Nobody is sent back.</p>');
        const what = `<p>${escaped(asked.name)} wants to use <b>${CONNECTOR_HOST}</b>: ${escaped(asked.scope)}</p>`;
        const choices =
          '<button name="choice" value="allow">Allow</button><button name="choice" value="deny">Deny</button>';
        const account = '<p><label>Account <input name="account" value="mia@example.com"></label></p>';
        return void sendPage(200, 'Sign in', `<form method="post">${what}${account}${choices}</form>`);
      }
      case `POST ${SIGN_IN_HOST}/authorize`: {
        const asked = authorization.asked(url.searchParams);
        if (!asked) return void sendPage(400, 'This request is not valid', '<p>Nobody is sent back.</p>');
        const back = new URL(asked.redirectUri);
        if (form.get('choice') === 'deny') back.searchParams.set('error', 'access_denied');
        else back.searchParams.set('code', authorization.allow(asked, form.get('account') ?? ''));
        if (asked.state !== null) back.searchParams.set('state', asked.state);
        back.searchParams.set('iss', ISSUER);
        tampering.back?.(back);
        return void response.writeHead(303, { location: back.href }).end();
      }
      case `POST ${SIGN_IN_HOST}/token`:
        return void send(authorization.token(form));
      case `POST ${SIGN_IN_HOST}/revoke`:
        return void send(authorization.revoke(form));
      default:
        return void send({ status: 404, body: { error: 'not_found' } });
    }
  }
  const server = https.createServer(certificate, (request, response) => {
    const port = others.get(request.headers.host ?? '');
    if (port === undefined) void answer(request, response);
    else passOn(request, response, port);
  });
  /** The sign-in page for a browser that knows none of the names. */
  const plain = http.createServer((request, response) => {
    request.headers.host = SIGN_IN_HOST;
    void answer(request, response);
  });

  /** As much of a connector as it takes to see whose token was used. */
  function callConnector(text: string, header: string): [Answer, Record<string, string>?] {
    const holder = authorization.holder(header.replace(/^Bearer /, ''));
    if (holder?.resource !== CONNECTOR_URL) {
      const place = `https://${CONNECTOR_HOST}/.well-known/oauth-protected-resource/mcp`;
      return [{ status: 401, body: null }, { 'www-authenticate': `Bearer resource_metadata="${place}"` }];
    }
    const { id, method, params } = JSON.parse(text) as { id?: unknown; method?: string; params?: JsonRecord };
    if (id === undefined) return [{ status: 202, body: null }];
    const tool = { name: 'list_notes', description: 'Lists notes.', inputSchema: { type: 'object' } };
    const result =
      method === 'initialize'
        ? {
            protocolVersion: params?.['protocolVersion'],
            capabilities: { tools: {} },
            serverInfo: { name: 'notes', version: '1' },
          }
        : method === 'tools/call'
          ? { content: [{ type: 'text', text: `3 notes of ${holder.account}` }] }
          : { tools: [{ ...tool, annotations: { readOnlyHint: true } }] };
    return [{ status: 200, body: { jsonrpc: '2.0', id, result } }];
  }

  const servers = [server, plain];
  for (const one of servers) {
    await new Promise<void>((resolve, reject) => one.once('error', reject).listen(0, '127.0.0.1', resolve));
  }
  const close = async () => {
    for (const one of servers) {
      one.closeAllConnections();
      await new Promise<void>(resolve => one.close(() => resolve()));
    }
  };
  return {
    port: (server.address() as AddressInfo).port,
    signInUrl: `http://127.0.0.1:${(plain.address() as AddressInfo).port}`,
    /** From now on this name of the web leads to that port of this computer. */
    answerFor: (host: string, port: number) => void others.set(host, port),
    /** Whoever is to trust it needs this. */
    ca: certificate.cert,
    /** The digest of its key, for a browser that is to trust it. */
    keyDigest: createHash('sha256')
      .update(new X509Certificate(certificate.cert).publicKey.export({ type: 'spki', format: 'der' }))
      .digest('base64'),
    authorization,
    tampering,
    /** Method, host and path of all that came. */
    requests,
    close,
    [Symbol.asyncDispose]: close,
  };
}
