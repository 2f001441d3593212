/** Whether the open chat may be steered from the person's other devices. */
import type { RemoteControlThread } from '../../window-contract/requests/deviceQueue.ts';
import { notices } from '../page/asks.ts';
import { api, ask, isRefusal, isUnclear, lossOf, type Refusal, settled } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { commonWords } from '../words/common.ts';
import type { Text } from '../words/useWords.ts';
import { phoneWords } from './phoneWords.ts';

/** Only of the chat in sight: the switch of another one is read when that is opened. */
export const remoteThread = createStore<{ thread: RemoteControlThread | null }>({ thread: null });

export async function readThread(conversationId: string | null): Promise<void> {
  if (remoteThread.get().thread?.conversationId !== conversationId) remoteThread.set({ thread: null });
  const answer = conversationId === null ? null : await ask(api.remoteControl.getThread(conversationId));
  const { route: now } = route.get();
  const isOpen = now.page === 'chat' && now.conversationId === conversationId;
  if (!isOpen) return;
  const thread = answer && 'ok' in answer && answer.ok ? answer.thread : null;
  // The person may have switched it since this was asked.
  if (thread && thread.generation < (remoteThread.get().thread?.generation ?? 0)) return;
  remoteThread.set({ thread });
}

function explain(chat: string, question: Text) {
  const id = `steer:${chat}`;
  const done = async () => {
    notices.drop(id);
    return null;
  };
  const open = async () => {
    route.openSettings('devices');
    return done();
  };
  const toSettings = { verb: phoneWords.openSettings, kind: 'primary' as const, run: open };
  notices.put({
    id,
    chat,
    since: Date.now(),
    question,
    choices: [...(question === phoneWords.steerOff ? [toSettings] : []), { verb: commonWords.fine, run: done }],
  });
}

export async function switchThread(chat: string): Promise<void> {
  const held = remoteThread.get().thread;
  const enabled = !(held?.conversationId === chat && held.enabled);
  const change = async (): Promise<RemoteControlThread | Refusal> => {
    const answer = await ask(api.remoteControl.setThread(chat, enabled));
    return 'ok' in answer && answer.ok ? answer.thread : { success: false, ...lossOf(answer) };
  };
  const thread = await settled(change(), async () => {
    const now = await api.remoteControl.getThread(chat);
    return now.ok ? now.thread.enabled === enabled && now.thread : null;
  });
  if (isRefusal(thread)) return explain(chat, isUnclear(thread) ? commonWords.unclear : phoneWords.steerFailed);
  if (remoteThread.get().thread?.conversationId === chat) remoteThread.set({ thread });
  if (thread.enabled && thread.deviceSwitch === false) explain(chat, phoneWords.steerOff);
}
