/** The headers that Core and this device agree on. Compare their names without letter case. */

/** The client contract that this build was made for, on every request to Core. */
export const CLIENT_CONTRACT_HEADER = 'X-Vesk-Client-Contract';
/** From this contract on, Core names the events that a replay leaves out. */
export const CLIENT_CONTRACT = 'c2.78.8'; // assumed

/** The named agent that a request acts for: `personal_agent_` and 32 hexadecimal digits. */
export const NAMED_AGENT_HEADER = 'X-Vesk-Id';
export const IDEMPOTENCY_KEY_HEADER = 'Idempotency-Key';

export const DESKTOP_CLIENT_ID_HEADER = 'X-Korrant-Client-Id';
export const PRODUCT_FORM_HEADER = 'X-Korrant-Product-Form';
export const DEVICE_MODEL_HEADER = 'X-Vesk-Device-Model';
export const ADMIN_TOKEN_HEADER = 'X-Vesk-Admin-Token';

/** The five of a device-signed request, in the order in which they are sent. */
export const DEVICE_SIGNATURE_HEADERS = {
  deviceId: 'X-Vesk-Desktop-Device-Id',
  deviceToken: 'X-Vesk-Desktop-Device-Token',
  signedAt: 'X-Vesk-Desktop-Signed-At',
  nonce: 'X-Vesk-Desktop-Nonce',
  signature: 'X-Vesk-Desktop-Signature',
} as const;

/** Which inbox sources an answer of the Command Bus could read. */
export const PENDING_SOURCES_HEADER = 'x-vesk-pending-sources';
