/** The words and forms of a browser extension that is paired with the account and acts in the user's own browser. */
import { hexId } from '../ids.ts';

export const BROWSER_EXTENSION_PAIRING_CODE = /^[A-Z0-9]{4}-?[A-Z0-9]{4}$/; // assumed
export const BROWSER_EXTENSION_HOST_ID = hexId('browser_host'); // assumed
export const BROWSER_EXTENSION_GRANT_ID = hexId('browser_grant'); // assumed
export const BROWSER_EXTENSION_HOST_KIND = 'browser_extension'; // assumed
export const BROWSER_EXTENSION_FAMILIES = ['chrome', 'edge', 'brave', 'firefox', 'safari', 'other'] as const; // assumed
export const BROWSER_EXTENSION_HOST_STATES = ['online', 'offline', 'paused', 'revoked'] as const; // assumed
export const BROWSER_EXTENSION_FRAME_DATA_CHARS = 4 * 1024 * 1024; // assumed
export const BROWSER_EXTENSION_GRANT_STATES = ['active', 'paused', 'suspended', 'revoked'] as const; // assumed
export const BROWSER_EXTENSION_PAUSE_REASONS = [
  'user_takeover',
  'cross_domain',
  'user_stopped',
  'host_offline',
] as const; // assumed
export const BROWSER_EXTENSION_REVOKE_REASONS = [
  'user_revoked',
  'tab_closed',
  'conversation_ended',
  'host_removed',
  'expired',
] as const; // assumed
