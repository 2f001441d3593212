import { type ComponentProps, type ReactNode, useId, useLayoutEffect, useRef } from 'react';
import { CloseIcon } from '../design/icons.tsx';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import './PaneTab.css';

const MARKS = { works: 'handAssistant', turn: 'handWaits', new: 'isNew' } as const;

export interface PaneTabProps extends Omit<ComponentProps<'button'>, 'title' | 'onClick'> {
  icon: ReactNode;
  title: string;
  isShown: boolean;
  /** A dot: VeskBrell works there, waits there for the person, or has brought it and nobody has looked at it yet. */
  mark?: keyof typeof MARKS | undefined;
  /** Of the group that it is in. */
  color?: string | undefined;
  onShow(isByMouse: boolean): void;
  onClose?(): void;
}

/** One of the tabs in the pane's row. Whatever becomes of it, and whichever is shown, none of them moves. */
export function PaneTab({ icon, title, isShown, mark, color, onShow, onClose, ...more }: PaneTabProps) {
  const t = useWords(frameWords);
  const tab = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    if (isShown) tab.current!.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [isShown]);
  return (
    <div className="PaneTab" data-shown={isShown || undefined} data-color={color}>
      <button
        tabIndex={isShown ? 0 : -1}
        {...more}
        ref={tab}
        id={useId()}
        type="button"
        role="tab"
        aria-selected={isShown}
        aria-keyshortcuts={onClose && 'Delete'}
        title={title}
        onClick={({ detail }) => onShow(detail > 0)}
        onAuxClick={event => event.button === 1 && onClose?.()}
        onKeyDown={event => event.key === 'Delete' && onClose?.()}
      >
        {icon}
        <span>{title}</span>
        {mark && (
          <i data-mark={mark}>
            <span className="Unseen">{t[MARKS[mark]]}</span>
          </i>
        )}
      </button>
      {onClose && (
        <button
          type="button"
          className="PaneTab-close"
          aria-label={t.closeTab(title)}
          title={t.closeTab(title)}
          tabIndex={-1}
          onClick={onClose}
        >
          <CloseIcon size={12} />
        </button>
      )}
    </div>
  );
}
