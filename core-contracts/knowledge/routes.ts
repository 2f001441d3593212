import { freeText, wholeNumber } from '../queryForms.ts';
import { leadsWhereItReads, routes } from '../routes.ts';

export const knowledgeFoundationRoutes = routes('gateway', {
  neighborhood: {
    methods: ['GET'],
    path: '/v1/knowledge-graph/neighborhood',
    needs: { focus: freeText },
    query: { depth: wholeNumber, limit: wholeNumber },
  },
  node: { methods: ['GET'], path: '/v1/knowledge-graph/nodes/:knowledgeNodeId' },
  overview: { methods: ['GET'], path: '/v1/knowledge/overview' },
  pages: { methods: ['GET'], path: '/v1/wiki/pages', query: { projectId: freeText, limit: wholeNumber } },
  page: { methods: ['GET'], path: '/v1/wiki/pages/:wikiPageId' },
  versions: { methods: ['GET'], path: '/v1/wiki/pages/:wikiPageId/versions' },
  version: { methods: ['GET'], path: '/v1/wiki/pages/:wikiPageId/versions/:wikiVersion' },
  diff: {
    methods: ['GET'],
    path: '/v1/wiki/pages/:wikiPageId/diff',
    query: { from: wholeNumber, to: wholeNumber },
  },
  restore: { methods: ['POST'], path: '/v1/wiki/pages/:wikiPageId/restore' },
  health: { methods: ['GET'], path: '/v1/wiki/health', query: { projectId: freeText } },
});

export const personalAgentRoutes = routes('gateway', {
  profile: { methods: ['GET', 'PATCH'], path: '/v1/personal-agent' },
  tasks: { methods: ['GET'], path: '/v1/personal-agent/tasks' },
  task: { methods: ['GET', 'PATCH'], path: '/v1/personal-agent/tasks/:personalTaskId' },
  memories: { methods: ['GET', 'POST'], path: '/v1/personal-agent/memories' },
  memory: { methods: ['GET', 'PATCH', 'DELETE'], path: '/v1/personal-agent/memories/:personalMemoryId' },
});

export const memoryRoutes = routes('gateway', {
  memories: {
    methods: ['GET', 'POST'],
    path: '/v1/memory',
    query: { status: freeText, q: freeText, limit: wholeNumber, offset: wholeNumber },
  },
  decide: { methods: ['POST'], path: '/v1/memory/candidates/decide' },
  grounding: { methods: ['POST'], path: '/v1/memory/grounding/resolve' },
  settings: { methods: ['GET', 'PUT'], path: '/v1/memory/settings' }, // the reading is assumed
});

/** `attachments`, `urls`, `read`, the list of `sources` and the reading of `settings` are assumed. */
export const knowledgeRoutes = routes('gateway', {
  sources: { methods: ['GET', 'POST'], path: '/v1/knowledge/sources' },
  attachments: { methods: ['POST'], path: '/v1/knowledge/sources/attachments' },
  urls: { methods: ['POST'], path: '/v1/knowledge/sources/urls' },
  settings: { methods: ['GET', 'PUT'], path: '/v1/knowledge/settings' },
  read: {
    methods: ['GET'],
    path: '/v1/knowledge/read',
    query: {
      chunkId: freeText,
      afterChunkId: freeText,
      filePath: freeText,
      maxTokens: wholeNumber,
      language: /^(?:zh|en)$/,
    },
  },
});

const foundation = Object.values(knowledgeFoundationRoutes);
const personalAgent = Object.values(personalAgentRoutes);
/** Every route below the first two is the user's own memory and knowledge; the graph is only read, with any query. */
const OPEN_AREAS =
  /^\/v1\/(?:(?:memory|knowledge)(?=[/?]|$)|knowledge-graph\/(?:neighborhood|nodes\/kg_node_[0-9a-f]{32})(?=\?|$))/;

export const isKnowledgeFoundationPath = (path: unknown): boolean => foundation.some(route => route.accepts(path));

export const isCoreKnowledgeMemoryPath = (path: unknown): boolean =>
  personalAgent.some(route => route.accepts(path)) || (leadsWhereItReads(path) && OPEN_AREAS.test(path));
