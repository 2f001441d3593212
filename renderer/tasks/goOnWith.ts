import { markPlace } from '../page/markPlace.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { route } from '../state/stores.ts';

/** The message with which each task is being taken up: two buttons may do it. One that failed is over, and never sent again. */
const asked = new Map<string, string>();

/** Takes up a long task again, in its own chat. */
export async function goOnWith(taskId: string, chat: string, words: string) {
  const isStillHere = markPlace();
  // It may have been taken up elsewhere.
  const held = await api.agentTasks.lookupTask(taskId);
  if (!held.success) return held;
  if (!held.agentTask.continuable) return { success: false as const, code: 'agent_task_not_continuable' };
  const clientMessageId = asked.get(taskId) ?? crypto.randomUUID();
  asked.set(taskId, clientMessageId);
  const options = { clientMessageId, agentTaskReference: { taskId } }; // assumed
  const sent = await ask(api.chat.send(words, chat, [], options));
  asked.delete(taskId);
  if (isRefusal(sent)) return sent;
  if (isStillHere()) route.openChat(chat);
  return sent;
}
