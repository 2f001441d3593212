import { memo, useState } from 'react';
import { own } from '../../shared/reading/read.ts';
import { object, text } from '../../shared/reading/values.ts';
import { FileIcon } from '../design/icons.tsx';
import { CopyButton } from '../markdown/CopyButton.tsx';
import type { ChatMessage } from './state/chatState.ts';
import './Question.css';
import { useSpeech } from './state/useSpeech.ts';

/** A pasted text would push the answer out of sight. */
const LONG_FROM = { characters: 1_500, lines: 18 };
const isLong = (content: string) =>
  content.length > LONG_FROM.characters || content.split('\n', LONG_FROM.lines + 1).length > LONG_FROM.lines;

const nameOf = (attachment: unknown) => {
  const facts = object(attachment) ?? {};
  return text()(own(facts, 'name')) ?? text()(own(facts, 'fileName'));
};

/** What the person wrote, as they wrote it. */
export const Question = memo(({ message }: { message: ChatMessage }) => {
  const { t } = useSpeech();
  const [isWhole, setWhole] = useState(false);
  const { content = '', attachments = [] } = message;
  const canFold = isLong(content);
  const names = attachments.flatMap(one => nameOf(one) ?? []);
  return (
    <article className="Question" aria-label={t.you}>
      {names.length > 0 && (
        <ul className="Question-files">
          {[...new Set(names)].map(name => (
            <li key={name}>
              <FileIcon size={14} />
              <span>{name}</span>
            </li>
          ))}
        </ul>
      )}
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
