import { type RefObject, useEffect, useState } from 'react';
import {
  readRunStatusLineGreetingResponse,
  runStatusLineDisplayText,
} from '../../core-adapter/run-stream/frames/statusLine.ts';
import { stepThrough } from '../design/stepThrough.ts';
import { useOffered } from '../page/offered.ts';
import type { Start } from '../page/slots.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import './EmptyChat.css';
import { NEW_CHAT } from '../state/keptByConversation.ts';
import { connection } from '../state/stores.ts';
import { useText } from '../words/useWords.ts';
import { outbox } from './state/stores.ts';
import { useSpeech } from './state/useSpeech.ts';

/** After this long our own greeting stands there, and stays. */
const WAIT_MS = 400;

function useGreeting(): string | null {
  const { t, language } = useSpeech();
  const [greeting, setGreeting] = useState<string | null>(null);
  useEffect(() => {
    let isOpen = true;
    const show = (text: string) => {
      if (isOpen) setGreeting(text);
      isOpen = false;
    };
    const timer = setTimeout(() => show(t.greeting), WAIT_MS);
    void ask(api.run.statusLineRead({ lang: language })).then(answer => {
      const line = isRefusal(answer) ? null : readRunStatusLineGreetingResponse(answer.payload);
      show((line && runStatusLineDisplayText(line, language)) || t.greeting);
    });
    return () => {
      isOpen = false;
      clearTimeout(timer);
    };
  }, [t, language]);
  return greeting;
}

/** In this order, whoever offers them first. */
const ORDER = ['website', 'folder', 'files', 'computer', 'services', 'voice'];
const placeOf = ({ id }: Start) => ORDER.indexOf(id);

export interface EmptyChatProps {
  conversationId: string | null;
  field: RefObject<HTMLTextAreaElement | null>;
}

/** A chat without messages: a greeting, and what one can begin with. */
export function EmptyChat({ conversationId, field }: EmptyChatProps) {
  const { t } = useSpeech();
  const say = useText();
  const greeting = useGreeting();
  const chat = conversationId ?? NEW_CHAT;
  const hasText = useStore(outbox, () => outbox.textOf(chat) !== '');
  const isAway = useStore(connection, now => now.offline);
  const { starts, isWhole, hasFailed } = useOffered();
  const shown = starts.filter(({ isThere }) => isThere?.() ?? true).toSorted((a, b) => placeOf(a) - placeOf(b));
  function begin({ run, writes }: Start) {
    run?.(chat);
    if (!writes) return;
    outbox.write(chat, say(writes));
    field.current?.focus();
  }
  return (
    <div className="EmptyChat">
      <div className="EmptyChat-column">
        <h2 data-shown={greeting !== null || undefined}>{greeting ?? '\u00a0'}</h2>
        {/* They would take the place of what is written, and come all at once, not before the greeting: it may take two lines. */}
        <section
          data-hidden={hasText || greeting === null || !(isWhole || hasFailed) || undefined}
          aria-labelledby="begin-with"
        >
          <h3 id="begin-with">{t.beginWith}</h3>
          <ul onKeyDown={event => stepThrough(event)}>
            {shown.map(start => (
              <li key={start.id}>
                <button type="button" disabled={isAway && start.needsCore} onClick={() => begin(start)}>
                  <span>
                    <start.icon />
                  </span>
                  <b>{say(start.words)}</b>
                  <small>{say(start.about(chat))}</small>
                </button>
              </li>
            ))}
          </ul>
        </section>
      </div>
    </div>
  );
}
