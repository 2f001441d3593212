import { freeText } from '../queryForms.ts';
import { routes } from '../routes.ts';

const list = { cursor: freeText, limit: freeText };

export const adminUserRoutes = routes('bff', {
  list: {
    methods: ['GET'],
    path: '/api/admin/users',
    query: { q: freeText, provider: freeText, plan: freeText, status: freeText, sort: freeText, ...list },
  },
  get: { methods: ['GET'], path: '/api/admin/users/:userId' },
  controls: { methods: ['GET'], path: '/api/admin/users/:userId/controls' },
  disable: { methods: ['POST'], path: '/api/admin/users/:userId/disable' },
  enable: { methods: ['POST'], path: '/api/admin/users/:userId/enable' },
  revokeSessions: { methods: ['POST'], path: '/api/admin/users/:userId/sessions/revoke' },
  revokeDevice: { methods: ['POST'], path: '/api/admin/users/:userId/devices/:deviceId/revoke' },
  plan: { methods: ['POST'], path: '/api/admin/users/:userId/plan' },
  quota: { methods: ['POST'], path: '/api/admin/users/:userId/quota' },
  credits: { methods: ['POST'], path: '/api/admin/users/:userId/credits' },
  capabilities: { methods: ['POST'], path: '/api/admin/users/:userId/capabilities' },
  models: { methods: ['POST'], path: '/api/admin/users/:userId/models' },
  testAccount: { methods: ['POST'], path: '/api/admin/users/:userId/test-account' },
  resetTestAccount: { methods: ['POST'], path: '/api/admin/users/:userId/test-account/reset' },
});

const usage = { from: freeText, to: freeText, q: freeText, sort: freeText, kind: freeText, ...list };

export const adminUsageRoutes = routes('bff', {
  summary: { methods: ['GET'], path: '/api/admin/usage/summary', query: usage },
  platform: { methods: ['GET'], path: '/api/admin/usage/platform', query: usage },
  users: { methods: ['GET'], path: '/api/admin/usage/users', query: usage },
  user: { methods: ['GET'], path: '/api/admin/usage/users/:userId', query: usage },
  /** Answers CSV text. */
  export: { methods: ['GET'], path: '/api/admin/usage/export.csv', query: usage },
});

export const adminModelRoutes = routes('bff', {
  catalog: { methods: ['GET'], path: '/api/admin/models/catalog' },
  auto: { methods: ['GET'], path: '/api/admin/models/auto' },
  default: { methods: ['POST'], path: '/api/admin/models/default' },
  visibility: { methods: ['POST'], path: '/api/admin/models/:modelId/visibility' },
  billingPolicy: { methods: ['GET', 'POST'], path: '/api/admin/billing/policy' },
  stripeReadiness: { methods: ['GET'], path: '/api/admin/billing/stripe-readiness' },
});

export const adminSettingsRoutes = routes('bff', {
  settings: { methods: ['GET', 'POST'], path: '/api/admin/settings' },
  emailSettings: { methods: ['GET'], path: '/api/admin/settings/email' },
  testEmail: { methods: ['POST'], path: '/api/admin/settings/email/test' },
});

export const adminStatusRoutes = routes('bff', {
  core: { methods: ['GET'], path: '/api/admin/status/core' },
  cloud: { methods: ['GET'], path: '/api/admin/status/cloud' },
  health: { methods: ['GET'], path: '/api/admin/status/health' },
  ops: { methods: ['GET'], path: '/api/admin/status/ops', query: { days: /^(?:[1-9]|[1-5][0-9]|60)$/ } },
});

export const adminModerationRoutes = routes('bff', {
  reports: {
    methods: ['GET'],
    path: '/api/admin/moderation/reports',
    query: { status: freeText, reason: freeText, ...list },
  },
  report: { methods: ['GET'], path: '/api/admin/moderation/reports/:contentReportId' },
  reportStatus: { methods: ['POST'], path: '/api/admin/moderation/reports/:contentReportId/status' },
  assign: { methods: ['POST'], path: '/api/admin/moderation/reports/:contentReportId/assign' },
  replay: {
    methods: ['GET'],
    path: '/api/admin/moderation/runs/:runId/replay',
    query: { text: /^[01]$/, reportId: freeText },
  },
});

// assumed
export const adminBetaRoutes = routes('bff', {
  policy: { methods: ['GET', 'POST'], path: '/api/admin/beta/policy' },
  invites: { methods: ['GET', 'POST'], path: '/api/admin/beta/invites' },
});
