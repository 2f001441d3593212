/** What Core tells of sign-ins to connectors: those that it does itself for the cloud, and those that it asks this computer for. */
import { mcpDeviceId, mcpOAuthFlowId, mcpServerId } from '../../core-contracts/mcp/forms.ts';
import { kernelMcpBodies } from '../../core-contracts/mcp/kernelBodies.ts';
import { mcpOAuthRoutes as routes } from '../../core-contracts/mcp/kernelRoutes.ts';
import { parseKernelMcpOAuthRef } from '../../core-contracts/mcp/oauthRefs.ts';
import { exact, isRecord, list, nullable, orNull, own, type Read, record, where } from '../../shared/reading/read.ts';
import { code, https, id, int, is, like, text, time } from '../../shared/reading/values.ts';

export { parseKernelMcpOAuthRef };

const scope = like(/^[!#-[\]-~]{1,256}$/);
const scopes = list(scope, 256); // assumed
const host = like(/^[A-Za-z0-9.-]{1,253}(?::\d{1,5})?$/);
const issuer = https();
/** Core's words for how things stand: their list is longer than what is known of it here. */
const word = code(64);
const deviceRequestId = id('mcp_oauth_devreq');

/** What a person is shown before they leave for the page. */
const display = record({
  authorizationHost: host,
  issuer,
  issuerHost: host,
  mcpServerHost: host,
  scopes,
  newScopes: scopes,
  registration: word,
  tokenGoesTo: host,
});

const start = where(
  record({ v: is(1), flowId: mcpOAuthFlowId, authorizationUrl: https(8_192), expiresAt: time, display }),
  ({ authorizationUrl, display: { authorizationHost } }) => new URL(authorizationUrl).host === authorizationHost,
);
export type McpOAuthStartV1 = Omit<Read<typeof start>, 'v'>;

function withoutVersion<T extends { v: 1 }>(read: T | undefined): Omit<T, 'v'> | null {
  if (!read) return null;
  const { v: _, ...rest } = read;
  return rest;
}

export const readKernelMcpOAuthStart = (value: unknown): McpOAuthStartV1 | null => withoutVersion(start(value));

const flowStatus = record({
  v: is(1),
  flowId: mcpOAuthFlowId,
  serverId: mcpServerId,
  state: word,
  expiresAt: time,
  /** Null while it goes on, then "completed", "cancelled", or why it failed. */
  outcome: nullable(word),
  issuer,
});
export const readKernelMcpOAuthFlowStatus = (value: unknown) => withoutVersion(flowStatus(value));
export type KernelMcpOAuthFlowStatus = NonNullable<ReturnType<typeof readKernelMcpOAuthFlowStatus>>;

const serverState = record({
  phase: word,
  issuer: nullable(issuer),
  /** Of a value that Core keeps: one of a keychain has no place here. */
  credentialRef: nullable(where(text(210), ref => parseKernelMcpOAuthRef(ref)?.site === 'core')),
  scopes,
  accessExpiresAt: nullable(time),
  reason: nullable(like(/^[a-z_]{1,64}$/)),
});
export const readKernelMcpOAuthServerState = orNull(serverState);
export type KernelMcpOAuthServerState = Read<typeof serverState>;

export const readKernelMcpOAuthDeviceRequest = orNull(
  exact({ requestId: deviceRequestId, deviceId: mcpDeviceId, expiresAt: time }),
);
export const readKernelMcpOAuthDeviceRequestStatus = orNull(
  exact({
    requestId: deviceRequestId,
    serverId: mcpServerId,
    deviceId: mcpDeviceId,
    state: word,
    outcome: nullable(word),
    expiresAt: time,
  }),
);

const small = like(/^[a-z0-9_]{1,64}$/);
const failureDetail = record({
  /** For who registers this application by hand. */
  redirectUri: orNull(where(text(), address => ['https:', 'http:'].includes(URL.parse(address)?.protocol ?? ''))),
  purpose: orNull(small),
  why: orNull(small),
  status: orNull(int(100, 599)),
  error: orNull(like(/^[A-Za-z0-9_.-]{1,64}$/)),
});
export type KernelMcpOAuthFailure = Read<typeof failureDetail> & { code: string };

export function readKernelMcpOAuthFailure(body: unknown): KernelMcpOAuthFailure | null {
  if (!isRecord(body)) return null;
  const given = own(body, 'error');
  const error = isRecord(given) ? given : {};
  const named = typeof own(body, 'code') === 'string' ? own(body, 'code') : own(error, 'code');
  const failure = like(/^[a-z0-9_.:-]{1,120}$/)(named);
  const details = [own(body, 'detail'), own(error, 'details')].find(isRecord) ?? {};
  return failure === undefined ? null : { code: failure, ...failureDetail(details)! };
}

/** Without what is not given. */
const given = (values: object) =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => (value ?? '') !== ''));

export const buildKernelMcpOAuthStart = (options: { serverId: string; projectId?: string | null; reason?: string }) =>
  kernelMcpBodies.start.POST(given(options)) ?? null;
export const buildKernelMcpOAuthDeviceAuthorize = (options: { serverId: string; reason?: string }) =>
  kernelMcpBodies.deviceAuthorize.POST(given(options)) ?? null;
/** How a person has registered this application by hand. */
export const buildKernelMcpOAuthManualClient = (options: { issuer: string; clientId: string; clientSecret?: string }) =>
  kernelMcpBodies.client.PUT(given(options)) ?? null;

export const kernelMcpOAuthPaths = Object.freeze({
  start: () => routes.start.path(),
  flow: (mcpFlowId: string) => routes.flow.pathOrNull({ mcpFlowId }),
  cancelFlow: (mcpFlowId: string) => routes.cancelFlow.pathOrNull({ mcpFlowId }),
  serverState: (mcpServerId: string) => routes.serverState.pathOrNull({ mcpServerId }),
  revokeCredential: (mcpCoreOAuthRef: string) => routes.revokeCredential.pathOrNull({ mcpCoreOAuthRef }),
  client: () => routes.client.path(),
  deviceAuthorize: () => routes.deviceAuthorize.path(),
  deviceRequest: (mcpDeviceRequestId: string) => routes.deviceRequest.pathOrNull({ mcpDeviceRequestId }),
});
