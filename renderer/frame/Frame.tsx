import { lazy, type ReactNode, Suspense, useEffect } from 'react';
import { Drawer } from '../design/Drawer.tsx';
import { Skeleton } from '../design/Skeleton.tsx';
import { ErrorBoundary } from '../errors/ErrorBoundary.tsx';
import { useTitleOf } from '../page/useTitleOf.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import type { Route } from '../state/route.ts';
import { conversations, route } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import './Frame.css';
import { startNewChat } from '../page/newChat.ts';
import { leaveSidebar, toggleSidebar, useSidebar } from '../page/sidebarPlace.ts';
import { Sidebar } from './Sidebar.tsx';
import { SidebarEdge } from './SidebarEdge.tsx';

const ChatPage = lazy(() => import('../chat/ChatPage.tsx'));
const SettingsPage = lazy(() => import('../settings/SettingsPage.tsx'));

/** The window of somebody who is signed in. */
export function Frame() {
  const now = useStore(route, held => held.route);
  useMenuCommands();
  useWindowTitle(now);
  return (
    <div className="Frame">
      <SidebarPlace />
      <main className="Frame-page">
        <ErrorBoundary scope={now.page} about={now}>
          <Suspense fallback={<Coming />}>
            {now.page === 'chat' ? <ChatPage conversationId={now.conversationId} /> : <SettingsPage tab={now.tab} />}
          </Suspense>
        </ErrorBoundary>
      </main>
    </div>
  );
}

const Coming = () => (
  <div className="Frame-coming">
    <Skeleton lines={4} />
  </div>
);

function SidebarPlace() {
  const t = useWords(frameWords);
  const { isOpen, isOver, width } = useSidebar();
  const sidebar: ReactNode = (
    <ErrorBoundary scope="sidebar">
      <Sidebar />
    </ErrorBoundary>
  );
  if (isOver) {
    return (
      <Drawer open={isOpen} onClose={leaveSidebar} label={t.conversations} width={width}>
        {sidebar}
      </Drawer>
    );
  }
  if (!isOpen) return null;
  return (
    <>
      <div className="Frame-side" style={{ width }}>
        {sidebar}
      </div>
      <SidebarEdge width={width} />
    </>
  );
}

function useMenuCommands() {
  useEffect(() => {
    const stops = [
      api.on('app:menuCommand', ({ command }) => {
        if (command === 'newChat') startNewChat();
        if (command === 'openSettings') route.openSettings();
        if (command === 'toggleSidebar') toggleSidebar();
        else leaveSidebar();
      }),
      api.on('app:openSupport', () => route.openSettings('support')),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
}

/** What the system's window list and title bar show. */
function useWindowTitle(now: Route) {
  const t = useWords(frameWords);
  const titleOf = useTitleOf();
  const open = useStore(conversations, ({ list }) =>
    now.page === 'chat' ? list?.find(one => one.id === now.conversationId) : undefined,
  );
  const about = now.page === 'settings' ? t.settings : open && titleOf(open);
  useEffect(() => {
    document.title = about ? `${about} – ${api.appName}` : api.appName;
    return () => {
      document.title = api.appName;
    };
  }, [about]);
}
