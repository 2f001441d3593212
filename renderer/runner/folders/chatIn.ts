import { markPlace } from '../../page/markPlace.ts';
import { isRefusal } from '../../state/bridge.ts';
import { conversations, route } from '../../state/stores.ts';

/** Begins a chat that works in the folder of the project. */
export async function chatIn(projectId: string | null) {
  const isStillHere = markPlace();
  const made = await conversations.create('', projectId);
  if (!isRefusal(made) && isStillHere()) route.openChat(made.id);
  return made;
}
