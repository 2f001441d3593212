/** Groups of tabs are called as their chats are; and what the person quotes in a page goes to the chat. */
import { asSeen, onOneLine } from '../../shared/shownText.ts';
import type { InAppBrowserEvent } from '../../window-contract/browser/inAppBrowserContracts.ts';
import { outbox } from '../chat/state/stores.ts';
import { viewOf } from '../page/offered.ts';
import { bringView, chatOf, openHome, openView } from '../page/openView.ts';
import { api, ask } from '../state/bridge.ts';
import { isUntitled } from '../state/conversations.ts';
import { NEW_CHAT } from '../state/keptByConversation.ts';
import { conversations } from '../state/stores.ts';
import { BROWSER, browser, onBrowserEvent, PREVIEW } from './browserStore.ts';

const told = new Map<string, string>();
const seen = new Set<string>();
const brought = new Set<string>();

function tellTitles() {
  const { list } = conversations.get();
  const { groups } = browser.get();
  if (!list) return;
  for (const { id } of list) seen.add(id);
  for (const { conversationId, conversationDeleted } of groups) {
    const chat = list.find(({ id }) => id === conversationId);
    const title = chat && !isUntitled(chat) ? chat.label : undefined;
    const deleted = !chat && seen.has(conversationId);
    const words = deleted ? '\0' : (title ?? '');
    if (conversationDeleted || words === '' || told.get(conversationId) === words) continue;
    told.set(conversationId, words);
    const noted = deleted ? { conversationId, deleted } : { conversationId, ...(title !== undefined && { title }) };
    void ask(api.inAppBrowser.noteConversation(noted));
  }
}
/** The browser comes to the chat whose run works in it, once for each run. */
function bringToChat() {
  for (const { controlled } of browser.get().tabs) {
    if (!controlled?.runId || brought.has(controlled.runId)) continue;
    brought.add(controlled.runId);
    bringView(BROWSER, BROWSER, { chat: controlled.conversationId, runId: controlled.runId });
  }
}
browser.subscribe(bringToChat);
conversations.subscribe(tellTitles);
browser.subscribe(tellTitles);

/** Each line marked, so that it reads as another's words. */
const quoted = (text: string) => asSeen(text).replace(/^/gm, '> ');

/** Puts words of a page into the message that is being written. Nothing is sent. */
function quoteInChat({ text, title, url }: { text: string; title: string; url: string }) {
  const chat = chatOf(openHome()) ?? NEW_CHAT;
  const before = outbox.textOf(chat).trimEnd();
  outbox.write(
    chat,
    `${before && `${before}\n\n`}${quoted(text)}\n> ${title && `${onOneLine(title)} · `}${onOneLine(url)}\n\n`,
  );
}

onBrowserEvent((event: Exclude<InAppBrowserEvent, { kind: 'snapshot' | 'focus_address' }>) => {
  if (event.kind === 'quote_to_chat') quoteInChat(event);
  else if (viewOf(PREVIEW)) openView(PREVIEW, { link: event.url });
});
