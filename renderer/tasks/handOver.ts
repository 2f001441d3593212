/** Leaves a chat to the person's other devices. */
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { conversations, session } from '../state/stores.ts';
import { keepLooking } from './lookAgain.ts';
import { routineWords } from './routineWords.ts';
import { say } from './say.ts';

/** Whether Core offers it. */
export const handovers = createStore({ isThere: false });

session.onIdentity(() => handovers.set({ isThere: false }));
keepLooking(async () => {
  const { identity } = session.get();
  const answer = await ask(api.continuity.getStatus());
  if (identity === session.get().identity && !isRefusal(answer)) handovers.set({ isThere: true });
});

export async function handOver(conversationId: string): Promise<void> {
  const title = conversations.get().list?.find(one => one.id === conversationId)?.label;
  const answer = await ask(api.continuity.createHandoff({ conversationId, ...(title && { title }) })); // assumed
  say(conversationId, `hand-over:${conversationId}`, isRefusal(answer) ? routineWords.notReady : routineWords.isReady);
}
