import type { ReactNode } from 'react';
import { IconButton } from '../design/IconButton.tsx';
import { ArrowLeftIcon, NewChatIcon, OfflineIcon, SidebarIcon } from '../design/icons.tsx';
import { useStore } from '../state/createStore.ts';
import { connection } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import { startNewChat } from './newChat.ts';
import './PageHeader.css';
import { toggleSidebar, useSidebar } from './sidebarPlace.ts';

export interface PageHeaderProps {
  title: string;
  /** Where the page leads back to, if anywhere. */
  back?: () => void;
  /** Buttons at the end. */
  children?: ReactNode;
}

/** The line at the top of every page. It also brings the sidebar back when that is hidden. */
export function PageHeader({ title, back, children }: PageHeaderProps) {
  const t = useWords(frameWords);
  const { isOpen, isOver } = useSidebar();
  const isOffline = useStore(connection, held => held.offline);
  return (
    <header className="PageHeader">
      {(!isOpen || isOver) && (
        <>
          <IconButton icon={SidebarIcon} label={t.showSidebar} shortcut="CmdOrCtrl+B" onClick={toggleSidebar} />
          <IconButton icon={NewChatIcon} label={t.newChat} shortcut="CmdOrCtrl+N" onClick={startNewChat} />
        </>
      )}
      {back && <IconButton icon={ArrowLeftIcon} label={t.backToChat} shortcut="Escape" onClick={back} />}
      <h1 className="PageHeader-title" title={title}>
        {title}
      </h1>
      {isOffline && (
        <p className="PageHeader-offline" role="status">
          <OfflineIcon />
          {t.offline}
        </p>
      )}
      {children}
    </header>
  );
}
