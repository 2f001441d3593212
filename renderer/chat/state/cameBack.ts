/** Who has gone on elsewhere takes a message for sent: they are told when it is in its field again. */
import { ChatIcon } from '../../design/icons.tsx';
import { asks } from '../../page/asks.ts';
import { NEW_CHAT } from '../../state/keptByConversation.ts';
import { route } from '../../state/stores.ts';
import { chatWords } from './chatWords.ts';

const idOf = (place: string) => `came-back:${place}`;
const open = (): string | null => {
  const { route: now } = route.get();
  return now.page === 'chat' ? (now.conversationId ?? NEW_CHAT) : null;
};

export function tellOfReturn(place: string): void {
  if (place === open()) return;
  const isNew = place === NEW_CHAT;
  async function look() {
    route.openChat(null);
    return null;
  }
  asks.put({
    id: idOf(place),
    since: Date.now(),
    icon: ChatIcon,
    question: chatWords.cameBack,
    // The field itself says why. A new chat has no row that could lead there.
    ...(isNew ? { chat: null } : { chat: place, isInAnswer: true }),
    choices: isNew ? [{ verb: chatWords.lookAtIt, run: look }] : [],
  });
}
export const forgetReturn = (place: string): void => asks.drop(idOf(place));

route.subscribe(() => {
  const place = open();
  if (place !== null) forgetReturn(place);
});
