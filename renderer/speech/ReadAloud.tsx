import { IconButton } from '../design/IconButton.tsx';
import { SoundIcon, StopIcon } from '../design/icons.tsx';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { readAloud, reading, stopReading } from './reading.ts';
import { speechWords } from './speechWords.ts';

const LABELS = { idle: 'readAloud', coming: 'gettingReady', reading: 'stopReading', failed: 'notRead' } as const;

/** Under an answer. */
export function ReadAloud({ chat, messageId }: { chat: string; messageId: string }) {
  const t = useWords(speechWords);
  const phase = useStore(reading, held => (held.messageId === messageId ? held.phase : 'idle'));
  const isThere = useStore(reading, held => held.isThere);
  if (!isThere) return null;
  const isOn = phase === 'coming' || phase === 'reading';
  return (
    <IconButton
      size="small"
      icon={isOn ? StopIcon : SoundIcon}
      label={t[LABELS[phase]]}
      onClick={() => (isOn ? stopReading() : void readAloud(chat, messageId))}
    />
  );
}
