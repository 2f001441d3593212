/** The limits of the signed-in account's attachments, read from Core and kept for a while. */

import {
  type AssistantAttachmentLimits,
  isLegacyAttachmentLimitsStatus,
  LEGACY_ASSISTANT_ATTACHMENT_LIMITS,
  readAssistantAttachmentLimits,
} from '../../core-adapter/attachments/attachmentLimits.ts';
import type { Fetch } from '../../core-adapter/core-access/clientContractFetch.ts';
import { baseAddress } from '../../core-adapter/core-access/coreEndpoints.ts';
import { attachmentRoutes } from '../../core-contracts/attachments/routes.ts';
import { boundedText } from '../../shared/boundedBody.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../shared/deadline.ts';
import { parsedJson } from '../../shared/json.ts';

export interface AttachmentLimitsState {
  limits: AssistantAttachmentLimits;
  /** `legacy` when Core has no such limits, `fallback` while nothing is known. */
  source: 'core' | 'legacy' | 'fallback';
}

export interface AttachmentLimitsCacheOptions {
  bffBaseUrl: string;
  /** The empty text when nobody is signed in. */
  userToken(): string;
  clock?: Clock;
  timeoutMs?: number;
  /** How long an answer is fresh, and how long the kept one is after a read that failed. */
  ttlMs?: number;
  retryMs?: number;
  fetch?: Fetch;
}

const limits = LEGACY_ASSISTANT_ATTACHMENT_LIMITS;
const LEGACY: AttachmentLimitsState = { limits, source: 'legacy' };
const FALLBACK: AttachmentLimitsState = { limits, source: 'fallback' };

interface Entry {
  token: string;
  state: AttachmentLimitsState;
  freshUntil: Deadline;
}

export type AttachmentLimitsCache = ReturnType<typeof createAttachmentLimitsCache>;

export function createAttachmentLimitsCache(options: AttachmentLimitsCacheOptions) {
  const { bffBaseUrl, userToken, clock = systemClock } = options;
  const { timeoutMs = 10_000, ttlMs = 300_000, retryMs = 30_000 } = options;
  const url = baseAddress(bffBaseUrl) + attachmentRoutes.limits.path();
  let entry: Entry | null = null;
  let reading: { state: Promise<AttachmentLimitsState>; end: AbortController } | null = null;

  /** Null for an answer that says nothing about the limits. */
  async function ask(token: string, signal: AbortSignal): Promise<AttachmentLimitsState | null> {
    // Looked up at each call: others wrap it.
    const fetch = options.fetch ?? globalThis.fetch;
    const headers = { Accept: 'application/json', Authorization: `Bearer ${token}` };
    const answer = await fetch(url, { headers, redirect: 'error', signal });
    if (isLegacyAttachmentLimitsStatus(answer.status)) {
      await answer.body?.cancel();
      return LEGACY;
    }
    const body = parsedJson(await boundedText(answer));
    const read = answer.ok ? readAssistantAttachmentLimits(body) : null;
    return read && { limits: read, source: 'core' };
  }

  async function read(token: string, end: AbortController): Promise<AttachmentLimitsState> {
    const lastGood = entry?.token === token && entry.state.source !== 'fallback' ? entry.state : null;
    const stopTimer = clock.after(timeoutMs, () => end.abort());
    const answered = await ask(token, end.signal).catch(() => null);
    stopTimer();
    const state = answered ?? lastGood ?? FALLBACK;
    if (reading?.end === end) {
      entry = { token, state, freshUntil: deadlineIn(clock, answered ? ttlMs : retryMs) };
      reading = null;
    }
    return state;
  }

  function signedIn(): string {
    try {
      return userToken().trim();
    } catch {
      return '';
    }
  }

  return {
    /** Never fails: while Core cannot be read, the last good answer holds. */
    async get({ force = false }: { force?: boolean } = {}): Promise<AttachmentLimitsState> {
      const token = signedIn();
      if (token === '') return FALLBACK;
      if (!force && entry?.token === token && timeLeft(clock, entry.freshUntil) > 0) return entry.state;
      if (!reading) {
        const end = new AbortController();
        reading = { end, state: Promise.resolve().then(() => read(token, end)) };
      }
      return reading.state;
    },
    /** For the end of the session: an answer that is still on its way is nobody's any more. */
    clear(): void {
      entry = null;
      reading?.end.abort();
      reading = null;
    },
  };
}
