/** Who has the desktop in hand, on the message field of every chat: the person can take it over from wherever they are. */
import { type DesktopOverlayState, IDLE_OVERLAY } from '../../window-contract/requests/desktopControl.ts';
import { ongoingWork } from '../page/asks.ts';
import type { Hand } from '../page/slots.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { session } from '../state/stores.ts';
import { desktopRuns, stopDesktopRuns } from './desktopRuns.ts';
import { desktopWords } from './desktopWords.ts';

const HAND = 'desktop-hand';

let state: DesktopOverlayState = IDLE_OVERLAY;

/** It stops at once, and not only when Core hears of it. */
async function stop() {
  await ask(api.desktopControlOverlay.takeover());
  await stopDesktopRuns();
}

function handOf({ takenOver, app, action }: DesktopOverlayState): Hand {
  const stops = desktopRuns.get().size > 0 && { [takenOver ? 'end' : 'stop']: () => void stop() };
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
  if (state.active) ongoingWork.put({ id: HAND, chat: null, words: desktopWords.title, hand: handOf(state) });
  else ongoingWork.drop(HAND);
}

/** Its run is over: nothing more follows, so nobody has to wait for the next step. */
let isOver = false;

function take(told: DesktopOverlayState) {
  state = told;
  if (!state.active) isOver = false;
  else if (isOver && !state.takenOver) void ask(api.desktopControlOverlay.release());
  show();
}

api.desktopControlOverlay.onState(take);

desktopRuns.subscribe(() => {
  isOver = desktopRuns.get().size === 0;
  take(state);
});

session.onSignedIn(() => {
  void ask(api.desktopControlOverlay.getState()).then(told => {
    if (!isRefusal(told)) take(told);
  });
});
