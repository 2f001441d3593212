/** What is asked of a token endpoint. A failure names a status and a short word, never what was sent or got. */
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import { type KeptServer, type McpOAuthClient, scopeList } from './discovery.ts';
import { isMcpOAuthFailure, McpOAuthFailure } from './failure.ts';
import type { McpOAuthAnswer, McpOAuthHttp } from './http.ts';

/** For a token whose server names no end. A short guess would throw good ones away. */
export const MCP_OAUTH_DEFAULT_EXPIRES_MS = 30 * 24 * 3_600_000;

/** Beyond some end there are no dates. */
const MAX_LIFETIME_MS = 100 * 365 * 24 * 3_600_000;

export interface TokenSet {
  accessToken: string;
  refreshToken: string | null;
  expiresAt: string;
  scopes: string[];
}

interface TokenRequest {
  http: McpOAuthHttp;
  server: KeptServer;
  client: McpOAuthClient;
}

const encoded = (text: string) => encodeURIComponent(text.toWellFormed());

export function clientAuth(
  { tokenEndpointAuthMethods: methods }: Pick<KeptServer, 'tokenEndpointAuthMethods'>,
  { clientId, clientSecret }: McpOAuthClient,
  form: Record<string, string>,
): { form: Record<string, string>; headers: Record<string, string> } {
  if (clientSecret === null) return { form: { ...form, client_id: clientId }, headers: {} };
  if (methods.includes('client_secret_post') && !methods.includes('client_secret_basic')) {
    return { form: { ...form, client_id: clientId, client_secret: clientSecret }, headers: {} };
  }
  const pair = Buffer.from(`${encoded(clientId)}:${encoded(clientSecret)}`).toString('base64');
  return { form, headers: { authorization: `Basic ${pair}` } };
}

const PASSED_ON = ['network_forbidden', 'oauth_token_endpoint_redirect'];

async function askForToken(
  { http, server, client }: TokenRequest,
  form: Record<string, string>,
  away: McpOAuthFailure,
) {
  const asked = clientAuth(server, client, form);
  return http.postForm(server.tokenEndpoint, 'token_endpoint', asked.form, asked.headers).catch(error => {
    throw isMcpOAuthFailure(error) && PASSED_ON.includes(error.code) ? error : away;
  });
}

export async function mcpOAuthExchangeCode({
  code,
  verifier,
  redirectUri,
  resource,
  requestedScopes,
  now,
  ...request
}: TokenRequest & {
  code: string;
  verifier: string;
  redirectUri: string;
  resource: string;
  requestedScopes: readonly string[];
  now: number;
}): Promise<TokenSet> {
  const form = { grant_type: 'authorization_code', code, redirect_uri: redirectUri, code_verifier: verifier, resource };
  const message = 'The token endpoint could not be reached.';
  const away = new McpOAuthFailure('oauth_token_failed', message, { status: 0, error: 'unreachable' });
  return mcpOAuthParseTokenResponse(await askForToken(request, form, away), { now, requestedScopes });
}

const isGood = ({ status }: McpOAuthAnswer) => status >= 200 && status < 300;

function errorWord({ json }: McpOAuthAnswer): string | null {
  const error = isRecord(json) ? own(json, 'error') : null;
  return typeof error === 'string' && /^[A-Za-z0-9_.-]{1,64}$/.test(error) ? error : null;
}

export function mcpOAuthParseTokenResponse(
  answer: McpOAuthAnswer,
  { now, requestedScopes = [] }: { now: number; requestedScopes?: readonly string[] },
): TokenSet {
  const failed = (message: string, error: string | null) =>
    new McpOAuthFailure('oauth_token_failed', message, { status: answer.status, error });
  if (!isGood(answer) || answer.json === null) throw failed('The token request failed.', errorWord(answer));
  const told: JsonRecord = object(answer.json) ?? {};
  const { access_token: accessToken, token_type: type, refresh_token: refreshToken, scope } = told;
  const isBearer = typeof type === 'string' && type.toLowerCase() === 'bearer';
  if (typeof accessToken !== 'string' || accessToken === '' || !isBearer) {
    throw failed('The token response is not a Bearer token.', 'not_bearer');
  }
  const seconds = Number(own(told, 'expires_in'));
  const lifetime = seconds > 0 ? Math.min(seconds * 1000, MAX_LIFETIME_MS) : MCP_OAUTH_DEFAULT_EXPIRES_MS;
  return {
    accessToken,
    refreshToken: typeof refreshToken === 'string' && refreshToken !== '' ? refreshToken : null,
    expiresAt: new Date(now + lifetime).toISOString(),
    scopes: typeof scope === 'string' ? scopeList(scope) : [...requestedScopes],
  };
}
const GONE_FOR_GOOD: readonly (string | null)[] = ['invalid_grant', 'invalid_client', 'unauthorized_client'];

export async function mcpOAuthRefresh({
  refreshToken,
  resource,
  now,
  ...request
}: TokenRequest & { refreshToken: string; resource: string; now: number }): Promise<TokenSet & { rotated: boolean }> {
  const unavailable = (message: string, detail: JsonRecord) =>
    new McpOAuthFailure('refresh_unavailable', message, detail);
  const away = unavailable('The token endpoint could not be reached.', { why: 'unreachable' });
  const form = { grant_type: 'refresh_token', refresh_token: refreshToken, resource };
  const answer = await askForToken(request, form, away).catch(error => {
    const isLedAway = isMcpOAuthFailure(error) && error.code === 'oauth_token_endpoint_redirect';
    throw isLedAway ? unavailable('The token endpoint redirected.', { why: 'redirect' }) : error;
  });
  const { status } = answer;
  const error = errorWord(answer);
  if (status >= 400 && status < 500 && GONE_FOR_GOOD.includes(error)) {
    const message = 'The authorization server rejected the refresh.';
    throw new McpOAuthFailure('refresh_rejected', message, { status, error });
  }
  if (!isGood(answer)) throw unavailable('The refresh did not succeed.', { status, error });
  const fresh = mcpOAuthParseTokenResponse(answer, { now });
  return {
    ...fresh,
    refreshToken: fresh.refreshToken ?? refreshToken,
    rotated: fresh.refreshToken !== null && fresh.refreshToken !== refreshToken,
  };
}

export type RemoteRevocation = 'revoked' | 'failed' | 'unsupported';

/** Never fails: what could not be revoked there is still forgotten here. */
export async function mcpOAuthRevoke({
  http,
  server,
  client,
  refreshToken,
  accessToken,
}: TokenRequest & { refreshToken: string | null; accessToken: string | null }): Promise<{ remote: RemoteRevocation }> {
  const { revocationEndpoint } = server;
  if (!revocationEndpoint) return { remote: 'unsupported' };
  let remote: RemoteRevocation = 'revoked';
  for (const [hint, token] of [
    ['refresh_token', refreshToken],
    ['access_token', accessToken],
  ] as const) {
    if (!token) continue;
    const { form, headers } = clientAuth(server, client, { token, token_type_hint: hint });
    const answer = await http.postForm(revocationEndpoint, 'revocation_endpoint', form, headers).catch(() => null);
    if (!answer || !isGood(answer)) remote = 'failed';
  }
  return { remote };
}
