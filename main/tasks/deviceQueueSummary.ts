/** In which conversations messages wait for this computer: Core holds the question until something changes. */
import {
  type AuthSessionInvalidation,
  classifyAuthSessionFailure,
  readPushedSessionRevocation,
} from '../../core-adapter/account/authSessionFailure.ts';
import { readCoreUnavailable } from '../../core-adapter/core-access/coreReconnect.ts';
import type { SessionPlacementAnswer } from '../../core-adapter/device-node/sessionPlacement.ts';
import { conversationId } from '../../core-adapter/tasks/deviceQueue.ts';
import { deviceBffRoutes } from '../../core-contracts/device-node/routes.ts';
import {
  DEVICE_NODE_ID,
  DEVICE_QUEUE_GENERATION,
  DEVICE_QUEUE_LONG_POLL_TIMEOUT_MS,
  DEVICE_QUEUE_LONG_POLL_WAIT_MS,
  DEVICE_QUEUE_UNAVAILABLE_CODE,
} from '../../core-contracts/tasks/deviceQueue.ts';
import { isRecord, own, type Reader, record, where } from '../../shared/reading/read.ts';
import { any, count, is, like } from '../../shared/reading/values.ts';
import { type FeatureClient, featureFailure } from '../shared/core-requests/featureClient.ts';
import type { JsonAnswer } from '../shared/core-requests/fetchJson.ts';
import { retryAfterOf } from '../shared/core-requests/userRequests.ts';

export interface SummaryFailure {
  ok: false;
  code: string;
  status?: number;
  retryAfterMs?: number | null;
  revocation?: AuthSessionInvalidation;
}
export type SummaryAnswer =
  | { ok: true; notModified: true }
  | { ok: true; notModified: false; generation: string; conversations: string[] }
  | SummaryFailure;
export type PlacedAnswer = { ok: true; conversations: string[] } | SummaryFailure;

export interface SummaryAsked {
  generation: string | null;
  waitMs: number;
  signal: AbortSignal;
}
export interface SummarySource {
  read(nodeId: string, asked: SummaryAsked): Promise<SummaryAnswer>;
}
export interface PlacementSource {
  read(nodeId: string): Promise<PlacedAnswer>;
}

const MAX_CONVERSATIONS = 100;
const failedCode = 'device_queue_request_failed';
const tag = like(DEVICE_QUEUE_GENERATION);
const ids = (rows: readonly unknown[], row: Reader<{ conversationId: string }>) =>
  rows.flatMap(value => row(value)?.conversationId ?? []).slice(0, MAX_CONVERSATIONS);

export const isSummaryPath = (path: string): boolean => deviceBffRoutes.queueSummary.accepts(path);

const waitingRow = where(record({ conversationId, queuedCount: count }), ({ queuedCount }) => queuedCount > 0);
const summary = record({ ok: is(true), generation: tag, sessions: any });

function revocationIn({ status, data }: Pick<JsonAnswer, 'status' | 'data'>): AuthSessionInvalidation | null {
  const pushed = readPushedSessionRevocation(data);
  const classified = pushed ?? classifyAuthSessionFailure(status, data);
  return classified && { ...classified, byDeviceModel: pushed?.byDeviceModel ?? null };
}

export function createSummaryLongPollSource(request: FeatureClient): SummarySource {
  return {
    async read(nodeId, { generation, waitMs, signal }) {
      if (!DEVICE_NODE_ID.test(nodeId)) return { ok: false, code: 'device_queue_node_invalid' };
      const known = tag(generation) ?? null;
      // Core can only wait for a change of what it can compare with.
      const wait = known === null ? 0 : Math.min(Math.max(0, Math.floor(waitMs)), DEVICE_QUEUE_LONG_POLL_WAIT_MS);
      let answer: JsonAnswer;
      try {
        answer = await request(deviceBffRoutes.queueSummary.path({ nodeId, ...(wait > 0 && { waitMs: wait }) }), {
          ...(known !== null && { headers: { 'If-None-Match': `"${known}"` } }),
          signal,
          timeoutMs: wait + DEVICE_QUEUE_LONG_POLL_TIMEOUT_MS - DEVICE_QUEUE_LONG_POLL_WAIT_MS,
        });
      } catch {
        return { ok: false, code: signal.aborted ? 'device_queue_aborted' : failedCode, status: 0 };
      }
      if (signal.aborted) return { ok: false, code: 'device_queue_aborted' };
      const { ok, status, data } = answer;
      const revocation = revocationIn(answer);
      if (revocation) return { ok: false, code: 'device_queue_session_revoked', status, revocation };
      const invalid = { ok: false, code: 'device_queue_response_invalid', status } as const;
      if (status === 304) return known === null ? invalid : { ok: true, notModified: true };
      if (!ok) {
        const codes = { absent: DEVICE_QUEUE_UNAVAILABLE_CODE, fallback: failedCode, notFoundIsAbsent: true };
        const retryAfterMs = readCoreUnavailable(status, data, retryAfterOf(answer))?.retryAfterMs ?? null;
        return { ok, code: featureFailure(answer, codes), status, retryAfterMs };
      }
      const read = summary(data);
      const isOfOther = isRecord(data) && (own(data, 'nodeId') ?? nodeId) !== nodeId;
      if (!read || !Array.isArray(read.sessions) || isOfOther) return invalid;
      return {
        ok,
        notModified: false,
        generation: read.generation,
        conversations: ids(read.sessions, waitingRow),
      };
    },
  };
}

/** For a Core that has no summary: the conversations that are placed on this computer. */
export function createPlacementListSummarySource(
  request: (op: 'conversations.list', args: unknown) => Promise<SessionPlacementAnswer>,
): PlacementSource {
  return {
    async read(nodeId) {
      let answer: SessionPlacementAnswer;
      try {
        answer = await request('conversations.list', { placement: `device:${nodeId}`, limit: 100 });
      } catch {
        return { ok: false, code: failedCode };
      }
      const { ok, status, data } = answer;
      if (!ok) {
        const codes = { absent: DEVICE_QUEUE_UNAVAILABLE_CODE, fallback: failedCode };
        return { ok, code: featureFailure(answer, codes), status };
      }
      const rows = isRecord(data) ? own(data, 'conversations') : null;
      if (!Array.isArray(rows)) return { ok: false, code: 'device_queue_response_invalid', status };
      const isHere = (value: unknown) =>
        (value ?? null) === null ||
        (isRecord(value) && own(value, 'kind') === 'device' && own(value, 'nodeId') === nodeId);
      const placed = where(record({ conversationId, live: record({ state: is('queued_on_device') }) }), () => true);
      return {
        ok,
        conversations: ids(
          rows.filter(row => isRecord(row) && isHere(own(row, 'placement'))),
          placed,
        ),
      };
    },
  };
}
