import { hubBffRoutes } from '../../../core-contracts/hub/routes.ts';
import type { Core } from '../core.ts';
import { ok, serve } from '../server/handlers.ts';

const AROUND = 60;
const MOST = 20;

/** Where the words stand, or where one of them does if all are there. */
function placeOf(text: string, wanted: string): number {
  const words = wanted.split(/\s+/);
  if (wanted === '' || !words.every(word => text.includes(word))) return -1;
  const together = text.indexOf(wanted);
  return together >= 0 ? together : text.indexOf(words[0]!);
}

/** Finds words in everything that the account has said and read. */
export const messageSearchHandlers = ({ accounts, conversations }: Core) =>
  serve(hubBffRoutes, accounts.signedIn, {
    messageSearch({ account, values: { q, cursor } }) {
      const wanted = String(q).trim().toLowerCase();
      const found = conversations.of(account.userId).flatMap(({ conversationId, title }) =>
        conversations.history(conversationId).messages.flatMap(({ messageId, role, content, createdAt }) => {
          const words = content.replace(/\*+/g, '');
          const at = placeOf(words.toLowerCase(), wanted);
          const snippet = words.slice(Math.max(0, at - AROUND), at + wanted.length + AROUND);
          return at < 0 ? [] : [{ conversationId, title, messageId, role, createdAt, snippet }];
        }),
      );
      const from = Number(cursor ?? 0);
      const nextCursor = found.length > from + MOST ? String(from + MOST) : null;
      return ok({ results: found.toReversed().slice(from, from + MOST), nextCursor });
    },
  });
