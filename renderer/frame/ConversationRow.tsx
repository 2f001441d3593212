import { memo, type RefObject, useRef } from 'react';
import { IconButton } from '../design/IconButton.tsx';
import { MoreIcon } from '../design/icons.tsx';
import { asksForSecret } from '../page/chatField.ts';
import { TitleField } from '../page/TitleField.tsx';
import { useTitleOf } from '../page/useTitleOf.ts';
import type { Conversation } from '../state/conversations.ts';
import { isUntitled } from '../state/conversations.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';

/** One at most: the person’s turn goes before work that goes on, and that before what is new. */
export type RowMark = 'turn' | 'running' | 'new';

export interface ConversationRowProps {
  conversation: Conversation;
  isOpen: boolean;
  mark: RowMark | null;
  isLeaving: boolean;
  isRenaming: boolean;
  /** Where Tab enters the list; the arrows go on from there. */
  isTabStop: boolean;
  deeds: RefObject<RowDeeds>;
}

export interface RowDeeds {
  open(one: Conversation): void;
  offerMenu(one: Conversation): void;
  rename(one: Conversation): void;
  /** Null leaves the title as it is. */
  renamed(one: Conversation, title: string | null, isByKey: boolean): void;
}

/** There are many of them, and each is drawn again only when something of its own changes. */
export const ConversationRow = memo((props: ConversationRowProps) => {
  const { conversation, isOpen, mark, isLeaving, isRenaming, isTabStop, deeds } = props;
  const t = useWords(frameWords);
  const title = useTitleOf()(conversation);
  const wasOpen = useRef(isOpen);
  const words = { turn: t.yourTurn, running: t.running, new: t.isNew };
  if (isRenaming) {
    return (
      <li className="ConversationRow">
        <TitleField
          title={isUntitled(conversation) ? '' : title}
          onDone={(title, isByKey) => deeds.current.renamed(conversation, title, isByKey)}
        />
      </li>
    );
  }
  return (
    <li className="ConversationRow" data-open={isOpen || undefined} data-leaving={isLeaving || undefined}>
      <button
        type="button"
        className="ConversationRow-title"
        data-conversation={conversation.id}
        title={title}
        aria-label={title}
        aria-description={mark ? words[mark] : undefined}
        tabIndex={isTabStop ? 0 : -1}
        aria-current={isOpen ? 'page' : undefined}
        disabled={isLeaving}
        onClick={({ detail }) => {
          if (detail === 1) wasOpen.current = isOpen;
          deeds.current.open(conversation);
        }}
        // Many open everything by a double click, and then a password would be its title.
        onDoubleClick={() => wasOpen.current && !asksForSecret() && deeds.current.rename(conversation)}
        onContextMenu={event => {
          event.preventDefault();
          deeds.current.offerMenu(conversation);
        }}
      >
        <span className="ConversationRow-text" data-new={mark === 'new' || undefined}>
          {title}
        </span>
        {mark && <span className={`ConversationRow-${mark}`}>{mark === 'turn' && t.yourTurn}</span>}
      </button>
      {!isLeaving && (
        <IconButton
          className="ConversationRow-more"
          size="small"
          icon={MoreIcon}
          label={t.more(title)}
          tabIndex={-1}
          onClick={() => deeds.current.offerMenu(conversation)}
        />
      )}
    </li>
  );
});
