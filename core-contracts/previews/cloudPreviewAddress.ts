/**
 * Which addresses of the cloud preview service may be shown, each on a host of its own. Whether somebody may see the page
 * there is decided by the service.
 */
import { isRecord, own } from '../../shared/reading/read.ts';
import { PREVIEW_ZONE, SERVICE_DOMAIN } from './origins.ts';

/** A policy can't name the exact form of a host, so it names all of the zone: the check below decides. */
export const CLOUD_PREVIEW_CSP_SOURCE = `https://*.${PREVIEW_ZONE}`;
export const CLOUD_SITE_PREVIEW_CSP_SOURCE = `https://*.${SERVICE_DOMAIN}`;
export const CLOUD_PREVIEW_CSP_SOURCES = [CLOUD_PREVIEW_CSP_SOURCE, CLOUD_SITE_PREVIEW_CSP_SOURCE] as const;

const BOOTSTRAP_PATH = '/__preview/bootstrap';
const TICKET = /^#vbs1\.([\w-]+)\.[\w-]{43}$/;
const MAX_FRAGMENT = 8193;

function cloudPreviewUrl(value: unknown): URL | null {
  const url = typeof value === 'string' ? URL.parse(value) : null;
  if (url?.protocol !== 'https:' || url.port || url.username || url.password) return null;
  const [label = '', ...domain] = url.hostname.split('.');
  const zone = domain.join('.');
  const isSite = zone === SERVICE_DOMAIN && /^[0-9a-f]{32}-p$/.test(label);
  const isInZone = zone === PREVIEW_ZONE && /^[0-9a-f]{32}$/.test(label);
  return isSite || isInZone ? url : null;
}

export const isCloudWorkspacePreviewUrl = (value: unknown): boolean => cloudPreviewUrl(value) !== null;

/** Names the owner of a preview: a number of its ticket that is no secret. */
export function cloudPreviewGrantId(value: unknown): string | null {
  const url = cloudPreviewUrl(value);
  if (!url || url.pathname !== BOOTSTRAP_PATH || url.search || url.hash.length > MAX_FRAGMENT) return null;
  const payload = TICKET.exec(url.hash)?.[1];
  if (!payload) return null;
  try {
    const bytes = Uint8Array.from(atob(payload.replaceAll('-', '+').replaceAll('_', '/')), sign => sign.charCodeAt(0));
    const ticket: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
    const nonce = isRecord(ticket) ? own(ticket, 'nonce') : null;
    return typeof nonce === 'string' && /^[0-9a-f-]{36}$/.test(nonce) ? `cloud_${nonce}` : null;
  } catch {
    return null;
  }
}
