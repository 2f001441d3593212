import type { IncomingHttpHeaders } from 'node:http';
import type { AnyRoute, Method, RouteValues, Side } from '../../../core-contracts/routes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';

/** A request as it came. */
export interface CoreRequest {
  side: Side;
  method: Method;
  /** With its query, exactly as sent. */
  path: string;
  headers: IncomingHttpHeaders;
  bytes: Buffer;
  /** The JSON record of the body, empty where there is none. */
  body: JsonRecord;
  /** Aborts when the client closes its connection before it has the whole answer. */
  gone: AbortSignal;
}

type Write = (part: string | Uint8Array) => void;

export class Reply {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  /** Text and bytes go out as they are, a function writes its parts until it resolves, anything else becomes JSON. */
  readonly body: unknown;
  /** Called when the client was gone before it had the whole answer. */
  onLost?: () => void;

  constructor(status: number, body: unknown, headers: Readonly<Record<string, string>> = {}) {
    this.status = status;
    this.body = body;
    this.headers = headers;
  }
}

export const ok = (body: JsonRecord = {}, headers?: Record<string, string>) =>
  new Reply(200, { ok: true, ...body }, headers);

/** Core's refusal; `extra` stands beside its code and message. */
export const refuse = (status: number, code: string, message: string, extra: JsonRecord = {}) =>
  new Reply(status, { ok: false, error: { code, message, ...extra } });

export const notFound = (what: string) => refuse(404, `${what}_not_found`, `There is no such ${what}.`);

export const stream = (headers: Record<string, string>, parts: (write: Write) => Promise<void>) =>
  new Reply(200, parts, headers);

/** Who may ask. It hands on the request with what it learned of the sender, or refuses. */
export type Gate<Q extends CoreRequest> = (request: CoreRequest) => Q | Reply;
export const anyone: Gate<CoreRequest> = request => request;

export type Handler<R extends AnyRoute, Q extends CoreRequest> = (
  request: Q & { values: RouteValues<R> },
) => Reply | Promise<Reply>;
/** Handlers by the name of their route; a route of several methods can have one for each. */
export type Handlers<Table extends Readonly<Record<string, AnyRoute>>, Q extends CoreRequest> = {
  readonly [Name in keyof Table]?: Handler<Table[Name], Q> | { readonly [M in Method]?: Handler<Table[Name], Q> };
};

export interface Served {
  route: AnyRoute;
  method: Method;
  answer(request: CoreRequest): Reply | Promise<Reply>;
}

/** What one area answers of a table of routes. A route without a handler is one that this Core does not have: 404. */
export function serve<const Table extends Readonly<Record<string, AnyRoute>>, Q extends CoreRequest>(
  table: Table,
  gate: Gate<Q>,
  handlers: Handlers<Table, Q>,
): Served[] {
  return Object.entries(handlers).flatMap(([name, given]) => {
    const route = table[name]!;
    return route.methods.flatMap(method => {
      const handle = (typeof given === 'function' ? given : (given as Record<string, unknown>)[method]) as
        | Handler<AnyRoute, Q>
        | undefined;
      if (!handle) return [];
      const answer = (request: CoreRequest) => {
        const admitted = gate(request);
        return admitted instanceof Reply ? admitted : handle({ ...admitted, values: route.read(request.path)! });
      };
      return [{ route, method, answer }];
    });
  });
}
