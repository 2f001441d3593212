import { firstWords } from '../page/firstWords.ts';
import { useOffers } from '../page/offered.ts';
import { useConversation } from '../page/useConversation.ts';
import { useTitleOf } from '../page/useTitleOf.ts';
import { useStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { useText, useWords } from '../words/useWords.ts';

/** What the open page is called. */
export function usePageTitle(): string {
  const t = useWords(frameWords);
  const say = useText();
  const titleOf = useTitleOf();
  const { places } = useOffers();
  const words = useStore(firstWords, held => held);
  const now = useStore(route, held => held.route);
  const open = useConversation(now.page === 'chat' ? now.conversationId : null);
  if (now.page === 'settings') return t.settings;
  if (now.page === 'place') return say(places.find(({ id }) => id === now.id)?.words ?? '');
  if (open) return titleOf(open);
  return now.conversationId === null ? t.newChat : (words.get(now.conversationId) ?? t.untitled);
}
