import { type ReactNode, Suspense, useEffect } from 'react';
// With the window itself: grey bars would stand in its place for a moment.
import ChatPage from '../chat/ChatPage.tsx';
import { Drawer } from '../design/Drawer.tsx';
import { Skeleton } from '../design/Skeleton.tsx';
import { TooltipProvider } from '../design/Tooltip.tsx';
import { ErrorBoundary } from '../errors/ErrorBoundary.tsx';
import { useOffers } from '../page/offered.ts';
import { PlacePage } from '../page/PlacePage.tsx';
import { useTitleOf } from '../page/useTitleOf.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { conversations, route } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import './Frame.css';
import { leaveSidebar, resizeSidebar, SIDEBAR_WIDTH, useSidebar } from '../page/sidebarPlace.ts';
import { handsFocusOnAtSidebar } from '../page/toggleFocus.ts';
import { Edge } from './Edge.tsx';
import { MissingNotice } from './MissingNotice.tsx';
import { offerTheRest } from './offers.ts';
import { PanePlace, useAlonePane } from './PanePlace.tsx';
import { SettingsPage } from './SettingsPage.tsx';
import { ShownBeside } from './ShownBeside.tsx';
import { Sidebar } from './Sidebar.tsx';
import { usePageTitle } from './usePageTitle.ts';
import { startWays } from './ways.ts';

export { offerTheRest };

/** The window of somebody who is signed in. */
export function Frame() {
  const now = useStore(route, held => held.route);
  useEffect(startWays, []);
  useEffect(() => void offerTheRest(), []);
  useWindowTitle();
  const pane = useAlonePane();
  return (
    <TooltipProvider delay={500}>
      <MissingNotice />
      <div className="Frame" data-pane={pane}>
        <SidebarPlace />
        <main className="Frame-page">
          <ErrorBoundary scope={now.page} about={now}>
            <Suspense fallback={<Coming />}>
              {now.page === 'chat' && <ChatPage conversationId={now.conversationId} />}
              {now.page === 'place' && <OpenPlace {...now} />}
              {now.page === 'settings' && <SettingsPage tab={now.tab} coming={<Coming />} />}
            </Suspense>
          </ErrorBoundary>
        </main>
        <PanePlace />
        <EndedElsewhere />
        <ShownBeside />
      </div>
    </TooltipProvider>
  );
}

/** The list of chats marks it; this says it to who cannot see the list. */
function EndedElsewhere() {
  const t = useWords(frameWords);
  const titleOf = useTitleOf();
  const last = useStore(conversations, ({ list, ended }) => {
    const id = [...ended].at(-1);
    return list?.find(one => one.id === id);
  });
  return (
    <p className="Unseen" role="status">
      {last && t.endedElsewhere(titleOf(last))}
    </p>
  );
}

/** One that is not there any more, as after a sign-in elsewhere, leads back to the chat. */
function OpenPlace({ id, at }: { id: string; at: string | null }) {
  const { places, isWhole } = useOffers();
  const place = places.find(one => one.id === id && (one.isThere?.() ?? true));
  const isGone = !place && isWhole;
  useEffect(() => {
    if (isGone) route.backToChat();
  }, [isGone]);
  if (!place) return !isWhole && <Coming />;
  return <place.Page at={at} />;
}

/** With its header, which leads on also where the side is hidden, and when nothing comes. */
function Coming() {
  const title = usePageTitle();
  const isSettings = useStore(route, held => held.route.page === 'settings');
  const { hasFailed } = useOffers();
  return (
    <PlacePage title={isSettings ? '' : title} {...(isSettings && { back: route.backToChat })}>
      {!hasFailed && <Skeleton lines={4} />}
    </PlacePage>
  );
}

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
      <div className="Frame-side" style={{ width }} ref={handsFocusOnAtSidebar}>
        {sidebar}
      </div>
      <Edge
        label={t.resize}
        width={width}
        min={SIDEBAR_WIDTH.min}
        max={SIDEBAR_WIDTH.max}
        side="left"
        onWidth={wish => resizeSidebar(wish ?? SIDEBAR_WIDTH.usual)}
      />
    </>
  );
}

/** What the system's window list and title bar show. */
function useWindowTitle() {
  const title = usePageTitle();
  const isNew = useStore(route, ({ route }) => route.page === 'chat' && route.conversationId === null);
  useEffect(() => {
    document.title = isNew ? api.appName : `${title} – ${api.appName}`;
    return () => {
      document.title = api.appName;
    };
  }, [title, isNew]);
}
