/**
 * What the Runner asks of Core through this application, which adds the session and the device's proof.
 * `CORE_RELAY_PATH`, the paths below `RUNNER_ROUTES` and `RUNNER_ATTESTATION_LABEL` are assumed.
 */
import { DEVICE_ROUTES_BASE, signedDeviceRoutes } from '../device-node/routes.ts';
import { leadsWhereItReads } from '../routes.ts';

export const CORE_RELAY_METHODS: readonly string[] = ['GET', 'POST'];
/**
 * The work it claims, and its own family of routes. Never the whole of the device's routes: what this computer lets be
 * done to it from elsewhere is the person's to decide.
 */
const CORE_RELAY_PATH = /^(?:claim|tasks\/[^/]+(?:\/(?:heartbeat|complete|fail))?|runner(?:\/[\w.:-]+)+)$/;
const RUNNER_ROUTES = `${DEVICE_ROUTES_BASE}runner/`;

export const RUNNER_BINARY_UPLOAD_PATH_V1 = `${RUNNER_ROUTES}binary-uploads`;
const AGENT_MODEL_PATH = `${RUNNER_ROUTES}agent-model`;
export const MCP_SERVER_SNAPSHOT_PATH = `${RUNNER_ROUTES}mcp/server-snapshot`;
export const MCP_KERNEL_STATE_PATH = `${RUNNER_ROUTES}mcp/kernel-state`;

/** Of the path alone, without its query. */
const CORE_RELAY_POST_ONLY_ROUTES: readonly string[] = [
  signedDeviceRoutes.claim.path(),
  AGENT_MODEL_PATH,
  RUNNER_BINARY_UPLOAD_PATH_V1,
  MCP_SERVER_SNAPSHOT_PATH,
  MCP_KERNEL_STATE_PATH,
];
/** Longer than Core waits for the model, and shorter than the Runner waits for the answer. */
const AGENT_MODEL_TIMEOUT_MS = 630_000;
const RUNNER_BINARY_UPLOAD_RELAY_TIMEOUT_MS = 120_000;
const RELAY_TIMEOUT_MS = 25_000;

export const CORE_RELAY_MAX_BODY_BYTES = 8 * 1024 * 1024;
export const RUNNER_BINARY_UPLOAD_RELAY_MAX_BODY_BYTES = 12 * 1024 * 1024;
/** Within it no request is sent twice for the same connection. */
export const CORE_RELAY_REPLAY_WINDOW_MS = 5 * 60_000;
export const CORE_PROXY_RATE_PER_MINUTE = 600;

export interface RelayRule {
  timeoutMs: number;
  maxBodyBytes: number;
}

/** How a request may be sent on; the code of the refusal where it may not. */
export function relayRuleOf(method: string, target: string): RelayRule | string {
  if (!CORE_RELAY_METHODS.includes(method)) return 'core_relay_method_invalid';
  const [path = ''] = target.split('?');
  const isOwn = path.startsWith(DEVICE_ROUTES_BASE) && CORE_RELAY_PATH.test(path.slice(DEVICE_ROUTES_BASE.length));
  if (!isOwn || !leadsWhereItReads(target)) return 'core_relay_path_invalid';
  if (method !== 'POST' && CORE_RELAY_POST_ONLY_ROUTES.includes(path)) return 'core_relay_method_invalid';
  const isUpload = path === RUNNER_BINARY_UPLOAD_PATH_V1;
  return {
    timeoutMs: isUpload
      ? RUNNER_BINARY_UPLOAD_RELAY_TIMEOUT_MS
      : path === AGENT_MODEL_PATH
        ? AGENT_MODEL_TIMEOUT_MS
        : RELAY_TIMEOUT_MS,
    maxBodyBytes: isUpload ? RUNNER_BINARY_UPLOAD_RELAY_MAX_BODY_BYTES : CORE_RELAY_MAX_BODY_BYTES,
  };
}

/** Opens the text by which this device vouches for its Runner. */
export const RUNNER_ATTESTATION_LABEL = 'vesk-runner-attestation-v1';
export const IDENTITY_SIGN_SKEW_MS = 60_000;
export const IDENTITY_SIGN_RATE_PER_MINUTE = 120;
