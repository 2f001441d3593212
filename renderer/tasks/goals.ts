/**
 * Goals that are pursued over many runs until they are met. While one goes on it is a line on the field of its chat, and a
 * card whenever it waits for the person. All of this loads with the first goal.
 */
import {
  type ContinuousTask,
  type ContinuousTaskDetail,
  isActiveContinuousTaskStatus,
  readContinuousTaskControlReceipt,
  readContinuousTaskResponse,
  readConversationContinuousTaskItems,
} from '../../core-adapter/tasks/continuousTask.ts';
import type { CONTINUOUS_TASK_CONTROL_ACTIONS } from '../../core-contracts/tasks/continuousTask.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { asSeen } from '../../shared/shownText.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { TasksIcon } from '../design/icons.tsx';
import { newIn } from '../page/answers.ts';
import { LOOK_AGAIN } from '../page/askCodes.ts';
import type { Ask, AskChoice, OngoingWork } from '../page/slots.ts';
import { ask, isRefusal, type Refusal, settled } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { both, labelled } from '../words/joined.ts';
import type { Text } from '../words/useWords.ts';
import { goalWords } from './goalWords.ts';

const GOAL = 'goal';
/** The list of the open chat tells of changes sooner. */
const LOOK_EVERY_MS = 60_000;

type Action = (typeof CONTINUOUS_TASK_CONTROL_ACTIONS)[number];
/** What the person may want whatever has become of the goal since they looked. */
const ANY_TIME: ReadonlySet<Action> = new Set(['stop', 'pause']);
/** How a goal looks once it was done. The others are known by a newer revision. */
const SHOWS: Partial<Record<Action, (task: ContinuousTask) => boolean>> = {
  stop: task => !isActiveContinuousTaskStatus(task.status),
  pause: task => task.status === 'paused',
  resume: task => task.status !== 'paused',
};

export interface GoalsOptions {
  api: Pick<WindowApi, 'core'>;
  asks: { put(ask: Ask): void; drop(id: string): void };
  now: { put(now: OngoingWork): void; drop(id: string): void };
  isVisible(): boolean;
  /** Where an answer in the person's own words is written. */
  AnswerField: NonNullable<Ask['Fields']>;
  clock?: Clock;
}

export const titleOf = ({ goal }: ContinuousTask): string => {
  const [line = ''] = goal.text.trim().split('\n', 1);
  return line.length > 80 ? `${line.slice(0, 80)}…` : line;
};
export const dollars = (microUsd: number, language: string) =>
  (microUsd / 1e6).toLocaleString(language, { style: 'currency', currency: 'USD' });

const WAITS = {
  delay: goalWords.later,
  event: goalWords.waitsForEvent,
  executor_offline: goalWords.waitsForComputer,
  user: goalWords.waitsForYou,
  budget: goalWords.waitsForYou,
} as const;
export function stateOf({ status, waiting, endedReason }: ContinuousTask): Text {
  if (endedReason) return goalWords[endedReason];
  if (status === 'awaiting_criteria_confirmation') return goalWords.waitsForYou;
  if (status === 'paused') return goalWords.paused;
  return waiting ? WAITS[waiting.kind] : goalWords.working;
}

export type Goals = ReturnType<typeof createGoals>;

export function createGoals({ api, asks, now, isVisible, AnswerField, clock = systemClock }: GoalsOptions) {
  const store = createStore<ReadonlyMap<string, ContinuousTaskDetail>>(new Map());
  /** What each card was made of: one that is being read stays as it is. */
  const asked = new Map<string, string>();
  /** The same text said again after a lost answer is the same message. */
  const unsaid = new Map<string, string>();
  let isLooking = false;

  const isGoing = ({ task }: ContinuousTaskDetail) => isActiveContinuousTaskStatus(task.status);

  function take(detail: ContinuousTaskDetail) {
    const { taskId, revision } = detail.task;
    const held = store.get().get(taskId);
    // An answer that was long on its way never takes the goal back.
    if (held && held.task.revision > revision) return;
    store.set(all => new Map(all).set(taskId, detail));
    show(detail.task);
    if (isGoing(detail)) lookSoon();
  }

  async function read(taskId: string): Promise<Refusal | null> {
    const answer = await ask(api.core.continuousTaskGet(taskId));
    if (isRefusal(answer)) return answer;
    const detail = readContinuousTaskResponse(answer.payload, taskId);
    if (!detail) return { success: false, code: 'answer_unreadable' };
    take(detail);
    return null;
  }

  function lookSoon() {
    if (isLooking) return;
    isLooking = true;
    clock.after(LOOK_EVERY_MS, look);
  }
  function look() {
    isLooking = false;
    const going = [...store.get().values()].filter(isGoing);
    if (going.length === 0) return;
    lookSoon();
    if (isVisible()) for (const { task } of going) void read(task.taskId);
  }

  /** Asks for what the person saw; null once it is so. */
  async function control(taskId: string, action: Action, criterionKey?: string): Promise<Refusal | null> {
    if (ANY_TIME.has(action)) await read(taskId);
    const held = store.get().get(taskId);
    if (!held) return { success: false, code: 'continuous_task_gone' };
    const { revision } = held.task;
    const wanted = { action, expectedRevision: revision, idempotencyKey: crypto.randomUUID() };
    const answer = await settled(
      api.core.continuousTaskControl(taskId, { ...wanted, ...(criterionKey && { criterionKey }) }),
      async () => {
        if (await read(taskId)) return null;
        const now = store.get().get(taskId)!.task;
        return SHOWS[action]?.(now) ?? now.revision > revision;
      },
    );
    if (answer === true) return null;
    const receipt = isRefusal(answer) ? null : readContinuousTaskControlReceipt(answer.payload);
    if (receipt) take({ ...held, task: receipt.task });
    const unread = await read(taskId);
    const isOutdated = receipt?.outcome === 'conflict' || (isRefusal(answer) && answer.status === 409);
    if (ANY_TIME.has(action) && isOutdated) {
      const { task: now } = store.get().get(taskId)!;
      if (SHOWS[action]?.(now)) return null;
      // It has changed on the way, and is still to be stopped.
      if (now.revision > revision) return control(taskId, action);
    }
    if (isRefusal(answer)) return answer;
    if (receipt?.outcome === 'refused' || receipt?.outcome === 'conflict') {
      return { success: false, code: `continuous_task_${receipt.outcome}` };
    }
    const isChanged = (store.get().get(taskId)?.task.revision ?? 0) > revision;
    return receipt || isChanged ? null : (unread ?? { success: false, code: 'answer_unreadable' });
  }

  async function say(taskId: string, text: string): Promise<Refusal | null> {
    const key = `${taskId} ${text}`;
    const clientMessageId = unsaid.get(key) ?? crypto.randomUUID();
    unsaid.set(key, clientMessageId);
    const said = () => store.get().get(taskId)?.interjections ?? null;
    const before = said();
    const answer = await settled(api.core.continuousTaskInterject(taskId, { text, clientMessageId }), () =>
      newIn(
        before,
        async () => ((await read(taskId)) ? null : said()),
        one => one.text?.trim() === text.trim(),
      ),
    );
    if (isRefusal(answer)) return answer;
    unsaid.delete(key);
    await read(taskId);
    return null;
  }

  function questionOf(
    task: ContinuousTask,
    made: string,
  ): Pick<Ask, 'question' | 'about' | 'choices' | 'Fields' | 'isInWords'> | null {
    const { taskId, status, waiting, criteria } = task;
    /** Another question may stand there by now, which the person has not read. */
    const isOther = () => asked.get(taskId) !== made;
    const other = { success: false as const, code: LOOK_AGAIN };
    const does = (action: Action, criterionKey?: string) => async () =>
      isOther() && !ANY_TIME.has(action) ? other : control(taskId, action, criterionKey);
    async function answer(words: string) {
      // What was said before, and nobody knows whether it arrived, is only said again.
      const isSaidAgain = unsaid.has(`${taskId} ${words}`);
      // Answered elsewhere meanwhile, it would be one more wish.
      if (!isSaidAgain) await read(taskId);
      return isOther() && !isSaidAgain ? other : say(taskId, words);
    }
    if (status === 'awaiting_criteria_confirmation') {
      return {
        question: goalWords.startIt,
        about: both(language =>
          labelled(goalWords.doneWhen[language], criteria.items.map(one => one.text).join(' · '), language),
        ),
        choices: [
          { verb: goalWords.begin, kind: 'primary', run: does('confirm_criteria') },
          { verb: goalWords.notThis, run: does('stop') },
        ],
      };
    }
    if (waiting?.kind === 'budget') {
      const { quoteMicroUsd } = waiting;
      return {
        question: goalWords.budgetUsed,
        about:
          quoteMicroUsd === null
            ? titleOf(task)
            : both(language => `${titleOf(task)} · ${goalWords.about[language](dollars(quoteMicroUsd, language))}`),
        choices: [
          { verb: goalWords.goOn, kind: 'primary', run: does('extend_budget') },
          { verb: goalWords.endHere, kind: 'danger', run: does('decline_budget') },
        ],
      };
    }
    if (waiting?.kind !== 'user') return null;
    const { question, choices } = waiting;
    const byHand = criteria.items.filter(one => one.checkKind === 'manual' && one.status !== 'met');
    const answers: AskChoice[] = choices.map(choice => ({ verb: choice, run: () => answer(asSeen(choice)) }));
    const judged: AskChoice[] = byHand.map(({ key, text }) => ({
      verb: both(language => goalWords.isMet[language](text)),
      run: does('mark_manual_met', key),
    }));
    return {
      question: question ?? goalWords.waits,
      about: titleOf(task),
      choices: answers.length > 0 ? answers : judged,
      Fields: AnswerField,
      isInWords: true,
    };
  }

  function show(task: ContinuousTask) {
    const { taskId, conversationId: chat, criteria, waiting, status } = task;
    const id = `goal:${taskId}`;
    const view = [GOAL, { taskId, title: titleOf(task) }] as const;
    const made = JSON.stringify([status, waiting, criteria.items.map(one => [one.text, one.status])]);
    const question = questionOf(task, made);
    if (question) {
      now.drop(id);
      if (asked.get(taskId) === made) return;
      asked.set(taskId, made);
      const since = Date.parse(waiting?.since ?? task.updatedAt);
      return asks.put({ id, of: made, chat, since, view, icon: TasksIcon, ...question });
    }
    if (asked.delete(taskId)) asks.drop(id);
    if (!isActiveContinuousTaskStatus(status)) return now.drop(id);
    const met = criteria.items.filter(one => one.status === 'met').length;
    const state = stateOf(task);
    const isWorking = state === goalWords.working;
    const words =
      isWorking || typeof state === 'string' ? titleOf(task) : both(said => `${titleOf(task)} · ${state[said]}`);
    now.put({ id, chat, icon: TasksIcon, words, view, progress: [met, criteria.items.length] });
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    read,
    control,
    say,
    /** What Core lists of a chat. */
    listed(items: readonly unknown[]) {
      for (const { taskId, revision, continuousStatus } of readConversationContinuousTaskItems(items) ?? []) {
        const held = store.get().get(taskId);
        if (held ? revision > held.task.revision : isActiveContinuousTaskStatus(continuousStatus)) void read(taskId);
      }
    },
  };
}
