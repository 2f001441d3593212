import { cut } from '../../shared/reading/values.ts';
import { Notice } from '../design/Notice.tsx';
import { CopyButton } from '../markdown/CopyButton.tsx';
import { authorOf } from './Origin.tsx';
import './PlainMessage.css';
import type { ChatMessage } from './state/chatState.ts';
import { useSpeech } from './state/useSpeech.ts';

const SHOWN = 20_000;

/** A message that cannot be drawn: its words are there all the same, and the others beside it. */
export function PlainMessage({ message }: { message: ChatMessage }) {
  const { role, content = '' } = message;
  const { t } = useSpeech();
  return (
    <article className="PlainMessage" aria-label={authorOf(message, t) ?? (role === 'user' ? t.you : t.assistant)}>
      <Notice kind="warning" action={<CopyButton text={() => content} label={t.copyMessage} />}>
        {t.onlyPlain}
      </Notice>
      <p>{cut(content, SHOWN)}</p>
    </article>
  );
}
