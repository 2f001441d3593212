/**
 * The words and forms of a browser extension that is paired with the account and acts in the user's own browser.
 * All values here are assumed.
 */
import { ID_FORMS } from '../ids.ts';
import { routes } from '../routes.ts';

export const BROWSER_EXTENSION_PAIRING_CODE = /^[A-Z0-9]{4}-?[A-Z0-9]{4}$/;
export const BROWSER_EXTENSION_HOST_ID = ID_FORMS.browserHostId;
export const BROWSER_EXTENSION_GRANT_ID = ID_FORMS.browserGrantId;
export const BROWSER_EXTENSION_HOST_KIND = 'browser_extension';
export const BROWSER_EXTENSION_FAMILIES = ['chrome', 'edge', 'brave', 'firefox', 'safari', 'other'] as const;
export const BROWSER_EXTENSION_HOST_STATES = ['online', 'offline', 'paused', 'revoked'] as const;
export const BROWSER_EXTENSION_FRAME_DATA_CHARS = 4 * 1024 * 1024;
export const BROWSER_EXTENSION_GRANT_STATES = ['active', 'paused', 'suspended', 'revoked'] as const;
export const BROWSER_EXTENSION_PAUSE_REASONS = [
  'user_takeover',
  'cross_domain',
  'user_stopped',
  'host_offline',
] as const;
export const BROWSER_EXTENSION_REVOKE_REASONS = [
  'user_revoked',
  'tab_closed',
  'conversation_ended',
  'host_removed',
  'expired',
] as const;

export const browserExtensionRoutes = routes('bff', {
  hosts: { methods: ['GET'], path: '/api/browser-extensions' },
  pairing: { methods: ['POST'], path: '/api/browser-extensions/pairing' },
  frame: { methods: ['GET'], path: '/api/browser-extensions/:browserHostId/frame' },
  tabGrants: {
    methods: ['GET'],
    path: '/api/browser-extensions/tab-grants',
    query: { conversationId: ID_FORMS.conversationId },
  },
  revokeTabGrant: { methods: ['POST'], path: '/api/browser-extensions/tab-grants/:browserGrantId/revoke' },
});
