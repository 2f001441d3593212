/** The runs that use a desktop or want to, with their chats. */
import { ASSISTANT_RUN_DESKTOP_STEP_PHASE } from '../../core-contracts/run-step-facts/desktopControl.ts';
import { api, ask } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

export const desktopRuns = createStore<ReadonlyMap<string, string>>(new Map());

api.on('runtime:run', ({ sessionId, runId, run }) => {
  const held = desktopRuns.get();
  const isKnown = held.has(runId);
  if (!run.pending) {
    if (isKnown) desktopRuns.set(new Map([...held].filter(([id]) => id !== runId)));
  } else if (!isKnown && run.events.some(({ payload }) => payload['phase'] === ASSISTANT_RUN_DESKTOP_STEP_PHASE)) {
    desktopRuns.set(new Map([...held, [runId, sessionId]]));
  }
});

/** As the chat's own Stop does. */
export async function stopDesktopRuns(): Promise<void> {
  await Promise.all([...desktopRuns.get().values()].map(chat => ask(api.chat.cancel(chat, 'stop'))));
}
