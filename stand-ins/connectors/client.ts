/** Speaks with connectors, by the library of their own protocol. It is loaded once somebody uses one. */
import https from 'node:https';
import { Readable } from 'node:stream';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { ConnectorFailure } from './failure.ts';
import { type Launch, programOf } from './program.ts';

/** Where a name leads that no name server knows, and who vouches for it. */
export interface PlayedAt {
  port: number;
  ca: string;
}

export type ConnectorPlace =
  { launch: Launch } | { url: string; isLegacy: boolean; headers: Readonly<Record<string, string>>; at?: PlayedAt };

export interface Question {
  message: string;
  /** The fields of the form, as a JSON schema. */
  schema: JsonRecord;
}
export interface Answered {
  action: 'accept' | 'decline' | 'cancel';
  content?: Record<string, string | number | boolean | string[]>;
}

export interface UseOptions {
  /** The person may have to answer before the connector does. */
  ask?(question: Question): Promise<Answered>;
  signal?: AbortSignal;
  /** So long it may say nothing; a question to the person doesn't count. */
  patienceMs?: number;
}

/** Programs may first have to be fetched. */
const PATIENCE_MS = 30_000;
const LONGEST_MS = 30 * 60_000;

const NETWORK: Readonly<Record<string, string>> = {
  ECONNREFUSED: 'connection_refused',
  ENOTFOUND: 'address_unknown',
  EAI_AGAIN: 'address_unknown',
};

/** Connects, lets `work` use the connector, and leaves nothing of it behind. What keeps it from being used is a `ConnectorFailure`. */
export async function withConnector<T>(
  place: ConnectorPlace,
  work: (client: Client, options: RequestOptions) => Promise<T>,
  { ask, signal, patienceMs = PATIENCE_MS }: UseOptions = {},
): Promise<T> {
  const [{ Client }, { ElicitRequestSchema }] = await Promise.all([
    import('@modelcontextprotocol/sdk/client/index.js'),
    import('@modelcontextprotocol/sdk/types.js'),
  ]);
  const client = new Client(
    { name: 'vesk', version: '1' },
    { capabilities: ask ? { elicitation: { form: { applyDefaults: true } } } : {} },
  );
  const over = new AbortController();
  let patience: NodeJS.Timeout | undefined;
  const waitAgain = () => {
    clearTimeout(patience);
    patience = setTimeout(() => over.abort(new ConnectorFailure('failed', 'no_answer')), patienceMs);
  };
  if (ask) {
    client.setRequestHandler(ElicitRequestSchema, async ({ params }) => {
      if (!('requestedSchema' in params)) return { action: 'decline' };
      clearTimeout(patience);
      const { message, requestedSchema } = params;
      return { ...(await ask({ message, schema: requestedSchema }).finally(waitAgain)) };
    });
  }
  const ended = signal ? AbortSignal.any([signal, over.signal]) : over.signal;
  const options = { signal: ended, timeout: LONGEST_MS, onprogress: waitAgain };
  const transport = await transportTo(place);
  let isClosed = false;
  client.onclose = () => {
    isClosed = true;
  };
  const told = (error: unknown) => {
    if (ended.aborted)
      return ended.reason instanceof ConnectorFailure ? ended.reason : new ConnectorFailure('failed', 'stopped');
    return isClosed && 'launch' in place && codeOf(error) === CONNECTION_CLOSED
      ? new ConnectorFailure('failed', 'program_ended')
      : failureOf(error, place);
  };
  waitAgain();
  try {
    await client.connect(transport, options).catch(error => {
      throw told(error);
    });
    waitAgain();
    return await work(client, options).catch(error => {
      // What the connector itself refuses, it says in its own words.
      if (isOwnWord(error) && !ended.aborted && !isClosed) throw error;
      throw Object.assign(told(error), { isUnclear: true });
    });
  } finally {
    clearTimeout(patience);
    if (!ended.aborted && 'terminateSession' in transport) {
      await (transport as StreamableHTTPClientTransport).terminateSession().catch(() => {});
    }
    await client.close();
    await transport.close();
  }
}

async function transportTo(place: ConnectorPlace): Promise<Transport> {
  if ('launch' in place) return programOf(place.launch);
  const { isLegacy, at } = place;
  const url = new URL(place.url);
  const options = { requestInit: { headers: { ...place.headers } }, ...(at && { fetch: fetchAt(at) }) };
  if (isLegacy) {
    const { SSEClientTransport } = await import('@modelcontextprotocol/sdk/client/sse.js');
    return new SSEClientTransport(url, options);
  }
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js');
  return new StreamableHTTPClientTransport(url, options) as Transport;
}

const CONNECTION_CLOSED = -32_000;
const codeOf = (error: unknown): unknown => (error instanceof Error && 'code' in error ? error.code : undefined);
export const isOwnWord = (error: unknown): error is Error & { code: number } =>
  error instanceof Error && error.name === 'McpError';

function failureOf(error: unknown, place: ConnectorPlace): ConnectorFailure {
  if (error instanceof ConnectorFailure) return error;
  const code = codeOf(error);
  if ('launch' in place) return new ConnectorFailure('failed', 'program_not_started');
  if (code === 401) return new ConnectorFailure('needs_auth', 'oauth_required', code);
  if (typeof code === 'number' && code >= 300 && code <= 599)
    return new ConnectorFailure('failed', 'http_status', code);
  // Something answers there, but in no words of a connector.
  if (code !== undefined || !(error instanceof TypeError)) return new ConnectorFailure('failed', 'no_connector');
  return new ConnectorFailure('unreachable', NETWORK[String(codeOf(error.cause))] ?? 'connection_failed');
}

function fetchAt({ port, ca }: PlayedAt) {
  return (target: string | URL, init: RequestInit = {}) =>
    new Promise<Response>((resolve, reject) => {
      const { host, hostname, pathname, search } = new URL(target);
      const { method = 'GET', headers, body, signal } = init;
      const sent = https.request(
        {
          host: '127.0.0.1',
          port,
          ca,
          servername: hostname,
          path: pathname + search,
          agent: false,
          method,
          headers: { ...Object.fromEntries(new Headers(headers)), host },
          ...(signal && { signal }),
        },
        response => {
          const { statusCode: status = 500 } = response;
          const isEmpty = status === 204 || status === 304;
          const told = Object.entries(response.headers).map(([name, value]): [string, string] => [name, String(value)]);
          resolve(
            new Response(isEmpty ? null : (Readable.toWeb(response) as ReadableStream), { status, headers: told }),
          );
        },
      );
      sent.on('error', reject).end(body);
    });
}
