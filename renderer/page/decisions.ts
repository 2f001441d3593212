/**
 * How the person's answers to questions fare. They belong to the question and not to a card: whoever looks into another
 * chat meanwhile, or at the list of all that waits, finds the question as it is, and decides nothing twice.
 */
import { type Clock, systemClock } from '../../shared/clock.ts';
import { ask as answered, isUnclear, type Refusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import type { Language } from '../state/settings.ts';
import { commonWords } from '../words/common.ts';
import { frameWords } from '../words/frame.ts';
import { textIn } from '../words/useWords.ts';
import { asks, notices, questionKey } from './asks.ts';
import { saidInWords } from './saidByCore.ts';
import type { Ask } from './slots.ts';

export interface Decision {
  /** The place of the choice that was made; null once another can be made. */
  chosen: number | null;
  /** Why the last one did not count. */
  refusal: Refusal | null;
}
const NONE: Decision = { chosen: null, refusal: null };

/** Longer than a decided question stands. */
const STAYS_MS = 10_000;
/** The person has said no in the system's box, and that counted. */
const OWN_NO: ReadonlySet<string | undefined> = new Set([
  'native_dialog_cancelled',
  'approval_native_dialog_cancelled',
]);

export interface DecisionsOptions {
  asks: Pick<typeof asks, 'get' | 'subscribe'>;
  notices: Pick<typeof notices, 'get' | 'put' | 'drop'>;
  clock: Clock;
}

export function createDecisions({ asks, notices, clock }: DecisionsOptions) {
  const store = createStore<{ byQuestion: ReadonlyMap<string, Decision> }>({ byQuestion: new Map() });
  const set = (key: string, decision: Decision | null) =>
    store.set(({ byQuestion }) => {
      const next = new Map(byQuestion);
      if (decision) next.set(key, decision);
      else next.delete(key);
      return { byQuestion: next };
    });
  const isAsked = (key: string) => [...asks.get().list, ...notices.get().list].some(one => questionKey(one) === key);

  /** The question went while the answer was on its way, and the answer did not count: nobody is to believe that it did. */
  function tellUncounted(ask: Ask, refusal: Refusal) {
    const id = `uncounted:${questionKey(ask)}`;
    const inBoth = (language: Language) =>
      `${textIn(ask.question, language)}\n${saidInWords(refusal, language) ?? frameWords.noLongerAsked[language]}`;
    const close = async () => {
      notices.drop(id);
      return null;
    };
    notices.put({
      id,
      chat: ask.chat,
      since: clock.now(),
      question: frameWords.notCounted,
      about: { zh: inBoth('zh'), en: inBoth('en') },
      choices: [{ verb: commonWords.close, run: close }],
    });
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    of: (ask: Ask): Decision => store.get().byQuestion.get(questionKey(ask)) ?? NONE,
    /** Whether it was taken. */
    async choose(ask: Ask, at: number): Promise<boolean> {
      const key = questionKey(ask);
      const choice = ask.choices[at];
      if (!choice || (store.get().byQuestion.get(key) ?? NONE).chosen !== null) return false;
      const mine: Decision = { chosen: at, refusal: null };
      set(key, mine);
      const refusal = await answered(choice.run());
      if (!refusal) {
        // Who asked takes the question away. Where that doesn't come, it can be decided again.
        clock.after(STAYS_MS, () => store.get().byQuestion.get(key) === mine && set(key, null));
        return true;
      }
      const told: Decision = { chosen: null, refusal };
      set(key, told);
      // That it was decided elsewhere may be heard a moment later, and the card goes before anybody has read why.
      const look = () => {
        const isOver = store.get().byQuestion.get(key) !== told;
        if (!isOver && isAsked(key)) return;
        stop();
        if (isOver) return;
        set(key, null);
        // What can't be told may have been done, and then the question went for it.
        if (!isUnclear(refusal) && !OWN_NO.has(refusal.code)) tellUncounted(ask, refusal);
      };
      const stops = [asks.subscribe(look), clock.after(STAYS_MS, () => stop())];
      const stop = () => {
        for (const end of stops) end();
      };
      look();
      return false;
    },
  };
}
export const decisions = createDecisions({ asks, notices, clock: systemClock });
