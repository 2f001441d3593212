import { IconButton } from '../design/IconButton.tsx';
import { SidebarIcon } from '../design/icons.tsx';
import { useStore } from '../state/createStore.ts';
import { conversations, route } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import { useOthersWait } from './asks.ts';
import { toggleSidebar } from './sidebarPlace.ts';
import { handsFocusOnAtSidebar, TOGGLES_SIDEBAR } from './toggleFocus.ts';

/** Brings the side back. While that is away, it says for the chats in it that one waits, or has answered. */
export function SidebarButton({ isByView = false }: { isByView?: boolean }) {
  const t = useWords(frameWords);
  const openId = useStore(route, ({ route }) => (route.page === 'chat' ? route.conversationId : null));
  const isTurn = useOthersWait(openId);
  const isNew = useStore(conversations, ({ ended }) => ended.size > 0);
  const mark = isTurn ? 'turn' : isNew ? 'new' : undefined;
  return (
    <IconButton
      isByView={isByView}
      icon={SidebarIcon}
      label={mark === 'turn' ? t.othersWait : mark === 'new' ? t.othersNew : t.showSidebar}
      shortcut="CmdOrCtrl+B"
      mark={mark}
      onClick={toggleSidebar}
      ref={handsFocusOnAtSidebar}
      {...TOGGLES_SIDEBAR}
    />
  );
}
