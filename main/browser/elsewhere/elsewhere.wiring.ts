import { readBrowserSessionEvent } from '../../../core-adapter/run-step-facts/browser/browserSessionFacts.ts';
import { browserSessionRoutes } from '../../../core-contracts/browser/session.ts';
import type { BrowserElsewhereNews } from '../../../window-contract/requests/browserElsewhere.ts';
import { CORE_REQUEST_BASES } from '../../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../../shared/core-requests/fetchJson.ts';
import { createStreamFollower } from '../../shared/core-requests/followedStream.ts';
import { createRoutePort, routeBridge } from '../../shared/core-requests/routeBridge.ts';
import { withoutEvent } from '../../shared/window/requestRegistrar.ts';
import { normalizeBrowserElsewhereRequest } from './elsewhereRoutes.ts';

const TIMEOUT_MS = 15_000;

export interface BrowserElsewhereHub {
  userToken(): string;
  sessionSignal(): AbortSignal;
  sendToRenderer(channel: string, payload: unknown): void;
}

/** Browsers that run elsewhere: the person's own with our extension, and those that the window watches. */
export function openBrowserElsewhere({ userToken, sessionSignal, sendToRenderer }: BrowserElsewhereHub) {
  const follow = createStreamFollower({ userToken, sessionSignal });
  /** The window shows one at a time. */
  let watched: { sessionId: string; end(): void } | null = null;
  const tell = (news: BrowserElsewhereNews) => sendToRenderer('browserElsewhere:event', news);

  function watch(sessionId: string | null): boolean {
    watched?.end();
    watched = null;
    const path = sessionId === null ? null : browserSessionRoutes.events.pathOrNull({ sessionId });
    if (sessionId === null || path === null) return false;
    const end = follow(path, {
      onMessage(message) {
        const news = readBrowserSessionEvent(message);
        if (news?.event.sessionId !== sessionId) return;
        tell(news);
        if (news.kind === 'closed') end();
      },
      onRefused: refusal => tell({ kind: 'refused', event: { sessionId, ...refusal } }),
    });
    watched = { sessionId, end };
    return true;
  }

  return {
    handlers: withoutEvent({
      'browserElsewhere:request': routeBridge({
        normalise: normalizeBrowserElsewhereRequest,
        request: createRoutePort({ fetchJson, userToken, baseUrl: CORE_REQUEST_BASES.bff, timeoutMs: TIMEOUT_MS }),
      }),
      'browserElsewhere:watch': watch,
    }),
    stop: () => void watch(null),
  };
}
