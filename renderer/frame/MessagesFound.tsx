import { useEffect, useRef, useState } from 'react';
import { hubBffRoutes } from '../../core-contracts/hub/routes.ts';
import { orNull, record, rows } from '../../shared/reading/read.ts';
import { displayText, text } from '../../shared/reading/values.ts';
import { places } from '../chat/state/stores.ts';
import { part } from '../page/answers.ts';
import { leaveSidebar } from '../page/sidebarPlace.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useTitleOf } from '../page/useTitleOf.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { conversations, route } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import { FoundRows } from './FoundRows.tsx';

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
const readFound = record({ results: rows(message) }); // assumed

/** A chat that is open already starts anew, at the message. */
async function open({ conversationId, messageId }: { conversationId: string; messageId: string }) {
  const { route: now } = route.get();
  if (now.page === 'chat' && now.conversationId === conversationId) {
    route.openChat(null);
    await new Promise(requestAnimationFrame);
  }
  places.set(conversationId, { key: messageId, offset: 0 });
  route.openChat(conversationId);
  leaveSidebar();
}

/** What was said with these words, in any chat. The service looks; where it doesn't offer that, only titles are found. */
export function MessagesFound({ query }: { query: string }) {
  const t = useWords(frameWords);
  const titleOf = useTitleOf();
  const list = useStore(conversations, held => held.list);
  const [asked, setAsked] = useState('');
  useEffect(() => {
    const timer = setTimeout(() => setAsked(query), TYPING_MS);
    return () => clearTimeout(timer);
  }, [query]);
  const { answer, isAsking } = useAnswer(
    async () =>
      asked === ''
        ? []
        : part(
            api.core.localRunnerRelayRequest(hubBffRoutes.messageSearch.path({ q: asked, limit: MOST })),
            ({ payload }) => readFound(payload)?.results,
          ),
    asked,
  );
  // What was found before stays until there is news, so that nothing below it jumps with each word.
  const found = useRef(answer);
  if (!isAsking) found.current = answer;
  const shown = (found.current ?? []).map(one => {
    const chat = list?.find(({ id }) => id === one.conversationId);
    return { ...one, title: chat ? titleOf(chat) : (one.title ?? t.untitled) };
  });
  const rows = shown.map(({ title, snippet, ...place }) => ({
    key: place.messageId,
    title,
    about: snippet,
    open: () => open(place),
  }));
  return <FoundRows title={t.inMessages} rows={rows} isOld={isAsking || asked !== query} />;
}
