/** Takes the browser back from one sign-in. It hears on this computer alone, and ends with the first answer. */
import http from 'node:http';
import type { AddressInfo } from 'node:net';
import { MCP_OAUTH_FLOW_TTL_MS } from '../../../core-contracts/mcp/forms.ts';

export const MCP_OAUTH_LOOPBACK_PATH = '/oauth/callback';

const NAMES = ['code', 'state', 'iss', 'error', 'error_description'] as const;
const MAX_VALUE = 4_096;

/** As they came, unchecked: any page or program can call the listener. */
export type McpOAuthAnswerParams = Partial<Record<(typeof NAMES)[number], string>>;

export interface McpOAuthLoopback {
  readonly port: number;
  readonly redirectUri: string;
  /** Without the port, which is another one each time. */
  readonly registeredRedirectUri: string;
  /** Null when nobody came in time. */
  readonly result: Promise<McpOAuthAnswerParams | null>;
  address(): { address: string; port: number };
  close(): void;
}

const PAGE_HEADERS = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  // The address of this page holds the code.
  'referrer-policy': 'no-referrer',
  'content-security-policy': "default-src 'none'; frame-ancestors 'none'",
  connection: 'close',
};
/** The same for every answer: whether it was a good one is found out later, and shown in the application. */
const PAGE = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Back to VeskBrell</title>
<h1>Back to VeskBrell</h1>
<p>The application goes on from here. You can close this page.</p>
<p lang="zh">请回到 VeskBrell，可以关闭这个页面。</p>
</html>`;

export function startMcpOAuthLoopback({
  timeoutMs = MCP_OAUTH_FLOW_TTL_MS,
  path = MCP_OAUTH_LOOPBACK_PATH,
} = {}): Promise<McpOAuthLoopback> {
  const { promise: result, resolve: settle } = Promise.withResolvers<McpOAuthAnswerParams | null>();
  let isOver = false;
  let port = 0;
  let timer: NodeJS.Timeout | undefined;

  const server = http.createServer((request, response) => {
    if (isOver) return void response.writeHead(410).end();
    // A name that somebody led to this computer does not count.
    if (request.headers.host !== `127.0.0.1:${port}`) {
      return void response.writeHead(400, { 'content-type': 'text/plain' }).end('bad host');
    }
    const url = URL.parse(request.url ?? '', `http://127.0.0.1:${port}`);
    if (request.method !== 'GET' || url?.pathname !== path) return void response.writeHead(404).end();
    const params = Object.fromEntries(
      NAMES.flatMap(name => {
        const value = url.searchParams.get(name);
        return value === null || value.length > MAX_VALUE ? [] : [[name, value]];
      }),
    );
    isOver = true;
    response.writeHead(200, PAGE_HEADERS).end(PAGE, () => finish(params));
    // Who does not wait for the page has answered all the same.
    response.on('close', () => finish(params));
  });

  function finish(params: McpOAuthAnswerParams | null) {
    isOver = true;
    clearTimeout(timer);
    settle(params);
    server.close();
    server.closeAllConnections();
  }

  return new Promise((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', () => {
      ({ port } = server.address() as AddressInfo);
      // Nobody waits at quit for a person in the browser.
      server.unref();
      timer = setTimeout(() => finish(null), Math.max(1, timeoutMs)).unref();
      resolve(
        Object.freeze({
          port,
          result,
          redirectUri: `http://127.0.0.1:${port}${path}`,
          registeredRedirectUri: `http://127.0.0.1${path}`,
          address: () => ({ address: '127.0.0.1', port }),
          close: () => finish(null),
        }),
      );
    });
  });
}
