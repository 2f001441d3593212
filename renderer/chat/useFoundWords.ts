import type { ReactVirtualizer } from '@tanstack/react-virtual';
import { useLayoutEffect, useRef } from 'react';
import { type FoundMessage, foundMessage, wordsPlaces } from '../page/foundWords.ts';
import { useStore } from '../state/createStore.ts';
import type { ChatMessage } from './state/chatState.ts';

/** So far below the top stand the words: what leads to them is in sight, too. */
const FROM_TOP = 160;
const FROM_SIDE = 40;
const NAME = 'found-words';

const SAID = '.Reply > .Markdown, .Question-text > p, .PlainMessage > p';
/** Formulas are found as they were written. */
const NOT_SAID = 'button, .CodeBlock-head, .Unseen, .Formula math';
const IN_LINE = /^(?:A|B|BDI|CODE|DEL|EM|I|KBD|MARK|SMALL|SPAN|STRONG|SUB|SUP|U)$/;

/** Words may be split over several elements, but not over two blocks. */
function rangesIn(place: Element, words: string): Range[] {
  const pieces: { node: Text; from: number }[] = [];
  let text = '';
  const isSaid = (node: Node) =>
    node instanceof Element && node.matches(NOT_SAID) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT;
  const walker = document.createTreeWalker(place, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT, isSaid);
  while (walker.nextNode()) {
    const node = walker.currentNode;
    if (node instanceof Text) {
      pieces.push({ node, from: text.length });
      text += node.data;
    } else if (!IN_LINE.test(node.nodeName)) text += '\n';
  }
  return wordsPlaces(text, words).map(([from, to]) => {
    const range = document.createRange();
    const first = pieces.findLast(piece => piece.from <= from)!;
    const last = pieces.findLast(piece => piece.from < to)!;
    const [begins, ends] = [first, last].map(({ node }) => node.parentElement?.closest('.Formula'));
    if (begins) range.setStartBefore(begins);
    else range.setStart(first.node, from - first.from);
    if (ends) range.setEndAfter(ends);
    else range.setEnd(last.node, Math.min(to - last.from, last.node.length));
    return range;
  });
}

/** Lines of code and tables are wider than the page. */
function showWithin(range: Range) {
  const wide = range.startContainer.parentElement?.closest('pre, .Markdown-table');
  if (!wide) return;
  const [box, words] = [wide.getBoundingClientRect(), range.getBoundingClientRect()];
  if (words.right > box.right || words.left < box.left) wide.scrollLeft += words.left - box.left - FROM_SIDE;
}

/**
 * Marks what the search has found in a message, and brings it into sight. The marks stay until the person writes, searches
 * for something else or leaves the chat.
 */
export function useFoundWords(
  chatId: string,
  list: ReactVirtualizer<HTMLDivElement, HTMLDivElement>,
  isPlaced: boolean,
  messages: readonly ChatMessage[],
) {
  const found = useStore(foundMessage, ({ of }) => (of?.chat === chatId ? of : null));
  const latest = useRef(messages);
  latest.current = messages;
  useLayoutEffect(() => {
    const { scrollElement: view } = list;
    if (isPlaced && found && view) return markFound(view, found, () => latest.current);
  }, [list, isPlaced, found]);
  const leave = () => () => foundMessage.set(held => (held.of?.chat === chatId ? { of: null } : held));
  useLayoutEffect(leave, [chatId]);
}

function markFound(view: HTMLElement, { message, words }: FoundMessage, messages: () => readonly ChatMessage[]) {
  const rowNow = () => {
    const index = messages().findIndex(({ id }) => id === message);
    return view.querySelector(`.Transcript-row[data-index="${index}"]`);
  };
  let row: Element | null = null;
  /** Whoever scrolls or presses there has seen them, and goes on from there. */
  let isLed = true;
  function mark() {
    row = rowNow();
    const said = row?.querySelector(SAID);
    const ranges = said ? rangesIn(said, words) : [];
    CSS.highlights.set(NAME, new Highlight(...ranges));
    const first = ranges[0];
    if (!first || !isLed) return;
    showWithin(first);
    view.scrollTop += first.getBoundingClientRect().top - view.getBoundingClientRect().top - FROM_TOP;
  }
  mark();
  // Some of a message comes a moment later, as the colours of code do, and a row that was out of sight is drawn anew.
  const observer = new MutationObserver(changes => {
    if (!row?.isConnected || changes.some(({ target }) => row?.contains(target))) mark();
  });
  observer.observe(view, { subtree: true, childList: true, characterData: true });
  const stay = () => {
    isLed = false;
  };
  const onInput = ({ target }: Event) => {
    const isSearchCleared = target instanceof HTMLInputElement && target.type === 'search' && target.value === '';
    if (!isSearchCleared) foundMessage.set({ of: null });
  };
  for (const name of ['wheel', 'pointerdown', 'keydown']) view.addEventListener(name, stay, { passive: true });
  document.addEventListener('input', onInput);
  return () => {
    observer.disconnect();
    for (const name of ['wheel', 'pointerdown', 'keydown']) view.removeEventListener(name, stay);
    document.removeEventListener('input', onInput);
    CSS.highlights.delete(NAME);
  };
}
