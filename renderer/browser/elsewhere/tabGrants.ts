/** The tabs of the person's own browser that a chat may use: a line each on its message field. */
import {
  type BrowserExtensionTabGrant,
  browserExtensionTabGrantPhase,
} from '../../../core-adapter/run-step-facts/browser/browserExtensionFacts.ts';
import { every, systemClock } from '../../../shared/clock.ts';
import { ongoingWork } from '../../page/asks.ts';
import { api, isRefusal, settled } from '../../state/bridge.ts';
import { route, session } from '../../state/stores.ts';
import type { Text } from '../../words/useWords.ts';
import { endGrant, extensionHosts, grantsOf, lending } from './asking.ts';
import { elsewhereWords } from './elsewhereWords.ts';
import { OWN_BROWSER } from './kinds.ts';

const LOOK_EVERY_MS = 4_000;
const HOSTS_HOLD_MS = 60_000;

const running = new Map<string, string>();
/** The lines that stand there, by chat. */
const shown = new Map<string, readonly string[]>();
/** Counts the looks at a chat: one that comes late must not bring back what has ended. */
const looks = new Map<string, number>();
/** The grants that the person ended, and Core did not. */
const notEnded = new Set<string>();

/** Most people have no such browser: nothing else is asked for them. */
async function isConnected(): Promise<boolean> {
  if (performance.now() - lending.heardAt >= HOSTS_HOLD_MS) {
    lending.heardAt = performance.now();
    await extensionHosts();
  }
  return lending.isOn;
}

function wordsOf({ site, ...grant }: BrowserExtensionTabGrant, runActive: boolean): Text | null {
  const phase = browserExtensionTabGrantPhase(grant, { runActive });
  if (phase === 'ended') return null;
  const isStill = notEnded.has(grant.grantId);
  const { zh, en } = elsewhereWords[isStill ? 'notEnded' : phase === 'paused' ? 'pausedOn' : phase];
  return { zh: zh(site), en: en(site) };
}

async function end(grantId: string, chat: string) {
  const ended = await settled(endGrant(grantId), async () => {
    const now = await grantsOf(chat);
    const phaseOf = (grant: BrowserExtensionTabGrant) => browserExtensionTabGrantPhase(grant, { runActive: true });
    return isRefusal(now) ? null : !now.some(one => one.grantId === grantId && phaseOf(one) !== 'ended');
  });
  if (isRefusal(ended)) notEnded.add(grantId);
  else notEnded.delete(grantId);
  await look(chat);
}

async function look(chat: string): Promise<void> {
  const mine = (looks.get(chat) ?? 0) + 1;
  looks.set(chat, mine);
  if (!(await isConnected())) return;
  const grants = await grantsOf(chat);
  if (isRefusal(grants) || looks.get(chat) !== mine) return;
  const isActive = [...running.values()].includes(chat);
  const lines = grants.flatMap(grant => {
    const words = wordsOf(grant, isActive);
    return words ? [{ grant, words }] : [];
  });
  for (const id of shown.get(chat) ?? []) if (!lines.some(({ grant }) => grant.grantId === id)) ongoingWork.drop(id);
  shown.set(
    chat,
    lines.map(({ grant }) => grant.grantId),
  );
  for (const { grant, words } of lines) {
    const { grantId: id, hostId } = grant;
    ongoingWork.put({
      id,
      chat,
      words,
      view: [OWN_BROWSER, hostId],
      stop: () => end(id, chat),
    });
  }
}

api.on('runtime:run', ({ sessionId, runId, run }) => {
  if (running.has(runId) === run.pending) return;
  if (run.pending) running.set(runId, sessionId);
  else running.delete(runId);
  void look(sessionId);
});
every(systemClock, LOOK_EVERY_MS, () => {
  if (!lending.isOn || document.visibilityState !== 'visible') return;
  // A tab is also closed or taken back while nothing runs.
  const seen = open !== null && shown.get(open)?.length ? [open] : [];
  for (const chat of new Set([...running.values(), ...seen])) void look(chat);
});

let open: string | null = null;
function lookAtOpened() {
  const { route: at } = route.get();
  const chat = at.page === 'chat' ? at.conversationId : null;
  if (chat === open) return;
  open = chat;
  if (chat !== null) void look(chat);
}
route.subscribe(lookAtOpened);
session.onSignedIn(lookAtOpened);
