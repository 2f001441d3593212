import { useEffect } from 'react';
import { Link } from '../markdown/Markdown.tsx';
import { useStore } from '../state/createStore.ts';
import { type FactValue, messageFacts } from './facts.ts';
import type { MessageDetailsProps } from './MessageDetails.tsx';
import { chats, modelChoice } from './stores.ts';
import { useSpeech } from './useSpeech.ts';

export function MessageFacts({ chatId, message }: MessageDetailsProps) {
  const speech = useSpeech();
  const runId = message.runId ?? '';
  const live = useStore(chats, held => held.get(chatId)?.runs.get(runId));
  const isKnown = (live?.run?.events.length ?? 0) > 0;
  useEffect(() => {
    if (runId && !isKnown) void chats.readRun(chatId, runId);
  }, [chatId, runId, isKnown]);
  const options = useStore(modelChoice, one => one.options);
  const nameOf = (id: string) => options.find(({ modelId }) => modelId === id)?.displayLabel ?? id;
  const facts = messageFacts(message, live, speech, nameOf);
  if (facts.length === 0) return <p>{speech.t.noDetails}</p>;
  return (
    <dl>
      {facts.map(({ label, values }) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{values.map(factValue)}</dd>
        </div>
      ))}
    </dl>
  );
}

const factValue = (value: FactValue, at: number) => (
  <p key={at}>{typeof value === 'string' ? value : <Link href={value.href}>{value.text}</Link>}</p>
);
