/**
 * Sign-ins to connectors: Core does those of the cloud itself, and hears of those on computers. Somebody to sign in to is
 * there only with a `ConnectorSite`; without one this part of Core is switched off.
 */
import { createHash, randomBytes } from 'node:crypto';
import { mcpOAuthRoutes } from '../../../core-contracts/mcp/kernelRoutes.ts';
import { routes } from '../../../core-contracts/routes.ts';
import { LOCAL_RUNNER_CONTROL_ROUTES } from '../../../core-contracts/runner/controlRoutes.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { ISSUER, SIGN_IN_HOST } from '../../connectors/connectorSite.ts';
import type { Core } from '../core.ts';
import { type Account, hex, iso } from '../server/accounts.ts';
import { anyone, notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';
import type { Connector } from './connectors.ts';

const ofBrowser = routes('gateway', {
  callback: {
    methods: ['GET'],
    path: '/connector-sign-in',
    query: { code: /^.+$/, state: /^.+$/, iss: /^.+$/, error: /^.+$/ },
  },
});

const FLOW_MS = 600_000;
const SCOPES = ['notes.read'];

interface Flow {
  userId: string;
  serverId: string;
  verifier: string;
  redirectUri: string;
  resource: string;
  expiresAt: string;
  outcome: string | null;
}

interface DeviceRequest extends JsonRecord {
  requestId: string;
  userId: string;
  serverId: string;
  deviceId: string;
  reason: string;
  expiresAt: string;
  outcome: string | null;
}

export function connectorSignInHandlers({ accounts, connectors, devices, clock, connectorSite: site }: Core) {
  const flows = new Map<string, Flow>();
  const requests = new Map<string, DeviceRequest>();
  const tokens = new Map<string, string>();
  let clientId = '';
  const inTime = () => iso(clock.now() + FLOW_MS);

  const signedInGate: typeof accounts.signedIn = request =>
    site ? accounts.signedIn(request) : refuse(404, 'mcp_oauth_off', 'Signing in to connectors is switched off.');

  const heard = (connector: Connector, status: string, oauth: JsonRecord | null, more: JsonRecord = {}) =>
    connectors.update(connector, { status, detail: { ...connector.detail, ...more, oauth } });
  const ref = (serverId: string) =>
    `cred:core:oauth.${serverId}.${createHash('sha256').update(ISSUER).digest('hex').slice(0, 8)}.1`;

  const told = (flowId: string, { serverId, expiresAt, outcome }: Flow) => ({
    v: 1,
    flowId,
    serverId,
    state: outcome ?? 'waiting',
    expiresAt,
    outcome,
    issuer: ISSUER,
  });
  const flowOf = ({ userId }: Account, id: string) => {
    const found = flows.get(id);
    return found?.userId === userId ? found : undefined;
  };

  const cloud = serve(mcpOAuthRoutes, signedInGate, {
    start({ account, body, headers }) {
      const connector = connectors.byServer(account, String(body['serverId']));
      if (!connector || !site) return notFound('server');
      const redirectUri = `http://${headers.host}${ofBrowser.callback.path()}`;
      clientId ||= String(
        site.authorization.register({ client_name: 'Vesk', redirect_uris: [redirectUri] }).body?.['client_id'],
      );
      const flowId = hex('mcp_oauth_flow');
      const verifier = randomBytes(32).toString('base64url');
      const { serverId } = connector.config;
      const resource = String(own(connector.config, 'url'));
      const flow = {
        userId: account.userId,
        serverId,
        verifier,
        redirectUri,
        resource,
        expiresAt: inTime(),
        outcome: null,
      };
      flows.set(flowId, flow);
      const asked = new URLSearchParams({
        response_type: 'code',
        client_id: clientId,
        redirect_uri: redirectUri,
        state: flowId,
        code_challenge: createHash('sha256').update(verifier).digest('base64url'),
        code_challenge_method: 'S256',
        resource,
        scope: SCOPES.join(' '),
      });
      const host = new URL(resource).host;
      return ok({
        start: {
          v: 1,
          flowId,
          authorizationUrl: `${ISSUER}/authorize?${asked}`,
          expiresAt: flow.expiresAt,
          display: {
            authorizationHost: SIGN_IN_HOST,
            issuer: ISSUER,
            issuerHost: SIGN_IN_HOST,
            mcpServerHost: host,
            scopes: SCOPES,
            newScopes: SCOPES,
            registration: 'dcr',
            tokenGoesTo: host,
          },
        },
      });
    },
    flow({ account, values }) {
      const flow = flowOf(account, values.mcpFlowId);
      return flow ? ok({ flow: told(values.mcpFlowId, flow) }) : notFound('flow');
    },
    cancelFlow({ account, values }) {
      const flow = flowOf(account, values.mcpFlowId);
      if (!flow) return notFound('flow');
      flow.outcome ??= 'cancelled';
      return ok({ flow: told(values.mcpFlowId, flow) });
    },
    serverState({ account, values: { mcpServerId } }) {
      const connector = connectors.byServer(account, mcpServerId);
      if (!connector) return notFound('server');
      const { oauth } = connector.detail;
      const known = isRecord(oauth) ? oauth : { phase: oauth ?? 'signed_out', issuer: null, credentialRef: null };
      const state = { phase: known['phase'], issuer: known['issuer'], credentialRef: known['credentialRef'] };
      return ok({ state: { ...state, scopes: known['scopes'] ?? [], accessExpiresAt: null, reason: null } });
    },
    revokeCredential({ account, values }) {
      const connector = connectors.of(account).find(({ config }) => ref(config.serverId) === values.mcpCoreOAuthRef);
      if (!connector) return notFound('credential');
      site?.authorization.revoke(new URLSearchParams({ token: tokens.get(values.mcpCoreOAuthRef) ?? '' }));
      tokens.delete(values.mcpCoreOAuthRef);
      heard(connector, 'needs_auth', null);
      return ok();
    },
    deviceAuthorize({ account, body }) {
      const connector = connectors.byServer(account, String(body['serverId']));
      const runs = connector?.config.executionSite;
      if (!connector || runs?.kind !== 'runner') return notFound('server');
      const { serverId } = connector.config;
      const request: DeviceRequest = {
        requestId: hex('mcp_oauth_devreq'),
        userId: account.userId,
        serverId,
        deviceId: runs.deviceId,
        reason: String(body['reason'] ?? 'first'),
        expiresAt: inTime(),
        outcome: null,
      };
      requests.set(request.requestId, request);
      const { requestId, deviceId, expiresAt } = request;
      return ok({ request: { requestId, deviceId, expiresAt } });
    },
    deviceRequest({ account, values }) {
      const request = requests.get(values.mcpDeviceRequestId);
      if (request?.userId !== account.userId) return notFound('request');
      const { requestId, serverId, deviceId, outcome, expiresAt } = request;
      return ok({
        request: { requestId, serverId, deviceId, state: outcome ? 'handled' : 'waiting', outcome, expiresAt },
      });
    },
  });

  /** Where the browser comes back to from a sign-in for the cloud. */
  const callback = serve(ofBrowser, anyone, {
    callback({ values }) {
      const flow = flows.get(values.state ?? '');
      const page = (text: string) =>
        new Reply(200, `<!doctype html><title>Vesk</title><h1>${text}</h1>`, { 'content-type': 'text/html' });
      if (!flow || flow.outcome || !site) return page('This sign-in is over');
      const answer = site.authorization.token(
        new URLSearchParams({
          grant_type: 'authorization_code',
          client_id: clientId,
          code: values.code ?? '',
          redirect_uri: flow.redirectUri,
          code_verifier: flow.verifier,
          resource: flow.resource,
        }),
      );
      flow.outcome = answer.status === 200 ? 'completed' : 'oauth_denied';
      const account = accounts.get(flow.userId);
      const connector = account && connectors.byServer(account, flow.serverId);
      if (connector && answer.status === 200) {
        tokens.set(ref(flow.serverId), String(answer.body?.['refresh_token']));
        heard(connector, 'ready', {
          phase: 'authorized',
          issuer: ISSUER,
          credentialRef: ref(flow.serverId),
          scopes: SCOPES,
        });
      }
      return page('Back to VeskBrell');
    },
  });

  const onComputers = serve({ mcpOAuthState: LOCAL_RUNNER_CONTROL_ROUTES.mcpOAuthState }, devices.signed, {
    mcpOAuthState({ account, body }) {
      if (!site) return refuse(404, 'mcp_oauth_off', 'Signing in to connectors is switched off.');
      const states = Array.isArray(body['states']) ? body['states'].filter(isRecord) : [];
      for (const connector of connectors.of(account)) {
        const { oauth } = connector.detail;
        const isFromHere = isRecord(oauth) && oauth['site'] === 'device';
        const isIn = states.some(one => one['serverId'] === connector.config.serverId);
        if (isFromHere && !isIn) heard(connector, 'needs_auth', { phase: 'signed_out', site: 'device' });
      }
      for (const state of states) {
        const connector = connectors.byServer(account, String(state['serverId']));
        if (!connector) continue;
        const isActive = state['status'] === 'active';
        heard(connector, isActive ? 'ready' : 'needs_auth', {
          phase: isActive ? 'authorized' : 'needs_reauth',
          site: 'device',
          issuer: state['issuer'],
          credentialRef: state['credentialRef'],
          scopes: state['scopesGranted'],
        });
      }
      for (const one of Array.isArray(body['handled']) ? body['handled'].filter(isRecord) : []) {
        const request = requests.get(String(one['requestId']));
        if (request) request.outcome = String(one['outcome']);
      }
      const pending = [...requests.values()].filter(one => one.userId === account.userId && one.outcome === null);
      return ok({
        pendingAuthorizations: pending.map(({ requestId, serverId, reason }) => ({ requestId, serverId, reason })),
      });
    },
  });

  return [...cloud, ...callback, ...onComputers];
}
