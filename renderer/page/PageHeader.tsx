import type { ReactNode } from 'react';
import { IconButton } from '../design/IconButton.tsx';
import { ArrowLeftIcon, NewChatIcon, OfflineIcon, PaneIcon } from '../design/icons.tsx';
import { useStore } from '../state/createStore.ts';
import { connection } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import { startNewChat } from './newChat.ts';
import { togglePane, useCanAdd, usePane } from './openView.ts';
import './PageHeader.css';
import { SidebarButton } from './SidebarButton.tsx';
import { useSidebar } from './sidebarPlace.ts';
import { handsFocusOnAtPane, TOGGLES_PANE } from './toggleFocus.ts';

export interface PageHeaderProps {
  title: string;
  /** What stands there while the title is written. */
  field?: ReactNode;
  /** Where the page leads back to, if anywhere. The side leads there too, while it is open. */
  back?: () => void;
  /** The title names a place, and heads its column. */
  isPlace?: boolean;
  /** Buttons at the end. */
  children?: ReactNode;
}

/** The line at the top of every page. It also brings the sidebar back when that is hidden. */
export function PageHeader({ title, field, back, isPlace, children }: PageHeaderProps) {
  const t = useWords(frameWords);
  const { isOpen, isOver } = useSidebar();
  const isOffline = useStore(connection, held => held.offline);
  return (
    <header className="PageHeader" data-place={isPlace || undefined}>
      {(!isOpen || isOver) && (
        <>
          <SidebarButton />
          <IconButton icon={NewChatIcon} label={t.newChat} shortcut="CmdOrCtrl+N" onClick={startNewChat} />
        </>
      )}
      {back && (!isOpen || isOver) && (
        <IconButton icon={ArrowLeftIcon} label={t.backToChat} shortcut="Escape" onClick={back} />
      )}
      <h1 className="PageHeader-title" title={title} data-written={field !== undefined || undefined}>
        {field ?? title}
      </h1>
      {isOffline && (
        <p className="PageHeader-offline" role="status">
          <OfflineIcon />
          {t.offline}
        </p>
      )}
      {children}
      <PaneButton />
    </header>
  );
}

/** Only where there is something to show. While the pane is open, the button lies in its own bar. */
function PaneButton() {
  const t = useWords(frameWords);
  const { isOpen, tabs } = usePane();
  const canAdd = useCanAdd();
  if (isOpen || (tabs.length === 0 && !canAdd)) return null;
  const isNew = tabs.some(tab => tab.isNew);
  return (
    <IconButton
      icon={PaneIcon}
      label={t.showPane}
      shortcut="CmdOrCtrl+J"
      mark={isNew ? 'new' : undefined}
      onClick={togglePane}
      ref={handsFocusOnAtPane}
      {...TOGGLES_PANE}
    />
  );
}
