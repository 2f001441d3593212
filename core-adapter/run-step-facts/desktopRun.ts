/** A desktop run as the window shows it, folded from its facts. */

import { stepRows } from '../fact-forms/stepRows.ts';
import {
  type AssistantDesktopStepSummary,
  type AssistantRunDesktopPlanView,
  type AssistantRunDesktopStepView,
  readAssistantRunDesktopStep,
} from './desktopRouteFacts.ts';

export interface AssistantDesktopStepGroup {
  ordinals: number[];
  leaderOrdinal: number;
  typeOrdinal: number;
  label: string | null;
}

/** Steps that clear a field, and the typing that fills it: the window shows them as one action. */
export function assistantDesktopStepGroups(steps: readonly AssistantDesktopStepSummary[]): AssistantDesktopStepGroup[] {
  const groups: AssistantDesktopStepGroup[] = [];
  let run: AssistantDesktopStepSummary[] = [];
  for (const step of steps.toSorted((a, b) => a.ordinal - b.ordinal)) {
    const [leader] = run;
    const follows = !leader || (step.ordinal === run.at(-1)!.ordinal + 1 && step.stage === leader.stage);
    if (step.coreInserted && (step.capability === 'desktop.key' || step.capability === 'desktop.click')) {
      run = follows ? [...run, step] : [step];
      continue;
    }
    if (leader && follows && step.capability === 'desktop.type' && !step.coreInserted) {
      groups.push({
        ordinals: [...run, step].map(({ ordinal }) => ordinal),
        leaderOrdinal: leader.ordinal,
        typeOrdinal: step.ordinal,
        label: leader.label,
      });
    }
    run = [];
  }
  return groups;
}

export interface AssistantRunDesktopStepState {
  key: string;
  summary: AssistantDesktopStepSummary;
  /** What was last reported of the step; null while it is only planned. */
  latest: AssistantRunDesktopStepView | null;
}

export interface AssistantRunDesktopSummary {
  plan: AssistantRunDesktopPlanView | null;
  steps: AssistantRunDesktopStepState[];
  groups: AssistantDesktopStepGroup[];
}

/** A run numbers its steps through all stages. */
export const assistantDesktopStepKey = ({ ordinal }: { ordinal: number }): string => `desktop.step:${ordinal}`;

/**
 * The latest facts count. What describes the run or a step stays when a later fact does not repeat it; a confirmation
 * or a hand-over does not, for it was answered or lapsed.
 */
export function summarizeAssistantRunDesktop(
  events: readonly unknown[],
  { runId }: { runId?: string | null | undefined } = {},
): AssistantRunDesktopSummary | null {
  let plan = null as AssistantRunDesktopPlanView | null;
  const steps = new Map<number, AssistantRunDesktopStepState>();
  for (const { view } of stepRows(events, { runId, read: readAssistantRunDesktopStep })) {
    if (view.stepId === 'desktop.plan') {
      plan = {
        ...view,
        mode: view.mode ?? plan?.mode ?? null,
        browser: view.browser ?? plan?.browser ?? null,
        loopRounds: view.loopRounds ?? plan?.loopRounds ?? null,
      };
      for (const summary of view.steps) {
        const latest = steps.get(summary.ordinal)?.latest ?? null;
        steps.set(summary.ordinal, { key: assistantDesktopStepKey(summary), summary, latest });
      }
      continue;
    }
    const before = steps.get(view.step.ordinal)?.latest;
    steps.set(view.step.ordinal, {
      key: assistantDesktopStepKey(view.step),
      summary: view.step,
      latest: {
        ...view,
        displayTitle: view.displayTitle ?? before?.displayTitle ?? null,
        command: view.command ?? before?.command ?? null,
        attachments: view.attachments.length > 0 ? view.attachments : (before?.attachments ?? []),
      },
    });
  }
  if (!plan && steps.size === 0) return null;
  const inOrder = [...steps.values()].sort((a, b) => a.summary.ordinal - b.summary.ordinal);
  return { plan, steps: inOrder, groups: assistantDesktopStepGroups(inOrder.map(({ summary }) => summary)) };
}
