/** What waits to be sent in this window, and what it waits for. */
import { losesOnReload } from '../../page/busy.ts';
import { offered, onOffered } from '../../page/offered.ts';
import type { InBag } from '../../page/slots.ts';
import { chats, drafts, interjections, sending } from './stores.ts';
import { createWaiting } from './waiting.ts';

const lies = (chat: string, is: (what: InBag) => boolean) =>
  drafts.bagsOf(chat).some(bag => offered.attachments.some(kind => is(kind.of(bag))));

export const outbox = createWaiting({
  chats,
  drafts,
  sending,
  add: interjections.add,
  along: {
    isThere: chat => lies(chat, ({ count, isPart }) => count > 0 || isPart === true),
    waits: chat => lies(chat, ({ waits }) => Boolean(waits)),
    stops: chat => lies(chat, ({ stops }) => Boolean(stops)),
    subscribe: onOffered,
  },
});
outbox.start();
// It would come back to its field, and not go out by itself.
losesOnReload(() => drafts.waiting().length > 0);
