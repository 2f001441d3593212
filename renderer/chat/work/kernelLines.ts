/** Lines for a run of the agent kernel, made of its records: no event tells of its calls. */

import { actionResultStateRank } from '../../../core-adapter/artifacts/workTargetV1.ts';
import type { RunTimelineStatus } from '../../../core-adapter/conversation-facts/timeline/runTimeline.ts';
import type { AssistantRunKernelReadPlane } from '../../../core-adapter/run-step-facts/kernel/kernelReadPlane.ts';
import { assistantRunKernelRefusalTemplateKey } from '../../../core-adapter/run-step-facts/kernel/kernelRefusals.ts';
import {
  type AssistantRunKernelTodo,
  assistantRunKernelRouteHandoffStatusText,
  readAssistantRunKernelTodo,
} from '../../../core-adapter/run-step-facts/kernel/kernelRunState.ts';
import { assistantRunKernelTemplateTextComplete } from '../../../core-adapter/run-step-facts/kernel/kernelTemplates.ts';
import type { AssistantRunKernelToolCall } from '../../../core-adapter/run-step-facts/kernel/kernelToolCalls.ts';
import { ASSISTANT_RUN_KERNEL_PERMISSION_AUTO_TEMPLATES as AUTO } from '../../../core-adapter/run-step-facts/kernel/permissionAutoTemplates.ts';
import { assistantRunToolKind } from '../../../core-adapter/run-step-facts/toolStepFacts.ts';
import { KERNEL_TODO_TOOL } from '../../../core-contracts/run-step-facts/kernel/kernelRun.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import {
  type LineDetail,
  type LineIcon,
  type Speech,
  type StepPart,
  siteOf,
  TOOL_TITLES,
  textDetail,
  type WorkEntry,
  workEntry,
} from '../state/lines.ts';
import { binaryDetails } from './binaryDetails.ts';
import { callFacts } from './callFacts.ts';
import { mediaLines } from './madeMedia.ts';

const STATUSES: Readonly<Record<NonNullable<AssistantRunKernelToolCall['resultOutcome']>, RunTimelineStatus>> = {
  ok: 'done',
  tool_error: 'failed',
  refused: 'cancelled',
  cancelled: 'cancelled',
};

/** Null while nobody knows how it went: a tool may only have passed its action on. */
function statusOf({ resultOutcome, resultState }: AssistantRunKernelToolCall): RunTimelineStatus | null {
  if (resultOutcome !== 'ok' || !resultState) return resultOutcome && STATUSES[resultOutcome];
  if (resultState === 'failed') return 'failed';
  if (resultState === 'refused') return 'cancelled';
  return actionResultStateRank(resultState) >= actionResultStateRank('opened') ? 'done' : null;
}

/** Null for a call that the automatic mode did not refuse. */
function autoRefusal(call: AssistantRunKernelToolCall, { t, language }: Speech): LineDetail[] | null {
  const { refusal, displayTitle, resultSummary, toolName } = call;
  if (refusal?.templateKey === 'kernel.mcp.permission_auto_untrusted') {
    const text = AUTO[refusal.templateKey]?.[language];
    return [...textDetail(text), { type: 'settings', tab: 'connectors', text: t.toConnectors }];
  }
  if (refusal?.templateKey !== 'permission.auto.denied') return null;
  const reason = resultSummary?.[language]; // assumed
  const values: Readonly<Record<string, string>> = {
    action: displayTitle?.[language] ?? toolName,
    reason: reason ?? '',
  };
  const line = AUTO['permission.auto.denied_line']?.[language].replace(/\{(\w+)\}/g, (_, name) => values[name] ?? '');
  return textDetail(reason ? line : t.autoDenied);
}

/** Why the call was refused: in the words of its template, else in those that Core sent along. */
function refusalText({ refusal, toolName }: AssistantRunKernelToolCall, language: Speech['language']): string | null {
  if (!refusal) return null;
  const key = assistantRunKernelRefusalTemplateKey(refusal);
  const words = key && assistantRunKernelTemplateTextComplete(key, language, { toolName });
  return words || ('userMessage' in refusal ? refusal.userMessage : null);
}

function detailsOf(call: AssistantRunKernelToolCall, speech: Speech): LineDetail[] {
  const { language } = speech;
  const { arguments: given, toolErrorTemplate, errorReason, deliverable, media, binary } = call;
  const command = isRecord(given) && typeof given['command'] === 'string' ? given['command'] : null;
  const error =
    toolErrorTemplate &&
    assistantRunKernelTemplateTextComplete(toolErrorTemplate.templateKey, language, toolErrorTemplate.values);
  const refused = autoRefusal(call, speech) ?? textDetail(refusalText(call, language));
  const texts = [error, errorReason?.text[language]];
  return [
    ...(command ? [{ type: 'code', text: `$ ${command}` } as const] : []),
    ...refused,
    ...[...texts, ...(deliverable?.gaps ?? []).map(({ text }) => text[language]), ...mediaLines(media, speech)].flatMap(
      textDetail,
    ),
    ...binaryDetails(binary, speech),
    ...callFacts(call, speech),
  ];
}

const isTold = (icon: LineIcon): icon is StepPart['kind'] => ['command', 'file', 'web', 'desktop'].includes(icon);

const TODO_MARKS: Readonly<Record<AssistantRunKernelTodo['items'][number]['status'], string>> = {
  pending: '○',
  in_progress: '▶',
  completed: '✓',
  cancelled: '⊘',
  blocked: '✗',
};

/** The kernel writes its list anew each time: the newest one is shown, where it was last written. */
function todoEntry(
  calls: readonly AssistantRunKernelToolCall[],
): { call: AssistantRunKernelToolCall; todo: AssistantRunKernelTodo } | null {
  for (const call of calls.toReversed()) {
    const todo = call.toolName === KERNEL_TODO_TOOL ? readAssistantRunKernelTodo(call.arguments) : null;
    if (todo) return { call, todo };
  }
  return null;
}

/** What the run wants to know before it goes on, and what it means to do then. */
function pauseEntries({ pause }: AssistantRunKernelReadPlane, reply: string, { t }: Speech): WorkEntry[] {
  const { question, plan, webCrawl, requestTooLarge } = pause ?? {};
  const last = { kind: 'reflection', status: 'waiting', seq: null } as const;
  const pages = webCrawl?.blocked.map(({ url }) => ({ type: 'link', href: url, text: siteOf(url) }) as const) ?? [];
  return [
    ...(pages.length > 0
      ? [
          workEntry({
            ...last,
            key: 'kernel.pages',
            view: { type: 'line', icon: 'web', title: t.onlyYouPass(pages.length), details: pages },
          }),
        ]
      : []),
    ...(requestTooLarge
      ? [
          workEntry({
            ...last,
            key: 'kernel.size',
            status: 'failed',
            view: { type: 'line', icon: 'note', title: t.requestTooLarge, details: [] },
          }),
        ]
      : []),
    ...(plan
      ? [
          workEntry({
            ...last,
            key: 'kernel.plan',
            view: { type: 'line', icon: 'task', title: plan.summary, details: plan.steps.flatMap(textDetail) },
          }),
        ]
      : []),
    ...(question && !reply.includes(question)
      ? [workEntry({ ...last, key: 'kernel.question', view: { type: 'said', text: question, isGrowing: false } })]
      : []),
  ];
}

export function kernelEntries(plane: AssistantRunKernelReadPlane | null, reply: string, speech: Speech): WorkEntry[] {
  if (!plane) return [];
  const { t, language } = speech;
  const { toolCalls, systemLines, closure, terminal } = plane;
  /** Many rows may follow the same event. */
  const times = [...toolCalls, ...systemLines].map(({ createdAtMs }) => createdAtMs ?? 0).sort((a, b) => a - b);
  const placeOf = ({ seq, createdAtMs }: { seq: number | null; createdAtMs: number | null }) => ({
    seq,
    segment: times.indexOf(createdAtMs ?? 0),
  });
  const list = todoEntry(toolCalls);
  const isOlderList = (call: AssistantRunKernelToolCall) =>
    call.toolName === KERNEL_TODO_TOOL && list !== null && call !== list.call;
  const calls = toolCalls.flatMap(call => {
    if (isOlderList(call)) return [];
    const todo = call === list?.call ? list.todo : null;
    const { toolCallId, toolName, resultOutcome, displayTitle, resultSummary, createdAtMs } = call;
    const status = statusOf(call);
    const end = status === 'cancelled' && resultOutcome !== 'cancelled' ? t.notRun : undefined;
    const isUncertain = status === null && resultOutcome !== null;
    const icon = toolName.startsWith('web.') ? 'web' : assistantRunToolKind(`tool.${toolName}`);
    return workEntry({
      ...placeOf(call),
      key: toolCallId,
      kind: icon === 'command' || icon === 'file' ? icon : 'observe',
      status: status ?? (terminal ? 'cancelled' : 'running'),
      startedAtMs: createdAtMs,
      view: {
        type: 'line',
        icon: todo ? 'task' : icon,
        part: !todo && isTold(icon) ? { kind: icon } : undefined,
        title: todo ? t.todoList : (displayTitle?.[language] ?? t[TOOL_TITLES[icon]]),
        about: todo
          ? t.doneOf(todo.completed, todo.total)
          : [resultSummary?.[language] ?? end, isUncertain && t.goalOpen].filter(Boolean).join(' · ') || undefined,
        details: todo
          ? todo.items.flatMap(item => textDetail(`${TODO_MARKS[item.status]} ${item.text}`))
          : detailsOf(call, speech),
      },
    });
  });
  const lines = systemLines.map((line, at) => ({
    ...placeOf(line),
    key: `system:${at}`,
    title: assistantRunKernelTemplateTextComplete(line.templateKey, language, line.values),
  }));
  const handoff = { key: 'handoff', seq: null, title: assistantRunKernelRouteHandoffStatusText(closure, language) };
  const notes = [...lines, handoff].flatMap(({ title, ...place }) => {
    const view = title && ({ type: 'line', icon: 'note', title, details: [] } as const);
    return view ? [workEntry({ ...place, kind: 'reflection', status: 'done', view })] : [];
  });
  return [...calls, ...notes, ...pauseEntries(plane, reply, speech)];
}
