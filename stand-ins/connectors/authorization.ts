/**
 * An authorization server: it knows applications, asks people on a page of its own, and gives tokens for what they allow.
 * It holds others to the rules, so that a client that skips one is refused.
 */
import { createHash, randomBytes } from 'node:crypto';
import type { JsonRecord } from '../../shared/reading/read.ts';

interface Grant {
  clientId: string;
  account: string;
  resource: string;
  scope: string;
  /** A grant that was given up takes its tokens with it. */
  isOver: boolean;
}

interface Code {
  grant: Grant;
  redirectUri: string;
  challenge: string;
  isUsed: boolean;
}

export interface Asked {
  clientId: string;
  redirectUri: string;
  state: string | null;
  challenge: string;
  resource: string;
  scope: string;
}

export interface Answer {
  status: number;
  body: JsonRecord | null;
}

const refuse = (error: string, status = 400): Answer => ({ status, body: { error } });

/** What a native application registers stands for every port. */
const withoutPort = (address: string) => address.replace(/^(http:\/\/127\.0\.0\.1):\d+/, '$1');

export type AuthorizationServer = ReturnType<typeof openAuthorization>;

type Clients = Record<string, { redirectUris: string[]; name: string }>;

interface AuthorizationOptions {
  tokenSeconds?: number;
  /** Who has registered, where that outlives this process. */
  clients?: { get(): Clients; set(clients: Clients): void };
}

export function openAuthorization({ tokenSeconds = 3_600, clients: kept }: AuthorizationOptions = {}) {
  const issued: string[] = [];
  const token = (kind: string) => {
    const made = `${kind}_${randomBytes(18).toString('base64url')}`;
    if (kind !== 'client') issued.push(made);
    return made;
  };
  const clients = new Map(Object.entries(kept?.get() ?? {}));
  const codes = new Map<string, Code>();
  const access = new Map<string, { grant: Grant; endsAt: number }>();
  const refreshes = new Map<string, { grant: Grant; isUsed: boolean }>();
  const settings = { tokenSeconds };

  function tokensFor(grant: Grant, { keepsRefresh = false } = {}): Answer {
    const fresh = token('access');
    access.set(fresh, { grant, endsAt: Date.now() + settings.tokenSeconds * 1000 });
    const { scope } = grant;
    const body: JsonRecord = {
      access_token: fresh,
      token_type: 'Bearer',
      scope,
      expires_in: settings.tokenSeconds,
    };
    if (!keepsRefresh) {
      const next = token('refresh');
      refreshes.set(next, { grant, isUsed: false });
      body['refresh_token'] = next;
    }
    return { status: 200, body };
  }

  return {
    settings,
    /** Every code and token so far: none may turn up anywhere else. */
    issued,
    /** How often each thing was asked for. */
    counts: { registered: 0, exchanged: 0, refreshed: 0, revoked: 0 },

    register(body: JsonRecord): Answer {
      const uris = Array.isArray(body['redirect_uris']) ? body['redirect_uris'].map(String) : [];
      if (uris.length === 0) return refuse('invalid_redirect_uri');
      const clientId = token('client');
      this.counts.registered++;
      clients.set(clientId, { redirectUris: uris, name: String(body['client_name'] ?? 'An application') });
      kept?.set(Object.fromEntries(clients));
      return { status: 201, body: { client_id: clientId, redirect_uris: uris, token_endpoint_auth_method: 'none' } };
    },

    /** What the page asks the person, or null when nobody may be sent back to this address. */
    asked(query: URLSearchParams): (Asked & { name: string }) | null {
      const get = (name: string) => query.get(name) ?? '';
      const client = clients.get(get('client_id'));
      if (!client?.redirectUris.map(withoutPort).includes(withoutPort(get('redirect_uri')))) return null;
      if (get('response_type') !== 'code' || get('code_challenge_method') !== 'S256') return null;
      return {
        name: client.name,
        clientId: get('client_id'),
        redirectUri: get('redirect_uri'),
        state: query.get('state'),
        challenge: get('code_challenge'),
        resource: get('resource'),
        scope: get('scope'),
      };
    },

    allow({ clientId, redirectUri, challenge, resource, scope }: Asked, account: string): string {
      const code = token('code');
      const grant = { clientId, account, resource, scope, isOver: false };
      codes.set(code, { grant, redirectUri, challenge, isUsed: false });
      return code;
    },

    token(form: URLSearchParams): Answer {
      const get = (name: string) => form.get(name) ?? '';
      if (!clients.has(get('client_id'))) return refuse('invalid_client', 401);
      if (get('grant_type') === 'authorization_code') {
        const code = codes.get(get('code'));
        if (!code || code.grant.clientId !== get('client_id')) return refuse('invalid_grant');
        // Somebody has seen it: whoever came first may have been a thief.
        if (code.isUsed) code.grant.isOver = true;
        const verifier = createHash('sha256').update(get('code_verifier')).digest('base64url');
        const fits = verifier === code.challenge && get('redirect_uri') === code.redirectUri;
        if (code.isUsed || !fits) return refuse('invalid_grant');
        if (get('resource') !== code.grant.resource) return refuse('invalid_target');
        code.isUsed = true;
        this.counts.exchanged++;
        return tokensFor(code.grant);
      }
      if (get('grant_type') !== 'refresh_token') return refuse('unsupported_grant_type');
      const held = refreshes.get(get('refresh_token'));
      if (!held || held.grant.isOver || held.grant.clientId !== get('client_id')) return refuse('invalid_grant');
      if (held.isUsed) {
        held.grant.isOver = true;
        return refuse('invalid_grant');
      }
      this.counts.refreshed++;
      // Many send a new one only now and then: until they do, the old one counts.
      const keepsRefresh = this.counts.refreshed % 2 === 0;
      held.isUsed = !keepsRefresh;
      return tokensFor(held.grant, { keepsRefresh });
    },

    revoke(form: URLSearchParams): Answer {
      const given = form.get('token') ?? '';
      const grant = (refreshes.get(given) ?? access.get(given))?.grant;
      if (grant) grant.isOver = true;
      this.counts.revoked++;
      return { status: 200, body: null };
    },

    /** Whose token it is, and for which resource; null when it is good for nothing. */
    holder(bearer: string): Pick<Grant, 'account' | 'resource' | 'scope'> | null {
      const held = access.get(bearer);
      return held && !held.grant.isOver && held.endsAt > Date.now() ? held.grant : null;
    },

    /** As after a loss of its data. */
    forgetClients: () => clients.clear(),
    endTokens: () => access.clear(),
  };
}
