import { freeText, wholeNumber } from '../queryForms.ts';
import { routes } from '../routes.ts';

export const hubRoutes = routes('gateway', {
  health: { methods: ['GET'], path: '/health' },
  browserUrlPolicy: { methods: ['GET'], path: '/v1/browser/url-policy' },
  decideMemoryCandidates: { methods: ['POST'], path: '/v1/memory/candidates/decide' },
});

// assumed
export const hubBffRoutes = routes('bff', {
  attention: { methods: ['GET'], path: '/api/assistant/attention' },
  messageSearch: {
    methods: ['GET'],
    path: '/api/messages/search',
    needs: { q: freeText },
    query: { limit: wholeNumber, cursor: freeText },
  },
  appCapabilities: { methods: ['GET'], path: '/api/app-capabilities' },
  appCapabilityGroup: { methods: ['PUT'], path: '/api/app-capabilities/:appCapabilityGroup' },
});
