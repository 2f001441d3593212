import { freeText, wholeNumber } from '../queryForms.ts';
import { routes } from '../routes.ts';

/** How far VeskBrell decides by itself, and what it has decided. Core answers 404 where that is switched off. */
export const permissionAutoRoutes = routes('gateway', {
  settings: { methods: ['GET', 'PUT'], path: '/v1/permission-auto/settings' },
  browserDecision: { methods: ['GET', 'PUT'], path: '/v1/permission-auto/browser-decision' },
  mode: { methods: ['GET', 'PUT'], path: '/v1/chat/conversations/:conversationId/permission-mode' },
  decisions: {
    methods: ['GET'],
    path: '/v1/chat/conversations/:conversationId/permission-decisions',
    query: { cursor: freeText, limit: wholeNumber },
  },
  undo: {
    methods: ['POST'],
    path: '/v1/chat/conversations/:conversationId/permission-decisions/:permissionDecisionId/undo',
  },
}); // assumed
