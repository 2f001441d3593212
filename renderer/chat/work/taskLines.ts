/** Lines for the task of an agent: its steps, what it thought better of, and the checks of the result. */
import { readAssistantRunAgentVerification } from '../../../core-adapter/conversation-facts/progress/runObservations.ts';
import type { RunTimelineStatus } from '../../../core-adapter/conversation-facts/timeline/runTimeline.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import { readAssistantRunAgentTaskPayload } from '../../../core-adapter/run-step-facts/agent-task/agentTaskFacts.ts';
import { summarizeAssistantRunAgentTask } from '../../../core-adapter/run-step-facts/agent-task/agentTaskView.ts';
import { ASSISTANT_RUN_AGENT_VERIFICATION_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import type { AssistantAgentStepLifecycle } from '../../../core-contracts/run-step-facts/agent-task/agentTask.ts';
import { deviceStepText } from '../../../core-contracts/runner/runs/deviceRunTexts.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { type Speech, textDetail, type WorkEntry, workEntry } from '../state/lines.ts';
import { withoutAggregated } from './noteLines.ts';

type Events = readonly AssistantRunEvent[];

const STATUSES: Readonly<Record<AssistantAgentStepLifecycle, RunTimelineStatus>> = {
  running: 'running',
  succeeded: 'done',
  carried: 'done',
  failed: 'failed',
  interrupted: 'cancelled',
};

/** The step waits for the person's leave, and begins anew with it. */
const NEEDS_LEAVE = 'confirmation_required';

function stepKeyOf({ payload }: AssistantRunEvent): unknown {
  const step = own(payload, 'step');
  return isRecord(step) ? own(step, 'stepKey') : undefined;
}

/** What the checks of the result came to last. */
function checksIn({ payload }: AssistantRunEvent) {
  const told = readAssistantRunAgentVerification(payload);
  const { checks = [], localizedTitle, localizedDetail } = told ?? readAssistantRunAgentTaskPayload(payload) ?? {};
  const met = told?.met ?? checks.filter(check => check.met).length;
  return { checks, met, total: told?.total ?? checks.length, localizedTitle, localizedDetail };
}

function checkEntries(events: Events, { t, language }: Speech): WorkEntry[] {
  const event = events.findLast(({ payload }) => own(payload, 'stepId') === ASSISTANT_RUN_AGENT_VERIFICATION_STEP_ID);
  if (!event) return [];
  const { checks, met, total, localizedTitle, localizedDetail } = checksIn(event);
  if (total === 0) return [];
  return [
    workEntry({
      key: 'task.checks',
      kind: 'check',
      status: met < total ? 'failed' : 'done',
      seq: event.seq,
      view: {
        type: 'line',
        icon: 'check',
        title: localizedTitle?.[language] ?? (met < total ? t.goalOpen : t.goalReached),
        about: total > 1 || met < total ? t.checksMet(met, total) : undefined,
        details: [
          ...textDetail(localizedDetail?.[language]),
          ...checks.flatMap(({ command, met: isMet, exitCode, timedOut }) => [
            ...(command ? [{ type: 'code', text: `$ ${command}` } as const] : []),
            ...textDetail(isMet ? null : timedOut ? t.timedOutCommand : exitCode ? t.exitCode(exitCode) : t.notStarted),
          ]),
        ],
      },
    }),
  ];
}

export function taskEntries(runId: string, events: Events, isOver: boolean, speech: Speech): WorkEntry[] {
  const { language, t } = speech;
  const task = summarizeAssistantRunAgentTask(runId, events);
  if (!task) return [];
  const steps = task.steps.map(step => {
    const { stepKey, title, lifecycle, durationMs, failureCode, failureDetail, continuedStretch } = step;
    const first = events.find(event => stepKeyOf(event) === stepKey);
    const startedAtMs = Date.parse(first?.createdAt ?? '');
    const waits = lifecycle === 'interrupted' && failureCode === NEEDS_LEAVE;
    const status = isOver && lifecycle === 'running' ? 'cancelled' : STATUSES[lifecycle];
    return workEntry({
      key: `task:${stepKey}`,
      kind: 'step',
      status: waits && !isOver ? 'waiting' : status,
      seq: first?.seq ?? null,
      startedAtMs,
      endedAtMs: durationMs === null ? null : startedAtMs + durationMs,
      view: {
        type: 'line',
        icon: 'task',
        title,
        about: continuedStretch === undefined ? undefined : t.goesOn(continuedStretch),
        details: textDetail((failureDetail ?? deviceStepText(failureCode))?.[language]),
      },
    });
  });
  const told = withoutAggregated(events);
  const reflections = (task.reflections ?? []).flatMap(({ order, title, detail }) => {
    const event = told.find(({ payload }) => own(payload, 'taskId') === task.taskId && own(payload, 'order') === order);
    if (!event || !title) return [];
    const view = {
      type: 'line',
      icon: 'note',
      title: title[language],
      details: textDetail(detail?.[language]),
    } as const;
    return [workEntry({ key: event.eventId, kind: 'reflection', status: 'done', seq: event.seq, view })];
  });
  const { verification } = task;
  const unproven: WorkEntry[] = verification
    ? [
        workEntry({
          key: 'task.unproven',
          kind: 'check',
          status: 'failed',
          seq: null,
          view: {
            type: 'line',
            icon: 'check',
            title: verification.title?.[language] ?? t.goalOpen,
            details: [verification.detail?.[language], ...verification.gaps].flatMap(textDetail),
          },
        }),
      ]
    : [];
  return [...steps, ...reflections, ...checkEntries(events, speech), ...unproven];
}

/** What happened within a step of a task stands below it. */
export function underTheirSteps(entries: readonly WorkEntry[]): readonly WorkEntry[] {
  let step: string | null = null;
  return entries.map(entry => {
    const { key, kind, view } = entry;
    if (view.type === 'line' && view.icon === 'task') step = key;
    else if (step !== null && view.type === 'line' && kind !== 'check') return { ...entry, parentKey: step };
    return entry;
  });
}
