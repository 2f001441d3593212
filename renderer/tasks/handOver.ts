/**
 * Leaves a chat to the person's other devices.
 * The form of a handover, and what Core is told to create one, are assumed.
 */
import { from, ifReads, type Read, readable, record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { createJoinedWork } from '../../shared/workByKey.ts';
import { doneOnce, part } from '../page/answers.ts';
import { say } from '../page/say.ts';
import { api, ask, isRefusal, isUnclear } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { conversations } from '../state/stores.ts';
import { commonWords } from '../words/common.ts';
import { keepLooking } from './lookAgain.ts';
import { routineWords } from './routineWords.ts';

const handoff = record({
  id: from(['id', 'handoffId'], text(512)),
  title: ifReads(text(1_000)),
  conversationId: ifReads(text(512)),
  originDeviceId: ifReads(text(512)),
});
export type Handoff = Read<typeof handoff>;
const readHandoffs = record({ handoffs: readable(handoff) });

export const listHandoffs = () => part(api.continuity.getStatus(), ({ status }) => readHandoffs(status)?.handoffs);

/** Whether Core offers it. */
export const handovers = createStore({ isThere: false });

keepLooking(async () => {
  const answer = await ask(api.continuity.getStatus());
  if (!isRefusal(answer)) handovers.set({ isThere: true });
});

const leaving = createJoinedWork<string, void>();
/** Asked for again on a slow line, it is still the same. */
export const handOver = (conversationId: string) => leaving(conversationId, () => leave(conversationId));

async function leave(conversationId: string): Promise<void> {
  const title = conversations.get().list?.find(one => one.id === conversationId)?.label;
  const create = () => api.continuity.createHandoff({ conversationId, ...(title && { title }) });
  const answer = await doneOnce(['hand over', conversationId], create, async () => {
    const now = await listHandoffs();
    return isRefusal(now) ? null : now.some(one => one.conversationId === conversationId);
  });
  const failure = isRefusal(answer) && (isUnclear(answer) ? commonWords.unclear : routineWords.notReady);
  say(conversationId, `hand-over:${conversationId}`, failure || routineWords.isReady);
}
