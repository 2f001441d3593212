import { type KeyboardEvent, lazy, Suspense, type UIEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { count } from '../../shared/reading/values.ts';
import { focusComposer } from '../chat/composer/focusComposer.ts';
import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { CloseIcon, NewChatIcon, SearchIcon } from '../design/icons.tsx';
import { Skeleton } from '../design/Skeleton.tsx';
import { chatPlaces, showOlderOfPlace, showPlace } from '../page/chatPlaces.ts';
import { startNewChat } from '../page/newChat.ts';
import { useOffered, useOffers } from '../page/offered.ts';
import { leaveSidebar } from '../page/sidebarPlace.ts';
import { useLookingOn } from '../page/useLookingOn.ts';
import { useTitleOf } from '../page/useTitleOf.ts';
import type { Conversation } from '../state/conversations.ts';
import { useStore } from '../state/createStore.ts';
import { keptValues } from '../state/kept.ts';
import { conversations, route } from '../state/stores.ts';
import { UpdateRow } from '../updates/UpdateRow.tsx';
import { commonWords } from '../words/common.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import { AccountButton } from './AccountButton.tsx';
import { ConversationList } from './ConversationList.tsx';
import { titleMatches } from './conversationGroups.ts';
import { PlaceChoice, ShownPlace } from './PlaceChoice.tsx';
import { SettingsSide } from './SettingsSide.tsx';
import { SideHead } from './SideHead.tsx';
import { SideRow } from './SideRow.tsx';
import './Sidebar.css';

const MessagesFound = lazy(async () => ({ default: (await import('./MessagesFound.tsx')).MessagesFound }));
const WebFound = lazy(async () => ({ default: (await import('./WebFound.tsx')).WebFound }));

export function Sidebar() {
  const t = useWords(frameWords);
  const tab = useStore(route, ({ route }) => (route.page === 'settings' ? route.tab : null));
  return (
    <nav className="Sidebar" aria-label={tab === null ? t.conversations : t.settings}>
      {tab === null ? <ChatsSide /> : <SettingsSide tab={tab} />}
      {tab !== null && <WaitsElsewhere />}
      <UpdateRow />
      <AccountButton />
    </nav>
  );
}

function ChatsSide() {
  const t = useWords(frameWords);
  const [query, setQuery] = useState('');
  const isNew = useStore(route, ({ route }) => route.page === 'chat' && route.conversationId === null);
  // Places and chats come together, so that none of them moves.
  const { isWhole, hasFailed } = useOffers();
  const scroller = useRef<HTMLDivElement>(null);

  const onSearchKey = (event: KeyboardEvent) => {
    // While an input method composes a word, its keys are its own.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape' && query) setQuery('');
    else if (event.key === 'Escape') focusComposer();
    if (event.key !== 'Enter' && event.key !== 'ArrowDown') return;
    // The message field would take the one, and the list scroll by the other.
    event.preventDefault();
    // What was found for the words before isn't meant.
    const found = '[data-conversation], .FoundRows:not([aria-busy="true"]) button';
    const first = scroller.current?.querySelector<HTMLElement>(found);
    if (event.key === 'ArrowDown') first?.focus();
    else if (query && first) {
      first.click();
      focusComposer();
    }
  };
  return (
    <>
      <SideHead icon={NewChatIcon} words={t.newChat} shortcut="CmdOrCtrl+N" isOpen={isNew} onClick={startNewChat} />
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
        {isWhole && <PlaceChoice />}
      </div>
      {isWhole && <Places />}
      <ShownPlace />
      <Found query={query.trim()} scroller={scroller} isComing={!isWhole && !hasFailed} />
    </>
  );
}

function Places() {
  const { places } = useOffered();
  const openId = useStore(route, ({ route }) => (route.page === 'place' ? route.id : null));
  const openAt = useStore(route, ({ route }) => (route.page === 'place' ? route.at : null));
  const there = places.filter(({ isThere }) => isThere?.() ?? true);
  const shown = there.flatMap(({ id, icon, words, badge, rows }) => {
    const own = rows?.() ?? [{ at: null, words, badge: badge?.() ?? 0 }];
    return own.map(one => ({ ...one, id, icon, isOpen: id === openId && (!rows || one.at === openAt) }));
  });
  if (shown.length === 0) return null;
  return (
    <div className="Sidebar-places">
      {shown.map(({ id, at, ...row }) => (
        <SideRow
          key={`${id} ${at}`}
          {...row}
          onClick={() => {
            route.openPlace(id, at);
            leaveSidebar();
          }}
        />
      ))}
    </div>
  );
}

/** The settings take the place of the list that marks it. Below them, so that none of their rows moves. */
function WaitsElsewhere() {
  const tasks = useOffered().places.find(({ id }) => id === 'tasks');
  const badge = tasks?.badge?.() ?? 0;
  if (!tasks || badge === 0) return null;
  return (
    <div className="Sidebar-places">
      <SideRow
        icon={tasks.icon}
        words={tasks.words}
        badge={badge}
        isOpen={false}
        onClick={() => {
          route.openPlace(tasks.id);
          leaveSidebar();
        }}
      />
    </div>
  );
}

/** The list as the person has chosen it. Null until it was read. */
const chosen = (list: readonly Conversation[] | null, place: ReturnType<typeof chatPlaces.get>['shown']) =>
  place ? list && place.ids && list.filter(({ id }) => place.ids?.has(id)) : list;

/** The service lists the newest; the person asks for the others, and in a search for the next that has its words. */
function Older({ query }: { query: string }) {
  const t = useWords(frameWords);
  const titleOf = useTitleOf();
  const hasOlder = useStore(conversations, held => held.hasOlder);
  const place = useStore(chatPlaces, held => held.shown);
  const { isBusy, refusal, run } = useLookingOn({
    count: () =>
      chosen(conversations.get().list, chatPlaces.get().shown)?.filter(one => titleMatches(titleOf(one), query)).length,
    next: place ? showOlderOfPlace : conversations.loadOlder,
    hasMore: () => (place ? Boolean(chatPlaces.get().shown?.next) : conversations.get().hasOlder),
  });
  if (place ? !place.ids || place.next === null : !hasOlder) return null;
  const rows = () => document.querySelectorAll<HTMLElement>('.ConversationList [data-conversation]');
  async function show() {
    const before = rows().length;
    await run();
    // With the last of them the button goes: whoever pressed it goes on at the first that came.
    requestAnimationFrame(() => {
      if (document.activeElement === document.body) rows()[before]?.focus({ preventScroll: true });
    });
  }
  return (
    <div className="Sidebar-words">
      <Button size="small" kind="quiet" busy={isBusy} onClick={() => void show()}>
        {query ? t.searchOlder : t.showOlder}
      </Button>
      {refusal && <p role="alert">{t.olderNotLoaded}</p>}
    </div>
  );
}

const SCROLL = 'sidebar.scroll';
/** The chat that was last brought into sight: whoever comes back to the list finds it as they left it. */
let inSight: string | null = null;

interface FoundProps {
  query: string;
  scroller: { current: HTMLDivElement | null };
  isComing: boolean;
}

function Found({ query, scroller, isComing }: FoundProps) {
  const t = useWords(frameWords);
  const common = useWords(commonWords);
  const titleOf = useTitleOf();
  const known = useStore(conversations, held => held.list);
  const place = useStore(chatPlaces, held => held.shown);
  const isLost = place !== null && place.ids === null && place.hasFailed;
  const list = isComing ? null : chosen(known, place);
  const failure = useStore(conversations, held => held.failure);

  const isThere = list !== null;
  const openId = useStore(route, ({ route }) => (route.page === 'chat' ? route.conversationId : null));
  const placedFor = useRef<string | null>(null);
  useLayoutEffect(() => {
    const place = scroller.current;
    if (!isThere || !place) return;
    // A search begins at its top, and leaves the list where it was.
    const isOther = placedFor.current !== query;
    placedFor.current = query;
    if (isOther) place.scrollTop = query ? 0 : (keptValues.read(SCROLL, count) ?? 0);
    if (query || openId === null || openId === inSight) return;
    inSight = openId;
    // What stands under a pointer stays there.
    const mayMove = isOther || !place.matches(':hover');
    if (mayMove) place.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' });
  }, [isThere, query, openId, scroller]);
  const onScrollEnd = ({ currentTarget }: UIEvent) => {
    if (!query) keptValues.write(SCROLL, Math.round(currentTarget.scrollTop));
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
      {isLost && (
        <div className="Sidebar-words" role="alert">
          <p>{t.olderNotLoaded}</p>
          <Button size="small" onClick={() => void showPlace(place.placement)}>
            {common.retry}
          </Button>
        </div>
      )}
      {!list && !failure && !isLost && (
        <div className="Sidebar-words">
          <Skeleton lines={6} />
        </div>
      )}
      {found && found.length > 0 && <ConversationList list={found} isSearch={query !== ''} />}
      {found?.length === 0 && !failure && (
        <p className="Sidebar-words">{query ? t.noneFound(query) : place ? t.noneThere : t.none}</p>
      )}
      <Older key={`older ${query}`} query={query} />
      <Heard words={query && found ? (found.length > 0 ? t.titlesFound(found.length) : t.noneFound(query)) : ''} />
      {query !== '' && (
        <Suspense>
          <MessagesFound query={query} />
          <WebFound key={query} query={query} />
        </Suspense>
      )}
    </div>
  );
}

const TYPING_MS = 600;

/** Whoever searches without seeing the list hears what it has become, once they have written their words. */
function Heard({ words }: { words: string }) {
  const [said, setSaid] = useState('');
  useEffect(() => {
    const timer = setTimeout(() => setSaid(words), TYPING_MS);
    return () => clearTimeout(timer);
  }, [words]);
  return (
    <p className="Unseen" role="status">
      {said}
    </p>
  );
}
