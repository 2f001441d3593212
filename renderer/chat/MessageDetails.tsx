import { Popover } from '@base-ui/react/popover';
import { useEffect, useState } from 'react';
import { IconButton } from '../design/IconButton.tsx';
import { InfoIcon } from '../design/icons.tsx';
import { Link } from '../markdown/Markdown.tsx';
import { useStore } from '../state/createStore.ts';
import type { ChatMessage } from './chatState.ts';
import { type FactValue, messageFacts } from './facts.ts';
import './MessageDetails.css';
import { chats, modelChoice } from './stores.ts';
import { useSpeech } from './useSpeech.ts';

export interface MessageDetailsProps {
  chatId: string;
  message: ChatMessage;
}

/** Where a reply comes from, what it read and what it took. */
export function MessageDetails({ chatId, message }: MessageDetailsProps) {
  const { t } = useSpeech();
  const [isOpen, setOpen] = useState(false);
  return (
    <Popover.Root open={isOpen} onOpenChange={setOpen}>
      <Popover.Trigger render={<IconButton size="small" icon={InfoIcon} label={t.details} />} />
      <Popover.Portal>
        <Popover.Positioner className="MessageDetails-place" side="top" align="start" sideOffset={4}>
          <Popover.Popup className="MessageDetails" aria-label={t.details}>
            <Facts chatId={chatId} message={message} />
          </Popover.Popup>
        </Popover.Positioner>
      </Popover.Portal>
    </Popover.Root>
  );
}

function Facts({ chatId, message }: MessageDetailsProps) {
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
