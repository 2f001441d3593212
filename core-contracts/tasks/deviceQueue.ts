/** Messages that a person sent from elsewhere to a chat of this computer. They wait at Core until it takes them. */
import { hexId } from '../ids.ts';

export const DEVICE_QUEUE_CHANNELS = {
  list: 'deviceQueue:list',
  claim: 'deviceQueue:claim',
  remove: 'deviceQueue:delete',
  releasable: 'deviceQueue:releasable',
} as const;
export const DEVICE_QUEUE_UNAVAILABLE_CODE = 'device_queue_unavailable';
/** So many wait in a chat at most: Core refuses further ones with `session_queue_full`. */
export const DEVICE_QUEUE_MAX_ITEMS = 20;
export const DEVICE_QUEUE_ORIGINS = ['ios', 'web', 'android', 'desktop'] as const;

export const DEVICE_NODE_ID = hexId('device_node');
/** Names what waits for a computer as a whole: another one, and something has changed. */
export const DEVICE_QUEUE_GENERATION = hexId('dq', 24);

export const DEVICE_QUEUE_LONG_POLL_WAIT_MS = 25_000;
export const DEVICE_QUEUE_LONG_POLL_TIMEOUT_MS = DEVICE_QUEUE_LONG_POLL_WAIT_MS + 10_000;
export const DEVICE_QUEUE_LOOP_INTERVAL_MS = 30_000;
export const DEVICE_QUEUE_ACTIVE_INTERVAL_MS = 5_000;
export const DEVICE_QUEUE_ACTIVE_WINDOW_MS = 120_000;
export const DEVICE_QUEUE_HANDOFF_MS = 10_000;
export const DEVICE_QUEUE_UNAVAILABLE_BACKOFF_MS = 600_000;
