import { defaultRangeExtractor, type Range, type ReactVirtualizer, useVirtualizer } from '@tanstack/react-virtual';
import {
  type FocusEvent,
  type MouseEvent,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { IconButton } from '../design/IconButton.tsx';
import { ArrowDownIcon } from '../design/icons.tsx';
import { OVER } from '../design/openerNow.ts';
import { Spinner } from '../design/Spinner.tsx';
import { ErrorBoundary } from '../errors/ErrorBoundary.tsx';
import { chosenText, unselect } from '../page/chosenText.ts';
import { createLivingRows, LivingRow, type LivingRows } from '../page/livesOn.tsx';
import { useStore } from '../state/createStore.ts';
import { PlainMessage } from './PlainMessage.tsx';
import { Question } from './Question.tsx';
import { Reply } from './Reply.tsx';
import type { ChatMessage } from './state/chatState.ts';
import { chats, places } from './state/stores.ts';
import { type Aim, useAim } from './useAim.ts';
import './Transcript.css';
import { useSpeech } from './state/useSpeech.ts';
import { useFoundWords } from './useFoundWords.ts';

type List = ReactVirtualizer<HTMLDivElement, HTMLDivElement>;
/** Whether the person goes along with the end. */
type Reading = RefObject<{ isFollowing: boolean }>;

/** This close to its end the list goes along with what is written; a small turn of the wheel gets away from it. */
const FOLLOWS_WITHIN = 12;
const NEVER = -1;
const BUTTON_FROM = 160;
/** Older messages are asked for this many before the first one is in sight. */
const OLDER_FROM = 8;
const HEAD = 48;

/** A guess that keeps the scroll bar honest until the message has been drawn. */
const heightOf = ({ role, content = '' }: ChatMessage) => {
  const lines = content.length / (role === 'user' ? 60 : 85) + content.split('\n', 200).length * 0.6;
  return role === 'user' ? 50 + 26 * Math.min(lines, 10) : 70 + 26 * lines;
};

/** The messages of a chat. Only those in sight are drawn. */
export function Transcript({ chatId }: { chatId: string }) {
  const { t } = useSpeech();
  const messages = useStore(chats, all => all.get(chatId)?.messages) ?? [];
  const hasOlder = useStore(chats, all => all.get(chatId)?.hasOlder ?? false);
  const isLoadingOlder = useStore(chats, all => all.get(chatId)?.isLoadingOlder ?? false);
  const scroller = useRef<HTMLDivElement>(null);
  const [isAway, setAway] = useState(false);
  const reading: Reading = useRef({ isFollowing: places.of(chatId) === undefined });

  const aim = useAim(scroller);
  const selected = useSelectedRows(scroller, messages);
  const isPressed = usePressed(scroller);
  const isHeld = aim !== null || isPressed || selected !== null;
  const keepEnd = useSteadyEnd(scroller, isHeld, reading);

  const [living] = useState(createLivingRows);
  const keepFocused = useFocusedRow(living, messages);

  const list: List = useVirtualizer<HTMLDivElement, HTMLDivElement>({
    count: messages.length,
    getScrollElement: () => scroller.current,
    estimateSize: at => heightOf(messages[at]!),
    getItemKey: useCallback((at: number) => messages[at]?.id ?? at, [messages]),
    anchorTo: 'end',
    followOnAppend: true,
    scrollEndThreshold: isHeld ? NEVER : FOLLOWS_WITHIN,
    paddingStart: HEAD,
    paddingEnd: 24,
    overscan: 3,
    rangeExtractor: useCallback(
      (range: Range) => withLiving(range, living.keys(), selected, messages),
      [living, selected, messages],
    ),
    directDomUpdates: true,
    directDomUpdatesMode: 'position',
    onChange: held => {
      setAway(!reading.current.isFollowing && held.getDistanceFromEnd() > BUTTON_FROM);
      keepEnd();
    },
  });
  const isPlaced = usePlace(chatId, list, messages, isLoadingOlder);
  useReadingPlace(chatId, list, isPlaced, reading);
  useFoundWords(chatId, list, isPlaced, messages);

  const first = list.range?.startIndex ?? messages.length;
  const wantsOlder = isPlaced && hasOlder && first < OLDER_FROM;
  useEffect(() => {
    if (wantsOlder && !isLoadingOlder) void chats.loadOlder(chatId);
  }, [wantsOlder, isLoadingOlder, chatId]);

  const goAlong = () => {
    // What is selected would hold it.
    if (selected) unselect();
    list.scrollToEnd();
  };
  const toEnd = ({ currentTarget }: MouseEvent<HTMLElement>) => {
    goAlong();
    // The button goes away, and would take the focus along. Who has pressed it with the mouse writes on by then.
    if (currentTarget === document.activeElement) scroller.current?.focus({ preventScroll: true });
  };
  useOwnMessage(messages, goAlong);
  useSteadyAim(list, aim, reading);
  useSteadySelection(list, selected !== null, reading);

  return (
    <div className="Transcript">
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it is scrolled by keyboard. */}
      <section ref={scroller} className="Transcript-scroller" aria-label={t.messages} tabIndex={0} {...keepFocused}>
        <div ref={list.containerRef} className="Transcript-list" data-placed={isPlaced || undefined}>
          {isLoadingOlder && (
            <div className="Transcript-older">
              <Spinner />
            </div>
          )}
          {list.getVirtualItems().map(({ key, index }) => {
            const message = messages[index]!;
            return (
              <div key={key} data-index={index} ref={list.measureElement} className="Transcript-row">
                <LivingRow rows={living} id={String(key)}>
                  <ErrorBoundary scope="message" about={message} instead={<PlainMessage message={message} />}>
                    {message.role === 'user' ? (
                      <Question message={message} />
                    ) : (
                      <Reply chatId={chatId} message={message} isLast={index === messages.length - 1} />
                    )}
                  </ErrorBoundary>
                </LivingRow>
              </div>
            );
          })}
        </div>
      </section>
      {isAway && isPlaced && (
        <div className="Transcript-toEnd">
          <IconButton icon={ArrowDownIcon} label={t.toEnd} side="top" onClick={toEnd} />
        </div>
      )}
    </div>
  );
}

/** So many messages on both sides of those in sight are copied with the whole chat: a thousand would hold up the window. */
const COPIED_FURTHER = 150;

/** The rows in sight, and those that live on elsewhere. */
function withLiving(range: Range, living: readonly string[], selected: Selected, messages: readonly ChatMessage[]) {
  const inSight = defaultRangeExtractor(range);
  const placeOf = (key: string) => messages.findLastIndex(({ id }) => id === key);
  const further = living.map(placeOf);
  // A selection that ends beside the messages takes along all that lies between.
  const by = selected?.every(key => key === null) ? COPIED_FURTHER : 0;
  const beside = [Math.max(0, inSight[0]! - by), Math.min(messages.length - 1, inSight.at(-1)! + by)];
  const ends = selected?.flatMap(key => (key === null ? beside : placeOf(key))) ?? [];
  if (!ends.includes(-1)) for (let at = Math.min(...ends); at <= Math.max(...ends); at++) further.push(at);
  const all = new Set([...inSight, ...further.filter(at => at >= 0)]);
  return all.size > inSight.length ? [...all].sort((a, b) => a - b) : inSight;
}

/** The messages in which a selection begins and ends: null where that is beside them. */
type Selected = readonly (string | null)[] | null;

/** What is selected can be copied whole, also where some of it is out of sight. To select all means the chat, not the page. */
function useSelectedRows(scroller: RefObject<HTMLElement | null>, messages: readonly ChatMessage[]): Selected {
  const [selected, setSelected] = useState<Selected>(null);
  const latest = useRef(messages);
  latest.current = messages;
  useEffect(() => {
    const keyOf = (node: Node | null) => {
      const element = node instanceof Element ? node : node?.parentElement;
      const row = element?.closest<HTMLElement>('.Transcript-row');
      return (row && latest.current[Number(row.dataset['index'])]?.id) ?? null;
    };
    const note = () => {
      const range = chosenText();
      const ends = range?.intersectsNode(scroller.current!)
        ? [keyOf(range.startContainer), keyOf(range.endContainer)]
        : null;
      setSelected(known => (String(known) === String(ends) ? known : ends));
    };
    const onSelect = (event: Event) => {
      // There begins what selects the whole page.
      const at = [document.activeElement, getSelection()?.anchorNode?.parentElement];
      if (event.target !== document.body || at.some(one => one?.closest(`.Pane, ${OVER}`))) return;
      event.preventDefault();
      getSelection()?.selectAllChildren(scroller.current!);
      // It may be copied by the next key.
      flushSync(note);
    };
    document.addEventListener('selectionchange', note);
    document.addEventListener('selectstart', onSelect);
    return () => {
      document.removeEventListener('selectionchange', note);
      document.removeEventListener('selectstart', onSelect);
    };
  }, [scroller]);
  return selected;
}

/** Who scrolls away from what they were using goes on there with the next key. */
function useFocusedRow(living: LivingRows, messages: readonly ChatMessage[]) {
  const release = useRef(() => {});
  return {
    onFocus({ target }: FocusEvent<HTMLElement>) {
      release.current();
      const row = target.closest<HTMLElement>('.Transcript-row');
      const message = row && messages[Number(row.dataset['index'])];
      release.current = message ? living.hold(message.id) : () => {};
    },
    onBlur({ target }: FocusEvent<HTMLElement>) {
      // Who only goes to another window comes back to it.
      if (document.activeElement !== target) release.current();
    },
  };
}

/** What was typed has changed the composer's height by then. */
const TYPED_WITHIN_MS = 200;

/**
 * A composer that grows takes its room from above. What stands over it stays in sight for who writes or reads at the end;
 * whoever reads further up isn't moved by a question that comes or goes. Gives what looks after a change of the messages:
 * where they and the composer grow at once, the list may take its end for left.
 */
function useSteadyEnd(scroller: RefObject<HTMLDivElement | null>, isHeld: boolean, reading: Reading): () => void {
  const look = useRef(0);
  const held = useRef(isHeld);
  held.current = isHeld;
  const keepEnd = useCallback(() => {
    // By then it is known whether the person has scrolled.
    look.current ||= requestAnimationFrame(() => {
      look.current = 0;
      const { current: view } = scroller;
      if (!view || held.current || !reading.current.isFollowing) return;
      if (view.scrollHeight - view.clientHeight - view.scrollTop > FOLLOWS_WITHIN) view.scrollTop = view.scrollHeight;
    });
  }, [scroller, reading]);
  useEffect(() => () => cancelAnimationFrame(look.current), []);
  useEffect(() => {
    const element = scroller.current;
    if (!element || isHeld) return;
    const distance = () => element.scrollHeight - element.clientHeight - element.scrollTop;
    let known = { distance: distance(), height: element.clientHeight };
    const note = () => {
      known = { distance: distance(), height: element.clientHeight };
    };
    let typedAt = Number.NEGATIVE_INFINITY;
    const onInput = () => {
      typedAt = performance.now();
    };
    const observer = new ResizeObserver(() => {
      const isTyping = performance.now() - typedAt < TYPED_WITHIN_MS;
      if (element.clientHeight !== known.height) {
        if (reading.current.isFollowing) element.scrollTop = element.scrollHeight;
        else if (isTyping) element.scrollTop += distance() - known.distance;
      }
      note();
    });
    document.addEventListener('input', onInput, { capture: true });
    observer.observe(element);
    element.addEventListener('scroll', note);
    return () => {
      observer.disconnect();
      document.removeEventListener('input', onInput, { capture: true });
      element.removeEventListener('scroll', note);
    };
  }, [scroller, isHeld, reading]);
  return keepEnd;
}

/** What somebody is about to press stays under the pointer, whatever comes above or below it. Then they go along again. */
function useSteadyAim(list: List, aim: Aim | null, reading: Reading) {
  const wasHeld = useRef(false);
  useLayoutEffect(() => {
    const { scrollElement: view } = list;
    if (!aim && wasHeld.current && view && reading.current.isFollowing) view.scrollTop = view.scrollHeight;
    wasHeld.current = aim !== null;
    if (!aim) return;
    const { target, top } = aim;
    list.shouldAdjustScrollPositionOnItemSizeChange = ({ index }) => {
      const row = Number(target.closest<HTMLElement>('.Transcript-row')?.dataset['index']);
      return index < row || (index === row && Math.abs(target.getBoundingClientRect().top - top) > 1);
    };
    return () => {
      list.shouldAdjustScrollPositionOnItemSizeChange = undefined;
    };
  }, [list, aim, reading]);
}

/** Whether a press goes on there: more text may be selected with it. */
function usePressed(place: RefObject<HTMLElement | null>): boolean {
  const [isPressed, setPressed] = useState(false);
  useEffect(() => {
    const element = place.current;
    const begin = ({ button }: PointerEvent) => setPressed(button === 0);
    const end = () => setPressed(false);
    const ends = ['pointerup', 'pointercancel', 'dragend', 'blur'] as const;
    element?.addEventListener('pointerdown', begin);
    for (const name of ends) window.addEventListener(name, end);
    return () => {
      element?.removeEventListener('pointerdown', begin);
      for (const name of ends) window.removeEventListener(name, end);
    };
  }, [place]);
  return isPressed;
}

/** The text stands still while some of it is selected. Whoever it has outgrown by then reads on where they are. */
function useSteadySelection(list: List, isSelected: boolean, reading: Reading) {
  useLayoutEffect(() => {
    if (!isSelected || !reading.current.isFollowing) return;
    reading.current.isFollowing = false;
    return () => {
      reading.current.isFollowing = list.isAtEnd(FOLLOWS_WITHIN);
    };
  }, [list, isSelected, reading]);
}

/** Brings the person's own new message into sight, wherever they were reading. */
function useOwnMessage(messages: readonly ChatMessage[], show: () => void) {
  const last = messages.findLast(({ role }) => role === 'user');
  const known = useRef(last?.id);
  useLayoutEffect(() => {
    if (last && last.id !== known.current && last.conversationSeq === undefined) show();
    known.current = last?.id;
  });
}

/** The place is given up where older messages are refused so often. */
const MOST_ASKED = 3;

/** Opens the chat where it was left, else at its end. True once it stands there. */
function usePlace(chatId: string, list: List, messages: readonly ChatMessage[], isLoadingOlder: boolean): boolean {
  const [isPlaced, setPlaced] = useState(false);
  const asked = useRef({ with: messages, times: 0 });
  const wanted = useRef(places.of(chatId));
  const hasOlder = chats.of(chatId).hasOlder;
  const isEmpty = messages.length === 0;

  useLayoutEffect(() => {
    if (isPlaced || isEmpty) return;
    const place = wanted.current;
    const index = place ? messages.findIndex(({ id }) => id === place.key) : -1;
    if (asked.current.with !== messages) asked.current = { with: messages, times: 0 };
    if (place && index < 0 && hasOlder && (isLoadingOlder || asked.current.times < MOST_ASKED)) {
      if (!isLoadingOlder) asked.current.times++;
      void chats.loadOlder(chatId);
      return;
    }
    const onSettled = () => setPlaced(true);
    if (!place || index < 0) list.scrollToEnd({ onSettled });
    else {
      // It may be called twice: a scroll that is replaced by the next one counts as settled.
      const exactly = () => {
        const [start] = list.getOffsetForIndex(index, 'start') ?? [0];
        list.scrollToOffset(start + place.offset, { onSettled });
      };
      list.scrollToIndex(index, { align: 'start', onSettled: exactly });
    }
  }, [chatId, list, messages, isPlaced, isEmpty, hasOlder, isLoadingOlder]);

  return isPlaced;
}

/** Remembers where the person reads, and whether they go along with the end: both stay in sight when the text wraps anew. */
function useReadingPlace(chatId: string, list: List, isPlaced: boolean, reading: Reading) {
  useEffect(() => {
    const { scrollElement: view } = list;
    if (!isPlaced || !view) return;
    reading.current.isFollowing = list.isAtEnd(FOLLOWS_WITHIN);
    let { scrollTop: top, clientHeight: height, clientWidth: width } = view;
    let movedBy = lineIn(view);
    const note = () => {
      // Also the browser moves text that wraps anew.
      if (view.clientWidth !== width) return;
      // Where a question went, the browser moves the text down by its height: nobody has scrolled.
      const given = Math.max(0, view.clientHeight - height);
      // Text that has just come also puts the end further off: only who scrolls up leaves it.
      if (view.scrollHeight - view.clientHeight - view.scrollTop <= FOLLOWS_WITHIN) reading.current.isFollowing = true;
      else if (view.scrollTop < top - given) reading.current.isFollowing = false;
      ({ scrollTop: top, clientHeight: height } = view);
    };
    let keptAt = Number.NaN;
    const keep = () => {
      const offset = list.scrollOffset ?? 0;
      const item = reading.current.isFollowing ? undefined : list.getVirtualItemForOffset(offset);
      places.set(chatId, item && { key: String(item.key), offset: Math.round(offset - item.start) });
      if (view.scrollTop !== keptAt) movedBy = lineIn(view);
    };
    const onPress = ({ clientX, clientY }: PointerEvent) => {
      movedBy = lineIn(view, clientX, clientY);
    };
    // It hears after the list, which has put all messages in their new places by then.
    const observer = new ResizeObserver(() => {
      if (view.clientWidth === width) return;
      if (reading.current.isFollowing) view.scrollTop = view.scrollHeight;
      else view.scrollTop += movedBy();
      ({ scrollTop: top, clientHeight: height, clientWidth: width } = view);
      keptAt = top;
    });
    observer.observe(view);
    // Before the list hears of it, so that both know the same.
    view.addEventListener('scroll', note, { capture: true });
    view.addEventListener('scrollend', keep);
    view.addEventListener('pointerdown', onPress);
    return () => {
      observer.disconnect();
      view.removeEventListener('scroll', note, { capture: true });
      view.removeEventListener('scrollend', keep);
      view.removeEventListener('pointerdown', onPress);
    };
  }, [chatId, list, isPlaced, reading]);
}

/** Tells how far a line has moved: that at a point, else in the middle of the view. A long message that wraps anew takes it far. */
function lineIn(view: Element, x?: number, y?: number): () => number {
  const { left, top, width, height } = view.getBoundingClientRect();
  const at = document.caretPositionFromPoint(x ?? left + width / 2, y ?? top + height / 2);
  const node = at?.offsetNode;
  const place = () => (node instanceof Element ? node.getBoundingClientRect() : at?.getClientRect())?.top ?? 0;
  const before = place();
  return () => (node && view.contains(node) ? place() - before : 0);
}
