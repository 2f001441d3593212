import { api, ask, isRefusal } from '../state/bridge.ts';
import { quoteInChat } from './followChats.ts';

/** What a message can hold of each page beside the person's own words. */
const QUOTED_CHARS = 4_000;

/** The person hands a page of theirs to VeskBrell: it stands in the message that is being written. */
export async function giveToChat(of: { tabId: string } | { groupId: string }): Promise<void> {
  const given = await ask(api.inAppBrowser.handoff(of));
  if (isRefusal(given) || !given.ok) return;
  const pages = given.kind === 'tab' ? [given.page] : given.pages;
  for (const { text, ...page } of pages) {
    const words = text.trim().replace(/\n{3,}/g, '\n\n');
    quoteInChat({ ...page, text: words.length > QUOTED_CHARS ? `${words.slice(0, QUOTED_CHARS)}…` : words });
  }
}
