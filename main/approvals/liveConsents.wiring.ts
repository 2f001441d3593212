import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../shared/core-requests/fetchJson.ts';
import { createStreamFollower } from '../shared/core-requests/followedStream.ts';
import { createRoutePort } from '../shared/core-requests/routeBridge.ts';
import { confirmNatively, warningBox } from '../shared/native/personAsked.ts';
import { personAsked, prefersChinese } from '../shared/processWide.wiring.ts';
import { withoutEvent } from '../shared/window/requestRegistrar.ts';
import { createLiveConsents } from './liveConsents.ts';

const TIMEOUT_MS = 15_000;

export interface LiveConsentsHub {
  userToken(): string;
  sessionSignal(): AbortSignal;
  onSessionEnded(listener: () => void): unknown;
  sendToRenderer(channel: string, payload: unknown): void;
}

async function confirmHighRisk(detail: string): Promise<boolean | null> {
  const words = prefersChinese()
    ? { message: '允许这个高风险操作？', buttons: ['取消', '允许'] }
    : { message: 'Allow this high-risk step?', buttons: ['Cancel', 'Allow'] };
  const outcome = await confirmNatively(
    personAsked,
    'Consent for a live session refused',
    warningBox({ ...words, detail }),
  );
  return outcome === 'confirmed' ? true : outcome === 'cancelled' ? false : null;
}

export function openLiveConsents({ userToken, sessionSignal, onSessionEnded, sendToRenderer }: LiveConsentsHub) {
  const consents = createLiveConsents({
    follow: createStreamFollower({ userToken, sessionSignal }),
    request: createRoutePort({ fetchJson, userToken, baseUrl: CORE_REQUEST_BASES.bff, timeoutMs: TIMEOUT_MS }),
    tell: news => sendToRenderer('liveConsent:news', news),
    confirmHighRisk,
  });
  onSessionEnded(consents.sessionEnded);
  return {
    observeRunEvent: consents.observeRunEvent,
    runLeft: consents.runLeft,
    handlers: withoutEvent({ 'liveConsent:decide': consents.decide, 'liveConsent:waiting': consents.waiting }),
    stop: consents.sessionEnded,
  };
}
