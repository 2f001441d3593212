import { routes } from '../routes.ts';

/** How far VeskBrell decides by itself, and what it has decided. Core answers 404 where that is switched off. */
export const permissionAutoRoutes = routes('gateway', {
  settings: { methods: ['GET', 'PUT'], path: '/v1/permission-auto/settings' },
  browserDecision: { methods: ['GET', 'PUT'], path: '/v1/permission-auto/browser-decision' },
  mode: { methods: ['GET', 'PUT'], path: '/v1/chat/conversations/:conversationId/permission-mode' },
  decisions: {
    methods: ['GET'],
    path: '/v1/chat/conversations/:conversationId/permission-decisions',
    query: { cursor: /^[\w.:=+/-]{1,512}$/, limit: /^[1-9]\d{0,2}$/ },
  },
  undo: {
    methods: ['POST'],
    path: '/v1/chat/conversations/:conversationId/permission-decisions/:permissionDecisionId/undo',
  },
}); // assumed
