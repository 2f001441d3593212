import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { ChatProblem } from '../chat/ChatProblem.tsx';
import { pinChat, removeChat, renameChat } from '../chat/chatDeeds.ts';
import { useAim } from '../chat/useAim.ts';
import { api, ask } from '../state/bridge.ts';
import type { Conversation } from '../state/conversations.ts';
import { useStore } from '../state/createStore.ts';
import { conversations, route } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import './ConversationList.css';
import { asks, notices } from '../page/asks.ts';
import { writeInChat } from '../page/chatField.ts';
import { leaveSidebar } from '../page/sidebarPlace.ts';
import { usePassingTime } from '../page/usePassingTime.ts';
import { useTitleOf } from '../page/useTitleOf.ts';
import { ConversationRow, type RowDeeds, type RowMark } from './ConversationRow.tsx';
import { type GroupKey, groupConversations } from './conversationGroups.ts';

const STEPS: Readonly<Record<string, (at: number, last: number) => number>> = {
  ArrowDown: (at, last) => Math.min(at + 1, last),
  ArrowUp: at => Math.max(at - 1, 0),
  Home: () => 0,
  End: (_, last) => last,
};

function useGroupName() {
  const t = useWords(frameWords);
  const language = useLanguage();
  return (key: GroupKey) => {
    if (key in t) return t[key as 'today'];
    return new Date(`${key}-01T00:00`).toLocaleDateString(language, { year: 'numeric', month: 'long' });
  };
}

/** Two clicks on a chat, for its name, come within this time. */
const SECOND_CLICK_MS = 500;

/** A chat that gets an answer rises to the top, but not while somebody is about to press a row. */
function useSteady(
  list: readonly Conversation[],
  isSearch: boolean,
  place: RefObject<HTMLElement | null>,
): readonly Conversation[] {
  const aim = useAim(place, SECOND_CLICK_MS);
  const held = useRef({ list, isSearch });
  // What somebody has just searched, or left, is another list.
  if (!aim || held.current.isSearch !== isSearch) held.current = { list, isSearch };
  if (held.current.list === list) return list;
  const now = new Map(list.map(one => [one.id, one]));
  return held.current.list.flatMap(({ id, updatedAt }) => {
    const one = now.get(id);
    return one ? [one.updatedAt === updatedAt ? one : { ...one, updatedAt }] : [];
  });
}

/** `list` is what the search left, in the order of the days. */
export function ConversationList({ list: found, isSearch }: { list: readonly Conversation[]; isSearch: boolean }) {
  const t = useWords(frameWords);
  const titleOf = useTitleOf();
  const groupName = useGroupName();
  const openId = useStore(route, ({ route }) => (route.page === 'chat' ? route.conversationId : null));
  const running = useStore(conversations, held => held.running);
  const leaving = useStore(conversations, held => held.leaving);
  const ended = useStore(conversations, held => held.ended);
  const waiting = useStore(asks, held => held.list);
  const told = useStore(notices, held => held.list);
  const [lastFocused, setLastFocused] = useState<string | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const place = useRef<HTMLDivElement>(null);
  const list = useSteady(found, isSearch, place);

  function markOf({ id, unread }: Conversation): RowMark | null {
    if (waiting.some(({ chat }) => chat === id)) return 'turn';
    if (running.has(id)) return 'running';
    const isNew = unread || ended.has(id) || told.some(({ chat }) => chat === id);
    return id !== openId && isNew ? 'new' : null;
  }

  // In a window that stays open overnight, yesterday's chats leave "Today" by themselves.
  usePassingTime(() => new Date().toDateString());
  const groups = isSearch ? [{ key: 'today' as const, items: [...list] }] : groupConversations(list, Date.now());
  const order = groups.flatMap(({ items }) => items);
  const openAt = order.findIndex(({ id }) => id === openId);
  const risesFrom = useRef({ openId, openAt, updatedAt: 0 });
  const updatedAt = order[openAt]?.updatedAt ?? 0;
  useLayoutEffect(() => {
    const before = risesFrom.current;
    risesFrom.current = { openId, openAt, updatedAt };
    // Whoever goes on in an old chat still finds it in the list, now at its top.
    const hasRisen = openId === before.openId && openAt < before.openAt && updatedAt > before.updatedAt;
    if (!hasRisen || isSearch) return;
    // With what is pinned above it, if there is room.
    place.current?.parentElement?.scrollTo({ top: 0 });
    place.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' });
  }, [openId, openAt, updatedAt, isSearch]);
  const tabStop = [lastFocused, openId].find(id => order.some(one => one.id === id)) ?? order[0]?.id;

  const buttons = () => [...(place.current?.querySelectorAll<HTMLElement>('[data-conversation]') ?? [])];
  /** For whoever went by keyboard: others are back where they write, or have gone elsewhere. */
  const focus = (id: string | undefined) =>
    // After the next picture: what is to be focused may only be coming.
    requestAnimationFrame(() => {
      if (document.activeElement !== document.body) return;
      buttons()
        .find(button => button.dataset['conversation'] === id)
        ?.focus();
    });

  async function remove(one: Conversation) {
    const at = order.indexOf(one);
    const isGone = await removeChat(one, titleOf(one));
    focus((isGone ? (order[at + 1] ?? order[at - 1]) : one)?.id);
  }

  function renamed(one: Conversation, title: string | null, isByKey: boolean) {
    setRenaming(null);
    if (isByKey) focus(one.id);
    if (title) void renameChat(one, titleOf(one), title);
  }

  async function offerMenu(one: Conversation) {
    const chosen = await ask(
      api.contextMenu.popup([
        { id: 'rename', label: t.rename },
        { id: 'pin', label: one.pinned ? t.unpin : t.pin },
        { id: 'delete', label: t.delete, separatorBefore: true },
      ]),
    );
    if (chosen === 'rename') setRenaming(one.id);
    if (chosen === 'pin') void pinChat(one, titleOf(one));
    if (chosen === 'delete') void remove(one);
  }

  const deeds = useRef<RowDeeds>(null!);
  deeds.current = {
    open({ id }) {
      route.openChat(id);
      leaveSidebar();
      // It brings no new field.
      if (id === openId) writeInChat();
    },
    offerMenu: one => void offerMenu(one),
    rename: ({ id }) => setRenaming(id),
    renamed,
  };

  function onKeyDown(event: KeyboardEvent) {
    const all = buttons();
    const at = all.indexOf(event.target as HTMLElement);
    const one = order.find(({ id }) => id === all[at]?.dataset['conversation']);
    if (!one) return;
    const step = STEPS[event.key];
    const isDelete = event.key === 'Delete' || (event.key === 'Backspace' && event.metaKey);
    if (step) all[step(at, all.length - 1)]?.focus();
    else if (event.key === 'F2') setRenaming(one.id);
    else if (isDelete) void remove(one);
    else return;
    event.preventDefault();
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of the buttons inside.
    <div
      ref={place}
      className="ConversationList"
      onKeyDown={onKeyDown}
      onFocus={({ target }) => setLastFocused(target.dataset['conversation'] ?? null)}
      // Who comes back finds the open conversation.
      onBlur={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget)) setLastFocused(null);
      }}
    >
      {groups.map(({ key, items }) => (
        <section key={key} aria-label={isSearch ? t.conversations : groupName(key)}>
          {!isSearch && <h2 className="ConversationList-day">{groupName(key)}</h2>}
          <ul>
            {items.map(one => (
              <ConversationRow
                key={one.id}
                conversation={one}
                isOpen={one.id === openId}
                mark={markOf(one)}
                isLeaving={leaving.has(one.id)}
                isRenaming={one.id === renaming}
                isTabStop={one.id === tabStop}
                deeds={deeds}
              />
            ))}
          </ul>
        </section>
      ))}
      <div className="ConversationList-problem">
        <ChatProblem />
      </div>
    </div>
  );
}
