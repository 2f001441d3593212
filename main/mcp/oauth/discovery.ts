/** Learns from a connector's address who signs people in for it, and how. Nothing is kept, and nothing is asked twice. */
import { type JsonRecord, own } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import { isMcpOAuthFailure, McpOAuthFailure } from './failure.ts';
import type { McpOAuthGuard, McpOAuthPurpose } from './guard.ts';
import type { McpOAuthAnswer, McpOAuthHttp } from './http.ts';

export interface ProtectedResource {
  /** The connector's address in its one form. */
  readonly resource: string;
  readonly authorizationServers: readonly string[];
  readonly scopesSupported: readonly string[];
  readonly source: 'header' | 'wellknown_path' | 'wellknown_root';
}

/** What has to be known of an authorization server later on. */
export interface KeptServer {
  readonly issuer: string;
  readonly tokenEndpoint: string;
  readonly revocationEndpoint: string | null;
  readonly tokenEndpointAuthMethods: readonly string[];
}

export interface AuthorizationServer extends KeptServer {
  readonly authorizationEndpoint: string;
  readonly registrationEndpoint: string | null;
  readonly issParameterSupported: boolean;
  readonly cimdSupported: boolean;
  readonly scopesSupported: readonly string[];
}

export interface McpOAuthClient {
  clientId: string;
  clientSecret: string | null;
}

const MAX_SCOPES = 256;
const MAX_ISSUER = 2_048;
const SCOPE = /^[!#-[\]-~]{1,256}$/;

/** From text with spaces between them, or from a list. Each stands once, in the order in which it came. */
export function scopeList(value: unknown): string[] {
  const given = typeof value === 'string' ? value.split(' ') : Array.isArray(value) ? value : [];
  const scopes = given.filter((scope): scope is string => typeof scope === 'string' && SCOPE.test(scope));
  return [...new Set(scopes)].slice(0, MAX_SCOPES);
}

const strings = (value: unknown) =>
  Array.isArray(value) ? value.filter((one): one is string => typeof one === 'string') : [];
const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);
const withoutSlashes = (path: string) => path.replace(/\/+$/, '');

/** The same text for every way to write one connector's address: tokens are made for it. */
export function mcpOAuthCanonicalResource(address: string): string {
  const invalid = (message: string, why: string) =>
    new McpOAuthFailure('oauth_metadata_invalid', message, { which: 'protected_resource', why });
  const url = URL.parse(address);
  if (!url) throw invalid('The server URL is invalid.', 'server_url_invalid');
  if (url.search !== '') throw invalid('The server URL has a query.', 'resource_has_query');
  return `${url.protocol}//${url.host}${withoutSlashes(url.pathname)}`;
}

export interface McpOAuthChallenge {
  resourceMetadata: string | null;
  scope: string | null;
  error: string | null;
}

/** What a connector says in its `WWW-Authenticate` when it refuses. @public */
export function mcpOAuthParseChallenge(header: string): McpOAuthChallenge {
  const named = (name: string) =>
    (new RegExp(`(?:^|[\\s,])${name}="([^"]{0,2048})"`, 'i').exec(header) ??
      new RegExp(`(?:^|[\\s,])${name}=([^\\s,"]{1,2048})`, 'i').exec(header))?.[1] ?? null;
  return { resourceMetadata: named('resource_metadata'), scope: named('scope'), error: named('error') };
}

export interface ScopeFacts {
  challengeScope?: unknown;
  prmScopes?: unknown;
  asScopes?: unknown;
  previous?: unknown;
  /** More is needed than was asked for before. */
  stepUp?: boolean;
}

export function mcpOAuthChooseScopes({ challengeScope, prmScopes, asScopes, previous, stepUp }: ScopeFacts): string[] {
  const challenged = scopeList(challengeScope);
  const chosen = stepUp
    ? [...new Set([...scopeList(previous), ...challenged])]
    : challenged.length > 0
      ? challenged
      : scopeList(prmScopes);
  const isOffered = scopeList(asScopes).includes('offline_access') && !chosen.includes('offline_access');
  return isOffered ? [...chosen, 'offline_access'] : chosen;
}

export function mcpOAuthProtectedResourceUrls(serverUrl: string, resourceMetadataUrl?: string | null) {
  const { protocol, host, pathname } = new URL(serverUrl);
  const wellKnown = `${protocol}//${host}/.well-known/oauth-protected-resource`;
  const path = withoutSlashes(pathname);
  const row = (url: string, purpose: McpOAuthPurpose, source: ProtectedResource['source']) => ({
    url,
    purpose,
    source,
  });
  return [
    ...(resourceMetadataUrl ? [row(resourceMetadataUrl, 'resource_metadata', 'header')] : []),
    ...(path === '' ? [] : [row(wellKnown + path, 'resource_metadata_wellknown', 'wellknown_path')]),
    row(wellKnown, 'resource_metadata_wellknown', 'wellknown_root'),
  ];
}

/** An answer that counts, or null. What the guard refuses is passed over too, and told when nothing else answers. */
async function documentAt(http: McpOAuthHttp, url: string, purpose: McpOAuthPurpose, refusals: unknown[]) {
  const answer: McpOAuthAnswer | null = await http.getJson(url, purpose).catch(error => {
    if (isMcpOAuthFailure(error)) refusals.push(error);
    return null;
  });
  return answer && answer.status >= 200 && answer.status < 300 ? answer : null;
}

export async function mcpOAuthDiscoverProtectedResource({
  http,
  serverUrl,
  resourceMetadataUrl,
}: {
  http: McpOAuthHttp;
  serverUrl: string;
  resourceMetadataUrl?: string | null;
}): Promise<ProtectedResource> {
  const resource = mcpOAuthCanonicalResource(serverUrl);
  const invalid = (message: string, why: string) =>
    new McpOAuthFailure('oauth_metadata_invalid', message, { which: 'protected_resource', why });
  const tried: string[] = [];
  const refusals: unknown[] = [];
  for (const { url, purpose, source } of mcpOAuthProtectedResourceUrls(serverUrl, resourceMetadataUrl)) {
    tried.push(source);
    const answer = await documentAt(http, url, purpose, refusals);
    if (!answer) continue;
    if (answer.json === null) throw invalid('The protected-resource metadata is not JSON.', 'not_json');
    const told = object(answer.json) ?? {};
    const named = own(told, 'resource');
    if (named !== resource && !(source === 'header' && named === serverUrl)) {
      throw invalid('The protected-resource metadata names another resource.', 'resource_mismatch');
    }
    const authorizationServers = strings(own(told, 'authorization_servers')).filter(
      ({ length }) => length <= MAX_ISSUER,
    );
    if (authorizationServers.length === 0) {
      throw invalid('The protected-resource metadata lists no authorization server.', 'no_authorization_servers');
    }
    return Object.freeze({
      resource,
      authorizationServers,
      source,
      scopesSupported: scopeList(own(told, 'scopes_supported')),
    });
  }
  if (refusals.length > 0) throw refusals[0];
  throw new McpOAuthFailure('oauth_metadata_unavailable', 'The server publishes no authorization metadata.', {
    which: 'protected_resource',
    tried,
  });
}

export function mcpOAuthServerMetadataUrls(issuer: string): string[] {
  const { protocol, host, pathname } = new URL(issuer);
  const origin = `${protocol}//${host}`;
  const path = withoutSlashes(pathname);
  return [
    `${origin}/.well-known/oauth-authorization-server${path}`,
    `${origin}/.well-known/openid-configuration${path}`,
    ...(path === '' ? [] : [`${origin}${path}/.well-known/openid-configuration`]),
  ];
}

const isHttps = (address: unknown) => typeof address === 'string' && URL.parse(address)?.protocol === 'https:';
const forbidden = (message: string, purpose: McpOAuthPurpose, why: string) =>
  new McpOAuthFailure('network_forbidden', message, { purpose, why });

export async function mcpOAuthCheckAuthorizationEndpoint(address: string, guard: McpOAuthGuard): Promise<URL> {
  const purpose = 'authorization_endpoint';
  const url = URL.parse(address);
  if (!url) throw forbidden('The authorization endpoint is invalid.', purpose, 'invalid_url');
  if (url.protocol !== 'https:') {
    throw forbidden('The authorization endpoint must be https.', purpose, 'scheme_not_allowed');
  }
  await guard(url, { purpose });
  return url;
}

interface ServerSearch {
  http: McpOAuthHttp;
  guard: McpOAuthGuard;
}

export async function mcpOAuthDiscoverServer({
  http,
  guard,
  issuer,
}: ServerSearch & { issuer: string }): Promise<AuthorizationServer> {
  const which = 'authorization_server';
  const invalid = (message: string, why: string, code = 'oauth_metadata_invalid') =>
    new McpOAuthFailure(code, message, { which, why });
  if (!isHttps(issuer)) throw forbidden('The issuer is not https.', 'as_metadata', 'https_only');
  await guard(issuer, { purpose: 'as_metadata' });

  const told = await firstDocument(http, issuer);
  if (own(told, 'issuer') !== issuer) {
    throw invalid('The authorization server metadata names another issuer.', 'issuer_mismatch');
  }
  const methods = own(told, 'code_challenge_methods_supported');
  if (!Array.isArray(methods) || !methods.includes('S256')) {
    const why = Array.isArray(methods) ? 'no_s256' : 'missing';
    throw invalid('The authorization server does not support PKCE S256.', why, 'oauth_pkce_unsupported');
  }
  const authorizationEndpoint = own(told, 'authorization_endpoint');
  const tokenEndpoint = own(told, 'token_endpoint');
  if (typeof authorizationEndpoint !== 'string' || !tokenEndpoint) {
    throw invalid('The authorization server metadata misses an endpoint.', 'endpoint_missing');
  }
  await mcpOAuthCheckAuthorizationEndpoint(authorizationEndpoint, guard);
  if (!isHttps(tokenEndpoint)) throw forbidden('The token endpoint is not https.', 'token_endpoint', 'https_only');
  await guard(tokenEndpoint as string, { purpose: 'token_endpoint' });
  return Object.freeze({
    issuer,
    authorizationEndpoint,
    tokenEndpoint: tokenEndpoint as string,
    registrationEndpoint: textOrNull(own(told, 'registration_endpoint')),
    revocationEndpoint: textOrNull(own(told, 'revocation_endpoint')),
    issParameterSupported: own(told, 'authorization_response_iss_parameter_supported') === true,
    cimdSupported: own(told, 'client_id_metadata_document_supported') === true,
    scopesSupported: scopeList(own(told, 'scopes_supported')),
    tokenEndpointAuthMethods: strings(own(told, 'token_endpoint_auth_methods_supported')),
  });
}

/** The first that is JSON decides: a server must not get to choose among several. */
async function firstDocument(http: McpOAuthHttp, issuer: string): Promise<JsonRecord> {
  const refusals: unknown[] = [];
  for (const url of mcpOAuthServerMetadataUrls(issuer)) {
    const answer = await documentAt(http, url, 'as_metadata', refusals);
    if (answer && answer.json !== null) return object(answer.json) ?? {};
  }
  if (refusals.length > 0) throw refusals[0];
  throw new McpOAuthFailure('oauth_metadata_unavailable', 'The authorization server publishes no metadata.', {
    which: 'authorization_server',
  });
}

/** A connector may name any number, and each is asked up to three times. */
const MAX_ASKED_SERVERS = 8;

/** The first that can be used, those before the others that have signed somebody in already. */
export async function mcpOAuthSelectServer({
  authorizationServers,
  preferIssuers,
  ...search
}: ServerSearch & {
  authorizationServers: readonly string[];
  preferIssuers: readonly string[];
}): Promise<AuthorizationServer> {
  const isKnown = (issuer: string) => preferIssuers.includes(issuer);
  const inOrder = [...authorizationServers.filter(isKnown), ...authorizationServers.filter(one => !isKnown(one))];
  let first: McpOAuthFailure | null = null;
  for (const issuer of inOrder.slice(0, MAX_ASKED_SERVERS)) {
    try {
      return await mcpOAuthDiscoverServer({ ...search, issuer });
    } catch (error) {
      if (!isMcpOAuthFailure(error)) throw error;
      first ??= error;
    }
  }
  throw (
    first ??
    new McpOAuthFailure('oauth_metadata_unavailable', 'No authorization server is usable.', {
      which: 'authorization_server',
    })
  );
}

export interface Preregistered {
  clientId: string;
  clientSecret?: string | null;
  kind?: 'manual' | 'preregistered';
}

export type RegistrationChoice =
  | ({ kind: 'manual' | 'preregistered' | 'cimd'; stored: boolean } & McpOAuthClient)
  | { kind: 'dcr' }
  | { kind: 'unavailable' };

export function mcpOAuthChooseRegistration({
  server,
  preregistered,
  cimdClientId,
}: {
  server: Pick<AuthorizationServer, 'cimdSupported' | 'registrationEndpoint'>;
  preregistered?: Preregistered | null | undefined;
  cimdClientId?: string | null | undefined;
}): RegistrationChoice {
  if (preregistered?.clientId) {
    const { clientId, clientSecret = null, kind } = preregistered;
    return { kind: kind === 'manual' ? 'manual' : 'preregistered', clientId, clientSecret, stored: true };
  }
  if (server.cimdSupported && cimdClientId) {
    return { kind: 'cimd', clientId: cimdClientId, clientSecret: null, stored: false };
  }
  return { kind: server.registrationEndpoint ? 'dcr' : 'unavailable' };
}
