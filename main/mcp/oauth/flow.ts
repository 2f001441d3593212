/** The steps of a sign-in until the browser comes back: how this application is known, the page to open, and its answer. */
import { createHash, randomBytes } from 'node:crypto';
import { cut, object } from '../../../shared/reading/values.ts';
import type { AuthorizationServer, McpOAuthClient } from './discovery.ts';
import { McpOAuthFailure } from './failure.ts';
import { MCP_OAUTH_HTTP_LIMITS, type McpOAuthHttp } from './http.ts';
import type { McpOAuthAnswerParams } from './loopback.ts';

const CLIENT_NAME = 'VeskBrell';
const MAX_CODE = 4_096;

export async function mcpOAuthRegisterClient({
  http,
  server,
  redirectUri,
  applicationType,
}: {
  http: McpOAuthHttp;
  server: Pick<AuthorizationServer, 'registrationEndpoint'>;
  redirectUri: string;
  applicationType: string;
}): Promise<McpOAuthClient> {
  const { status, json } = await http.postJson(server.registrationEndpoint ?? '', 'registration_endpoint', {
    client_name: CLIENT_NAME,
    redirect_uris: [redirectUri],
    grant_types: ['authorization_code', 'refresh_token'],
    response_types: ['code'],
    token_endpoint_auth_method: 'none',
    application_type: applicationType,
  });
  const { client_id: clientId, client_secret: secret } = object(json) ?? {};
  if (status < 200 || status > 299 || typeof clientId !== 'string' || clientId === '') {
    const message = 'The authorization server refused the registration.';
    throw new McpOAuthFailure('oauth_registration_failed', message, { status });
  }
  return { clientId, clientSecret: typeof secret === 'string' ? secret : null };
}

const secretText = () => randomBytes(32).toString('base64url');

/** The code is worth nothing without the verifier, which nobody but the token endpoint sees. */
export function mcpOAuthPkcePair(): { verifier: string; challenge: string } {
  const verifier = secretText();
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') };
}

export const mcpOAuthRandomState = secretText;

export function mcpOAuthAuthorizationUrl({
  server,
  clientId,
  redirectUri,
  state,
  challenge,
  resource,
  scopes,
}: {
  server: Pick<AuthorizationServer, 'authorizationEndpoint'>;
  clientId: string;
  redirectUri: string;
  state: string;
  challenge: string;
  resource: string;
  scopes: readonly string[];
}): string {
  const url = new URL(server.authorizationEndpoint);
  const params = {
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri,
    state,
    code_challenge: challenge,
    code_challenge_method: 'S256',
    resource,
    ...(scopes.length > 0 && { scope: scopes.join(' ') }),
  };
  for (const [name, value] of Object.entries(params)) url.searchParams.set(name, value);
  return url.href;
}

export async function mcpOAuthOpenExternal(
  address: string,
  { expectedHost, openExternal }: { expectedHost: string; openExternal(url: string): Promise<unknown> },
): Promise<void> {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:' || url.username !== '' || url.password !== '') {
    throw new McpOAuthFailure('network_forbidden', 'Only an https authorization page is opened.', {
      purpose: 'authorization_endpoint',
      why: 'scheme_not_allowed',
    });
  }
  if (url.host !== expectedHost) {
    const message = 'The authorization page is not on the expected host.';
    throw new McpOAuthFailure('network_forbidden', message, { why: 'host_mismatch' });
  }
  await openExternal(url.href);
}

export type CheckedAuthorization =
  | { ok: true; code: string }
  | { ok: false; code: 'oauth_iss_missing' | 'oauth_iss_mismatch' }
  | { ok: false; code: 'oauth_denied'; error: string; description: string | null };

/** Who answered comes first: also a refusal counts only from the server that was asked. */
export function mcpOAuthCheckAuthorizationResponse({
  params,
  expectedIssuer,
  issParameterSupported,
}: {
  params: McpOAuthAnswerParams;
  expectedIssuer: string;
  issParameterSupported: boolean;
}): CheckedAuthorization {
  const { iss, error, error_description: description, code } = params;
  if (iss === undefined && issParameterSupported) return { ok: false, code: 'oauth_iss_missing' };
  if (iss !== undefined && iss !== expectedIssuer) return { ok: false, code: 'oauth_iss_mismatch' };
  if (error) {
    return {
      ok: false,
      code: 'oauth_denied',
      error: /^[ !#-[\]-~]{1,64}$/.test(error) ? error : 'invalid_error',
      description: description === undefined ? null : safeSlice(description, MCP_OAUTH_HTTP_LIMITS.errorDescription),
    };
  }
  if (!code || code.length > MAX_CODE) return { ok: false, code: 'oauth_denied', error: 'no_code', description: null };
  return { ok: true, code };
}

/** Never ends in half a character, and holds none. */
export const safeSlice = (text: string, length: number): string =>
  cut(text, Math.max(0, Math.trunc(Number(length)) || 0)).toWellFormed();
