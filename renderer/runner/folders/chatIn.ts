import { markPlace } from '../../page/markPlace.ts';
import { isRefusal, isUnclear } from '../../state/bridge.ts';
import { conversations, route } from '../../state/stores.ts';

/** Of chats that may have been made, though nobody has heard so: who asks again gets the same one. */
const keys = new Map<string | null, string>();

/** Begins a chat that works in the folder of the project. */
export async function chatIn(projectId: string | null) {
  const isStillHere = markPlace();
  const key = keys.get(projectId) ?? crypto.randomUUID();
  keys.delete(projectId);
  const made = await conversations.create('', projectId, key);
  if (isRefusal(made) && isUnclear(made)) keys.set(projectId, key);
  if (!isRefusal(made) && isStillHere()) route.openChat(made.id);
  return made;
}
