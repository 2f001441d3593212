/**
 * What Core has worked out of the person's knowledge: the pages that it writes and revises, and what belongs together.
 * Values are assumed where nothing else is said.
 */
import { from, ifReads, or, type Read, readable, record, rows } from '../../shared/reading/read.ts';
import { bool, count, displayText, int, like, text } from '../../shared/reading/values.ts';
import { KG_NODE_ID, WIKI_PAGE_ID } from './foundation.ts';

const title = from(['title', 'label', 'name'], displayText(2_000)); // agreed
const moment = ifReads(from(['updatedAt', 'createdAt', 'at'], text(40))); // agreed

const page = record({
  id: from(['pageId', 'sourceId', 'id'], like(WIKI_PAGE_ID)),
  title,
  summary: ifReads(from(['summary', 'description'], text())),
  at: moment,
});
export type WikiPage = Read<typeof page>;
export const readWikiPages = record({ pages: from(['pages', 'items'], rows(page, { by: one => one.id })) });

const written = record({
  title: ifReads(title),
  text: from(['content', 'markdown', 'text', 'body'], text(undefined, 0)),
  version: ifReads(int(1)),
});
/** A page, or one of its versions, stands apart in the answer or is the answer. */
export const readWikiText = (answer: Record<string, unknown>) =>
  written(answer['page']) ?? written(answer['version']) ?? written(answer);

const version = record({ version: int(1, 1_000_000), at: moment, why: ifReads(from(['reason', 'summary'], text())) });
export type WikiVersion = Read<typeof version>;
export const readWikiVersions = record({ versions: from(['versions', 'items'], rows(version)) });

/** Lines that begin with a plus or a minus. */
export const readWikiDiff = record({ diff: from(['diff', 'patch'], text(undefined, 0)) });

const issue = record({
  pageId: ifReads(like(WIKI_PAGE_ID)),
  words: from(['message', 'detail', 'title'], text()),
});
export const readWikiHealth = record({ issues: from(['issues', 'problems', 'findings'], readable(issue)) });

const node = record({
  /** Of Core's own, or the kind and the id of what it stands for. */
  id: from(['nodeId', 'id'], text(1_300)),
  kind: or(text(64), ''),
  title,
  /** The id of what it stands for. */
  ref: ifReads(from(['ref', 'refId'], text(1_300))),
  summary: ifReads(from(['summary', 'description'], text())),
});
export type GraphNode = Read<typeof node>;

export const readGraphNode = (answer: Record<string, unknown>) => node(answer['node']) ?? node(answer); // agreed

const edge = record({
  from: from(['from', 'source', 'fromId'], text(1_300)),
  to: from(['to', 'target', 'toId'], text(1_300)),
});

const neighborhood = record({
  /** The node that was asked for. */
  center: ifReads(from(['focusNodeId', 'centerId', 'focus'], text(1_300))),
  nodes: readable(node, { by: one => one.id }),
  edges: or(readable(edge), []),
  truncated: or(bool, false),
});

export interface Neighborhood {
  center: GraphNode | null;
  /** The nearest first. */
  others: readonly (GraphNode & { steps: number })[];
  truncated: boolean;
}

/** What lies around a thing, by how many steps away from it. */
export function readNeighborhood(answer: unknown): Neighborhood | undefined {
  const read = neighborhood(answer);
  if (!read) return undefined;
  const { nodes, edges, truncated } = read;
  const center = nodes.find(({ id }) => id === read.center) ?? nodes[0] ?? null;
  const next = new Map<string, string[]>();
  for (const { from, to } of edges) {
    next.set(from, [...(next.get(from) ?? []), to]);
    next.set(to, [...(next.get(to) ?? []), from]);
  }
  const steps = new Map(center ? [[center.id, 0]] : []);
  for (const [id, far] of steps) for (const one of next.get(id) ?? []) if (!steps.has(one)) steps.set(one, far + 1);
  const others = nodes
    .filter(one => one !== center)
    .map(one => ({ ...one, steps: steps.get(one.id) ?? Number.POSITIVE_INFINITY }))
    .sort((a, b) => (a.steps === b.steps ? 0 : a.steps - b.steps));
  return { center, others, truncated };
}

/** How it is asked for what lies around a node. */
export const focusOfNode = ({ id, kind, ref }: GraphNode): string | null => {
  if (KG_NODE_ID.test(id)) return `node:${id}`;
  return kind !== '' && ref !== undefined ? `${kind}:${ref}` : null;
}; // agreed

const held = ifReads(count); // agreed
const counts = record({ memories: held, sources: held, notes: held, pages: held, nodes: held });
export const readKnowledgeCounts = (answer: Record<string, unknown>) => counts(answer['counts']) ?? counts(answer); // agreed
