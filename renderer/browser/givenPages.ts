/** Pages that the person handed to VeskBrell: they go along with the message that is being written. */
import { encodeBase64 } from '../../shared/base64.ts';
import type { InAppBrowserHandoffPage } from '../../window-contract/browser/inAppBrowserContracts.ts';
import { outbox } from '../chat/state/stores.ts';
import { losesOnReload } from '../page/busy.ts';
import { chatOf, openHome } from '../page/openView.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { carry } from '../state/carried.ts';
import { createStore } from '../state/createStore.ts';
import { NEW_CHAT } from '../state/keptByConversation.ts';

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

/** By the bag of their message. */
export const givenPages = createStore<ReadonlyMap<string, readonly GivenPage[]>>(new Map());
/** How many are still being read for a message, and whether the last one could not be. */
export const givings = createStore<ReadonlyMap<string, { going: number; hasFailed: boolean }>>(new Map());

carry(
  'pages',
  () => [...givenPages.get()],
  pages => givenPages.set(held => new Map([...pages, ...held])),
);

const NOTHING: readonly GivenPage[] = [];
const pagesIn = (bag: string) => givenPages.get().get(bag) ?? NOTHING;
const change = (bag: string, pages: readonly GivenPage[]) => givenPages.set(held => new Map(held).set(bag, pages));
export const dropPage = (id: string) =>
  givenPages.set(held => new Map(Array.from(held, ([bag, pages]) => [bag, pages.filter(page => page.id !== id)])));
const isGoing = (bag: string) => (givings.get().get(bag)?.going ?? 0) > 0;
function giving(bag: string, step: 1 | -1, hasFailed = false) {
  givings.set(held => new Map(held).set(bag, { going: (held.get(bag)?.going ?? 0) + step, hasFailed }));
}
/** Whether a message may still take a page along, whatever the browser shows by now. */
export const isAnyGiven = () =>
  [...givenPages.get().values()].some(pages => pages.length > 0) || [...givings.get().keys()].some(isGoing);
losesOnReload(isAnyGiven);

/** What a message does with them. */
export const givenWithMessages = {
  of: (bag: string) => ({
    count: pagesIn(bag).length + (givings.get().get(bag)?.going ?? 0),
    waits: isGoing(bag),
    misses: [givings.get().get(bag)].filter(one => one?.hasFailed),
  }),
  shown: (bag: string) =>
    pagesIn(bag).flatMap(({ files }) =>
      files.map(({ id, type, name, mimeType, size }) => ({ id, type, name, mimeType, size, base64: '' })),
    ),
  given: async (bag: string) => pagesIn(bag).flatMap(({ files }) => files),
  drop(bag: string) {
    const without = <T>(held: ReadonlyMap<string, T>) => new Map([...held].filter(([one]) => one !== bag));
    givenPages.set(without);
    givings.set(without);
  },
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
  const to = outbox.bagFor(chat ?? chatOf(openHome()) ?? NEW_CHAT);
  giving(to, 1);
  const given = await ask(api.inAppBrowser.handoff(of));
  // Its message has gone meanwhile.
  if (!givings.get().has(to)) return;
  if (isRefusal(given) || !given.ok) return giving(to, -1, true);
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
  change(to, [...pagesIn(to), { id: crypto.randomUUID(), title, isTextOnly, files }]);
  // A message that waits for it goes at once.
  giving(to, -1);
}
