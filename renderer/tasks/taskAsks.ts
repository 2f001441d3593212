/** What long tasks ask: each question stands on the message field of its chat, and goes when it is decided anywhere. */
import type { AgentTaskPendingConfirmation } from '../../core-adapter/tasks/pendingConfirmation.ts';
import {
  type ApprovalReviewV1,
  approvalReviewRunCommand,
} from '../../core-contracts/approvals/approvalReviewContract.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { ConfirmationDecision } from '../../window-contract/requests/agentTasks.ts';
import { ChatIcon, TasksIcon } from '../design/icons.tsx';
import { doneOnce, isGone, mayCome } from '../page/answers.ts';
import { reviewOf } from '../page/approvalReview.ts';
import { LOOK_AGAIN } from '../page/askCodes.ts';
import type { Ask } from '../page/slots.ts';
import { ask, isRefusal, type Refusal, settled } from '../state/bridge.ts';
import type { Text } from '../words/useWords.ts';
import { isEnded, type ListedTask } from './taskList.ts';
import { tasksWords } from './tasksWords.ts';
import { taskWords } from './taskWords.ts';

export interface TaskAsksOptions {
  api: Pick<WindowApi, 'agentTasks' | 'core'>;
  asks: { put(ask: Ask): void; drop(id: string): void };
  /** Reads the list again; null when that brought nothing. */
  again(): Promise<readonly ListedTask[] | null>;
}

const MORE_CREDITS = 50;
const figures = ([spent, limit]: readonly [number, number]) => [String(spent), String(limit)] as const;

const { useTool, changedFile } = taskWords;
function questionOf(pending: AgentTaskPendingConfirmation): Text {
  if (pending.kind === 'cross_chat_send') return sendTo(pending.summary);
  if (pending.kind === 'mcp_call') {
    const { mcpTool, endpointName } = pending;
    return { zh: useTool.zh(mcpTool, endpointName), en: useTool.en(mcpTool, endpointName) };
  }
  if (pending.kind === 'reconcile_diverged') {
    return { zh: changedFile.zh(pending.path), en: changedFile.en(pending.path) };
  }
  return pending.summary;
}
export const sendTo = (title: string) => ({ zh: taskWords.sendTo.zh(title), en: taskWords.sendTo.en(title) });
export function choicesOf(
  mayAllow: boolean,
  mayRemember: boolean,
  decide: (decision: ConfirmationDecision) => Promise<Refusal | null>,
): Ask['choices'] {
  const allow = { verb: taskWords.allow, kind: 'primary' as const, run: () => decide({ decision: 'approve' }) };
  const always = {
    verb: taskWords.allowChat,
    rule: '',
    run: () => decide({ decision: 'approve', rememberTarget: true }),
  };
  return [
    ...(mayAllow ? [allow, ...(mayRemember ? [always] : [])] : []),
    { verb: taskWords.refuse, run: () => decide({ decision: 'reject' }) },
  ];
}

export function createTaskAsks({ api, asks, again }: TaskAsksOptions) {
  const { agentTasks, core } = api;
  /** The id of each card, and what it was made of. */
  const shown = new Map<string, string>();
  /** Of cards whose question had to be looked up: the call that they ask about. */
  const lookedUp = new Map<string, string>();

  const told = async (answer: unknown): Promise<Refusal | null> => {
    if (!isRefusal(answer)) {
      void again();
      return null;
    }
    // The person has said no in the system's box, or somebody decided before.
    if (answer.status === 409 || answer.status === 404) await again();
    return answer;
  };

  function budgetAsk(task: ListedTask, least = MORE_CREDITS): Pick<Ask, 'question' | 'about' | 'choices'> {
    const { conversationId: chat, runId, budget, remainingExtensionCredits: left } = task;
    // Core may leave less than that, or nothing.
    const credits = Math.min(least, Math.floor(left ?? least));
    // While it still stands there nobody can tell: credits are never given twice on a guess.
    const goesOn = () => mayCome(isGone(again, one => one.runId === runId && one.group === 'budget_paused'));
    const isStopped = () => mayCome(isGone(again, one => one.runId === runId && !isEnded(one)));
    async function extend() {
      const wish = ['credits', runId, budget?.limitCredits];
      const answer = await doneOnce(wish, () => agentTasks.extendBudget(chat, runId, credits), goesOn);
      if (answer === true) return told(answer);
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
          run: async () => told(await settled(agentTasks.cancelTask(chat, runId), isStopped)),
        },
      ],
    };
  }

  /** What would be run is told from what Core would really run, never from a summary of it. */
  function commandAbout(review: ApprovalReviewV1 | null): Pick<Ask, 'question' | 'about'> | null {
    const run = review && approvalReviewRunCommand(review);
    if (!run?.command) return null;
    const { command, cwdScope: folder } = run;
    if (folder === null) return { question: review!.actionLabel, about: command };
    const { zh, en } = taskWords.inFolder;
    return { question: review!.actionLabel, about: { zh: zh(command, folder), en: en(command, folder) } };
  }

  function stepAsk(
    taskId: string,
    pending: AgentTaskPendingConfirmation,
    review: Promise<ApprovalReviewV1 | null>,
  ): Pick<Ask, 'question' | 'about' | 'choices'> {
    const { toolCallId, actions } = pending;
    let isRead = false;
    void review.then(() => {
      isRead = true;
    });
    const decide = async (decision: ConfirmationDecision) => {
      const wasRead = isRead;
      const read = decision.decision === 'approve' ? await review : null;
      // Only a summary stood there: the command itself has come since.
      if (!wasRead && commandAbout(read)) return { success: false as const, code: LOOK_AGAIN };
      const seen = read?.binding.bindingDigest;
      const request = agentTasks.confirm(taskId, toolCallId, { ...decision, ...(seen && { reviewDigest: seen }) });
      const isDecided = async () => {
        const now = await agentTasks.lookupTask(taskId);
        return 'pendingConfirmation' in now ? now.pendingConfirmation?.toolCallId !== toolCallId : null;
      };
      return told(await settled(request, isDecided));
    };
    const isSend = pending.kind === 'cross_chat_send';
    const preview = isSend ? pending.preview : 'impact' in pending ? pending.impact : null;
    return {
      question: questionOf(pending),
      ...(preview && { about: preview }),
      choices: choicesOf(actions.includes('approve'), isSend && pending.rememberable, decide),
    };
  }

  function put(task: ListedTask, least?: number) {
    const { taskId, conversationId, updatedAt, pendingConfirmation: pending, group, budget } = task;
    const id = `task:${taskId}`;
    // The next step of the task may ask the very same of something else.
    const of = group === 'budget_paused' ? `budget ${budget?.limitCredits}` : pending?.toolCallId;
    const icon = pending?.kind === 'cross_chat_send' ? ChatIcon : TasksIcon;
    const place = { id, icon, chat: conversationId, since: Date.parse(updatedAt ?? '') || 0, ...(of && { of }) };
    if (group === 'budget_paused')
      return asks.put({ ...place, ...budgetAsk(task, least), isWhole: true, topic: 'budget' });
    // What it asks is told in its chat alone.
    if (!pending) return asks.put({ ...place, question: taskWords.needsYou, choices: [] });
    const review = reviewOf(core, { kind: 'agent_tool_call', id: pending.toolCallId });
    const card = { ...place, ...stepAsk(taskId, pending, review), isWhole: true };
    asks.put(card);
    const made = shown.get(id);
    void review.then(read => {
      const command = commandAbout(read);
      if (command && shown.get(id) === made) asks.put({ ...card, ...command });
    });
  }

  /** Core's list doesn't carry every kind of question; the task itself does. */
  async function lookUp(task: ListedTask) {
    const id = `task:${task.taskId}`;
    const made = shown.get(id);
    const answer = await ask(agentTasks.lookupTask(task.taskId));
    if (shown.get(id) !== made) return;
    const isTold = 'pendingConfirmation' in answer;
    // The next list leads here again.
    if (!isTold) shown.set(id, '');
    const pending = isTold ? answer.pendingConfirmation : null;
    const known = lookedUp.get(id);
    if (known !== undefined && (!pending || pending.toolCallId === known)) return;
    if (pending) lookedUp.set(id, pending.toolCallId);
    put({ ...task, pendingConfirmation: pending });
  }

  return {
    show(tasks: readonly ListedTask[]): void {
      const waiting = tasks.filter(one => one.group === 'budget_paused' || one.group === 'awaiting_confirmation');
      const ids = new Set(waiting.map(one => `task:${one.taskId}`));
      for (const id of shown.keys()) {
        if (ids.has(id)) continue;
        shown.delete(id);
        lookedUp.delete(id);
        asks.drop(id);
      }
      for (const task of waiting) {
        const id = `task:${task.taskId}`;
        const { group, updatedAt, pendingConfirmation: pending } = task;
        const made = group === 'budget_paused' ? 'budget' : (pending?.toolCallId ?? `step ${updatedAt}`);
        // A card that is being read stays as it is.
        if (shown.get(id) === made) continue;
        shown.set(id, made);
        if (made.startsWith('step ')) {
          // Nothing stands there until it is known what it asks.
          void lookUp(task);
          continue;
        }
        lookedUp.delete(id);
        put(task);
      }
    },
  };
}
