/** Sends what is written in the message field to a companion in one of the person's browsers, and follows it. */
import type { BrowserCompanion, BrowserDispatch } from '../../core-adapter/tasks/browserDispatch.ts';
import { systemClock } from '../../shared/clock.ts';
import { drafts } from '../chat/state/stores.ts';
import { now } from '../page/asks.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { session } from '../state/stores.ts';
import { phoneWords } from './phoneWords.ts';
import { say } from './say.ts';

const LOOK_EVERY_MS = 3_000;
const OVER: ReadonlySet<BrowserDispatch['status']> = new Set(['completed', 'failed', 'stopped']);

export const companions = createStore<{ list: readonly BrowserCompanion[] }>({ list: [] });

async function find(): Promise<void> {
  const { identity } = session.get();
  const answer = await ask(api.browser.listAgents());
  if (!isRefusal(answer) && identity === session.get().identity) companions.set({ list: answer.devices });
}
session.onIdentity(({ phase }) => {
  companions.set({ list: [] });
  if (phase === 'signedIn') void find();
});

function follow(chat: string, { id }: BrowserDispatch, label: string, identity: unknown) {
  const line = `dispatch:${id}`;
  now.put({ id: line, chat, words: { zh: `${label} 正在处理`, en: `${label} is working on it` } });
  const look = () =>
    systemClock.after(LOOK_EVERY_MS, async () => {
      if (identity !== session.get().identity) return;
      const answer = await ask(api.browser.getDispatch(id));
      if (identity !== session.get().identity) return;
      // The network may be away for a while; a dispatch that Core does not know is over.
      if (isRefusal(answer) ? answer.status !== 404 : !OVER.has(answer.dispatch.status)) return void look();
      now.drop(line);
      const isDone = !isRefusal(answer) && answer.dispatch.status === 'completed';
      say(
        chat,
        line,
        isDone ? phoneWords.companionDone : phoneWords.companionFailed,
        isRefusal(answer) ? '' : answer.dispatch.resultSummary,
      );
    });
  look();
}

export async function sendToCompanion(chat: string): Promise<void> {
  const { identity } = session.get();
  const id = `companion:${chat}`;
  const instruction = drafts.textOf(chat).trim();
  if (instruction === '') return say(chat, id, phoneWords.companionEmpty);
  await find();
  const ready = companions.get().list.filter(one => one.isOnline);
  if (ready.length === 0) return say(chat, id, phoneWords.companionAway);
  const chosen = await ask(api.contextMenu.popup(ready.map(one => ({ id: one.id, label: one.label }))));
  const target = ready.find(one => one.id === chosen);
  if (!target || identity !== session.get().identity) return;
  const answer = await ask(
    api.browser.createDispatch({ instruction, targetDeviceId: target.id, context: { localSessionId: chat } }),
  );
  if (identity !== session.get().identity) return;
  if (isRefusal(answer)) return say(chat, id, phoneWords.companionFailed, answer.error);
  if (drafts.textOf(chat).trim() === instruction) drafts.write(chat, '');
  follow(chat, answer.dispatch, target.label, identity);
}
