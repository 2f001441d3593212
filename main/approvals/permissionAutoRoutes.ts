/** What a page may ask of Core about deciding by itself: these routes, with bodies made anew from what is known. */
import { CATALOG_MODEL_ID } from '../../core-contracts/account/modelValues.ts';
import { permissionAutoRoutes } from '../../core-contracts/approvals/permissionAutoRoutes.ts';
import type { AnyRoute } from '../../core-contracts/routes.ts';
import { RUN_PERMISSION_MODES } from '../../core-contracts/run-stream/runCreate.ts';
import { isRecord } from '../../shared/reading/read.ts';
import type { RoutedRequest } from '../shared/core-requests/routeBridge.ts';

const QUERY: Readonly<Record<string, RegExp>> = { cursor: /^[\w.:=+/-]{1,512}$/, limit: /^[1-9]\d{0,2}$/ };

const isMode = (value: unknown) => RUN_PERMISSION_MODES.some(mode => mode === value);
const isModel = (value: unknown) =>
  value === null || (typeof value === 'string' && value.length <= 200 && CATALOG_MODEL_ID.test(value));

interface Rule {
  route: AnyRoute;
  /** Of a PUT: exactly these keys. */
  body?: Readonly<Record<string, (value: unknown) => boolean>>;
}
const { settings, browserDecision, mode, decisions, undo } = permissionAutoRoutes;
const RULES: readonly Rule[] = [
  { route: settings, body: { defaultMode: isMode, judgeModelId: isModel } },
  { route: browserDecision, body: { browserDecisionModelId: isModel } },
  { route: mode, body: { mode: isMode } },
  { route: decisions },
  { route: undo },
];

const refuse = (code: 'path_not_allowed' | 'query_invalid' | 'method_not_allowed' | 'body_invalid'): never => {
  throw new Error(`permission_auto_${code}`);
};

function queryOf(text: string): string {
  const pairs: string[] = [];
  const seen = new Set<string>();
  for (const [key, value] of new URLSearchParams(text)) {
    if (!Object.hasOwn(QUERY, key) || seen.has(key) || !QUERY[key]!.test(value)) refuse('query_invalid');
    seen.add(key);
    pairs.push(`${key}=${encodeURIComponent(value)}`);
  }
  return pairs.length > 0 ? `?${pairs.join('&')}` : '';
}

/** Throws the code of a refusal. */
export function normalizePermissionAutoRequest(asked: unknown, init: unknown): RoutedRequest {
  const whole = typeof asked === 'string' && !/[#\s]/.test(asked) ? asked : refuse('path_not_allowed');
  const at = whole.indexOf('?');
  const path = at < 0 ? whole : whole.slice(0, at);
  const rule = RULES.find(({ route }) => route.read(path) !== null) ?? refuse('path_not_allowed');
  if (at >= 0 && rule.route.queryNames.length === 0) refuse('query_invalid');
  const target = path + (at < 0 ? '' : queryOf(whole.slice(at + 1)));
  const { method: wanted, body } = isRecord(init) ? init : {};
  const method = String(wanted ?? 'GET').toUpperCase();
  if (!rule.route.methods.some(one => one === method)) refuse('method_not_allowed');
  if (method === 'PUT' && rule.body) {
    const given = isRecord(body) && !Array.isArray(body) ? body : refuse('body_invalid');
    const keys = Object.keys(rule.body);
    const isExact = Object.keys(given).length === keys.length && keys.every(key => rule.body![key]!(given[key]));
    if (!isExact) refuse('body_invalid');
    return { method, path: target, body: Object.fromEntries(keys.map(key => [key, given[key]])) };
  }
  if (body !== undefined && body !== null) refuse('body_invalid');
  return method === 'POST' ? { method, path: target, body: {} } : { method, path: target };
}
