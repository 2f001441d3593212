/** What waits to be sent in this window, and what it waits for. */
import { losesOnReload } from '../../page/busy.ts';
import { nextIntents } from '../../page/nextIntent.ts';
import { nextTasks } from '../../page/nextTask.ts';
import { offered, onOffered } from '../../page/offered.ts';
import { chats, drafts, interjections, sending } from './stores.ts';
import { createWaiting } from './waiting.ts';

const kinds = () => offered.attachments.filter(({ isThere }) => isThere?.() ?? true);

export const outbox = createWaiting({
  chats,
  drafts,
  sending,
  add: interjections.add,
  along: {
    isThere: chat =>
      kinds().some(({ count }) => count(chat) > 0) || nextTasks.of(chat) !== null || nextIntents.of(chat) !== null,
    waits: chat => kinds().some(({ waits }) => waits?.(chat)),
    stops: chat => kinds().some(({ stops }) => stops?.(chat)),
    subscribe: onOffered,
  },
});
outbox.start();
// It would come back to its field, and not go out by itself.
losesOnReload(() => drafts.waiting().length > 0);
