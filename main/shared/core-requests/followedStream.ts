/** An event stream of the BFF in the signed-in user's name, followed until nobody wants it any more. */
import type { Fetch } from '../../../core-adapter/core-access/clientContractFetch.ts';
import { readEventStream } from '../../../core-adapter/core-access/eventStream.ts';
import { AssistantRunStreamError, watchOutages } from '../../../core-adapter/run-stream/streamOutage.ts';
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import { parsedJson } from '../../../shared/json.ts';
import { CORE_REQUEST_BASES } from './coreAddresses.ts';

export interface FollowedStreamsOptions {
  userToken(): string;
  /** Of the session that is there now: what it follows ends with it. */
  sessionSignal(): AbortSignal;
  baseUrl?: string;
  clock?: Clock;
  fetch?: Fetch;
}

export interface StreamListener {
  onMessage(message: unknown): void;
  /** Core lets nobody follow it: nothing more comes. */
  onRefused(refusal: { status: number; code: string | null }): void;
}

export type FollowStream = ReturnType<typeof createStreamFollower>;

/** Gives the end of it. A line that was lost is taken up again. */
export function createStreamFollower(options: FollowedStreamsOptions) {
  const { userToken, sessionSignal, baseUrl = CORE_REQUEST_BASES.bff, clock = systemClock, fetch } = options;
  return (path: string, { onMessage, onRefused }: StreamListener): (() => void) => {
    const end = new AbortController();
    const signal = AbortSignal.any([end.signal, sessionSignal()]);
    const outages = watchOutages({ clock });

    async function follow() {
      while (!signal.aborted) {
        const ended = await readEventStream({
          url: baseUrl + path,
          headers: { Authorization: `Bearer ${userToken()}` },
          signal,
          clock,
          ...(fetch && { fetch }),
          onMessage(data) {
            outages.heard();
            onMessage(parsedJson(data));
          },
        });
        if (ended.end === 'aborted') return;
        await pause(clock, outages.lost(ended), signal);
      }
    }
    void follow()
      .catch(error => {
        if (signal.aborted) return;
        const { status, code } = error instanceof AssistantRunStreamError ? error : { status: 0, code: null };
        onRefused({ status, code });
      })
      .finally(outages.over);
    return () => end.abort();
  };
}
