/**
 * What the device tools for VPN, SSH and web crawls report.
 * All values here but `WEB_CRAWL_ID` and `WEB_CRAWL_URL` are assumed.
 */

export const ASSISTANT_RUN_VPN_FACT_TOOLS = ['vpn.status', 'vpn.connect', 'vpn.disconnect'] as const;
export const ASSISTANT_RUN_VPN_FACT_STATES = [
  'status',
  'connecting',
  'connected',
  'disconnecting',
  'disconnected',
  'needs_profile',
  'error',
] as const;
export const ASSISTANT_RUN_VPN_FACT_PROVIDERS = ['system', 'openvpn', 'wireguard'] as const;
export const ASSISTANT_RUN_VPN_LIMITS = { choices: 64, profile: 128 } as const;

export const ASSISTANT_RUN_SSH_FACT_TOOLS = [
  'ssh.status',
  'ssh.connect',
  'ssh.exec',
  'ssh.upload',
  'ssh.download',
  'ssh.disconnect',
] as const;
export const ASSISTANT_RUN_SSH_FACT_STATES = [
  'connecting',
  'connected',
  'running',
  'completed',
  'disconnected',
  'error',
] as const;
export const SSH_HOST = /^[A-Za-z0-9_.:%[\]-]{1,253}$/;
export const SSH_USER = /^[^\s\u0000-\u001f\u007f]{1,64}$/;

/** The word for a state or a reason. */
export const SESSION_CODE = /^[a-z][a-z0-9_]{0,63}$/;
export const SESSION_MESSAGE_MAX = 1_000;

export const WEB_CRAWL_ID = /^crawl-[a-f0-9]{16}$/;
export const WEB_CRAWL_URL = /^https?:\/\/\S+$/i;
export const ASSISTANT_RUN_WEB_CRAWL_LIMITS = { blocked: 50, pages: 100_000, url: 2_048 } as const;
/** What the user may do about pages that only they get past. */
export const ASSISTANT_RUN_WEB_CRAWL_CHOICES = ['take_over', 'skip_pages', 'stop'] as const;
/** A run that waits for that choice says so with this kind. */
export const ASSISTANT_RUN_WEB_CRAWL_PAUSE_KIND = 'web_crawl_takeover';
