import { type RefObject, useEffect, useState } from 'react';
import {
  readRunStatusLineGreetingResponse,
  runStatusLineDisplayText,
} from '../../core-adapter/run-stream/frames/statusLine.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import './EmptyChat.css';
import { NEW_CHAT } from '../state/keptByConversation.ts';
import { drafts } from './state/stores.ts';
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

const STARTERS = ['starterExplain', 'starterWrite', 'starterCompare', 'starterPlan'] as const;

export interface EmptyChatProps {
  conversationId: string | null;
  field: RefObject<HTMLTextAreaElement | null>;
}

/** A chat without messages: a greeting, and sentences to begin with. */
export function EmptyChat({ conversationId, field }: EmptyChatProps) {
  const { t } = useSpeech();
  const greeting = useGreeting();
  const hasText = useStore(drafts, all => Boolean(all.get(conversationId ?? NEW_CHAT)?.text));
  const begin = (sentence: string) => {
    drafts.write(conversationId ?? NEW_CHAT, sentence);
    field.current?.focus();
  };
  return (
    <div className="EmptyChat">
      <h2 data-shown={greeting !== null || undefined}>{greeting ?? '\u00a0'}</h2>
      {/* They would take the place of what is written. */}
      <ul data-hidden={hasText || undefined}>
        {STARTERS.map(key => (
          <li key={key}>
            <button type="button" onClick={() => begin(t[key])}>
              {t[key].replace(/[:：\s]+$/, '')}…
            </button>
          </li>
        ))}
      </ul>
    </div>
  );
}
