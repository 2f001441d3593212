/** What the person does with a chat as a whole, from the list or from its own header. */
import { api, ask, isUnclear, type Refusal } from '../state/bridge.ts';
import type { Conversation } from '../state/conversations.ts';
import { createStore } from '../state/createStore.ts';
import { conversations, route, settings } from '../state/stores.ts';
import { commonWords } from '../words/common.ts';
import { frameWords } from '../words/frame.ts';
import { wordsIn } from '../words/useWords.ts';
import { forgetReturn } from './state/cameBack.ts';
import { outbox } from './state/stores.ts';

/** Why the last of them was not done. */
export const chatProblem = createStore<{ text: string | null }>({ text: null });

const words = () => wordsIn(frameWords, settings.get().language);
/** Does it, and says why where it was not done. What the try before had to say is over. */
async function tried(deed: () => Promise<Refusal | null>, text: string): Promise<Refusal | null> {
  chatProblem.set({ text: null });
  const refusal = await deed();
  const { unclear } = wordsIn(commonWords, settings.get().language);
  chatProblem.set({ text: refusal && (isUnclear(refusal) ? unclear : text) });
  return refusal;
}

const SAID = 80;

/** False where it is still there. */
export async function removeChat({ id }: Conversation, title: string): Promise<boolean> {
  const t = words();
  const isSure = await ask(
    api.dialog.confirmChoice({
      message: t.deleteQuestion(title.length > SAID ? `${title.slice(0, SAID)}…` : title),
      detail: t.deleteAbout,
      confirmLabel: t.deleteVerb,
      destructive: true,
    }),
  );
  if (isSure !== true) return false;
  if (await tried(() => conversations.remove(id), t.notDeleted(title))) return false;
  outbox.forget(id);
  forgetReturn(id);
  route.moveChat(id, null);
  return true;
}

export async function pinChat({ id, pinned }: Conversation, title: string): Promise<void> {
  await tried(() => conversations.pin(id, !pinned), words().notPinned(title));
}

export async function renameChat({ id }: Conversation, before: string, title: string): Promise<void> {
  await tried(() => conversations.rename(id, title), words().notRenamed(before));
}
