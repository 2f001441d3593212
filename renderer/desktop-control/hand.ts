/** Who has the desktop in hand, on the message field of every chat: the person can take it over from wherever they are. */
import { ASSISTANT_RUN_DESKTOP_STEP_PHASE } from '../../core-contracts/run-step-facts/desktopControl.ts';
import { type DesktopOverlayState, IDLE_OVERLAY } from '../../window-contract/requests/desktopControl.ts';
import { now } from '../page/asks.ts';
import type { Hand } from '../page/slots.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { session } from '../state/stores.ts';
import { desktopWords } from './desktopWords.ts';

const HAND = 'desktop-hand';

let state: DesktopOverlayState = IDLE_OVERLAY;
/** The runs that work on a desktop, with their chats. */
const runs = new Map<string, string>();

async function stop() {
  await Promise.all([...runs].map(([, chat]) => ask(api.chat.cancel(chat, 'stop'))));
}

function handOf({ takenOver, app, action }: DesktopOverlayState): Hand {
  const stops = runs.size > 0 && { [takenOver ? 'end' : 'stop']: () => void stop() };
  if (takenOver) {
    const handBack = () => void ask(api.desktopControlOverlay.resume());
    return { who: 'person', doing: desktopWords.waitsForYou, handBack, ...stops };
  }
  const takeOver = () => void ask(api.desktopControlOverlay.takeover());
  return {
    who: 'assistant',
    says: desktopWords.inUse,
    doing: [app, action].filter(Boolean).join(' · '),
    takeOver,
    ...stops,
  };
}

function show() {
  if (state.active) now.put({ id: HAND, chat: null, words: desktopWords.title, hand: handOf(state) });
  else now.drop(HAND);
}

function take(told: DesktopOverlayState) {
  state = told;
  show();
}

api.desktopControlOverlay.onState(take);

api.on('runtime:run', ({ sessionId, runId, run }) => {
  const [had, isOver] = [runs.size, !run.pending];
  if (isOver) runs.delete(runId);
  else if (run.events.some(({ payload }) => payload['phase'] === ASSISTANT_RUN_DESKTOP_STEP_PHASE)) {
    runs.set(runId, sessionId);
  }
  if (runs.size !== had) show();
});

session.onIdentity(({ phase }) => {
  runs.clear();
  take(IDLE_OVERLAY);
  if (phase !== 'signedIn') return;
  void ask(api.desktopControlOverlay.getState()).then(told => {
    if (!isRefusal(told)) take(told);
  });
});
