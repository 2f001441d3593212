/** The tool store: what the assistant can use in the current context, on shelves, and how the store itself is. */
import { toolStoreRoutes } from '../../core-contracts/mcp/capabilityRoutes.ts';
import { list, nullable, type Read, type Reader, where } from '../../shared/reading/read.ts';
import { bool, canonical, count, is, like, oneOf, time } from '../../shared/reading/values.ts';
import type { ProductContext } from '../core-access/productContext.ts';
import { distinctList, fail, hasExactly, must, recordOf } from './labelled.ts';

type Context = Pick<ProductContext, 'contextId'>;

const identifier = like(/^[A-Za-z0-9_.:@-]{1,512}$/);
const title = canonical(256);
const description = canonical(4_096);
/** With seconds and a colon in its offset. */
const instant = where(time, value => value.length <= 64 && /T\d\d:\d\d:\d\d.*(?:Z|[+-]\d\d:\d\d)$/.test(value));

/** The record with just these keys. */
function exactly(value: unknown, keys: readonly string[], label: string) {
  const of = recordOf(value, label);
  return hasExactly(of, keys) ? of : fail(`${label} contains unknown or missing fields.`);
}
const view = oneOf(['standard', 'advanced']);
const entryType = oneOf(['skill', 'core_tool', 'mcp_endpoint']);
export type ToolStoreView = Read<typeof view>;
export type ToolStoreEntryType = Read<typeof entryType>;

function belongs({ contextId, product }: Record<string, unknown>, context: Context): string {
  const id = must(like(/^context_[0-9a-f]{32}$/, 96), contextId, 'Tool Store contextId');
  return id === context.contextId && product === 'veskbrell'
    ? id
    : fail('Tool Store does not belong to the current VeskBrell ProductContext.');
}

const ENTRY = ['type', 'id', 'title', 'description', 'shelf', 'enabled', 'pinned', 'advanced'];
function entryOf(value: unknown) {
  const entry = exactly(value, ENTRY, 'Tool Store entry');
  const type = must(entryType, entry['type'], 'Tool Store entry type');
  const advanced = must(bool, entry['advanced'], 'Tool Store advanced flag');
  if (advanced !== (type === 'core_tool')) fail('Tool Store advanced visibility is invalid.');
  return Object.freeze({
    type,
    id: must(identifier, entry['id'], 'Tool Store entry id'),
    title: must(title, entry['title'], 'Tool Store entry title'),
    description: must(description, entry['description'], 'Tool Store entry description'),
    shelf: must(identifier, entry['shelf'], 'Tool Store entry shelf'),
    enabled: must(bool, entry['enabled'], 'Tool Store enabled flag'),
    pinned: must(bool, entry['pinned'], 'Tool Store pinned flag'),
    advanced,
  });
}
export type ToolStoreEntry = ReturnType<typeof entryOf>;

const DIRECTORY = ['type', 'contextId', 'product', 'view', 'shelves', 'entries'];
export function parseVeskBrellToolStoreDirectoryResponse(value: unknown, context: Context) {
  const answer = exactly(value, ['ok', 'toolStore'], 'Tool Store response');
  if (answer['ok'] !== true) fail('Tool Store response is not successful.');
  const of = exactly(answer['toolStore'], DIRECTORY, 'Tool Store directory');
  if (of['type'] !== 'tool_store.directory.v1') fail('Tool Store directory type is invalid.');
  const shown = must(view, of['view'], 'Tool Store view');
  const { entries } = of;
  if (!Array.isArray(entries) || entries.length > 50_000) return fail('Tool Store entries are invalid.');
  const read = entries.map(entryOf);
  if (shown === 'standard' && read.some(({ type }) => type === 'core_tool')) {
    fail('Standard Tool Store response exposed an advanced Core tool.');
  }
  const contextId = belongs(of, context);
  const shelves = distinctList(list(identifier, 256), of['shelves'], 'Tool Store shelves');
  return Object.freeze({
    type: 'tool_store.directory.v1',
    contextId,
    product: 'veskbrell',
    view: shown,
    shelves,
    entries: Object.freeze(read),
  });
}

const CATALOG = ['type', 'status', 'schema', 'generatedAt', 'ageSeconds', 'totalSkills', 'parseFailures'];
function catalogOf(value: unknown) {
  const of = exactly(value, CATALOG, 'Tool Store catalog health');
  const read = {
    type: is('tool_store.catalog_health.v1')(of['type']) ?? fail('Tool Store catalog health type is invalid.'),
    status: must(oneOf(['ready', 'stale', 'missing', 'invalid']), of['status'], 'Tool Store catalog status'),
    schema: must(nullable(title), of['schema'], 'Tool Store catalog schema'),
    generatedAt: must(nullable(instant), of['generatedAt'], 'Tool Store catalog generatedAt'),
    ageSeconds: must(nullable(count), of['ageSeconds'], 'Tool Store catalog age'),
    totalSkills: must(count, of['totalSkills'], 'Tool Store catalog skill count'),
    parseFailures: must(count, of['parseFailures'], 'Tool Store catalog parse failures'),
  };
  const { status, totalSkills, parseFailures } = read;
  const facts = [read.schema, read.generatedAt, read.ageSeconds];
  if (status === 'ready' || status === 'stale') {
    const isWhole = !facts.includes(null) && parseFailures === 0 && totalSkills > 0;
    if (!isWhole) fail('Usable Tool Store catalog health is incomplete.');
  }
  if (status === 'missing' && (facts.some(fact => fact !== null) || totalSkills + parseFailures > 0)) {
    fail('Missing Tool Store catalog health claimed catalog facts.');
  }
  return Object.freeze(read);
}

const COUNTS = ['skillCount', 'bodyCount', 'blobCount', 'shardCount', 'fileCount', 'missing', 'packedBytes'];
function bodyPackOf(value: unknown) {
  const of = exactly(value, ['type', 'status', ...COUNTS], 'Tool Store body-pack health');
  const amount = (key: string, name: string) => must(count, of[key], `Tool Store body-pack ${name}`);
  const read = {
    type: is('tool_store.body_pack_health.v1')(of['type']) ?? fail('Tool Store body-pack type is invalid.'),
    status: must(oneOf(['ready', 'partial', 'missing', 'invalid']), of['status'], 'Tool Store body-pack status'),
    skillCount: amount('skillCount', 'skill count'),
    bodyCount: amount('bodyCount', 'body count'),
    blobCount: amount('blobCount', 'blob count'),
    shardCount: amount('shardCount', 'shard count'),
    fileCount: amount('fileCount', 'file count'),
    missing: amount('missing', 'missing count'),
    packedBytes: amount('packedBytes', 'byte count'),
  };
  const { status, skillCount, bodyCount, blobCount, shardCount, fileCount, missing, packedBytes } = read;
  const isFilled = [skillCount, blobCount, shardCount, fileCount, packedBytes].every(one => one > 0);
  if (status === 'ready' && (missing > 0 || bodyCount !== skillCount || !isFilled)) {
    fail('Ready Tool Store body-pack health is incomplete.');
  }
  if (status === 'partial' && missing === 0) fail('Partial Tool Store body-pack health has no missing entries.');
  return Object.freeze(read);
}

const ENDPOINT = {
  endpointId: [identifier, 'endpointId'],
  displayName: [title, 'displayName'],
  source: [oneOf(['contract_registry', 'product_context']), 'source'],
  transport: [oneOf(['http', 'sse', 'stdio', 'streamable_http', 'http_json_rpc']), 'transport'],
  lifecycle: [oneOf(['catalog', 'active', 'revoked', 'unavailable']), 'lifecycle'],
  availability: [oneOf(['verified', 'partial', 'stub', 'unavailable']), 'availability'],
  exposedToolCount: [count, 'exposed tool count'],
  status: [oneOf(['healthy', 'degraded', 'unhealthy', 'not_run', 'unavailable', 'revoked']), 'status'],
} as const satisfies Record<string, readonly [Reader<unknown>, string]>;
type Endpoint = { [K in keyof typeof ENDPOINT]: NonNullable<ReturnType<(typeof ENDPOINT)[K][0]>> };

function endpointOf(value: unknown): Readonly<Endpoint> {
  const of = exactly(value, Object.keys(ENDPOINT), 'Tool Store MCP health');
  const entries = Object.entries(ENDPOINT).map(([key, [read, name]]) => {
    return [key, must<unknown>(read, of[key], `Tool Store MCP ${name}`)];
  });
  const endpoint = Object.fromEntries(entries) as Endpoint;
  const { source, lifecycle, availability, status } = endpoint;
  if ((source === 'contract_registry') !== (lifecycle === 'catalog')) {
    fail('Tool Store MCP source and lifecycle do not agree.');
  }
  const wanted = lifecycle === 'active' ? 'verified' : lifecycle === 'catalog' ? availability : 'unavailable';
  if (availability !== wanted) fail('Tool Store MCP lifecycle and availability do not agree.');
  if ((lifecycle === 'revoked') !== (status === 'revoked')) fail('Tool Store MCP revoked status is invalid.');
  const isAway = lifecycle === 'unavailable' || availability === 'unavailable' || availability === 'stub';
  if (lifecycle !== 'revoked' && isAway !== (status === 'unavailable')) {
    fail('Tool Store MCP unavailable status is invalid.');
  }
  return Object.freeze(endpoint);
}

const HEALTH = ['type', 'contextId', 'product', 'catalog', 'bodyPack', 'mcp'];
export function parseVeskBrellToolStoreHealthResponse(value: unknown, context: Context) {
  const answer = exactly(value, ['ok', 'toolStoreHealth'], 'Tool Store health response');
  if (answer['ok'] !== true) fail('Tool Store health response is not successful.');
  const of = exactly(answer['toolStoreHealth'], HEALTH, 'Tool Store health');
  const { mcp } = of;
  if (of['type'] !== 'tool_store.health.v1' || !Array.isArray(mcp) || mcp.length > 2_000) {
    return fail('Tool Store health projection is invalid.');
  }
  return Object.freeze({
    type: 'tool_store.health.v1',
    contextId: belongs(of, context),
    product: 'veskbrell',
    catalog: catalogOf(of['catalog']),
    bodyPack: bodyPackOf(of['bodyPack']),
    mcp: Object.freeze(mcp.map(endpointOf)),
  });
}

export interface ToolStoreQuery {
  view?: ToolStoreView;
  q?: string;
  shelf?: string;
  type?: ToolStoreEntryType;
}

/** `transport` gives the body of Core's answer; what it rejects goes on to whoever asked. */
export function createToolStoreClient(transport: (path: string) => Promise<unknown>, context: Context) {
  return Object.freeze({
    async list({ view: wanted = 'standard', q, shelf, type }: ToolStoreQuery = {}) {
      const pairs = [['view', must(view, wanted, 'Tool Store view')]];
      if (q !== undefined) pairs.push(['q', must(canonical(1_024), q, 'Tool Store query')]);
      if (shelf !== undefined) pairs.push(['shelf', must(identifier, shelf, 'Tool Store shelf')]);
      if (type !== undefined) pairs.push(['type', must(entryType, type, 'Tool Store type')]);
      const path = `${toolStoreRoutes.list.path()}?${new URLSearchParams(pairs)}`;
      return parseVeskBrellToolStoreDirectoryResponse(await transport(path), context);
    },
    health: async () => parseVeskBrellToolStoreHealthResponse(await transport(toolStoreRoutes.health.path()), context),
  });
}
