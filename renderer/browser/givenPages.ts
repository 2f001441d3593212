/** Pages that the person handed to VeskBrell: they go along with the message that is being written. */
import { encodeBase64 } from '../../shared/base64.ts';
import type { InAppBrowserHandoffPage } from '../../window-contract/browser/inAppBrowserContracts.ts';
import { chatOf, openHome } from '../page/openView.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { NEW_CHAT } from '../state/keptByConversation.ts';
import { session } from '../state/stores.ts';
import { browserWords } from './browserWords.ts';

export interface GivenPage {
  id: string;
  title: string;
  /** Its picture could not be taken, or not without what only the person may see. */
  isTextOnly: boolean;
  /** As `api.chat.send` takes them: the text, and the picture where there is one. */
  files: readonly {
    id: string;
    type: 'file' | 'image';
    transport: 'inline';
    name: string;
    mimeType: string;
    base64: string;
    size: number;
  }[];
}

export const givenPages = createStore<ReadonlyMap<string, readonly GivenPage[]>>(new Map());
/** How many are still being read for a chat, and whether the last one could not be. */
export const givings = createStore<ReadonlyMap<string, { going: number; hasFailed: boolean }>>(new Map());
/** Left the field with a message, and are not at Core yet. */
const onTheWay = new Map<string, readonly GivenPage[]>();
session.onIdentity(() => {
  onTheWay.clear();
  givenPages.set(new Map());
  givings.set(new Map());
});

const NOTHING: readonly GivenPage[] = [];
const pagesGivenTo = (chat: string) => givenPages.get().get(chat) ?? NOTHING;
const change = (chat: string, pages: readonly GivenPage[]) => givenPages.set(held => new Map(held).set(chat, pages));
export const dropPage = (chat: string, id: string) =>
  change(
    chat,
    pagesGivenTo(chat).filter(page => page.id !== id),
  );
const isGoing = (chat: string) => (givings.get().get(chat)?.going ?? 0) > 0;
function giving(chat: string, step: 1 | -1, hasFailed = false) {
  givings.set(held => new Map(held).set(chat, { going: (held.get(chat)?.going ?? 0) + step, hasFailed }));
}
/** Whether a message may still take a page along, whatever the browser shows by now. */
export const isAnyGiven = () =>
  [...givenPages.get().values()].some(pages => pages.length > 0) || [...givings.get().keys()].some(isGoing);

/** What the message field does with them. */
export const givenWithMessages = {
  count: (chat: string) => pagesGivenTo(chat).length,
  waits: (chat: string) => (isGoing(chat) ? browserWords.sendsOnceRead : null),
  /** The new chat has got its conversation. */
  move(from: string, to: string) {
    change(to, [...pagesGivenTo(to), ...pagesGivenTo(from)]);
    change(from, NOTHING);
  },
  shown: (chat: string) =>
    pagesGivenTo(chat).flatMap(({ files }) =>
      files.map(({ id, type, name, mimeType, size }) => ({ id, type, name, mimeType, size, base64: '' })),
    ),
  async leave(chat: string, messageId: string) {
    const pages = pagesGivenTo(chat);
    onTheWay.set(messageId, pages);
    change(chat, NOTHING);
    return pages.flatMap(({ files }) => files);
  },
  sent: (_chat: string, messageId: string) => void onTheWay.delete(messageId),
  giveBack(chat: string, messageId: string) {
    change(chat, [...(onTheWay.get(messageId) ?? NOTHING), ...pagesGivenTo(chat)]);
    onTheWay.delete(messageId);
  },
  /** None of them outlives this page. */
  settle() {},
};

const MAX_NAME = 60;
const nameOf = (title: string) =>
  title
    .replace(/[/\\\u0000-\u001f\u007f]+/g, ' ')
    .trim()
    .slice(0, MAX_NAME) || 'Page';

function textFile({ title, url, text, textTruncated, capturedAt }: InAppBrowserHandoffPage) {
  const rest = textTruncated ? '\n[The page goes on. Its rest is not in this file.]\n' : '';
  const bytes = new TextEncoder().encode(`# ${title}\n\n${url}\n${capturedAt}\n\n${text}\n${rest}`);
  const file = {
    name: `${nameOf(title)}.md`,
    mimeType: 'text/markdown',
    base64: encodeBase64(bytes),
    size: bytes.length,
  };
  return { id: crypto.randomUUID(), type: 'file' as const, transport: 'inline' as const, ...file };
}

/** The text of the page, and its picture without what only the person may see. */
export async function giveToChat(of: { tabId: string } | { groupId: string }, chat?: string): Promise<void> {
  const to = chat ?? chatOf(openHome()) ?? NEW_CHAT;
  giving(to, 1);
  const given = await ask(api.inAppBrowser.handoff(of));
  const hasFailed = isRefusal(given) || !given.ok;
  giving(to, -1, hasFailed);
  if (hasFailed) return;
  const pages = given.kind === 'tab' ? [given.page] : given.pages;
  const title = given.kind === 'tab' ? given.page.title || given.page.url : given.groupName;
  const picture = given.kind === 'tab' ? given.screenshot : null;
  const files: GivenPage['files'] = [
    ...pages.map(textFile),
    ...(picture
      ? [
          {
            id: crypto.randomUUID(),
            type: 'image' as const,
            transport: 'inline' as const,
            name: `${nameOf(title)}.png`,
            mimeType: 'image/png',
            base64: picture.pngBase64,
            size: Math.floor((picture.pngBase64.length * 3) / 4),
          },
        ]
      : []),
  ];
  const isTextOnly = given.kind === 'tab' && picture === null;
  change(to, [...pagesGivenTo(to), { id: crypto.randomUUID(), title, isTextOnly, files }]);
}
