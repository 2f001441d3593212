/** Sends what is written in the message field to a companion in one of the person's browsers, and follows it. */
import type { BrowserCompanion, BrowserDispatch } from '../../core-adapter/tasks/browserDispatch.ts';
import { systemClock } from '../../shared/clock.ts';
import { readable, record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { createJoinedWork } from '../../shared/workByKey.ts';
import { outbox } from '../chat/state/stores.ts';
import { ongoingWork } from '../page/asks.ts';
import { say } from '../page/say.ts';
import { api, ask, isRefusal, isUnclear } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { keptValues } from '../state/kept.ts';
import { createKeptByConversation } from '../state/keptByConversation.ts';
import { session } from '../state/stores.ts';
import { commonWords } from '../words/common.ts';
import { keepLooking } from './lookAgain.ts';
import { phoneWords } from './phoneWords.ts';

const LOOK_EVERY_MS = 3_000;
const OVER: ReadonlySet<BrowserDispatch['status']> = new Set(['completed', 'failed', 'stopped']);

export const companions = createStore<{ list: readonly BrowserCompanion[] }>({ list: [] });

async function find(): Promise<void> {
  const answer = await ask(api.browser.listAgents());
  if (!isRefusal(answer)) companions.set({ list: answer.devices });
}
keepLooking(find);

/** What companions were sent, until its end has been told: also by a page that loads later. */
const followed = createKeptByConversation({
  name: 'dispatches',
  read: readable(record({ id: text(512), label: text(1_000) })),
  kept: keptValues,
  clock: systemClock,
});
addEventListener('pagehide', followed.flush);
session.onSignedIn(account => {
  followed.enter(account);
  for (const [chat, list] of followed.get()) for (const { id, label } of list) follow(chat, id, label);
});

function follow(chat: string, id: string, label: string) {
  const line = `dispatch:${id}`;
  const works = { zh: `${label} 正在处理`, en: `${label} is working on it` };
  const waits = { zh: `${label} 在浏览器里等你`, en: `${label} waits for you in the browser` };
  ongoingWork.put({ id: line, chat, words: works });
  const look = () =>
    systemClock.after(LOOK_EVERY_MS, async () => {
      const answer = await ask(api.browser.getDispatch(id));
      // The network may be away for a while; a dispatch that Core does not know is over.
      if (isRefusal(answer) ? answer.status !== 404 : !OVER.has(answer.dispatch.status)) {
        if (!isRefusal(answer))
          ongoingWork.put({ id: line, chat, words: answer.dispatch.status === 'waiting' ? waits : works });
        return void look();
      }
      ongoingWork.drop(line);
      const left = (followed.of(chat) ?? []).filter(one => one.id !== id);
      followed.set(chat, left.length > 0 ? left : undefined);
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

const sending = createJoinedWork<string, void>();
/** Until it is taken, its text stays in the field: asked for again, it is still the same. */
export function sendToCompanion(chat: string): Promise<void> {
  const instruction = outbox.textOf(chat).trim();
  return sending(`${chat} ${instruction}`, () => send(chat, instruction));
}

async function send(chat: string, instruction: string): Promise<void> {
  const id = `companion:${chat}`;
  if (instruction === '') return say(chat, id, phoneWords.companionEmpty);
  await find();
  const ready = companions.get().list.filter(one => one.isOnline);
  if (ready.length === 0) return say(chat, id, phoneWords.companionAway);
  const chosen = await ask(api.contextMenu.popup(ready.map(one => ({ id: one.id, label: one.label }))));
  const target = ready.find(one => one.id === chosen);
  if (!target) return;
  const answer = await ask(
    api.browser.createDispatch({ instruction, targetDeviceId: target.id, context: { localSessionId: chat } }),
  );
  // Sent again, it would be done twice.
  if (isRefusal(answer) && isUnclear(answer)) return say(chat, id, commonWords.unclear);
  if (isRefusal(answer)) return say(chat, id, phoneWords.companionFailed, answer.error);
  if (outbox.textOf(chat).trim() === instruction) outbox.write(chat, '');
  const { dispatch } = answer;
  followed.set(chat, [...(followed.of(chat) ?? []), { id: dispatch.id, label: target.label }]);
  follow(chat, dispatch.id, target.label);
}
