/** What this computer asks Core about the messages that wait for it in a conversation. */
import {
  parseDeviceQueuedMessage,
  conversationId as readConversationId,
  type SessionDeviceQueuedMessageV1,
} from '../../core-adapter/tasks/deviceQueue.ts';
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import { DEVICE_QUEUE_UNAVAILABLE_CODE } from '../../core-contracts/tasks/deviceQueue.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import type { FeatureClient, FeatureRequest } from '../shared/core-requests/featureClient.ts';
import { featureFailure } from '../shared/core-requests/featureClient.ts';
import type { JsonAnswer } from '../shared/core-requests/fetchJson.ts';

export interface DeviceQueueFailure {
  ok: false;
  /** 0 when no answer came. */
  status: number;
  code: string;
}
type Answer<T> = Promise<({ ok: true } & T) | DeviceQueueFailure>;

export interface DeviceQueueRequests {
  /** The waiting messages, the oldest first. */
  list(conversationId: unknown): Answer<{ items: SessionDeviceQueuedMessageV1[] }>;
  /** Core hands the text over once, and has it no more. */
  claim(conversationId: unknown, queueId: unknown): Answer<{ item: SessionDeviceQueuedMessageV1 }>;
  remove(conversationId: unknown, queueId: unknown): Answer<unknown>;
}

const { deviceQueue, deviceQueueClaim, deviceQueueEntry } = conversationRoutes;
export const isDeviceQueuePath = (path: string): boolean =>
  [deviceQueue, deviceQueueClaim, deviceQueueEntry].some(route => route.accepts(path));

const TIMEOUT_MS = 15_000;
/** The answer that comes too late takes the text with it. */
const CLAIM_TIMEOUT_MS = 60_000;

const deviceQueueCode = (answer: Pick<JsonAnswer, 'status' | 'data'>, fallback: string): string =>
  featureFailure(answer, { absent: DEVICE_QUEUE_UNAVAILABLE_CODE, fallback });

export function createDeviceQueueRequests(request: FeatureClient): DeviceQueueRequests {
  async function ask<T>(
    path: string | null,
    init: FeatureRequest,
    fallback: string,
    read: (data: unknown) => T | null,
  ): Answer<T> {
    if (path === null) return { ok: false, status: 400, code: 'device_queue_request_invalid' };
    let answer: JsonAnswer;
    try {
      answer = await request(path, { timeoutMs: TIMEOUT_MS, ...init });
    } catch {
      return { ok: false, status: 0, code: 'device_queue_request_failed' };
    }
    const { ok, status, data } = answer;
    if (!ok) return { ok, status, code: deviceQueueCode(answer, fallback) };
    const result = read(data);
    return result === null ? { ok: false, status, code: 'device_queue_response_invalid' } : { ok, ...result };
  }
  const itemIn = (data: unknown) => {
    const item = isRecord(data) ? parseDeviceQueuedMessage(own(data, 'item')) : null;
    return item && { item };
  };
  const pathOf = (route: typeof deviceQueueEntry | typeof deviceQueueClaim, of: unknown, queueId: unknown) =>
    readConversationId(of) === undefined ? null : route.pathOrNull({ conversationId: of, queueId });

  return {
    list: conversationId =>
      ask(
        readConversationId(conversationId) === undefined ? null : deviceQueue.pathOrNull({ conversationId }),
        {},
        'device_queue_list_failed',
        data => {
          const items = isRecord(data) ? own(data, 'items') : null; // assumed
          return Array.isArray(items) ? { items: items.flatMap(item => parseDeviceQueuedMessage(item) ?? []) } : null;
        },
      ),
    claim: (conversationId, queueId) =>
      ask(
        pathOf(deviceQueueClaim, conversationId, queueId),
        { method: 'POST', body: {}, timeoutMs: CLAIM_TIMEOUT_MS },
        'device_queue_claim_failed',
        itemIn,
      ),
    remove: (conversationId, queueId) =>
      ask(
        pathOf(deviceQueueEntry, conversationId, queueId),
        { method: 'DELETE' },
        'device_queue_delete_failed',
        () => ({}),
      ),
  };
}
