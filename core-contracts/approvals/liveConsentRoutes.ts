import { routes } from '../routes.ts';

/** What live sessions tell, and the user's answer to what they ask. */
export const liveConsentRoutes = routes('bff', {
  stream: { methods: ['GET'], path: '/api/live-surface/stream', query: { conversationId: /^[A-Za-z0-9._:-]{1,512}$/ } },
  decide: { methods: ['POST'], path: '/api/permission/decide' },
});
