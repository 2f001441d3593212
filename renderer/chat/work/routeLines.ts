/** Lines for the runs that do more than answer: on the desktop, in a document, in a project. */
import { deviceProjectEditWriteStateText } from '../../../core-adapter/artifacts/deviceProjectEditWriteState.ts';
import type { RunTimelineStatus } from '../../../core-adapter/conversation-facts/timeline/runTimeline.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import { ASSISTANT_DESKTOP_RUN_BROWSER_TEXT as BROWSER } from '../../../core-adapter/run-step-facts/browser/desktopBrowserTexts.ts';
import {
  type AssistantRunDesktopSummary,
  summarizeAssistantRunDesktop,
} from '../../../core-adapter/run-step-facts/desktopRun.ts';
import { summarizeAssistantRunDocument } from '../../../core-adapter/run-step-facts/documentRouteFacts.ts';
import { summarizeAssistantRunProjectEdit } from '../../../core-adapter/run-step-facts/projectEditRun.ts';
import {
  latestAssistantRunProjectUpdate,
  readAssistantRunProjectUpdatePayload,
} from '../../../core-adapter/run-step-facts/projectUpdateFacts.ts';
import { own } from '../../../shared/reading/read.ts';
import { type Line, type Speech, textDetail, type WorkEntry, workEntry } from '../state/lines.ts';
import { desktopProblemOf } from './desktopProblems.ts';

type Events = readonly AssistantRunEvent[];

/** Where the first event of a step stands. */
const seqOf = (events: Events, stepId: string, ordinal?: number) => {
  const isOf = ({ payload }: AssistantRunEvent) => {
    const step = own(payload, 'step') as { ordinal?: unknown } | undefined;
    return own(payload, 'stepId') === stepId && (ordinal === undefined || step?.ordinal === ordinal);
  };
  return events.find(isOf)?.seq ?? null;
};

const STATUSES: Readonly<Record<string, RunTimelineStatus>> = {
  planned: 'pending',
  awaiting_confirmation: 'waiting',
  confirmed: 'pending',
  started: 'running',
  waiting: 'waiting',
  completed: 'done',
  failed: 'failed',
  expired: 'failed',
  rejected: 'cancelled',
  cancelled: 'cancelled',
  skipped: 'skipped',
};
const statusOf = (status: string | null | undefined) => STATUSES[status ?? 'planned'] ?? 'done';

/** Which browser a run on the desktop uses, and why it is that one. */
function browserEntry({ plan }: AssistantRunDesktopSummary, events: Events, { language }: Speech): WorkEntry[] {
  if (!plan?.browser) return [];
  const { plane, preference, inAppUnavailableReason: reason } = plan.browser;
  const why = reason ? BROWSER.inAppUnavailable[reason] : BROWSER.preferences[preference];
  const title = BROWSER.planes[plane][language];
  const view: Line = { type: 'line', icon: 'web', title, about: why[language], details: [] };
  const seq = seqOf(events, 'desktop.plan');
  return [workEntry({ key: 'desktop.browser', kind: 'observe', status: 'done', seq, view })];
}

function desktopEntries(events: Events, isOver: boolean, speech: Speech): WorkEntry[] {
  const { t, language } = speech;
  const summary = summarizeAssistantRunDesktop(events);
  if (!summary) return [];
  // Clearing a field is a part of filling it.
  const parts = new Set(
    summary.groups.flatMap(({ ordinals, typeOrdinal }) => ordinals.filter(one => one !== typeOrdinal)),
  );
  const steps = summary.steps
    .filter(({ summary: { ordinal } }) => !parts.has(ordinal))
    .map(({ key, summary: { ordinal, label }, latest }) => {
      const command = latest?.command;
      const output =
        command && [`$ ${command.command}`, command.stdoutTail, command.stderrTail].filter(Boolean).join('\n');
      return workEntry({
        key,
        kind: 'step',
        status: cutOff(statusOf(latest?.status), isOver),
        // One that has not begun comes after those that have.
        seq: seqOf(events, 'desktop.step', ordinal),
        segment: ordinal,
        view: {
          type: 'line',
          icon: 'desktop',
          title: latest?.displayTitle?.[language] ?? label ?? t.desktopStep,
          details: [
            ...(output ? [{ type: 'code' as const, text: output }] : []),
            ...textDetail(latest?.handover?.instruction[language]),
            ...textDetail(desktopProblemOf(latest?.failureCode, language)),
          ],
        },
      });
    });
  return [...browserEntry(summary, events, speech), ...steps, ...checkedGoal(summary, t)];
}

const LAST = Number.MAX_SAFE_INTEGER;

function checkedGoal({ plan }: AssistantRunDesktopSummary, t: Speech['t']): WorkEntry[] {
  const verification = plan?.outcome?.verification;
  if (!verification) return [];
  const { passed, observed } = verification;
  const title = passed ? t.goalReached : t.goalOpen;
  const view: Line = { type: 'line', icon: 'check', title, about: observed || undefined, details: [] };
  const status = passed ? 'done' : 'failed';
  return [workEntry({ key: 'desktop.goal', kind: 'observe', status, seq: null, segment: LAST, view })];
}

/** What a run that is over still called running was cut off. */
const cutOff = (status: RunTimelineStatus, isOver: boolean): RunTimelineStatus =>
  isOver && (status === 'running' || status === 'pending' || status === 'waiting') ? 'cancelled' : status;

function documentEntries(events: Events, isOver: boolean, { t }: Speech): WorkEntry[] {
  const { outline, render } = summarizeAssistantRunDocument(events) ?? {};
  const line = (stepId: string, status: string, title: string, about?: string | null): WorkEntry =>
    workEntry({
      key: stepId,
      kind: 'step',
      status: cutOff(statusOf(status), isOver),
      seq: seqOf(events, stepId),
      view: { type: 'line', icon: 'document', title, about: about ?? undefined, details: [] },
    });
  const { sectionCount } = outline ?? {};
  const { pageCount } = render?.summary ?? {};
  const isMade = render && cutOff(statusOf(render.status), isOver) !== 'cancelled';
  return [
    ...(outline
      ? [line('document.outline', outline.status, t.documentPlanned, sectionCount ? t.sections(sectionCount) : null)]
      : []),
    ...(render
      ? [
          line(
            'document.render',
            render.status,
            isMade ? t.documentMade : t.documentNotMade,
            pageCount ? t.pages(pageCount) : null,
          ),
        ]
      : []),
  ];
}

/** The project has the edit, and its folder on a computer does not, or not whole. */
const LEFT: ReadonlySet<unknown> = new Set(['partial', 'conflict', 'expired', 'failed']);

function projectEntries(events: Events, isOver: boolean, { t, language }: Speech): WorkEntry[] {
  const edit = summarizeAssistantRunProjectEdit(events);
  if (!edit) return [];
  const { files, lineTotals, stages } = edit;
  const entries: WorkEntry[] = [];
  if (files?.length) {
    const { 'project.edit.commit': commit, 'project.edit.local_sync': sync } = stages;
    const saved = commit ?? sync;
    // Core has the edit; to write it to the folder as well is a second question.
    const isCommitted = commit?.status === 'completed';
    const rejected = edit.rejected && !isCommitted;
    const local = sync?.localSync;
    const rollback = local?.writeState?.rollback;
    const isLeft = isCommitted && LEFT.has(local?.outcome);
    const status = rejected ? 'cancelled' : cutOff(saved ? statusOf(saved.status) : 'running', isOver);
    const isWritten = status === 'done' || status === 'running';
    // What Core can't tell may have been written.
    const isPart = !isWritten && local?.writeState && local.writeState.state !== 'not_written';
    const title = isPart ? t.filesPartly : isWritten ? t.filesChanged : t.filesPlanned;
    entries.push(
      workEntry({
        key: 'project.edit',
        kind: 'file',
        status,
        seq: seqOf(events, 'project.edit.plan'),
        view: {
          type: 'line',
          icon: 'file',
          title: rejected ? t.changeRejected : title(files.length),
          about: lineTotals ? `+${lineTotals.added} −${lineTotals.removed}` : undefined,
          details: [
            ...files.map(file => ({
              type: 'file' as const,
              path: file.path,
              added: file.addedLines,
              removed: file.removedLines,
            })),
            ...textDetail(
              edit.rejected && isCommitted ? t.notSaved : (local?.summary ?? (isLeft ? t.notInFolder : null)),
            ),
            ...textDetail(local?.conflicts.length ? t.leftInFolder(local.conflicts.join(', ')) : null),
            ...textDetail(deviceProjectEditWriteStateText(local?.writeState)?.[language]),
            ...(rollback && isOver ? [{ type: 'undoWrite' as const, runId: rollback.runId }] : []),
          ],
        },
      }),
    );
  }
  const check = stages['project.edit.verify'];
  const command = check?.verifyCommand;
  if (check && command?.command) {
    const { exitCode, stdoutTail, stderrTail } = command;
    const isGood = exitCode === 0 && !command.timedOut;
    const output = [`$ ${command.command}`, stdoutTail, stderrTail].filter(Boolean).join('\n');
    entries.push(
      workEntry({
        key: 'project.edit.verify',
        kind: 'command',
        status: check.status === 'started' ? cutOff('running', isOver) : isGood ? 'done' : 'failed',
        seq: seqOf(events, 'project.edit.verify'),
        view: {
          type: 'line',
          icon: 'command',
          title: t.changeChecked,
          about: command.command,
          details: [{ type: 'code', text: output }, ...textDetail(exitCode ? t.exitCode(exitCode) : null)],
        },
      }),
    );
  }
  return entries;
}

/** Whether each version got into the folder of its project, as it was last reported. */
function projectUpdateEntries(events: Events, { t, language }: Speech): WorkEntry[] {
  const begun = new Map<string, { seq: number; version: { artifactId: string; artifactVersionId: string } }>();
  for (const { seq, payload } of events) {
    const version = readAssistantRunProjectUpdatePayload(payload)?.sourceRef;
    if (version && !begun.has(version.artifactVersionId)) begun.set(version.artifactVersionId, { seq, version });
  }
  return [...begun.values()].flatMap(({ seq, version: { artifactId, artifactVersionId } }) => {
    const version = { artifactId, artifactVersionId };
    const update = latestAssistantRunProjectUpdate(events, version);
    if (!update) return [];
    const { localizedTitle, localizedDetail, publicDetail, files = [], bindingId, nextActions, commandId } = update;
    const isApplied = update.stepId === 'project.update.applied';
    const can = {
      retry: nextActions?.includes('retry_apply') ?? false,
      move: isApplied && update.movableToRoot === true,
      undo: isApplied && update.undoable === true && !!commandId,
    };
    const isOffered = bindingId && (can.retry || can.move || can.undo);
    const view: Line = {
      type: 'line',
      icon: 'file',
      title: localizedTitle?.[language] ?? t.projectUpdate,
      about: localizedDetail?.[language] ?? publicDetail,
      details: [
        ...files.map(({ path }) => ({ type: 'file' as const, path, added: null, removed: null })),
        ...(isOffered
          ? [
              {
                type: 'projectUpdate' as const,
                version,
                can,
                update: { bindingId, projectUpdateCommandId: commandId ?? null },
              },
            ]
          : []),
      ],
    };
    const status = isApplied ? 'done' : 'failed';
    return [workEntry({ key: `project.update:${artifactVersionId}`, kind: 'file', status, seq, view })];
  });
}

export const routeEntries = (events: Events, isOver: boolean, speech: Speech): WorkEntry[] => [
  ...desktopEntries(events, isOver, speech),
  ...documentEntries(events, isOver, speech),
  ...projectEntries(events, isOver, speech),
  ...projectUpdateEntries(events, speech),
];
