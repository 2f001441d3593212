import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type AnyRoute, findRoute, type Method, type Side } from '../../../core-contracts/routes.ts';
import { type Clock, pause } from '../../../shared/clock.ts';
import { parsedJson } from '../../../shared/json.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { type CoreRequest, Reply, refuse, type Served } from './handlers.ts';

/** What a test makes of the answers of one route. */
export interface Steer {
  /** With a status or a body, the route's own handler is not asked. */
  status?: number;
  body?: unknown;
  headers?: Record<string, string>;
  /** Waits this long on the local Core's clock before it answers. */
  delayMs?: number;
  /** Waits for this before it answers; what never settles hangs. */
  until?: Promise<unknown>;
  /** The work is done, and nobody hears of it: the line is cut, something on the way says 503, or no answer ever comes. */
  lose?: 'cut' | 'error' | 'late';
  /** The line is cut on the way here: nothing is done. */
  drop?: true;
  /** Cuts the connection once so many bytes of the body are out. */
  cutAfterBytes?: number;
  /** Cuts the connection in the middle of this text, once the body has it; of a single character, inside it. */
  cutWithin?: string;
  /** Cuts the connection once so many bytes of the request's own body came in. */
  cutAfterReceived?: number;
  /** Only for requests that pass. */
  when?: (request: SeenRequest) => boolean;
  /** For so many requests; without it for all until it is undone. */
  times?: number;
}

export interface SeenRequest {
  at: number;
  side: Side;
  method: string;
  path: string;
  headers: IncomingHttpHeaders;
  /** The body as it came; of bytes alone nothing is kept. */
  text: string;
  /** Null where this Core has no such route. */
  route: AnyRoute | null;
  /** The status of the answer, once it began. */
  status: number | null;
  /** How it ended: with the whole answer, or because the client or this Core closed the connection. */
  end: Promise<'answered' | 'client gone' | 'cut'>;
  /** Closes the connection now, whatever is still to come. */
  cut(): void;
}

const KEPT_REQUESTS = 2_000;

/** A line on which answers take their time and overtake each other. */
export interface SlowLine {
  fromMs: number;
  toMs: number;
  /** Streams go on as they are; only for requests that pass. */
  when?: (request: SeenRequest) => boolean;
}

/** Core's two addresses on loopback, what they were asked, and how a test steers their answers. */
export async function startServer(of: {
  served: readonly Served[];
  ports: Readonly<Record<Side, number>>;
  clock: Clock;
  log: Log;
}) {
  const { served, clock, log } = of;
  const seen: SeenRequest[] = [];
  const waiting = new Set<() => void>();
  const steers = new Set<{ route: AnyRoute | null; steer: Steer; left: number }>();
  let isReachable = true;
  let line: SlowLine | null = null;
  /** The waits of a slow line: uneven, and the same in each run. */
  let waits = 0;
  const nextWait = ({ fromMs, toMs }: SlowLine) => fromMs + ((++waits * 0.618034) % 1) * (toMs - fromMs);

  const answers = new Map<AnyRoute, Map<string, Served>>();
  for (const one of served) {
    const { route, method } = one;
    const ofRoute = answers.get(route) ?? new Map<string, Served>();
    if (ofRoute.has(method)) throw new Error(`Two handlers serve ${method} ${route.template}.`);
    answers.set(route, ofRoute.set(method, one));
  }

  async function answer(side: Side, message: IncomingMessage, response: ServerResponse) {
    const at = clock.now();
    const end = Promise.withResolvers<Awaited<SeenRequest['end']>>();
    const gone = new AbortController();
    response.on('error', () => {}); // Of a client that has gone.
    response.on('close', () => {
      end.resolve(response.writableFinished ? 'answered' : 'client gone');
      gone.abort();
    });
    const method = (message.method ?? '') as Method;
    const path = message.url ?? '';
    const { headers } = message;
    const steered = [...steers].flatMap(one => one.route ?? []);
    const route = findRoute(new Set([...steered, ...answers.keys()]), side, method, path);
    const cut = () => {
      end.resolve('cut');
      response.destroy();
    };
    const head = { at, side, method, path, headers, text: '', route, status: null, end: end.promise, cut };
    const parts: Buffer[] = [];
    let left = receivedAtMost(head);
    try {
      for await (const part of message as AsyncIterable<Buffer>) {
        parts.push(part);
        left -= part.length;
        if (left <= 0) return cut();
      }
    } catch {
      return; // The client went before it had asked.
    }
    const bytes = parts.length === 1 ? parts[0]! : Buffer.concat(parts);
    const text = message.headers['content-type'] === 'application/octet-stream' ? '' : bytes.toString('utf8');
    const request: SeenRequest = { ...head, text };
    seen.push(request);
    if (seen.length > KEPT_REQUESTS) seen.shift();
    for (const look of [...waiting]) look();

    const { steer } = take(request) ?? {};
    const wait = line && line.when?.(request) !== false ? nextWait(line) : 0;
    if (wait > 0) await pause(clock, wait / 2, gone.signal);
    if (steer?.delayMs) await pause(clock, steer.delayMs, gone.signal);
    if (steer?.until) await Promise.race([steer.until, end.promise]);
    if (steer?.drop) return cut();

    let reply: Reply;
    if (steer && (steer.status !== undefined || steer.body !== undefined)) {
      reply = new Reply(steer.status ?? 200, steer.body ?? {});
    } else {
      const one = route && answers.get(route)?.get(method);
      const json = parsedJson(text);
      const asked: CoreRequest = {
        side,
        method,
        path,
        headers,
        bytes,
        body: isRecord(json) ? json : {},
        gone: gone.signal,
      };
      if (one) reply = await one.answer(asked);
      else {
        log.warn(`${side} has no route for ${method} ${path.split('?')[0]}`);
        reply = new Reply(404, { ok: false, message: 'Not found.' });
      }
    }
    void end.promise.then(how => {
      if (how !== 'answered') reply.onLost?.();
    });
    if (wait > 0) await pause(clock, wait / 2, gone.signal);
    if (steer?.lose === 'cut') return cut();
    if (steer?.lose === 'late') await end.promise;
    if (steer?.lose === 'error') reply = new Reply(503, '');
    if (gone.signal.aborted) return;
    request.status = reply.status;
    await send(response, reply, { ...reply.headers, ...steer?.headers }, steer, cut);
  }

  function receivedAtMost(request: SeenRequest): number {
    for (const one of steers) {
      const { cutAfterReceived, when = () => true } = one.steer;
      if (cutAfterReceived === undefined || !isFor(one, request) || !when(request)) continue;
      if (--one.left <= 0) steers.delete(one);
      return cutAfterReceived;
    }
    return Number.POSITIVE_INFINITY;
  }

  function take(request: SeenRequest) {
    for (const one of [...steers].reverse()) {
      if (!isFor(one, request) || one.steer.when?.(request) === false) continue;
      if (one.steer.cutAfterReceived !== undefined) continue;
      if (--one.left <= 0) steers.delete(one);
      return one;
    }
    return null;
  }

  const sides = (['bff', 'gateway'] as const).map(side => {
    const server = createServer((message, response) => {
      answer(side, message, response).catch((error: unknown) => {
        log.error(
          `${side} failed at ${message.method} ${message.url?.split('?')[0]}: ${error instanceof Error ? error.stack : error}`,
        );
        if (response.headersSent) response.destroy();
        else void send(response, refuse(500, 'local_core_failed', 'The local Core failed.'), {});
      });
    });
    server.on('connection', socket => void (isReachable || socket.destroy()));
    return { side, server };
  });
  const urls = {} as Record<Side, string>;
  try {
    for (const { side, server } of sides) {
      await new Promise<void>((resolve, reject) => {
        server.once('error', reject).listen(of.ports[side], '127.0.0.1', resolve);
      });
      urls[side] = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    }
  } catch (error) {
    for (const { server } of sides) server.close();
    throw error;
  }

  function steerBy(route: AnyRoute | null, steer: Steer): () => void {
    const one = { route, steer, left: steer.times ?? Number.POSITIVE_INFINITY };
    steers.add(one);
    return () => void steers.delete(one);
  }

  /** The requests so far, of one route where one is given. */
  const requests = (route?: AnyRoute) => (route ? seen.filter(one => one.route === route) : [...seen]);

  return {
    bffUrl: urls.bff,
    gatewayUrl: urls.gateway,
    requests,
    /** The first request to a route that passes, now or as soon as it comes. */
    requestTo(route: AnyRoute, passes: (request: SeenRequest) => boolean = () => true): Promise<SeenRequest> {
      return new Promise(resolve => {
        const look = () => {
          const found = seen.find(one => one.route === route && passes(one));
          if (!found) return;
          waiting.delete(look);
          resolve(found);
        };
        waiting.add(look);
        look();
      });
    },
    forgetRequests: () => void seen.splice(0),
    /** Changes what a route answers; the newest change goes first. Answers how to undo it. */
    steer: (route: AnyRoute, steer: Steer) => steerBy(route, steer),
    /** The same for whatever is asked. */
    steerAll: (steer: Steer) => steerBy(null, steer),
    /** Each answer takes its own time from now on; null ends that. */
    slowDown: (slow: SlowLine | null) => void (line = slow),
    /** Cuts every connection, also those that are yet to come, until it can be reached again. */
    setReachable(reachable: boolean) {
      isReachable = reachable;
      if (!reachable) for (const { server } of sides) server.closeAllConnections();
    },
    async close() {
      for (const { server } of sides) {
        const closed = new Promise(resolve => server.close(resolve));
        server.closeAllConnections();
        await closed;
      }
    },
  };
}

const isFor = ({ route }: { route: AnyRoute | null }, request: SeenRequest) =>
  route === null || route === request.route;

async function send(
  response: ServerResponse,
  reply: Reply,
  headers: Record<string, string>,
  { cutAfterBytes = Number.POSITIVE_INFINITY, cutWithin }: Steer = {},
  cut = () => {},
) {
  const { body } = reply;
  let left = cutAfterBytes;
  const write = (part: string | Uint8Array) => {
    const bytes = Buffer.from(part as string);
    if (left <= 0 || response.destroyed) return;
    const at = cutWithin ? bytes.indexOf(cutWithin) : -1;
    if (at >= 0) left = Math.min(left, at + (Buffer.byteLength(cutWithin!) >> 1));
    left -= bytes.length;
    if (left > 0) return void response.write(bytes);
    response.write(bytes.subarray(0, bytes.length + left), cut);
  };
  const whole = typeof body === 'string' || body instanceof Uint8Array ? body : JSON.stringify(body);
  if (typeof body !== 'function') {
    response.writeHead(reply.status, {
      'content-type': typeof body === 'string' ? 'text/plain; charset=utf-8' : 'application/json',
      'content-length': Buffer.byteLength(whole ?? ''),
      ...headers,
    });
    if (reply.status !== 204 && reply.status !== 304 && whole) write(whole);
  } else {
    response.writeHead(reply.status, headers);
    response.flushHeaders();
    await (body as (write: (part: string | Uint8Array) => void) => Promise<void>)(write);
  }
  if (left > 0) response.end();
}
