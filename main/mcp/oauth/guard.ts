/**
 * Which addresses a sign-in may reach. All of them come out of documents that somebody else serves, so none may lead to
 * this computer or its network. An answer names the addresses behind a host: connect to these, since another question
 * may get others.
 */
import { promises as dns } from 'node:dns';
import { isIP } from 'node:net';
import { classifyAddress, classifyV4, ipv6Words } from '../../../core-contracts/browser/addressRanges.ts';
import { mcpHostIsLocal } from '../../../core-contracts/mcp/forms.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { McpOAuthFailure } from './failure.ts';

export type McpOAuthPurpose =
  | 'as_metadata'
  | 'authorization_endpoint'
  | 'token_endpoint'
  | 'registration_endpoint'
  | 'revocation_endpoint'
  | 'resource_metadata'
  | 'resource_metadata_wellknown'
  | 'redirect';

interface Asked {
  purpose?: McpOAuthPurpose;
  /** Of a redirect: what the first request was for. */
  via?: McpOAuthPurpose;
}

export interface CheckedAddress {
  address: string;
  family: 4 | 6;
}

export interface GuardAnswer {
  readonly url: URL;
  readonly hostname: string;
  readonly port: number;
  readonly addresses: readonly CheckedAddress[];
  /** It is the connector's own, which may well run on this computer. */
  readonly sameOriginException: boolean;
}

export interface McpOAuthGuard {
  (url: string | URL, asked?: Asked): Promise<void>;
  resolveForRequest(url: string | URL, asked?: Asked): Promise<GuardAnswer>;
}

export interface GuardOptions {
  /** All addresses of a name. */
  resolveHost?(host: string): Promise<readonly unknown[]>;
  isLocalHost?(host: string): boolean;
}

export const mcpOAuthHostLooksLocal = mcpHostIsLocal;

/** Also for what is no address. One that only wraps an address of the older kind is judged by that. */
export function mcpOAuthAddressBlocked(address: string): boolean {
  const words = ipv6Words(address);
  if (words) {
    const [a, b, c, d, e, f, g = 0, h = 0] = words;
    const isTranslated = a === 0x64 && b === 0xff9b && !c && !d && !e && !f;
    const isCompatible = !a && !b && !c && !d && !e && !f;
    if (isTranslated || isCompatible) return classifyV4(g * 65_536 + h) !== 'public';
  }
  return classifyAddress(address) !== 'public';
}

const systemResolver = (host: string) => dns.lookup(host, { all: true });

const forbidden = (purpose: McpOAuthPurpose, why: string) =>
  new McpOAuthFailure('network_forbidden', `The ${purpose} URL is not reachable (${why}).`, { purpose, why });

const PORTS: Readonly<Record<string, number>> = { 'http:': 80, 'https:': 443 };

async function resolved(url: URL, purpose: McpOAuthPurpose, resolveHost: NonNullable<GuardOptions['resolveHost']>) {
  const hostname = url.hostname.replace(/^\[|\]$/g, '');
  const answers = isIP(hostname) ? [hostname] : await resolveHost(hostname).catch(() => []);
  const addresses = answers.flatMap(answer => {
    const address = isRecord(answer) ? own(answer, 'address') : answer;
    const family = typeof address === 'string' ? isIP(address) : 0;
    return family === 0 ? [] : [{ address: address as string, family: family as 4 | 6 }];
  });
  if (addresses.length === 0) throw forbidden(purpose, 'unresolvable_host');
  return { url, hostname, port: Number(url.port) || PORTS[url.protocol]!, addresses };
}

const guardOf = (resolveForRequest: McpOAuthGuard['resolveForRequest']): McpOAuthGuard =>
  Object.assign(async (url: string | URL, asked?: Asked) => void (await resolveForRequest(url, asked)), {
    resolveForRequest,
  });

export function createMcpOAuthPublicGuard({
  resolveHost = systemResolver,
  isLocalHost = mcpOAuthHostLooksLocal,
}: GuardOptions = {}): McpOAuthGuard {
  return guardOf(async (address, { purpose = 'as_metadata' } = {}) => {
    const url = URL.parse(String(address));
    if (!url) throw forbidden(purpose, 'invalid_url');
    if (url.protocol !== 'https:') throw forbidden(purpose, 'https_only');
    if (url.username !== '' || url.password !== '') throw forbidden(purpose, 'credentials_in_url');
    if (isLocalHost(url.hostname)) throw forbidden(purpose, 'local_or_private_host');
    const answer = await resolved(url, purpose, resolveHost);
    if (answer.addresses.some(({ address }) => mcpOAuthAddressBlocked(address))) {
      throw forbidden(purpose, 'non_public_address');
    }
    return Object.freeze({ ...answer, sameOriginException: false });
  });
}

const OF_THE_RESOURCE: readonly unknown[] = ['resource_metadata', 'resource_metadata_wellknown'];

/** For one connector: it may say at its own address, wherever that is, who signs people in. All else has to be public. */
export function createMcpOAuthDeviceGuard({
  serverUrl,
  resolveHost = systemResolver,
  ...more
}: GuardOptions & { serverUrl: string }): McpOAuthGuard {
  const server = new URL(serverUrl);
  const ofAnybody = createMcpOAuthPublicGuard({ resolveHost, ...more });
  return guardOf(async (address, asked = {}) => {
    const { purpose = 'as_metadata', via } = asked;
    const url = URL.parse(String(address));
    if (!url) throw forbidden(purpose, 'invalid_url');
    const isOfResource = OF_THE_RESOURCE.includes(purpose === 'redirect' ? via : purpose);
    const isOwn = url.protocol === server.protocol && url.host === server.host && url.username + url.password === '';
    if (!isOfResource || !isOwn) return ofAnybody.resolveForRequest(url, asked);
    return Object.freeze({ ...(await resolved(url, purpose, resolveHost)), sameOriginException: true });
  });
}
