import { type MouseEvent, type ReactNode, useRef } from 'react';
import { Button } from '../design/Button.tsx';
import { ChevronDownIcon } from '../design/icons.tsx';
import { ask as answered, api, isUnclear } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { commonWords } from '../words/common.ts';
import { frameWords } from '../words/frame.ts';
import { labelled } from '../words/joined.ts';
import { useLanguage, useText, useWords } from '../words/useWords.ts';
import './AskChoices.css';
import { LOOK_AGAIN } from './askCodes.ts';
import { asks, notices, questionKey } from './asks.ts';
import { decisions } from './decisions.ts';
import { saidInWords } from './saidByCore.ts';
import type { Ask } from './slots.ts';
import { useReady } from './useReady.ts';

/** More than that the system's menu leaves out without a word. The card has the whole rule. */
const ROW_CHARS = 80;
function shortRow(words: string): string {
  const characters = [...words.replace(/\s*\n\s*/g, ' · ')];
  if (characters.length <= ROW_CHARS) return characters.join('');
  return `${characters.slice(0, ROW_CHARS - 30).join('')}…${characters.slice(-29).join('')}`;
}
/** Nobody reads a rule sooner: the press was meant for the button that opened the menu. */
const MENU_READ_AFTER_MS = 250;

export interface AskChoicesProps {
  ask: Ask;
  /** All that is to be known of it stands there. */
  isShown: boolean;
  /** The focus is free again. */
  onDecided?(): void;
  /** Without what allows more than this once: its chat offers that. */
  isBrief?: boolean;
  /** Further buttons. */
  children?: ReactNode;
}

/** The buttons that decide it, wherever it stands. */
export function AskChoices({ ask, isShown, onDecided, isBrief, children }: AskChoicesProps) {
  const t = useWords(frameWords);
  const common = useWords(commonWords);
  const say = useText();
  const language = useLanguage();
  const { question, about = '', choices } = ask;
  const moves = useStore(asks, held => held.moves) + useStore(notices, held => held.moves);
  // What the person reads may change in its place, too.
  const placed = choices.map((choice, at) => Object.assign({ at }, choice));
  const wider = placed.filter(({ rule }) => rule !== undefined);
  const words = [question, about, ...choices.map(({ verb }) => verb)].map(say);
  const isReady = useReady([moves, isShown, ...words].join('\n')) && isShown;
  const { chosen, refusal } = useStore(decisions, () => decisions.of(ask));
  const place = useRef<HTMLDivElement>(null);

  /** The page beside it may lie over any menu of ours. */
  async function allowMore() {
    if (!isReady || chosen !== null) return;
    const openedAt = performance.now();
    const rows = wider.map(({ verb, rule, at }) => ({
      id: String(at),
      label: shortRow(rule ? labelled(say(verb), say(rule), language) : say(verb)),
    }));
    const picked = await answered(api.contextMenu.popup(rows));
    const row = wider.find(({ at }) => String(at) === picked);
    if (!row || performance.now() - openedAt < MENU_READ_AFTER_MS) return;
    // Another question may stand there by now. One that is gone says that the answer did not count.
    const now = asks.get().list.find(({ id }) => id === ask.id);
    if (!now || (questionKey(now) === questionKey(ask) && say(now.question) === say(question))) await decide(row.at);
  }
  const choose = (at: number) => isReady && void decide(at);
  async function decide(at: number) {
    if (!(await decisions.choose(ask, at))) return;
    // It may be gone already, and the focus with it.
    const { activeElement } = document;
    if (activeElement === document.body || place.current?.contains(activeElement)) onDecided?.();
  }
  const guard = {
    'aria-disabled': chosen !== null || !isReady || undefined,
    // It would take the focus, and the next Enter would decide.
    onMouseDown: (event: MouseEvent) => !isReady && event.preventDefault(),
  };
  return (
    <div ref={place} className="AskChoices">
      {refusal && (
        <p role="alert">
          {(isUnclear(refusal) && common.unclear) ||
            (refusal.code === LOOK_AGAIN && t.lookAgain) ||
            (saidInWords(refusal, language) ?? t.notDecided)}
        </p>
      )}
      {placed
        .filter(choice => !wider.includes(choice))
        .map(({ verb, kind, at }) => (
          <Button
            key={at}
            size="small"
            kind={kind ?? 'plain'}
            busy={chosen === at}
            {...guard}
            onClick={() => choose(at)}
          >
            {say(verb)}
          </Button>
        ))}
      {children}
      {wider.length > 0 && !isBrief && (
        <Button
          className="AskChoices-more"
          size="small"
          kind="quiet"
          aria-haspopup="menu"
          busy={wider.some(({ at }) => at === chosen)}
          {...guard}
          onClick={() => void allowMore()}
        >
          {t.allowMore}
          <ChevronDownIcon size={14} />
        </Button>
      )}
    </div>
  );
}
