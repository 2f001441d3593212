import { SERVICE_DOMAIN } from '../../core-contracts/previews/origins.ts';

/** Where Core is when no environment variable says otherwise. Both lie at the service's domain. */
export const DESKTOP_DEFAULT_BFF_BASE_URL = `https://app.${SERVICE_DOMAIN}`;
export const DESKTOP_DEFAULT_CORE_GATEWAY_URL = `https://gateway.${SERVICE_DOMAIN}`;

/** A base address as paths follow it, which begin with a slash. */
export const baseAddress = (url: string): string => url.trim().replace(/\/+$/, '');

/** Whether a Core runs on this computer or for its developers, or is the cloud's. */
export function coreTargetOfUrl(url: string): 'local' | 'cloud' {
  if (!URL.canParse(url)) return 'cloud';
  const host = new URL(url).hostname.toLowerCase().replace(/\.$/, '');
  const local =
    host === 'localhost' ||
    host === '[::1]' ||
    host.endsWith('.localhost') ||
    host.endsWith('.test') ||
    /^127\.\d+\.\d+\.\d+$/.test(host);
  return local ? 'local' : 'cloud';
}

/** Whether an address lies at the origin of one of these bases. */
export function urlHasOrigin(url: string, ...bases: string[]): boolean {
  if (!URL.canParse(url)) return false;
  const { origin } = new URL(url);
  return origin !== 'null' && bases.some(base => URL.canParse(base) && new URL(base).origin === origin);
}
