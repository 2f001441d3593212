import { useEffect, useRef, useState } from 'react';
import { hubBffRoutes } from '../../core-contracts/hub/routes.ts';
import { or, orNull, type Read, record, rows } from '../../shared/reading/read.ts';
import { displayText, text } from '../../shared/reading/values.ts';
import { places } from '../chat/state/stores.ts';
import { Button } from '../design/Button.tsx';
import { part, useAction } from '../page/answers.ts';
import { writeInChat } from '../page/chatField.ts';
import { foundMessage } from '../page/foundWords.ts';
import { leaveSidebar } from '../page/sidebarPlace.ts';
import { isOutOfReach, useAnswer } from '../page/useAnswer.ts';
import { useTitleOf } from '../page/useTitleOf.ts';
import { api, isRefusal, type Refusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { conversations, route } from '../state/stores.ts';
import { commonWords } from '../words/common.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import { FoundRows } from './FoundRows.tsx';
import { foundByChat } from './foundByChat.ts';

/** Longer than even slow typists rest between two letters. */
const TYPING_MS = 400;
const MOST = 20;

const message = record({
  conversationId: text(512),
  messageId: text(512),
  snippet: displayText(2_000),
  /** Of the chat, which may be older than all that are listed. */
  title: orNull(displayText(500)),
});
const readFound = record({ results: rows(message), nextCursor: or(text(2_048), null) }); // assumed

type FoundPlace = Pick<Read<typeof message>, 'conversationId' | 'messageId'>;
type Found = Read<typeof readFound>;
const NONE: Found = { results: [], nextCursor: null };

async function search(q: string, cursor?: string): Promise<Found | Refusal> {
  const path = hubBffRoutes.messageSearch.path({ q, limit: MOST, cursor });
  const [found, { plainWords }] = await Promise.all([
    part(api.core.localRunnerRelayRequest(path), ({ payload }) => readFound(payload)),
    import('../markdown/plainWords.ts'),
  ]);
  if (isRefusal(found)) return found;
  return { ...found, results: found.results.map(one => ({ ...one, snippet: plainWords(one.snippet) })) };
}

/** A chat that is open already starts anew, at the message. */
async function open({ conversationId, messageId }: FoundPlace, words: string) {
  const { route: now } = route.get();
  const isOpen = now.page === 'chat' && now.conversationId === conversationId;
  if (isOpen) {
    route.openChat(null);
    await new Promise(requestAnimationFrame);
  }
  places.set(conversationId, { key: messageId, offset: 0 });
  foundMessage.set({ of: { chat: conversationId, message: messageId, words } });
  route.openChat(conversationId);
  leaveSidebar();
  if (isOpen) writeInChat();
}

/** What was said with these words, in any chat. The service looks; where it doesn't offer that, only titles are found. */
export function MessagesFound({ query }: { query: string }) {
  const t = useWords(frameWords);
  const common = useWords(commonWords);
  const titleOf = useTitleOf();
  const list = useStore(conversations, held => held.list);
  const [asked, setAsked] = useState('');
  useEffect(() => {
    const timer = setTimeout(() => setAsked(query), TYPING_MS);
    return () => clearTimeout(timer);
  }, [query]);
  const searched = useAnswer(async () => (asked === '' ? NONE : search(asked)), asked);
  const { answer, isAsking } = searched;
  const [further, setFurther] = useState({ of: '', ...NONE });
  const known = further.of === asked ? further : null;
  const next = known ? known.nextCursor : (answer?.nextCursor ?? null);
  async function readOn(cursor: string) {
    const page = await search(asked, cursor);
    if (isRefusal(page)) return page;
    const nextCursor = page.nextCursor === cursor ? null : page.nextCursor;
    setFurther({ of: asked, results: [...(known?.results ?? []), ...page.results], nextCursor });
    return null;
  }
  // What was found before stays until there is news, so that nothing below it jumps with each word.
  const found = useRef(answer);
  if (!isAsking) found.current = answer;
  const all = [...(found.current?.results ?? []), ...(known?.results ?? [])];
  const shown = [...new Map(all.map(one => [one.messageId, one])).values()].map(one => {
    const chat = list?.find(({ id }) => id === one.conversationId);
    return { ...one, title: chat ? titleOf(chat) : (one.title ?? t.untitled) };
  });
  const rows = foundByChat(shown).map(one => ({ ...one, key: one.messageId, open: () => open(one, asked) }));
  const isOld = isAsking || asked !== query;
  return (
    <>
      <FoundRows title={t.inMessages} rows={rows} words={asked} isOld={isOld} />
      {isOutOfReach(searched) && asked === query && (
        <div className="Sidebar-words" role="alert">
          <p>{t.messagesNotSearched}</p>
          <Button size="small" busy={isAsking} onClick={() => void searched.again()}>
            {common.retry}
          </Button>
        </div>
      )}
      {next !== null && !isOld && <More key={asked} onMore={() => readOn(next)} />}
    </>
  );
}

function More({ onMore }: { onMore(): Promise<Refusal | null> }) {
  const t = useWords(frameWords);
  const { isBusy, refusal, run } = useAction(onMore);
  return (
    <div className="Sidebar-words">
      <Button size="small" kind="quiet" busy={isBusy} onClick={() => void run()}>
        {t.moreMessages}
      </Button>
      {refusal && <p role="alert">{t.olderNotLoaded}</p>}
    </div>
  );
}
