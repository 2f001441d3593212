import { createHash } from 'node:crypto';
import { accountRoutes, webAuthRoutes } from '../../../core-contracts/account/routes.ts';
import { PRODUCT } from '../../../core-contracts/account/values.ts';
import { buildVeskCoreServiceProfile } from '../../../core-contracts/domains/runtime/coreServiceProfile.ts';
import { resolveUserPoolRuntime } from '../../../core-contracts/domains/runtime/userPools.ts';
import { CLIENT_CONTRACT } from '../../../core-contracts/headers.ts';
import { hubRoutes } from '../../../core-contracts/hub/routes.ts';
import type { Core } from '../core.ts';
import { header } from '../server/accounts.ts';
import { anyone, ok, Reply, serve } from '../server/handlers.ts';
import { toldUser } from './signIn.ts';

/** Of a device whose last word is older Core says that it is offline. */
const ONLINE_MS = 6 * 60_000;

export function profileHandlers({ accounts, devices, clock, instance }: Core) {
  return [
    serve(webAuthRoutes, accounts.signedIn, {
      profile: ({ account }) =>
        ok({
          user: toldUser(account),
          providers: [],
          devices: devices.of(account.userId).map(({ deviceId, told, registeredAt, lastSeenAt }) => ({
            ...told,
            id: deviceId,
            device_id: deviceId,
            registered_at: registeredAt,
            last_seen_at: lastSeenAt,
            online: clock.now() - Date.parse(lastSeenAt) < ONLINE_MS,
          })),
          gateways: [],
          execution_targets: [],
          workspaces: [{ id: account.workspaceId, name: account.name }],
        }),
    }),
    serve(accountRoutes, accounts.signedIn, {
      productContext(request) {
        const { account, session } = request;
        const body = {
          ok: true,
          productContext: {
            contextId: account.contextId,
            product: PRODUCT,
            productForm: session.productForm,
            domain: 'personal',
            sessionGeneration: account.contextGeneration,
            organizationId: null,
            workspaceId: account.workspaceId,
            projectId: null,
            policyVersion: '1',
          },
          personalAgent: { enabled: true, reason: null },
          activationLimits: { skills: 16 },
          capabilities: { kernelReadRoutes: { toolCalls: true, provenance: true }, uiStreamCompile: true },
        };
        const etag = `"${createHash('sha256').update(JSON.stringify(body)).digest('hex').slice(0, 32)}"`;
        const known = header(request, 'if-none-match') === etag;
        return known ? new Reply(304, undefined, { etag }) : new Reply(200, body, { etag });
      },
      userPool: ({ account: { userId, email } }) =>
        ok({ userPool: resolveUserPoolRuntime({ userId, email, authSource: 'local-dev' }) }),
    }),
    serve(accountRoutes, anyone, {
      serviceProfile: () =>
        ok({
          serviceProfile: buildVeskCoreServiceProfile({
            mode: 'local-dev',
            gatewayUrl: 'http://127.0.0.1',
            connectorBrokerConfigured: true,
            sandboxServiceConfigured: true,
          }),
        }),
    }),
    serve(hubRoutes, anyone, {
      health: () => ok({ version: '1.0.0', contractVersion: CLIENT_CONTRACT, instance }),
    }),
  ].flat();
}
