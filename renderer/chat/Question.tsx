import { memo, useState } from 'react';
import { MessageFiles } from '../attachments/MessageFiles.tsx';
import { CopyButton } from '../markdown/CopyButton.tsx';
import { foundMessage } from '../page/foundWords.ts';
import { authorOf, Origin } from './Origin.tsx';
import type { ChatMessage } from './state/chatState.ts';
import './Question.css';
import { useSpeech } from './state/useSpeech.ts';

/** A pasted text would push the answer out of sight. */
const LONG_FROM = { characters: 1_500, lines: 18 };
const isLong = (content: string) =>
  content.length > LONG_FROM.characters || content.split('\n', LONG_FROM.lines + 1).length > LONG_FROM.lines;

/** What the person wrote, as they wrote it, or what came here in their place. */
export const Question = memo(({ message }: { message: ChatMessage }) => {
  const { t } = useSpeech();
  // What the search has found may stand in what is folded.
  const [isWhole, setWhole] = useState(() => foundMessage.get().of?.message === message.id);
  const { content = '', attachments, origin } = message;
  const canFold = isLong(content);
  return (
    <article
      className="Question"
      aria-label={authorOf(message, t) ?? t.you}
      data-source={origin?.kind === 'vesk_source' || undefined}
    >
      <Origin message={message} />
      <MessageFiles attachments={attachments} />
      {content && (
        <div className="Question-text">
          <p data-folded={(canFold && !isWhole) || undefined}>{content}</p>
          {canFold && (
            <button type="button" className="Question-more" onClick={() => setWhole(!isWhole)}>
              {isWhole ? t.showLess : t.showAll}
            </button>
          )}
        </div>
      )}
      <div className="Question-actions">
        <CopyButton text={() => content} label={t.copyMessage} />
      </div>
    </article>
  );
});
