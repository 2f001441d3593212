import { readBrowserSessionEvent } from '../../../core-adapter/run-step-facts/browser/browserSessionFacts.ts';
import { BROWSER_SESSION_LIMITS, browserSessionRoutes } from '../../../core-contracts/browser/session.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { BrowserElsewhereNews } from '../../../window-contract/requests/browserElsewhere.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import { sha256Hex } from '../../device-node/keys/coreDeviceSignatures.ts';
import { CORE_REQUEST_BASES } from '../../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../../shared/core-requests/fetchJson.ts';
import { createStreamFollower } from '../../shared/core-requests/followedStream.ts';
import { readBytes } from '../../shared/core-requests/readBytes.ts';
import { createRoutePort, routeBridge } from '../../shared/core-requests/routeBridge.ts';
import { withoutEvent } from '../../shared/window/requestRegistrar.ts';
import { normalizeBrowserElsewhereRequest } from './elsewhereRoutes.ts';

const TIMEOUT_MS = 15_000;
const FILE_TIMEOUT_MS = 5 * 60_000;

export interface BrowserElsewhereHub {
  userToken(): string;
  sessionSignal(): AbortSignal;
  /** Asks the person where the file is to be, and reads it then; null when they closed the box. */
  saveAs(fileName: string, read: () => Promise<{ bytes: Uint8Array; contentDigest: string }>): Promise<string | null>;
  sendToRenderer(channel: string, payload: unknown): void;
}

/** Browsers that run elsewhere: the person's own with our extension, and those that the window watches. */
export function openBrowserElsewhere({ userToken, sessionSignal, saveAs, sendToRenderer }: BrowserElsewhereHub) {
  const follow = createStreamFollower({ userToken, sessionSignal });
  /** The window shows one at a time. */
  let watched: { sessionId: string; signal: AbortSignal; end(): void } | null = null;
  const isWatched = (sessionId: string) => watched?.sessionId === sessionId && !watched.signal.aborted;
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
    watched = { sessionId, signal: sessionSignal(), end };
    return true;
  }

  /** What was typed waits its turn in the page: it never goes out in the name of the next person. */
  function normalise(path: unknown, init: unknown) {
    const routed = normalizeBrowserElsewhereRequest(path, init);
    const input = browserSessionRoutes.input.read(routed.path);
    if (input && !isWatched(input.sessionId)) throw new Error('browser_elsewhere_not_watched');
    return routed;
  }

  async function saveFile(
    sessionId: string,
    fileId: string,
    fileName: string,
  ): Promise<{ success: true; savedTo: string | null } | Refusal> {
    const path = browserSessionRoutes.file.pathOrNull({ sessionId, fileId });
    if (path === null || !isWatched(sessionId)) return { success: false, code: 'browser_elsewhere_not_watched' };
    const signal = sessionSignal();
    async function read() {
      const answer = await readBytes(
        { baseUrl: CORE_REQUEST_BASES.bff, token: () => (signal.aborted ? '' : userToken()) },
        { path: path!, accept: '*/*', max: BROWSER_SESSION_LIMITS.fileBytes, timeoutMs: FILE_TIMEOUT_MS },
      );
      signal.throwIfAborted();
      if (answer.state !== 'read') throw new Error('code' in answer ? answer.code : answer.state);
      return { bytes: answer.bytes, contentDigest: sha256Hex(answer.bytes) };
    }
    try {
      return { success: true, savedTo: await saveAs(fileName, read) };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  }

  return {
    handlers: withoutEvent({
      'browserElsewhere:request': routeBridge({
        normalise,
        request: createRoutePort({ fetchJson, userToken, baseUrl: CORE_REQUEST_BASES.bff, timeoutMs: TIMEOUT_MS }),
      }),
      'browserElsewhere:watch': watch,
      'browserElsewhere:saveFile': saveFile,
    }),
    stop: () => void watch(null),
  };
}
