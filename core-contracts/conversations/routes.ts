import { cursor, wholeNumber } from '../queryForms.ts';
import { routes } from '../routes.ts';
import { PLACEMENT } from './values.ts';

export const conversationRoutes = routes('bff', {
  create: { methods: ['POST'], path: '/api/conversations' },
  list: {
    methods: ['GET'],
    path: '/api/conversations',
    query: { placement: PLACEMENT, limit: wholeNumber, before: cursor },
  },
  delete: { methods: ['DELETE'], path: '/api/conversations/:conversationId' },
  metadata: { methods: ['GET', 'PATCH'], path: '/api/conversations/:conversationId/metadata' },
  hydrate: {
    methods: ['GET'],
    path: '/api/conversations/:conversationId/hydrate',
    needs: { mode: 'initial', messageLimit: wholeNumber },
  },
  messages: {
    methods: ['GET'],
    path: '/api/conversations/:conversationId/messages',
    needs: { source: 'core', beforeConversationSeq: wholeNumber, limit: wholeNumber },
  },
  lastSeen: { methods: ['PUT'], path: '/api/conversations/:conversationId/last-seen' },
  carryOver: { methods: ['POST'], path: '/api/conversations/:conversationId/carry-over' },
  deviceQueue: { methods: ['GET'], path: '/api/conversations/:conversationId/device-queue' },
  deviceQueueClaim: { methods: ['POST'], path: '/api/conversations/:conversationId/device-queue/:queueId/claim' },
  deviceQueueEntry: { methods: ['DELETE'], path: '/api/conversations/:conversationId/device-queue/:queueId' },
  groups: { methods: ['GET'], path: '/api/session-groups' },
});

const newest = /^(?:[1-9]|[1-4][0-9]|50)$/;

/** While the supervisor of a conversation works: what the user adds to it, and a look at its subtasks. */
export const subtaskRoutes = routes('gateway', {
  interject: { methods: ['POST'], path: '/v2/assistant/conversations/:conversationId/interject' },
  interjections: {
    methods: ['GET'],
    path: '/v2/assistant/conversations/:conversationId/interjections',
    query: { limit: newest },
  },
  wakes: {
    methods: ['GET'],
    path: '/v2/assistant/conversations/:conversationId/orchestrator-wakes',
    query: { limit: newest },
  },
  peek: {
    methods: ['GET'],
    path: '/v2/assistant/subtasks/:subtaskId/peek',
    needs: { detail: /^(?:brief|steps|report)$/ },
  },
  subtask: { methods: ['GET'], path: '/v2/assistant/subtasks/:subtaskId' },
  stop: { methods: ['POST'], path: '/v2/assistant/subtasks/:subtaskId/stop' },
});
