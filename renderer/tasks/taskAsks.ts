/** What long tasks ask: each question stands on the message field of its chat, and goes when it is decided anywhere. */
import type { WindowApi } from '../../window-contract/api.ts';
import type { ConfirmationDecision } from '../../window-contract/requests/agentTasks.ts';
import { reviewDigestOf } from '../page/reviewDigest.ts';
import type { Ask } from '../page/slots.ts';
import { ask, isRefusal, type Refusal } from '../state/bridge.ts';
import type { ListedTask } from './taskList.ts';
import { tasksWords } from './tasksWords.ts';
import { taskWords } from './taskWords.ts';

export interface TaskAsksOptions {
  api: Pick<WindowApi, 'agentTasks' | 'core'>;
  asks: { put(ask: Ask): void; drop(id: string): void };
  /** Reads the list again. */
  decided(): void;
}

const MORE_CREDITS = 50;
const figures = ([spent, limit]: readonly [number, number]) => [String(spent), String(limit)] as const;

export const sendTo = (title: string) => ({ zh: taskWords.sendTo.zh(title), en: taskWords.sendTo.en(title) });
export function choicesOf(
  mayAllow: boolean,
  mayRemember: boolean,
  decide: (decision: ConfirmationDecision) => Promise<Refusal | null>,
): Ask['choices'] {
  const allow = { verb: taskWords.allow, kind: 'primary' as const, run: () => decide({ decision: 'approve' }) };
  const always = { verb: taskWords.allowChat, run: () => decide({ decision: 'approve', rememberTarget: true }) };
  return [
    ...(mayAllow ? [allow, ...(mayRemember ? [always] : [])] : []),
    { verb: taskWords.refuse, run: () => decide({ decision: 'reject' }) },
  ];
}

export function createTaskAsks({ api, asks, decided }: TaskAsksOptions) {
  const { agentTasks, core } = api;
  /** The id of each card, and what it was made of. */
  const shown = new Map<string, string>();

  const told = (answer: unknown): Refusal | null => {
    if (!isRefusal(answer)) {
      decided();
      return null;
    }
    // The person has said no in the system's box, or somebody decided before.
    if (answer.status === 409 || answer.status === 404) decided();
    return answer;
  };

  function budgetAsk(task: ListedTask, least = MORE_CREDITS): Pick<Ask, 'question' | 'about' | 'choices'> {
    const { conversationId: chat, runId, budget, remainingExtensionCredits: left } = task;
    // Core may leave less than that, or nothing.
    const credits = Math.min(least, Math.floor(left ?? least));
    async function extend() {
      const answer = await ask(agentTasks.extendBudget(chat, runId, credits));
      const wanted = 'minimumExtensionCredits' in answer ? answer.minimumExtensionCredits : undefined;
      if (wanted !== undefined && wanted > credits) put({ ...task, remainingExtensionCredits: null }, wanted);
      return told(answer);
    }
    const spent = budget && budget.limitCredits > 0 && ([budget.spentCredits, budget.limitCredits] as const);
    return {
      question: taskWords.budgetUsed,
      ...(spent && {
        about: { zh: tasksWords.credits.zh(...figures(spent)), en: tasksWords.credits.en(...figures(spent)) },
      }),
      choices: [
        ...(credits > 0
          ? [
              {
                verb: { zh: taskWords.addCredits.zh(credits), en: taskWords.addCredits.en(credits) },
                kind: 'primary' as const,
                run: extend,
              },
            ]
          : []),
        {
          verb: taskWords.stopTask,
          kind: 'danger',
          run: async () => told(await ask(agentTasks.cancelTask(chat, runId))),
        },
      ],
    };
  }

  function stepAsk(
    taskId: string,
    pending: NonNullable<ListedTask['pendingConfirmation']>,
    digest: Promise<string | null>,
  ): Pick<Ask, 'question' | 'about' | 'choices'> {
    const { toolCallId, actions, summary } = pending;
    const decide = async (decision: ConfirmationDecision) => {
      const seen = decision.decision === 'approve' ? await digest : null;
      return told(
        await ask(agentTasks.confirm(taskId, toolCallId, { ...decision, ...(seen && { reviewDigest: seen }) })),
      );
    };
    const isSend = pending.kind === 'cross_chat_send';
    const preview = isSend ? pending.preview : 'impact' in pending ? pending.impact : null;
    return {
      question: isSend ? sendTo(summary) : summary,
      ...(preview && { about: preview }),
      choices: choicesOf(actions.includes('approve'), isSend && pending.rememberable, decide),
    };
  }

  function put(task: ListedTask, least?: number) {
    const { taskId, conversationId, updatedAt, pendingConfirmation: pending, group } = task;
    const card =
      group === 'budget_paused'
        ? { ...budgetAsk(task, least), isWhole: true }
        : pending
          ? {
              ...stepAsk(taskId, pending, reviewDigestOf(core, { kind: 'agent_tool_call', id: pending.toolCallId })),
              isWhole: true,
            }
          : // What it asks is told in its chat alone.
            { question: taskWords.needsYou, choices: [] };
    asks.put({ id: `task:${taskId}`, chat: conversationId, since: Date.parse(updatedAt ?? '') || 0, ...card });
  }

  return {
    show(tasks: readonly ListedTask[]): void {
      const waiting = tasks.filter(one => one.group === 'budget_paused' || one.group === 'awaiting_confirmation');
      const ids = new Set(waiting.map(one => `task:${one.taskId}`));
      for (const id of shown.keys()) {
        if (ids.has(id)) continue;
        shown.delete(id);
        asks.drop(id);
      }
      for (const task of waiting) {
        const id = `task:${task.taskId}`;
        const made = task.group === 'budget_paused' ? 'budget' : (task.pendingConfirmation?.toolCallId ?? 'step');
        // A card that is being read stays as it is.
        if (shown.get(id) === made) continue;
        shown.set(id, made);
        put(task);
      }
    },
    reset: () => shown.clear(),
  };
}
