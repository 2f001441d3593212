/** Runs of this computer that can't go on without the person: what they ask stands on the message field of their chat. */
import {
  type AgentRunClarification,
  localRunnerClarificationBody,
} from '../../../core-contracts/runner/runs/clarification.ts';
import { isOpenRun, type LocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import { asSeen } from '../../../shared/shownText.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { operationAnswer } from '../../page/operation.ts';
import type { Ask, AskChoice } from '../../page/slots.ts';
import type { RunChats } from '../../runner/approvals/runChats.ts';
import { ask, isRefusal, type Refusal, settled } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { both } from '../../words/joined.ts';
import type { Text } from '../../words/useWords.ts';
import type { LocalRuns } from './localRuns.ts';
import { pausedWords } from './pausedWords.ts';
import { decisionOf, dollars, isSamePrice, type RunDecision, tellCore } from './runDecision.ts';

export interface PausedAsksOptions {
  api: Pick<WindowApi, 'core' | 'localRunner'>;
  runs: Pick<LocalRuns, 'get' | 'subscribe' | 'load'>;
  chats: Pick<RunChats, 'chatOf' | 'onLearned'>;
  asks: { put(ask: Ask): void; drop(id: string): void };
  say(text: Text): string;
  /** Where the answer is typed. */
  Fields: NonNullable<Ask['Fields']>;
}

const askId = (runId: string) => `paused-run:${runId}`;
/** The Runner asks for these by itself, and the next message answers the last one. */
const ASKED_ELSEWHERE: ReadonlySet<string | null> = new Set(['approval_required', 'user_input']);

type Card = Pick<Ask, 'question' | 'about' | 'choices' | 'Fields' | 'isWhole' | 'isInWords' | 'topic'>;
interface Shown {
  /** What the card asks: it stays as it is while that is the same. */
  made: string;
  chat: string | null;
  /** Decided, while the run still has to hear of it. */
  isSettled: boolean;
}

export function createPausedAsks({ api, runs, chats, asks, say, Fields }: PausedAsksOptions) {
  const { core, localRunner } = api;
  /** What the person is typing, by the id of its card. */
  const typed = createStore<{ byId: ReadonlyMap<string, string> }>({ byId: new Map() });
  const shown = new Map<string, Shown>();

  function drop(runId: string) {
    shown.delete(runId);
    asks.drop(askId(runId));
    typed.set(({ byId }) => ({ byId: new Map([...byId].filter(([id]) => id !== askId(runId))) }));
  }

  /** A card that was refused stays: whether the run still waits, the list says. */
  async function answered(runId: string, telling: Promise<Refusal | null>): Promise<Refusal | null> {
    const told = await settled(
      telling.then(refusal => refusal ?? true),
      () => shows(runId, ({ state }) => state !== 'paused'),
    );
    const refusal = isRefusal(told) ? told : null;
    const held = shown.get(runId);
    if (refusal) void runs.load();
    else if (held) {
      held.isSettled = true;
      asks.drop(askId(runId));
    }
    return refusal;
  }

  /** Core passes an answer on, so that it may be a moment until the run shows it. */
  async function shows(runId: string, isIt: (run: LocalAgentRun) => boolean): Promise<true | null> {
    const now = await operationAnswer(localRunner.getAgentRun(runId));
    return now && !isRefusal(now) && isIt(now) ? true : null;
  }

  const stop = (runId: string): AskChoice => ({
    verb: pausedWords.stop,
    kind: 'danger',
    async run() {
      const answer = await settled(operationAnswer(localRunner.cancelAgentRun(runId)), () =>
        shows(runId, run => !isOpenRun(run)),
      );
      void runs.load();
      return isRefusal(answer) ? answer : null;
    },
  });

  function questionCard(runId: string, { stepKey, question, choices }: AgentRunClarification): Card {
    async function answer(words: string): Promise<Refusal | null> {
      const body = localRunnerClarificationBody(stepKey, words);
      if (!body) return { success: false, error: say(words.trim() === '' ? pausedWords.isEmpty : pausedWords.isLong) };
      return answered(runId, tellCore(core, 'clarification', runId, body));
    }
    const asked = question ?? pausedWords.hasQuestion;
    if (choices.length > 0) {
      return {
        question: asked,
        isWhole: true,
        choices: choices.map(verb => ({ verb, run: () => answer(asSeen(verb)) })),
      };
    }
    const send = () => answer(typed.get().byId.get(askId(runId)) ?? '');
    return {
      question: asked,
      Fields,
      isInWords: true,
      choices: [{ verb: pausedWords.send, kind: 'primary', run: send }],
    };
  }

  function decisionCard(runId: string, asked: RunDecision): Card {
    const { decision, price, isInterrupted } = asked;
    async function decide(): Promise<Refusal | null> {
      // Only what the card says is agreed to.
      const now = await decisionAt(runId);
      if (isRefusal(now)) return now;
      if (isSamePrice(now.decision, asked)) return answered(runId, tellCore(core, 'decision', runId, { decision }));
      void runs.load();
      return { success: false, error: say(pausedWords.changed) };
    }
    const goOn = price
      ? both(language => pausedWords.allowMore[language](dollars(price.increaseMicroUsd, language)))
      : pausedWords.goOn;
    return {
      question: price ? pausedWords.budgetUsed : isInterrupted ? pausedWords.interrupted : pausedWords.stalled,
      ...(price && {
        about: both(language => {
          const { spentMicroUsd: spent, nextLimitMicroUsd: next } = price;
          return pausedWords.price[language](spent === null ? null : dollars(spent, language), dollars(next, language));
        }),
      }),
      isWhole: true,
      // Core may report the same pause as one of a long task.
      ...(price && { topic: 'budget' as const }),
      choices: [{ verb: goOn, kind: 'primary', run: decide }, stop(runId)],
    };
  }

  async function decisionAt(runId: string): Promise<{ decision: RunDecision | null } | Refusal> {
    const status = await ask(operationAnswer(localRunner.deviceRunStatus(runId)));
    return isRefusal(status) ? status : { decision: status && decisionOf(status) };
  }

  async function cardOf({ runId, pauseReason }: LocalAgentRun): Promise<{ made: string; card: Card } | null> {
    if (pauseReason === 'clarification_required') {
      const run = await ask(operationAnswer(localRunner.getAgentRun(runId)));
      const question = run && !isRefusal(run) ? run.clarification : null;
      return question && { made: JSON.stringify(question), card: questionCard(runId, question) };
    }
    const told = await decisionAt(runId);
    const decision = isRefusal(told) ? null : told.decision;
    return decision && { made: JSON.stringify(decision), card: decisionCard(runId, decision) };
  }

  async function look(run: LocalAgentRun) {
    const { runId, updatedAt } = run;
    const [found, chat] = await Promise.all([cardOf(run), chats.chatOf(run)]);
    if (!found || !waiting().some(one => one.runId === runId)) return;
    const held = shown.get(runId);
    // A card that is being read stays as it is, and one that was answered does not come back.
    if (held?.made === found.made && (held.isSettled || held.chat === chat)) return;
    shown.set(runId, { made: found.made, chat, isSettled: false });
    asks.put({ id: askId(runId), of: found.made, chat, since: updatedAt, view: ['output', { runId }], ...found.card });
  }

  const waiting = () =>
    runs.get().runs.filter(({ state, pauseReason }) => state === 'paused' && !ASKED_ELSEWHERE.has(pauseReason));

  function follow() {
    const open = waiting();
    for (const runId of shown.keys()) if (!open.some(one => one.runId === runId)) drop(runId);
    for (const run of open) void look(run);
  }

  return {
    typed: { get: typed.get, subscribe: typed.subscribe },
    type: (id: string, text: string) => typed.set(({ byId }) => ({ byId: new Map([...byId, [id, text]]) })),
    start(): () => void {
      const stops = [
        runs.subscribe(follow),
        // It may ask the very same again.
        localRunner.onAgent(({ runId, kind }) => void (runId && kind === 'agent.run.started' && drop(runId))),
        chats.onLearned(runId => void (waiting().some(one => one.runId === runId) && follow())),
      ];
      return () => {
        for (const end of stops) end();
      };
    },
  };
}
