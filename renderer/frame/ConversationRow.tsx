import { IconButton } from '../design/IconButton.tsx';
import { MoreIcon } from '../design/icons.tsx';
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
  onOpen(): void;
  onMenu(): void;
  onRename(): void;
  /** Null leaves the title as it is. */
  onRenamed(title: string | null): void;
}

export function ConversationRow(props: ConversationRowProps) {
  const { conversation, isOpen, mark, isLeaving, isRenaming, isTabStop } = props;
  const t = useWords(frameWords);
  const title = useTitleOf()(conversation);
  const words = { turn: t.yourTurn, running: t.running, new: t.isNew };
  if (isRenaming) {
    return (
      <li className="ConversationRow">
        <TitleField title={isUntitled(conversation) ? '' : title} onDone={props.onRenamed} />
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
        onClick={props.onOpen}
        onDoubleClick={props.onRename}
        onContextMenu={event => {
          event.preventDefault();
          props.onMenu();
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
          onClick={props.onMenu}
        />
      )}
    </li>
  );
}
