/** The bridge by which pages read and change Core's catalog of abilities. */
import { capabilityCatalogRoutes as routes } from '../../../core-contracts/mcp/capabilityRoutes.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { byteLength } from '../../../shared/reading/values.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import { type RoutePort, routeBridge } from '../../shared/core-requests/routeBridge.ts';
import { methodOf } from '../../shared/core-requests/routeTable.ts';

export class CapabilityCatalogBridgeError extends Error {
  override name = 'CapabilityCatalogBridgeError';
}
const refuse = (code: string): never => {
  throw new CapabilityCatalogBridgeError(code);
};
const CATALOG = 'capability_catalog';
const BODY = `${CATALOG}_body_invalid`;
const QUERY = `${CATALOG}_query_invalid`;
const PATH = `${CATALOG}_path_invalid`;
const CREDENTIAL = 'capability_mcp_credential_invalid';
const ENDPOINT = 'capability_mcp_endpoint_invalid';

/** Only these keys, and all of those that are needed. */
function exact(value: unknown, keys: readonly string[], needed: readonly string[] = []): JsonRecord {
  const given = value ?? {};
  if (!isRecord(given)) return refuse(BODY);
  const isKnown = Object.keys(given).every(key => keys.includes(key));
  return isKnown && needed.every(key => Object.hasOwn(given, key)) ? given : refuse(BODY);
}
const canonicalText = (value: unknown, max: number): string =>
  typeof value === 'string' && value !== '' && value === value.trim() && byteLength(value) <= max
    ? value
    : refuse(BODY);
const flag = (value: unknown): boolean => (typeof value === 'boolean' ? value : refuse(BODY));
const secret = (value: unknown): string =>
  typeof value === 'string' && value !== '' && byteLength(value) <= 8_192 && !/[\0\r\n]/.test(value)
    ? value
    : refuse(CREDENTIAL);

const HEADER = /^[A-Za-z0-9-]{1,128}$/;
/** They belong to the connection itself. */
const RESERVED: readonly string[] = [
  ...['host', 'content-length', 'content-type', 'accept', 'connection', 'cookie', 'transfer-encoding'],
  ...['mcp-session-id', 'mcp-protocol-version'],
];
function credential(value: unknown): JsonRecord {
  const { type } = isRecord(value) ? value : {};
  if (type === 'bearer') {
    const { token } = exact(value, ['type', 'token'], ['type', 'token']);
    return { type, token: secret(token) };
  }
  if (type !== 'header') return refuse(isRecord(value) ? CREDENTIAL : BODY);
  const keys = ['type', 'headerName', 'value'];
  const { headerName, value: given } = exact(value, keys, keys);
  const isFree =
    typeof headerName === 'string' && HEADER.test(headerName) && !RESERVED.includes(headerName.toLowerCase());
  return isFree ? { type, headerName, value: secret(given) } : refuse(CREDENTIAL);
}

const IDENTIFIER = /^[A-Za-z0-9_.:@-]{1,512}$/;
const isIdentifier = (value: unknown) => typeof value === 'string' && IDENTIFIER.test(value);
function exposedTools(value: unknown): string[] {
  if (!Array.isArray(value) || value.length > 256 || !value.every(isIdentifier)) return refuse(ENDPOINT);
  return new Set(value).size === value.length ? [...value] : refuse(ENDPOINT);
}
const TOOL = /^[A-Za-z0-9_.:@/-]{1,200}$/;
const TIERS: readonly unknown[] = ['read', 'write', 'dangerous'];
function toolTiers(value: unknown): JsonRecord {
  const entries = isRecord(value) ? Object.entries(value) : refuse(ENDPOINT);
  const isFine = entries.length <= 256 && entries.every(([name, tier]) => TOOL.test(name) && TIERS.includes(tier));
  return isFine ? Object.fromEntries(entries) : refuse(ENDPOINT);
}
function httpsUri(value: unknown): string {
  const text = canonicalText(value, 2_048);
  const url = URL.parse(text);
  return url?.protocol === 'https:' && url.username === '' && url.password === '' ? text : refuse(ENDPOINT);
}

type Field = (value: unknown) => unknown;
/** A body of these fields, made anew. */
const fields =
  (table: Readonly<Record<string, Field>>, needed: readonly string[] = []) =>
  (body: unknown): JsonRecord => {
    const given = exact(body, Object.keys(table), needed);
    const present = Object.entries(table).filter(([key]) => given[key] !== undefined);
    return Object.fromEntries(present.map(([key, read]) => [key, read(given[key])]));
  };
const text = (max: number) => (value: unknown) => canonicalText(value, max);
const record = (value: unknown) => (isRecord(value) ? value : refuse(BODY));
const toolName = (value: unknown) => (typeof value === 'string' && TOOL.test(value) ? value : refuse(BODY));

const endpoint = { displayName: text(256), uri: httpsUri, transport: text(64), exposedTools, toolTiers };
const userTool = { name: text(128), title: text(256), description: text(4_096), enabled: flag, definition: record };
/** Which keys Core takes is its own matter: those are the ones that the pages use. */
const BODIES: Readonly<Record<string, (body: unknown) => unknown>> = {
  'skillPolicy PUT': fields({ enabled: flag, pinned: flag }),
  'endpoints POST': fields({ ...endpoint, credential }, ['displayName', 'uri']),
  'endpoint PATCH': fields(endpoint),
  'endpointCredential PUT': credential,
  'endpointAction POST': fields({}),
  'callTool POST': fields({ name: toolName, arguments: record }, ['name']),
  'fileEngineInstall POST': fields({}),
  'userTools POST': fields(userTool, ['name']),
  'userTool PATCH': fields(userTool),
}; // assumed

const limit = (value: string): string => {
  const number = /^\d{1,3}$/.test(value) ? Number(value) : 0;
  return number >= 1 && number <= 100 ? String(number) : refuse(QUERY);
};
const among =
  (...words: string[]) =>
  (value: string) =>
    words.includes(value) ? value : refuse(QUERY);
const bounded = (max: number) => (value: string) => (byteLength(value) <= max ? value : refuse(QUERY));

const QUERIES: Readonly<Record<string, Readonly<Record<string, (value: string) => string>>>> = {
  skills: {
    q: bounded(256),
    category: among(
      ...['automation', 'system', 'analysis', 'creative', 'research', 'communication', 'personal', 'operations'],
    ),
    cursor: bounded(512),
    featured: among('true', 'false'),
    view: among('standard', 'advanced'),
    limit,
  },
  receipts: { limit },
};

function queryOf(route: string, sent: URLSearchParams): string {
  const names = [...sent.keys()];
  if (route === 'fileConvertCapabilities') {
    const [name = '', value = ''] = [...sent][0] ?? [];
    const forms: Record<string, RegExp> = { attachmentId: /^[A-Za-z0-9_.:-]{1,255}$/, from: /^[a-z0-9]{1,16}$/ };
    const isOne = names.length === 1 && Object.hasOwn(forms, name) && forms[name]!.test(value);
    return isOne ? `?${name}=${encodeURIComponent(value)}` : refuse(QUERY);
  }
  const rules = QUERIES[route] ?? {};
  if (names.some(name => !Object.hasOwn(rules, name)) || new Set(names).size !== names.length) refuse(QUERY);
  const pairs = Object.entries(rules).flatMap(([name, read]) => {
    const value = name === 'q' ? (sent.get(name) ?? '').trim() : (sent.get(name) ?? '');
    return value === '' ? [] : [[name, read(value)]];
  });
  return pairs.length > 0 ? `?${new URLSearchParams(pairs)}` : '';
}

export interface CapabilityRequest {
  method: string;
  pathWithQuery: string;
  body?: unknown;
  carriesCredential: boolean;
}

/** Anchors the parse of a path. Nothing is ever sent there. */
const NOWHERE = 'https://core.invalid';
const METHODS: readonly string[] = ['GET', 'PUT', 'POST', 'PATCH', 'DELETE'];
const SKILL = /^\/v1\/capability-catalog\/skills\/([^/]+)(?:\/policy)?$/;

export function normalizeCapabilityCatalogRequest(asked: unknown, init: unknown): CapabilityRequest {
  const method = methodOf(init);
  if (!METHODS.includes(method)) refuse(`${CATALOG}_method_not_allowed`);
  const path = String(asked ?? '').trim();
  if (!path.startsWith('/') || path.startsWith('//') || path.includes('\\')) refuse(PATH);
  const url = URL.parse(path, NOWHERE);
  if (!url || url.origin !== NOWHERE || url.hash !== '' || path.includes('#')) return refuse(PATH);
  const route = Object.values(routes).find(one => one.accepts(url.pathname, method));
  if (!route) return refuse(isSkillOf(url.pathname, method) ? PATH : `${CATALOG}_path_not_allowed`);
  const target = route.pathOrNull(route.read(url.pathname)!) ?? refuse(PATH);
  const query =
    url.search === '' && route.name !== 'fileConvertCapabilities' ? '' : queryOf(route.name, url.searchParams);
  const { body } = isRecord(init) ? init : {};
  const read = BODIES[`${route.name} ${method}`];
  if (!read && (body ?? null) !== null) refuse(BODY);
  const made = read?.(body);
  const isCredential = route.name === 'endpointCredential' && method === 'PUT';
  const carriesCredential = isCredential || (isRecord(made) && 'credential' in made);
  return { method, pathWithQuery: target + query, ...(read && { body: made }), carriesCredential };
}

/** A skill whose id can't be read is another mistake than a path that leads nowhere. */
const isSkillOf = (path: string, method: string) =>
  SKILL.test(path) && method === (path.endsWith('/policy') ? 'PUT' : 'GET');

/** Whether what a person keeps secret may be sent there: encrypted, or without leaving this computer. */
export function isCredentialSafeCoreBaseUrl(baseUrl: string): boolean {
  const url = URL.parse(baseUrl);
  return (
    url?.protocol === 'https:' ||
    (url?.protocol === 'http:' && ['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname))
  );
}

export function createCapabilityCatalogBridge(request: RoutePort, { coreBaseUrl }: { coreBaseUrl: string }) {
  const ask = routeBridge({
    normalise(path, init) {
      const { pathWithQuery, carriesCredential, ...routed } = normalizeCapabilityCatalogRequest(path, init);
      if (carriesCredential && !isCredentialSafeCoreBaseUrl(coreBaseUrl)) {
        refuse('capability_mcp_credential_requires_https');
      }
      return { ...routed, path: pathWithQuery };
    },
    request,
  });
  return (path: unknown, init: unknown): Promise<IpcAnswer> => ask(path, init);
}
