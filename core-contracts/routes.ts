import { ID_FORMS } from './ids.ts';

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
/** Which of Core's two addresses serves a route: the BFF, or the Core gateway. */
export type Side = 'bff' | 'gateway';

type QueryForms = Readonly<Record<string, RegExp | string>>;

interface Row {
  methods: readonly Method[];
  /** Ids stand in it as `:runId`; `ID_FORMS` gives their form. */
  path: `/${string}`;
  /** Query values that must be there. A text in place of a form is a fixed value, which `path` adds itself. */
  needs?: QueryForms;
  /** Query values that may be there. */
  query?: QueryForms;
}

type IdsIn<Path extends string> = Path extends `${string}/:${infer Rest}`
  ? Rest extends `${infer Name}/${infer More}`
    ? Name | IdsIn<`/${More}`>
    : Rest
  : never;
type Keys<Forms> = Forms extends QueryForms ? keyof Forms & string : never;
type Asked<Forms> = Forms extends QueryForms
  ? { [Name in keyof Forms & string]: Forms[Name] extends string ? never : Name }[keyof Forms & string]
  : never;

type Given<R extends Row> = { [Name in IdsIn<R['path']>]: string } & {
  [Name in Asked<R['needs']>]: string | number;
} & { [Name in Keys<R['query']>]?: string | number | undefined };
type Found<R extends Row> = { [Name in IdsIn<R['path']> | Keys<R['needs']>]: string } & {
  [Name in Keys<R['query']>]?: string;
};

export interface Route<R extends Row = Row> {
  readonly name: string;
  readonly side: Side;
  readonly methods: readonly Method[];
  /** The path with its ids as `:runId`. */
  readonly template: R['path'];
  /** What may stand in the query. */
  readonly queryNames: readonly string[];
  /** The path with its query, ready to follow the base address. Throws `RoutePathError` for an id or value of another form. */
  path(...values: Record<string, never> extends Given<R> ? [values?: Given<R>] : [values: Given<R>]): string;
  /** The same for values that nobody has looked at yet: null in place of the error. */
  pathOrNull(values: { readonly [Name in keyof Given<R>]?: unknown }): string | null;
  /** The ids and query values of a path, decoded; null when it is not a path of this route. */
  read(target: unknown): Found<R> | null;
  /** Whether this is a path of this route, and one for the method where one is given. */
  accepts(target: unknown, method?: string): boolean;
}

/** Any of them, for who looks through whole tables. */
export interface AnyRoute extends Pick<Route, 'name' | 'side' | 'methods' | 'template' | 'queryNames' | 'accepts'> {
  pathOrNull(values: Readonly<Record<string, unknown>>): string | null;
  read(target: unknown): Readonly<Record<string, string | undefined>> | null;
}

/** What `read` gives for a route. */
export type RouteValues<R extends AnyRoute> = NonNullable<ReturnType<R['read']>>;

/** An id or a query value has not the form that its route asks for. The message reads "runId is invalid." */
export class RoutePathError extends Error {
  override name = 'RoutePathError';
}

/**
 * The routes of one area, by name. One table makes the path of a request, tests whether a path may be sent, and tells
 * the local Core which route it serves.
 */
export function routes<const Table extends Record<string, Row>>(side: Side, table: Table) {
  return Object.fromEntries(Object.entries(table).map(([name, row]) => [name, route(name, side, row)])) as {
    readonly [Name in keyof Table]: Route<Table[Name]>;
  };
}

/** The route that serves a request: where several paths fit, the one with the fewest ids in it. */
export function findRoute<R extends AnyRoute>(all: Iterable<R>, side: Side, method: string, target: unknown): R | null {
  const ids = (found: R) => found.template.split('/:').length;
  let best: R | null = null;
  for (const one of all) {
    if (one.side === side && (!best || ids(one) < ids(best)) && one.accepts(target, method)) best = one;
  }
  return best;
}

// An address parser drops tabs and line breaks, cuts at "#" and reads "\" as "/": none of them may pass a test of paths.
const UNSAFE = /[^!-~]|[#\\]/;
// It also resolves these, and some servers decode once more than they should.
const DOT_SEGMENT = /^(?:\.|%2e)+$/i;

/** Whether an address parser would step out of a path, or not take it as it stands. */
export const hasDotSegment = (target: string): boolean =>
  (target.split('?', 1)[0] ?? '').split('/').some(segment => DOT_SEGMENT.test(segment));

/**
 * Whether a path leads just where it reads: nobody who parses or decodes it finds a dot segment or a further slash. For
 * areas whose paths no table lists one by one.
 */
export function leadsWhereItReads(target: unknown): target is string {
  if (typeof target !== 'string' || UNSAFE.test(target)) return false;
  const [path = ''] = target.split('?', 1);
  return path.split('/').every(segment => {
    const name = decoded(segment);
    return name !== null && !DOT_SEGMENT.test(segment) && !DOT_SEGMENT.test(name) && !/[/\\]/.test(name);
  });
}

function route(name: string, side: Side, row: Row): Route {
  const pieces = row.path.split('/').map(piece => {
    if (!piece.startsWith(':')) return piece;
    const id = piece.slice(1);
    const form = (ID_FORMS as Record<string, RegExp>)[id];
    if (!form) throw new Error(`The route ${name} names the id ${id}, which has no form.`);
    return { id, form };
  });
  const needs = Object.entries(row.needs ?? {});
  const forms = new Map([...needs, ...Object.entries(row.query ?? {})]);

  const write = (values: Record<string, unknown> = {}) => {
    const text = (key: string, form: RegExp) => {
      const value = values[key];
      const written = typeof value === 'number' ? String(value) : value;
      if (typeof written !== 'string' || !written.isWellFormed() || !form.test(written)) {
        throw new RoutePathError(`${key} is invalid.`);
      }
      return written;
    };
    const path = pieces.map(piece => {
      if (typeof piece === 'string') return piece;
      const id = text(piece.id, piece.form);
      if (DOT_SEGMENT.test(id)) throw new RoutePathError(`${piece.id} is invalid.`);
      return encodeURIComponent(id);
    });
    const query: string[] = [];
    for (const [key, form] of forms) {
      if (typeof form === 'string') query.push(`${key}=${encodeURIComponent(form).replaceAll('%2C', ',')}`);
      else if (values[key] !== undefined || (row.needs && Object.hasOwn(row.needs, key))) {
        query.push(`${key}=${encodeURIComponent(text(key, form))}`);
      }
    }
    return path.join('/') + (query.length > 0 ? `?${query.join('&')}` : '');
  };

  const read = (target: unknown) => {
    if (typeof target !== 'string' || UNSAFE.test(target)) return null;
    const mark = target.indexOf('?');
    const segments = (mark < 0 ? target : target.slice(0, mark)).split('/');
    if (segments.length !== pieces.length) return null;
    const found: Record<string, string> = {};
    for (const [at, piece] of pieces.entries()) {
      const segment = segments[at]!;
      if (typeof piece === 'string') {
        if (segment !== piece) return null;
        continue;
      }
      const id = decoded(segment);
      if (id === null || DOT_SEGMENT.test(segment) || DOT_SEGMENT.test(id) || !piece.form.test(id)) return null;
      found[piece.id] = id;
    }
    if (mark >= 0) {
      for (const pair of target.slice(mark + 1).split('&')) {
        const equals = pair.indexOf('=');
        const key = pair.slice(0, Math.max(0, equals));
        const form = forms.get(key);
        const value = decoded(pair.slice(equals + 1).replaceAll('+', ' '));
        if (form === undefined || value === null || Object.hasOwn(found, key)) return null;
        if (typeof form === 'string' ? value !== form : !form.test(value)) return null;
        found[key] = value;
      }
    }
    return needs.every(([key]) => Object.hasOwn(found, key)) ? found : null;
  };

  return {
    name,
    side,
    methods: row.methods,
    template: row.path,
    queryNames: [...forms.keys()],
    path: write,
    pathOrNull(values) {
      try {
        return write(values);
      } catch (error) {
        if (error instanceof RoutePathError) return null;
        throw error;
      }
    },
    read,
    accepts: (target, method) =>
      (method === undefined || (row.methods as readonly string[]).includes(method)) && read(target) !== null,
  };
}

function decoded(text: string) {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}
