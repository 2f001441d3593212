import { useState } from 'react';
import { cut } from '../../shared/reading/values.ts';
import { asks } from '../page/asks.ts';
import { useStore } from '../state/createStore.ts';
import { laterModule, useLaterModule } from '../state/later.ts';
import { type Chat, EMPTY_CHAT, isWaitingForUser, runningIn } from './state/chatState.ts';
import type { Speech } from './state/lines.ts';
import type { LiveRun } from './state/liveRun.ts';
import { statusOf } from './state/statusWords.ts';
import { chats } from './state/stores.ts';
import { useSpeech } from './state/useSpeech.ts';

function endOf({ run }: LiveRun, { t }: Speech): string {
  switch (run?.status) {
    case 'succeeded':
      return t.answered;
    case 'cancelled':
      return t.stopped;
    case 'timed_out':
      return t.timedOut;
    default:
      return t.failed;
  }
}

/** Of a longer answer the beginning; all of it can be read in its place. */
const MOST_SPOKEN = 1_000;

/** The messages bring it too; nobody hears an answer before they are there. */
const reader = laterModule(() => import('../markdown/plainWords.ts'));

let heard = { reply: '', words: '' };
/** The same answer is asked for with each change of any chat. */
function wordsOf(reply: string): string {
  if (!reader.loaded) return '';
  const { plainWords } = reader.loaded;
  // Marks and addresses may take more room than the words.
  if (heard.reply !== reply) heard = { reply, words: cut(plainWords(reply.slice(0, 4 * MOST_SPOKEN)), MOST_SPOKEN) };
  return heard.words;
}

/** `followed`: the run that went on before the eyes of the person. `isAsked`: what it waits for is spoken with its question. */
function spoken(chat: Chat, followed: string | null, isAsked: boolean, speech: Speech): string {
  const running = runningIn(chat);
  if (running && isWaitingForUser(running)) return isAsked ? '' : speech.t.waiting;
  // Core writes the same words as we do, with other dots: they would be spoken twice.
  if (running) return statusOf(running, speech).text.replace(/[.…]+$/, '');
  const ended = followed === null ? undefined : chat.runs.get(followed);
  if (!ended) return '';
  const reply = chat.messages.findLast(({ role, runId }) => role === 'assistant' && runId === followed)?.content ?? '';
  return [endOf(ended, speech), wordsOf(reply)].filter(Boolean).join('. ');
}

/**
 * Says to who cannot see the chat what goes on in it. It is always there and outside of the answer: screen readers miss
 * words that come together with their place, and are silent about a part of the page that is still busy.
 */
export function SpokenState({ chatId }: { chatId: string }) {
  const speech = useSpeech();
  useLaterModule(reader);
  const runId = useStore(chats, all => runningIn(all.get(chatId) ?? EMPTY_CHAT)?.runId);
  const [followed, setFollowed] = useState<string | null>(null);
  if (runId && runId !== followed) setFollowed(runId);
  const isAsked = useStore(asks, ({ list }) => list.some(({ chat }) => chat === chatId));
  const text = useStore(chats, all => spoken(all.get(chatId) ?? EMPTY_CHAT, followed, isAsked, speech));
  return (
    <p className="Unseen" role="status">
      {text}
    </p>
  );
}
