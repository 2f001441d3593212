import { sameJson } from '../../shared/json.ts';
import { route } from '../state/stores.ts';
import { newChats } from './newChat.ts';

/** Counts what the person types, wherever that is. */
let written = 0;
globalThis.document?.addEventListener('input', () => void written++, true);

/**
 * For whatever opens a page or a chat once its answer has come: by then the person may have gone elsewhere, or be in
 * the middle of a sentence, and a late answer must carry nobody away. Mark the place before the request, and look after it:
 *
 *     const isStillHere = markPlace();
 *     const made = await conversations.create();
 *     if (isStillHere()) route.openChat(made.id);
 *
 * Who is not carried along finds it in the list. `mayWrite`: what is written here goes along. For a view beside the page see
 * `openView`, which is told where it was asked for.
 */
export function markPlace({ mayWrite = false } = {}): () => boolean {
  const { route: from } = route.get();
  const { count } = newChats.get();
  const before = written;
  return () => sameJson(route.get().route, from) && newChats.get().count === count && (mayWrite || written === before);
}
