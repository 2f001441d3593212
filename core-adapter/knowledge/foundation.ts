/** The reads of the knowledge panels: the graph of what belongs together, and the pages that Core writes and revises. */

import { hexId } from '../../core-contracts/ids.ts';
import { SCOPE_ID } from '../../core-contracts/knowledge/memory.ts';
import { knowledgeFoundationRoutes as paths } from '../../core-contracts/knowledge/routes.ts';
import { KNOWLEDGE_GRAPH_KINDS, KNOWLEDGE_SOURCE_ID } from '../../core-contracts/knowledge/sources.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';

export const KG_NODE_ID = hexId('kg_node');
export const WIKI_PAGE_ID = KNOWLEDGE_SOURCE_ID;

export const KNOWLEDGE_FOUNDATION_OPS = [
  'graph.neighborhood',
  'graph.node',
  'overview',
  'wiki.list',
  'wiki.page',
  'wiki.versions',
  'wiki.version',
  'wiki.diff',
  'wiki.restore',
  'wiki.health',
] as const;
export type KnowledgeFoundationOp = (typeof KNOWLEDGE_FOUNDATION_OPS)[number];

export interface FoundationRequest {
  method: 'GET' | 'POST';
  path: string;
  body?: JsonRecord;
}
export interface FoundationFailure {
  ok: false;
  status: number;
  code: string;
  message: string;
}
export type FoundationAnswer = { ok: true; status: number; data: unknown } | FoundationFailure;

export class FoundationInputError extends Error {
  override name = 'FoundationInputError';
}

const fail = (message: string): never => {
  throw new FoundationInputError(message);
};

function whole(value: unknown, min: number, max: number, label: string): number | undefined {
  if (value === undefined || value === null || value === '') return undefined;
  const number = typeof value === 'string' && /^\d{1,7}$/.test(value) ? Number(value) : value;
  const isGood = typeof number === 'number' && Number.isInteger(number) && number >= min && number <= max;
  return isGood ? number : fail(`${label} is invalid.`);
}
const matching = (value: unknown, form: RegExp, message: string): string =>
  typeof value === 'string' && form.test(value) ? value : fail(message);

function focusOf(value: unknown): string {
  const focus = typeof value === 'string' ? value : '';
  const at = focus.indexOf(':');
  const [kind, ref] = [focus.slice(0, Math.max(0, at)), focus.slice(at + 1)];
  const isKnown =
    kind === 'node' ? KG_NODE_ID.test(ref) : KNOWLEDGE_GRAPH_KINDS.some(one => one === kind) && SCOPE_ID.test(ref);
  return isKnown ? focus : fail('Graph focus is invalid.');
}

function withQuery(path: string, values: JsonRecord): string {
  const given = Object.entries(values).filter(([, value]) => value !== undefined && value !== '');
  const query = new URLSearchParams(given.map(([key, value]) => [key, String(value)]));
  return query.size > 0 ? `${path}?${query}` : path;
}
const projectOf = ({ projectId }: JsonRecord) =>
  projectId === undefined || projectId === null || projectId === ''
    ? undefined
    : matching(projectId, SCOPE_ID, 'Project id is invalid.');

const pageOf = ({ pageId }: JsonRecord) => ({ wikiPageId: matching(pageId, WIKI_PAGE_ID, 'Page id is invalid.') });
const versionOf = ({ version }: JsonRecord): number =>
  whole(version, 1, 1_000_000, 'Version') ?? fail('Version is required.');
const get = (path: string): FoundationRequest => ({ method: 'GET', path });

const BUILDERS: Readonly<Record<KnowledgeFoundationOp, (args: JsonRecord) => FoundationRequest>> = {
  'graph.neighborhood': args =>
    get(
      withQuery(paths.neighborhood.template, {
        focus: focusOf(args['focus']),
        depth: whole(args['depth'], 1, 3, 'Depth') ?? 2,
        limit: whole(args['limit'], 1, 2_000, 'Limit') ?? 200,
      }),
    ),
  'graph.node': ({ nodeId }) =>
    get(paths.node.path({ knowledgeNodeId: matching(nodeId, KG_NODE_ID, 'Node id is invalid.') })),
  overview: () => get(paths.overview.path()),
  'wiki.list': args =>
    get(withQuery(paths.pages.path(), { projectId: projectOf(args), limit: whole(args['limit'], 1, 200, 'Limit') })),
  'wiki.page': args => get(paths.page.path(pageOf(args))),
  'wiki.versions': args => get(paths.versions.path(pageOf(args))),
  'wiki.version': args => get(paths.version.path({ ...pageOf(args), wikiVersion: String(versionOf(args)) })),
  'wiki.diff': args =>
    get(
      withQuery(paths.diff.path(pageOf(args)), {
        from: whole(args['from'], 1, 1_000_000, 'From'),
        to: whole(args['to'], 1, 1_000_000, 'To'),
      }),
    ),
  'wiki.restore': args => ({
    method: 'POST',
    path: paths.restore.path(pageOf(args)),
    body: { version: versionOf(args) },
  }),
  'wiki.health': args => get(withQuery(paths.health.path(), { projectId: projectOf(args) })),
};

export function knowledgeFoundationRequest(operation: unknown, args: unknown): FoundationRequest {
  const name = KNOWLEDGE_FOUNDATION_OPS.find(one => one === operation) ?? fail('Unknown knowledge operation.');
  return BUILDERS[name](isRecord(args) ? args : {});
}

/** Where a shell on the web finds the same. */
export const knowledgeFoundationWebPath = (path: string): string => path.replace(/^\/v1/, '/api');

export function knowledgeFoundationInputFailure(error: unknown): FoundationFailure {
  if (!(error instanceof FoundationInputError)) throw error;
  return { ok: false, status: 400, code: 'knowledge_request_invalid', message: error.message };
}

export function knowledgeFoundationFailure(status: number, data: unknown): FoundationFailure {
  const body = isRecord(data) ? data : {};
  const error = own(body, 'error');
  const inner = isRecord(error) ? error : {};
  const text = (key: string) => [own(inner, key), own(body, key)].find(value => typeof value === 'string') as string;
  const code = text('code') || (status === 0 ? 'network_error' : `http_${status}`);
  return { ok: false, status, code, message: text('message') ?? '' };
}
