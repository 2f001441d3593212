/** Runs by their id: read, paged through, stopped. An answer that comes after the sign-in changed is nobody's. */
import { sendAssistantRunCancel } from '../../core-adapter/run-stream/assistantRunClient.ts';
import type { AssistantRunAction } from '../../core-adapter/run-stream/assistantRunReducer.ts';
import type { Method } from '../../core-contracts/routes.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { RUN_STREAM_HEADERS } from '../../core-contracts/run-stream/values.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { count } from '../../shared/reading/values.ts';
import type { IpcAnswer } from '../../window-contract/requests/request.ts';

/** What a request was made under. */
export interface DurableRunAuthority {
  token: string;
  lifetime: number;
  productBinding: string | null;
}

export interface DurableJsonRequest {
  method?: Method;
  body?: unknown;
  headers?: Record<string, string>;
}
export interface DurableJsonResult {
  success: boolean;
  status: number;
  payload: unknown;
  error?: string;
  retryAfterMs?: number;
}
export type FetchDurableJson = (
  token: string,
  pathAndQuery: string,
  request?: DurableJsonRequest,
) => Promise<DurableJsonResult>;

export interface DurableRunOptions {
  /** Null when signed out. */
  captureAuthority(): DurableRunAuthority | null;
  fetchAssistantJson: FetchDurableJson;
  findSessionIdForRun(runId: string): string | null;
  reconnectAfterSeqForRun(runId: string): number | null;
  /** The window has by then what is held of the run. */
  reduceRunFacts(sessionId: string, action: AssistantRunAction, runId: string): unknown;
  /** The same for Core's answer to a stop, which stands even when it disagrees with what is held. */
  reduceCancelResponse(sessionId: string, runId: string, body: unknown): unknown;
  /** Ends at once what the run does on this computer. */
  onStop?(runId: string): void;
}

const { name, value } = RUN_STREAM_HEADERS.thinkingSummary;
/** A Core without saved summaries ignores it. */
const RUN_READ_HEADERS = { [name]: value };
const STALE_AUTH_ERROR = 'Authentication changed. Retry in the current session.';

const sameAuthority = (before: DurableRunAuthority, now: DurableRunAuthority | null) =>
  now !== null &&
  before.token === now.token &&
  before.lifetime === now.lifetime &&
  before.productBinding === now.productBinding;

type DurableRunAnswer = IpcAnswer & { run?: unknown; events?: unknown[]; cursor?: number };
const failure = (error: string): DurableRunAnswer => ({ success: false, error });
const trimmed = (runId: unknown) => String(runId ?? '').trim();
const runIn = (payload: unknown) => (isRecord(payload) && payload['run']) || payload;

export function createDurableRunIpcHandlers(options: DurableRunOptions) {
  const { captureAuthority, fetchAssistantJson, findSessionIdForRun, reduceRunFacts } = options;

  /** Asks Core, and gives the answer to `take` only when the same sign-in still stands. */
  async function underAuthority(
    runId: unknown,
    signInText: string,
    ask: (token: string, runId: string) => Promise<DurableJsonResult>,
    take: (result: DurableJsonResult, runId: string) => DurableRunAnswer,
  ): Promise<DurableRunAnswer> {
    const authority = captureAuthority();
    if (!authority) return failure(signInText);
    const id = trimmed(runId);
    if (id === '') return failure('runId is required.');
    const isStale = () => !sameAuthority(authority, captureAuthority());
    try {
      const result = await ask(authority.token, id);
      return isStale() ? failure(STALE_AUTH_ERROR) : take(result, id);
    } catch (error) {
      return failure(isStale() ? STALE_AUTH_ERROR : messageOf(error));
    }
  }

  /** Into the state of the conversation that has the run, if one is held. */
  function fold(runId: string, action: AssistantRunAction) {
    const sessionId = findSessionIdForRun(runId);
    if (sessionId !== null) reduceRunFacts(sessionId, action, runId);
  }

  const getRun = (runId: unknown) =>
    underAuthority(
      runId,
      'Sign in before loading a durable run.',
      (token, id) => fetchAssistantJson(token, runRoutes.get.path({ runId: id }), { headers: RUN_READ_HEADERS }),
      ({ success, status, payload, error, retryAfterMs }, id) => {
        if (!success) {
          const wait = status === 429 && retryAfterMs !== undefined ? { retryAfterMs } : {};
          return { ...failure(error ?? 'Durable run unavailable.'), status, ...wait };
        }
        fold(id, { type: 'runResponse', source: 'get', body: payload });
        return { success: true, run: runIn(payload) };
      },
    );

  async function listEvents(runId: unknown, { afterSeq, cursor }: { afterSeq?: number; cursor?: number | string }) {
    let after = 0;
    const answer = await underAuthority(
      runId,
      'Sign in before loading durable run events.',
      (token, id) => {
        const given = afterSeq ?? (cursor ? Number(cursor) : null);
        after = Number(given ?? options.reconnectAfterSeqForRun(id) ?? 0);
        const path = runRoutes.events.path({ runId: id, afterSeq: after });
        return fetchAssistantJson(token, path, { headers: RUN_READ_HEADERS });
      },
      ({ success, payload, error }, id) => {
        if (!success) return failure(error ?? 'Durable run events unavailable.');
        fold(id, { type: 'eventsPage', body: payload });
        const { events, run } = isRecord(payload) ? payload : {};
        const lastSeq = isRecord(run) ? count(own(run, 'lastSeq')) : undefined;
        return { success: true, events: Array.isArray(events) ? events : [], cursor: lastSeq ?? after, payload };
      },
    );
    return { ...answer, events: answer.events ?? [] };
  }

  const cancelRun = (runId: unknown, reason?: unknown) =>
    underAuthority(
      runId,
      'Sign in before cancelling a durable run.',
      async (token, id) => {
        const path = runRoutes.cancel.path({ runId: id });
        const said = String(reason ?? 'user_cancelled');
        options.onStop?.(id);
        const { result } = await sendAssistantRunCancel(
          async body => {
            const sent = await fetchAssistantJson(token, path, { method: 'POST', body });
            return { status: sent.success ? 200 : sent.status, result: sent };
          },
          { reason: said, source: said },
        );
        return result;
      },
      ({ success, payload, error }, id) => {
        if (!success) return failure(error ?? 'Could not cancel durable run.');
        const sessionId = findSessionIdForRun(id);
        if (sessionId !== null) options.reduceCancelResponse(sessionId, id, payload);
        return { success: true, run: runIn(payload) };
      },
    );

  return { getRun, listEvents, cancelRun };
}

/** Core replays a run by its events and its stream, never as a whole. */
export const handleReplayDurableRun = (runId: unknown): IpcAnswer =>
  failure(
    trimmed(runId) === '' ? 'runId is required.' : 'Assistant runs replay through events?afterSeq and stream?afterSeq.',
  );
