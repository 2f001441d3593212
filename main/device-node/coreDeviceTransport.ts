/** The device's way to Core: who may have what signed, and what follows when Core no longer accepts this desktop. */
import { knowledgeVeskHeaders } from '../../core-adapter/knowledge/veskScope.ts';
import { deviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { ARTIFACT_PREVIEW_RENDERER_TYPE } from '../../core-contracts/device-node/values.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../core-contracts/headers.ts';
import { systemClock } from '../../shared/clock.ts';
import { createListeners } from '../../shared/listeners.ts';
import { record } from '../../shared/reading/read.ts';
import { is, like } from '../../shared/reading/values.ts';
import { createCoreRequest } from './coreRequest.ts';
import type { DeviceNodeOptions, DeviceNodeState } from './deviceNode.ts';
import { deviceNodeIdForDeviceId } from './keys/coreDeviceSignatures.ts';
import { isDeviceRoute, isFolderImportRoute, notADeviceRoute, signDeviceRequest } from './keys/deviceRequestSigning.ts';
import { NativeArtifactError } from './keys/nativeArtifactError.ts';

/** Longer than the longest pause between two polls that Core may ask for, or a healthy device would show as offline. */
export const ONLINE_WINDOW_MS = 360_000;
/** While a claim waits at Core. */
export const ONLINE_WINDOW_IN_FLIGHT_MS = 420_000;

const FOLDER_IMPORT_TIMEOUT_MS = 180_000;
const IDEMPOTENCY_KEY = /^[!-~]{1,256}$/;

const rendererAnswer = record({
  type: is(ARTIFACT_PREVIEW_RENDERER_TYPE),
  rendererOrigin: like(/^https:\/\/[a-z0-9.-]{1,253}(?::[1-9][0-9]{0,4})?$/),
});

export interface DeviceStatus {
  available: boolean;
  registered: boolean;
  online: boolean;
  deviceNodeId: string;
  reason: string | null;
}

export function createCoreDeviceTransport(node: DeviceNodeOptions, state: DeviceNodeState) {
  const { clock = systemClock, log } = node;
  const rejection = createListeners<[code: string]>(error =>
    log.warn('A listener to the rejection of the device credential failed.', error),
  );
  const request = createCoreRequest(node, invalidateDeviceCredential);

  /** Empty while this desktop is not registered. */
  const deviceNodeId = () => (node.getDeviceToken() === '' ? '' : deviceNodeIdForDeviceId(node.getIdentity().deviceId));

  /** For who sends by itself. Throws without a device token, and for a path outside the device's own. */
  const signedHeaders = (method: string, path: string, bodyText: string) =>
    signDeviceRequest({
      identity: node.getIdentity(),
      deviceToken: node.getDeviceToken(),
      method,
      path,
      bodyText,
      signedAtMs: clock.now(),
    });

  async function signedCoreRequest(
    method: string,
    path: string,
    body?: unknown,
    timeoutMs?: number,
    signal?: AbortSignal,
    /** The named agent that the request acts in. */
    veskId?: unknown,
  ): Promise<unknown> {
    if (!isDeviceRoute(path)) throw notADeviceRoute();
    const headers = knowledgeVeskHeaders({ veskId });
    const { data } = await request(method, path, {
      body,
      signed: true,
      signal,
      headers,
      ...(timeoutMs !== undefined && { timeoutMs }),
    });
    return data;
  }

  async function signedProjectWorkspaceLocalImport(
    path: string,
    bodyText: string,
    idempotencyKey: string,
    timeoutMs = FOLDER_IMPORT_TIMEOUT_MS,
  ): Promise<{ status: number; data: unknown }> {
    if (!isFolderImportRoute(path)) throw notADeviceRoute('Only local-folder import routes can be signed here.');
    if (!IDEMPOTENCY_KEY.test(idempotencyKey)) {
      throw new NativeArtifactError('project_workspace_idempotency_invalid', 'Idempotency key is invalid.');
    }
    const headers = { [IDEMPOTENCY_KEY_HEADER]: idempotencyKey };
    const { status, data } = await request('POST', path, { bodyText, signed: true, headers, timeoutMs });
    return { status, data };
  }

  /** Where Core's renderer of drafts is; null when it does not say. */
  async function coreRendererOrigin(timeoutMs = 5_000): Promise<string | null> {
    try {
      const { data } = await request('GET', deviceRoutes.rendererOrigin.path(), { timeoutMs });
      return rendererAnswer(data)?.rendererOrigin ?? null;
    } catch {
      return null;
    }
  }

  /** Drops the device token, so that the next poll registers again. A late refusal of an older token changes nothing. */
  function invalidateDeviceCredential(code: string, presentedToken?: string): void {
    const stored = node.getDeviceToken();
    if (stored === '' || (presentedToken && presentedToken !== stored)) return;
    node.setDeviceToken('');
    state.credentialInvalidatedCode = code;
    state.registrationError = code;
    state.lastPollOkAt = 0;
    state.registrationFailures = 0;
    state.nextRegistrationAt = null;
    rejection.tell(code);
    log.warn(`Core rejected this desktop's device credential (${code}); cleared it and will register again.`);
  }

  function status(): DeviceStatus {
    const registered = node.getDeviceToken() !== '';
    const window = state.inFlight ? ONLINE_WINDOW_IN_FLIGHT_MS : ONLINE_WINDOW_MS;
    // In both directions: a clock set back must not make an old poll a fresh one.
    const online = registered && state.lastPollOkAt > 0 && Math.abs(clock.now() - state.lastPollOkAt) <= window;
    const { registrationError, credentialInvalidatedCode } = state;
    const reason = () => {
      if (node.getUserToken() === '') return 'not_signed_in';
      if (!registered) return registrationError ?? credentialInvalidatedCode ?? 'device_not_registered';
      return online ? null : (registrationError ?? 'device_offline');
    };
    return { available: online, registered, online, deviceNodeId: deviceNodeId(), reason: reason() };
  }

  return {
    request,
    signedHeaders,
    signedCoreRequest,
    signedProjectWorkspaceLocalImport,
    coreRendererOrigin,
    invalidateDeviceCredential,
    /** Called with Core's code, once the token is gone: what waited for this device's tasks will not get them. */
    onDeviceCredentialRejected: rejection.add,
    status,
    deviceNodeId,
  };
}
