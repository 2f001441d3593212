import type { AnyRoute } from '../../../core-contracts/routes.ts';
import { isRecord, type Reader } from '../../../shared/reading/read.ts';
import type { RoutedRequest } from './routeBridge.ts';

export interface RouteTableOptions {
  /** Stands before each code of a refusal. */
  area: string;
  routes: readonly AnyRoute[];
  /** How a body is made anew, by the name of its route and the method. Without a reader none is taken. */
  bodies: Readonly<Record<string, Readonly<Record<string, Reader<unknown>>>>>;
  /** A path is compared as it stands: neither a query nor an escape belongs to it. */
  isPlain?: boolean;
}

const MAX_PATH = 2_048;

export const methodOf = (init: unknown): string => {
  const { method } = isRecord(init) ? init : {};
  return String(method || 'GET').toUpperCase();
};

/** What a page asks for, made anew from a table of routes: for `routeBridge`. It throws the code of a refusal. */
export function requestsOf({ area, routes, bodies, isPlain = false }: RouteTableOptions) {
  const refuse = (reason: 'path_not_allowed' | 'method_not_allowed' | 'query_invalid' | 'body_invalid'): never => {
    throw new Error(`${area}_${reason}`);
  };

  return (asked: unknown, init: unknown): RoutedRequest => {
    const whole =
      typeof asked === 'string' && asked.length <= MAX_PATH && !(isPlain ? /[#?%]/ : /#/).test(asked) ? asked : '';
    const at = whole.indexOf('?');
    const path = at < 0 ? whole : whole.slice(0, at);
    const found = routes.find(route => route.read(path) !== null) ?? refuse('path_not_allowed');
    const method = methodOf(init);
    if (!found.methods.some(one => one === method)) refuse('method_not_allowed');

    const query = at < 0 ? '' : whole.slice(at + 1);
    const values = found.read(query === '' ? path : whole) ?? refuse('query_invalid');
    const pairs = [...new URLSearchParams(query).keys()].map(key => `${key}=${encodeURIComponent(values[key] ?? '')}`);
    const ids = Object.fromEntries(Object.entries(values).filter(([name]) => !found.queryNames.includes(name)));
    const target = found.pathOrNull(ids)! + (pairs.length > 0 ? `?${pairs.join('&')}` : '');

    const { body } = isRecord(init) ? init : {};
    const read = bodies[found.name]?.[method];
    if (!read) return (body ?? null) === null ? { method, path: target } : refuse('body_invalid');
    return { method, path: target, body: read(body) ?? refuse('body_invalid') };
  };
}
