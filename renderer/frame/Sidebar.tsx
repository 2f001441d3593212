import { type KeyboardEvent, type UIEvent, useEffect, useRef, useState } from 'react';
import { count } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { CloseIcon, NewChatIcon, SearchIcon, SidebarIcon } from '../design/icons.tsx';
import { ariaShortcut, Kbd } from '../design/Kbd.tsx';
import { Skeleton } from '../design/Skeleton.tsx';
import { startNewChat } from '../page/newChat.ts';
import { useTitleOf } from '../page/useTitleOf.ts';
import { useStore } from '../state/createStore.ts';
import { kept } from '../state/kept.ts';
import { conversations, route } from '../state/stores.ts';
import { commonWords } from '../words/common.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import { AccountButton } from './AccountButton.tsx';
import { ConversationList } from './ConversationList.tsx';
import { titleMatches } from './conversationGroups.ts';
import './Sidebar.css';
import { toggleSidebar } from '../page/sidebarPlace.ts';

export function Sidebar() {
  const t = useWords(frameWords);
  const [query, setQuery] = useState('');
  const isNew = useStore(route, ({ route }) => route.page === 'chat' && route.conversationId === null);
  const scroller = useRef<HTMLDivElement>(null);

  const onSearchKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape') setQuery('');
    if (event.key === 'ArrowDown') scroller.current?.querySelector<HTMLElement>('[data-conversation]')?.focus();
  };
  return (
    <nav className="Sidebar" aria-label={t.conversations}>
      <div className="Sidebar-head">
        <button
          type="button"
          className="Sidebar-new"
          aria-current={isNew ? 'page' : undefined}
          aria-keyshortcuts={ariaShortcut('CmdOrCtrl+N')}
          onClick={startNewChat}
        >
          <NewChatIcon />
          <span>{t.newChat}</span>
          <Kbd keys="CmdOrCtrl+N" />
        </button>
        <IconButton icon={SidebarIcon} label={t.hideSidebar} shortcut="CmdOrCtrl+B" onClick={toggleSidebar} />
      </div>
      <div className="Sidebar-search">
        <SearchIcon />
        <input
          type="search"
          aria-label={t.search}
          placeholder={t.search}
          value={query}
          onChange={event => setQuery(event.target.value)}
          onKeyDown={onSearchKey}
        />
        {query && <IconButton icon={CloseIcon} label={t.clearSearch} size="small" onClick={() => setQuery('')} />}
      </div>
      <Found query={query.trim()} scroller={scroller} />
      <AccountButton />
    </nav>
  );
}

const SCROLL = 'sidebar.scroll';

function Found({ query, scroller }: { query: string; scroller: { current: HTMLDivElement | null } }) {
  const t = useWords(frameWords);
  const common = useWords(commonWords);
  const titleOf = useTitleOf();
  const list = useStore(conversations, held => held.list);
  const failure = useStore(conversations, held => held.failure);

  const isThere = list !== null;
  useEffect(() => {
    if (isThere && scroller.current) scroller.current.scrollTop = kept.read(SCROLL, count) ?? 0;
  }, [isThere, scroller]);
  const onScrollEnd = ({ currentTarget }: UIEvent) => {
    if (!query) kept.write(SCROLL, Math.round(currentTarget.scrollTop));
  };

  const found = query ? list?.filter(one => titleMatches(titleOf(one), query)) : list;
  return (
    <div className="Sidebar-list" ref={scroller} onScrollEnd={onScrollEnd}>
      {failure && !list && (
        <div className="Sidebar-words" role="status">
          <p>{t.notLoaded}</p>
          <Button size="small" onClick={() => void conversations.load()}>
            {common.retry}
          </Button>
        </div>
      )}
      {!list && !failure && (
        <div className="Sidebar-words">
          <Skeleton lines={6} />
        </div>
      )}
      {found && found.length > 0 && <ConversationList list={found} isSearch={query !== ''} />}
      {found?.length === 0 && !failure && <p className="Sidebar-words">{query ? t.noneFound(query) : t.none}</p>}
    </div>
  );
}
