/** Which links the preview may show: a port of this computer, or a page of the public web. */
import { isLoopbackHost, plainAddress } from './previewFact.ts';

export interface LinkPreviewTarget {
  /** Without its fragment. */
  url: string;
  port: number;
  loopback: boolean;
}

function target(url: URL, defaultPort: number): { url: string; port: number } | null {
  const port = url.port === '' ? defaultPort : Number(url.port);
  if (port === 0) return null;
  url.hash = '';
  return { url: url.href, port };
}

export function loopbackLinkTarget(link: unknown): { url: string; port: number } | null {
  const url = plainAddress(link);
  return url?.protocol === 'http:' && isLoopbackHost(url.hostname) ? target(url, 80) : null;
}

export function linkPreviewTarget(link: unknown): LinkPreviewTarget | null {
  const local = loopbackLinkTarget(link);
  if (local) return { ...local, loopback: true };
  const url = plainAddress(link);
  if (!url || !/^https?:$/.test(url.protocol) || !isPublicWebHost(url.hostname)) return null;
  const web = target(url, url.protocol === 'https:' ? 443 : 80);
  return web && { ...web, loopback: false };
}

/** Of IPv4: this network, private, shared, loopback, link-local, multicast and reserved ones. */
const isPrivateIpv4 = ([a = 0, b = 0]: number[]) =>
  a === 0 ||
  a === 10 ||
  a === 127 ||
  a >= 224 ||
  (a === 100 && b >= 64 && b < 128) ||
  (a === 169 && b === 254) ||
  (a === 172 && b >= 16 && b < 32) ||
  (a === 192 && b === 168);

/** Whether a host, as the URL parser writes it, can be reached by everybody and not only from here. */
export function isPublicWebHost(hostname: string): boolean {
  const host = hostname.toLowerCase().replace(/\.$/, '');
  if (host === '' || isLoopbackHost(host) || /\.(?:localhost|local)$/.test(host)) return false;
  if (/^\d{1,3}(?:\.\d{1,3}){3}$/.test(host)) return !isPrivateIpv4(host.split('.').map(Number));
  if (host.startsWith('[')) return !/^\[(?:::1?\]|f[cd]|fe[89ab]|::ffff:)/.test(host);
  return host.includes('.');
}

/** Whether a page of the web that is shown in the preview may load this. */
export function isAllowedWebPreviewRequest(address: string): boolean {
  if (/^(?:data|blob):/.test(address)) return true;
  if (!URL.canParse(address)) return false;
  const { protocol, username, password, hostname } = new URL(address);
  return /^(?:https?|wss?):$/.test(protocol) && username === '' && password === '' && isPublicWebHost(hostname);
}
