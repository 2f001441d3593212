import { freeText, wholeNumber } from '../queryForms.ts';
import { routes } from '../routes.ts';

/** Signing in and out on the desktop's own road. `signupEmailCode` and `betaPolicy` are assumed. */
export const authRoutes = routes('gateway', {
  ssoProviders: { methods: ['GET'], path: '/v1/auth/sso/providers' },
  deviceCodeStart: { methods: ['POST'], path: '/v1/auth/device-code/start' },
  deviceCodeExchange: { methods: ['POST'], path: '/v1/auth/device-code/exchange' },
  login: { methods: ['POST'], path: '/v1/auth/login' },
  register: { methods: ['POST'], path: '/v1/auth/register' },
  signupEmailCode: { methods: ['POST'], path: '/v1/auth/signup/email-code' },
  betaPolicy: { methods: ['GET'], path: '/v1/auth/beta-policy' },
  logout: { methods: ['POST'], path: '/v1/auth/logout' },
  logoutAll: { methods: ['POST'], path: '/v1/auth/logout-all' },
  sessions: { methods: ['GET'], path: '/v1/auth/sessions' },
  session: { methods: ['DELETE'], path: '/v1/auth/sessions/:productSessionId' },
});

/** The same when the operator keeps the desktop in the web's realm, and what both realms ask of the BFF. */
export const webAuthRoutes = routes('bff', {
  providerConfig: {
    methods: ['GET'],
    path: '/api/auth/:provider/config',
    needs: { return_to: freeText },
    query: { invite_code: freeText, admin_step_up: /^1$/ },
  },
  login: { methods: ['POST'], path: '/api/auth/login' },
  register: { methods: ['POST'], path: '/api/auth/register' },
  logout: { methods: ['POST'], path: '/api/auth/logout' },
  logoutAll: { methods: ['POST'], path: '/api/auth/logout-all' },
  sessions: { methods: ['GET'], path: '/api/auth/sessions' },
  session: { methods: ['DELETE'], path: '/api/auth/sessions/:productSessionId' },
  profile: { methods: ['GET'], path: '/api/auth/profile' },
});

export const accountRoutes = routes('bff', {
  productContext: { methods: ['GET'], path: '/api/product-context' },
  serviceProfile: { methods: ['GET'], path: '/api/core/service-profile' },
  userPool: { methods: ['GET'], path: '/api/account/user-pool' },
  rateStatus: { methods: ['GET'], path: '/api/rate-status' },
  creditAccount: { methods: ['GET'], path: '/api/credits/account' },
  creditBalance: { methods: ['GET'], path: '/api/credits/balance' },
  creditPackages: { methods: ['GET'], path: '/api/credits/packages' },
  creditTransactions: { methods: ['GET'], path: '/api/credits/transactions', query: { limit: wholeNumber } },
  topUp: { methods: ['POST'], path: '/api/credits/topup' },
  planCheckout: { methods: ['POST'], path: '/api/credits/subscriptions/checkout' },
  billingPortal: { methods: ['POST'], path: '/api/credits/subscriptions/portal' },
});

export const accountGatewayRoutes = routes('gateway', {
  insights: { methods: ['GET'], path: '/v1/user-insights/hydrate', needs: { days: wholeNumber } },
  insightsTimezone: { methods: ['PATCH'], path: '/v1/user-insights/profile/timezone' },
  report: { methods: ['POST'], path: '/v1/reports' },
  ownReports: { methods: ['GET'], path: '/v1/reports/mine' },
});

export const modelRoutes = routes('bff', {
  current: { methods: ['GET'], path: '/api/model-routing/current' },
  options: {
    methods: ['GET'],
    path: '/api/model-routing/options',
    query: { catalog: /^v2$/, overrides: /^v1$/ },
  },
  availability: { methods: ['GET'], path: '/api/model-routing/availability', query: { limit: wholeNumber } },
  // The rest of the area is assumed.
  select: { methods: ['POST'], path: '/api/model-routing/selections' },
  userModels: { methods: ['GET'], path: '/api/model-routing/user-models' },
  userModel: { methods: ['PUT', 'DELETE'], path: '/api/model-routing/user-models/:modelId' },
  userModelAvailability: { methods: ['GET'], path: '/api/model-routing/user-models/:modelId/availability' },
  userModelOrder: { methods: ['PUT'], path: '/api/model-routing/user-models/order' },
  catalogSearch: {
    methods: ['GET'],
    path: '/api/model-routing/catalog/search',
    query: { q: freeText, limit: wholeNumber, cursor: freeText },
  },
  preferences: { methods: ['GET'], path: '/api/model-routing/preferences' },
  newChatDefault: { methods: ['PUT', 'DELETE'], path: '/api/model-routing/preferences/new-chat-default' },
  conversationPreference: {
    methods: ['GET', 'PUT', 'DELETE'],
    path: '/api/model-routing/preferences/conversations/:conversationId',
  },
  delegation: { methods: ['GET', 'PUT'], path: '/api/model-routing/delegation' },
  conversationDelegation: {
    methods: ['GET', 'PUT', 'DELETE'],
    path: '/api/model-routing/delegation/conversations/:conversationId',
  },
});

/** The admin console asks below these; each has its own table of paths. */
export const ADMIN_BASES = {
  admin: '/api/admin',
  beta: '/api/admin/beta',
  users: '/api/admin/users',
  usage: '/api/admin/usage',
  status: '/api/admin/status',
  moderation: '/api/admin/moderation',
} as const;

export const adminAuthRoutes = routes('bff', {
  status: { methods: ['GET'], path: '/api/admin/auth/status' },
  login: { methods: ['POST'], path: '/api/admin/auth/login' },
  logout: { methods: ['POST'], path: '/api/admin/auth/logout' },
});
