/**
 * Which addresses the in-app browser opens and requests, for the person and for the assistant. A decision rests on the
 * text of the address alone: no name is looked up here.
 * `BROWSER_URL_POLICY_RULES_VERSION`, `BROWSER_URL_POLICY_CASES_SHA256`, `FORBIDDEN_HOSTS` and `SUFFIX_CATEGORY` are
 * assumed.
 */
import { isRecord, own } from '../../shared/reading/read.ts';
import { classifyAddress, type HostCategory } from './addressRanges.ts';

export { classifyAddress, type HostCategory, isForbiddenAddress } from './addressRanges.ts';

/** The version of Core's rules that these are a copy of, and the digest of its table of examples. */
export const BROWSER_URL_POLICY_RULES_VERSION = '1';
export const BROWSER_URL_POLICY_CASES_SHA256 = '0'.repeat(64);

export const MAX_URL_LENGTH = 8_192;
export const DEFAULT_PORTS: Readonly<Record<string, string>> = Object.freeze({ 'http:': '80', 'https:': '443' });

export const FORBIDDEN_HOSTS: ReadonlySet<string> = new Set([
  'metadata',
  'metadata.google.internal',
  'metadata.goog',
  'metadata.azure.com',
  'metadata.azure.internal',
  'instance-data',
  'instance-data.ec2.internal',
]);

/** The networks behind the last labels of names that no public server answers for. */
export const SUFFIX_CATEGORY: Readonly<Record<string, HostCategory>> = Object.freeze({
  localhost: 'loopback',
  localdomain: 'lan',
  local: 'lan',
  lan: 'lan',
  home: 'lan',
  'home.arpa': 'lan',
  corp: 'lan',
  intranet: 'lan',
  private: 'lan',
  internal: 'lan',
  onion: 'reserved',
  test: 'reserved',
  example: 'reserved',
  invalid: 'reserved',
});
export const FORBIDDEN_HOST_SUFFIXES: readonly string[] = Object.freeze(Object.keys(SUFFIX_CATEGORY));

export type BrowserUrlTier = 'user_opened' | 'vesk_driven';

export interface BrowserUrlPolicy {
  /** Empty: there is none. An entry also covers the names below it. */
  readonly allow: readonly string[];
  readonly deny: readonly string[];
  /** The ports beside the default ones that the assistant may use. */
  readonly extraPorts: readonly string[];
}

export type BrowserUrlCode =
  | 'browser_url_invalid'
  | 'browser_url_scheme_forbidden'
  | 'browser_url_credentials_forbidden'
  | 'browser_url_port_forbidden'
  | 'browser_url_host_forbidden'
  | 'browser_url_metadata_forbidden'
  | 'browser_url_denied'
  | 'browser_url_not_allowlisted'
  | 'browser_url_local_preview';

export class BrowserPolicyError extends Error {
  override readonly name = 'BrowserPolicyError';
  readonly code: BrowserUrlCode;

  constructor(code: BrowserUrlCode, message: string) {
    super(message);
    this.code = code;
  }
}

export interface BrowserUrlVerdict {
  readonly tier: BrowserUrlTier;
  /** `local_preview` opens in the preview beside the chat, never in the browser. */
  readonly verdict: 'allow' | 'local_preview' | 'block';
  readonly category: HostCategory;
  readonly code: BrowserUrlCode | null;
  readonly notice: 'lan' | null;
  readonly url: string | null;
  readonly host: string | null;
  readonly port: number | null;
}

const PORT = /^[1-9]\d{0,4}$/;
const asText = (value: unknown) => (value === undefined || value === null ? '' : String(value));

function parseList(entries: unknown): readonly string[] {
  const hosts = (Array.isArray(entries) ? entries : [])
    .filter(entry => typeof entry === 'string')
    .map(entry => normalizedHost(entry.trim().replace(/^\*?\./, '')))
    .filter(host => host !== '');
  return Object.freeze([...new Set(hosts)]);
}

/** The lists of an operator, unreadable entries left out. */
export function createUrlPolicy(input: unknown = {}): BrowserUrlPolicy {
  const { allow, deny, extraPorts } = isRecord(input) ? input : {};
  const ports = (Array.isArray(extraPorts) ? extraPorts : asText(extraPorts).split(',')).map(port =>
    asText(port).trim(),
  );
  return Object.freeze({
    allow: parseList(allow),
    deny: parseList(deny),
    extraPorts: Object.freeze([...new Set(ports.filter(port => PORT.test(port) && Number(port) <= 65_535))]),
  });
}
export const DEFAULT_URL_POLICY = createUrlPolicy();

/** What Core answers about its operator lists, and whether its rules are newer than these. */
export function readOperatorPolicy(body: unknown): { policy: BrowserUrlPolicy; rulesVersion: string; digest: string } {
  const record = (value: unknown) => (isRecord(value) ? value : null);
  const answer = record(body) ?? {};
  const policy = record(own(answer, 'policy')) ?? answer;
  const operator = record(own(policy, 'operator')) ?? {};
  const list = (key: string) => {
    const value = own(operator, key);
    return Array.isArray(value) ? value : [];
  };
  const words = (value: unknown) => (typeof value === 'string' ? value : '');
  return {
    policy: createUrlPolicy({ allow: list('allow'), deny: list('deny'), extraPorts: list('extraPorts') }),
    rulesVersion: words(own(policy, 'rulesVersion')),
    digest: words(own(record(own(policy, 'cases')) ?? {}, 'sha256')),
  };
}

const normalizedHost = (host: string) => host.toLowerCase().replace(/\.$/, '').replace(/^\[/, '').replace(/\]$/, '');
const hostOf = (url: URL) => normalizedHost(url.hostname);
const portOf = (url: URL) => Number(url.port || DEFAULT_PORTS[url.protocol]);
const isBelow = (host: string, name: string) => host === name || host.endsWith(`.${name}`);
const isListed = (host: string, list: readonly string[]) => list.some(entry => isBelow(host, entry));

const hostShapeValid = (host: string) =>
  host.length <= 253 && host.split('.').every(label => /^[a-z0-9_](?:[a-z0-9_-]{0,61}[a-z0-9_])?$/.test(label));
/** Some resolvers take a name for an address when its last label is a number. */
const numericHostForm = (host: string) => /(?:^|\.)(?:\d+|0x[0-9a-f]*)$/.test(host);

const suffixOf = (host: string) =>
  FORBIDDEN_HOST_SUFFIXES.filter(suffix => isBelow(host, suffix)).sort((a, b) => b.length - a.length)[0];

export function classifyHost(given: string): HostCategory {
  const host = normalizedHost(given);
  if (host === '') return 'reserved';
  const address = classifyAddress(host);
  if (address !== null) return address;
  if (FORBIDDEN_HOSTS.has(host)) return 'metadata';
  const suffix = suffixOf(host);
  if (suffix !== undefined) return SUFFIX_CATEGORY[suffix]!;
  if (!hostShapeValid(host) || numericHostForm(host)) return 'reserved';
  return host.includes('.') ? 'public' : 'lan';
}

// White space of any script, and control characters: an address parser would drop some of them silently.
const UNREADABLE = /[\u0000-\u0020\u007f\s]/;

/** Throws `BrowserPolicyError`. */
export function parseInputUrl(raw: unknown): URL {
  const text = raw instanceof URL ? raw.href : typeof raw === 'string' ? raw.trim() : '';
  if (text === '' || text.length > MAX_URL_LENGTH || UNREADABLE.test(text)) {
    throw new BrowserPolicyError('browser_url_invalid', 'URL is missing or malformed.');
  }
  if (!URL.canParse(text)) throw new BrowserPolicyError('browser_url_invalid', 'URL is malformed.');
  const url = new URL(text);
  if (!Object.hasOwn(DEFAULT_PORTS, url.protocol)) {
    throw new BrowserPolicyError('browser_url_scheme_forbidden', 'Only public http(s) URLs are allowed.');
  }
  if (url.username !== '' || url.password !== '') {
    throw new BrowserPolicyError(
      'browser_url_credentials_forbidden',
      'URLs with embedded credentials are not allowed.',
    );
  }
  return url;
}

/** Admits public hosts on ordinary ports alone. Throws `BrowserPolicyError`. */
export function checkPublicUrl(
  raw: unknown,
  policy: BrowserUrlPolicy = DEFAULT_URL_POLICY,
): { url: URL; host: string; port: number } {
  const url = parseInputUrl(raw);
  if (url.port !== '' && url.port !== DEFAULT_PORTS[url.protocol] && !policy.extraPorts.includes(url.port)) {
    throw new BrowserPolicyError('browser_url_port_forbidden', 'Only default web ports are allowed.');
  }
  const host = hostOf(url);
  const forbidden = (message: string) => new BrowserPolicyError('browser_url_host_forbidden', message);
  if (host === '') throw new BrowserPolicyError('browser_url_invalid', 'URL has no host.');
  const address = classifyAddress(host);
  if (address !== null) {
    if (address !== 'public') throw forbidden('Private, loopback and metadata addresses are not allowed.');
  } else {
    const isLocal = !host.includes('.') || FORBIDDEN_HOSTS.has(host) || suffixOf(host) !== undefined;
    if (isLocal || !hostShapeValid(host)) throw forbidden('Local, internal and single-label hosts are not allowed.');
    if (numericHostForm(host)) throw forbidden('Numeric host forms are not allowed.');
  }
  if (isListed(host, policy.deny)) {
    throw new BrowserPolicyError('browser_url_denied', 'The host is on the operator deny list.');
  }
  if (policy.allow.length > 0 && !isListed(host, policy.allow)) {
    throw new BrowserPolicyError('browser_url_not_allowlisted', 'The host is not on the operator allow list.');
  }
  const bare = new URL(url);
  bare.hash = '';
  return { url: bare, host, port: portOf(bare) };
}

const verdictOf = (
  tier: BrowserUrlTier,
  verdict: BrowserUrlVerdict['verdict'],
  more: Partial<BrowserUrlVerdict>,
): BrowserUrlVerdict =>
  Object.freeze({
    tier,
    verdict,
    category: 'public',
    code: null,
    notice: null,
    url: null,
    host: null,
    port: null,
    ...more,
  });

function blockedCategory(raw: unknown, code: BrowserUrlCode): HostCategory {
  const text = raw instanceof URL ? raw.href : String(raw ?? '').trim();
  const isHost = code !== 'browser_url_invalid' && code !== 'browser_url_scheme_forbidden' && URL.canParse(text);
  return isHost ? classifyHost(new URL(text).hostname) : 'reserved';
}

function refusedBy(tier: BrowserUrlTier, raw: unknown, error: unknown): BrowserUrlVerdict {
  if (!(error instanceof BrowserPolicyError)) throw error;
  return verdictOf(tier, 'block', { code: error.code, category: blockedCategory(raw, error.code) });
}

function evaluateVeskDriven(raw: unknown, policy: BrowserUrlPolicy): BrowserUrlVerdict {
  try {
    const { url, host, port } = checkPublicUrl(raw, policy);
    return verdictOf('vesk_driven', 'allow', { url: url.href, host, port });
  } catch (error) {
    return refusedBy('vesk_driven', raw, error);
  }
}

function evaluateUserOpened(raw: unknown, policy: BrowserUrlPolicy): BrowserUrlVerdict {
  const tier = 'user_opened';
  let url: URL;
  try {
    url = parseInputUrl(raw);
  } catch (error) {
    return refusedBy(tier, raw, error);
  }
  const host = hostOf(url);
  if (host === '') return verdictOf(tier, 'block', { category: 'reserved', code: 'browser_url_invalid' });
  const category = classifyHost(host);
  const known = { category, url: url.href, host, port: portOf(url) };
  const block = (code: BrowserUrlCode) => verdictOf(tier, 'block', { ...known, code });
  if (isListed(host, policy.deny)) return block('browser_url_denied');
  if (category === 'metadata') return block('browser_url_metadata_forbidden');
  if (category === 'reserved') return block('browser_url_host_forbidden');
  if (category === 'loopback') return verdictOf(tier, 'local_preview', { ...known, code: 'browser_url_local_preview' });
  if (category === 'lan') return verdictOf(tier, 'allow', { ...known, notice: 'lan' });
  if (policy.allow.length > 0 && !isListed(host, policy.allow)) return block('browser_url_not_allowlisted');
  return verdictOf(tier, 'allow', known);
}

/** Every refusal is a verdict; only another tier than the two throws. */
export function evaluateBrowserUrl(
  raw: unknown,
  { tier, policy = DEFAULT_URL_POLICY }: { tier: BrowserUrlTier; policy?: BrowserUrlPolicy | undefined },
): BrowserUrlVerdict {
  if (tier === 'user_opened') return evaluateUserOpened(raw, policy);
  if (tier === 'vesk_driven') return evaluateVeskDriven(raw, policy);
  throw new TypeError(`Unknown browser URL policy tier: ${String(tier)}`);
}

/** Whether a page of this tier may send a request there. */
export function isAllowedBrowserSubresource(
  raw: string,
  tier: BrowserUrlTier,
  policy: BrowserUrlPolicy = DEFAULT_URL_POLICY,
): boolean {
  if (/^(?:data|blob):/i.test(raw)) return true;
  if (!URL.canParse(raw)) return false;
  const { href } = new URL(raw);
  return evaluateBrowserUrl(href.replace(/^ws(s?):/, 'http$1:'), { tier, policy }).verdict === 'allow';
}
