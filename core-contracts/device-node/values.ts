/** `DEVICE_TOKEN_PREFIX` and `DEVICE_CREDENTIAL_FAILURE_CODES` are assumed. */

/** What Core hands a registered desktop: its prefix and 43 characters of 32 random bytes. */
export const DEVICE_TOKEN = /^[a-z]{3}_[A-Za-z0-9_-]{43}$/;
export const DEVICE_TOKEN_PREFIX = 'vdt_';
export const DEVICE_NODE_ID = /^device_node_[a-f0-9]{32}$/;
/** Core's challenge, and the nonce of every signed record. */
export const SIGNATURE_NONCE = /^[A-Za-z0-9_-]{22,128}$/;

/** Codes with which Core says that a device credential no longer counts. */
export const DEVICE_CREDENTIAL_FAILURE_CODES = [
  'device_token_invalid',
  'device_token_revoked',
  'device_not_registered',
] as const;

/** Core refuses a registration of a desktop that is linked to another account. */
export const DESKTOP_DEVICE_OWNER_CONFLICT_CODE = 'desktop_device_owner_conflict';

export const DEVICE_LEASE_SECONDS = 120;
export const DEVICE_TASK_HEARTBEAT_MS = 20_000;
/** The longest that Core holds a claim open. It refuses a longer wait with `DESKTOP_CLAIM_INVALID_CODE`. */
export const DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS = 25_000;
export const DESKTOP_CLAIM_INVALID_CODE = 'device_task_v2_claim_invalid';
/** A receipt or a heartbeat of a lease that ran out. */
export const DEVICE_LEASE_STALE_CODE = 'device_node_lease_stale';

export const ARTIFACT_PREVIEW_RENDERER_TYPE = 'vesk_core.artifact_preview_renderer.v1';

/** With status 503: Core has no remote-approval key. */
export const REMOTE_APPROVAL_KEY_UNAVAILABLE_CODE = 'remote_approval_key_unavailable';
export const REMOTE_APPROVAL_MAX_ROTATIONS = 8;
