/** Lines for a run of the agent kernel, made of its records: no event tells of its calls. */

import type { RunTimelineStatus } from '../../../core-adapter/conversation-facts/timeline/runTimeline.ts';
import type { AssistantRunKernelReadPlane } from '../../../core-adapter/run-step-facts/kernel/kernelReadPlane.ts';
import { assistantRunKernelRefusalTemplateKey } from '../../../core-adapter/run-step-facts/kernel/kernelRefusals.ts';
import { assistantRunKernelRouteHandoffStatusText } from '../../../core-adapter/run-step-facts/kernel/kernelRunState.ts';
import { assistantRunKernelTemplateTextComplete } from '../../../core-adapter/run-step-facts/kernel/kernelTemplates.ts';
import type { AssistantRunKernelToolCall } from '../../../core-adapter/run-step-facts/kernel/kernelToolCalls.ts';
import { ASSISTANT_RUN_KERNEL_PERMISSION_AUTO_TEMPLATES as AUTO } from '../../../core-adapter/run-step-facts/kernel/permissionAutoTemplates.ts';
import { assistantRunToolKind } from '../../../core-adapter/run-step-facts/toolStepFacts.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { type LineDetail, type Speech, TOOL_TITLES, textDetail, type WorkEntry, workEntry } from '../state/lines.ts';
import { binaryDetails } from './binaryDetails.ts';
import { mediaLines } from './madeMedia.ts';

const STATUSES: Readonly<Record<NonNullable<AssistantRunKernelToolCall['resultOutcome']>, RunTimelineStatus>> = {
  ok: 'done',
  tool_error: 'failed',
  refused: 'cancelled',
  cancelled: 'cancelled',
};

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
  ];
}

/** What the run wants to know before it goes on, and what it means to do then. */
function pauseEntries({ pause }: AssistantRunKernelReadPlane, reply: string): WorkEntry[] {
  const { question, plan } = pause ?? {};
  const last = { kind: 'reflection', status: 'waiting', seq: null } as const;
  return [
    ...(plan
      ? [
          workEntry({
            ...{ ...last, key: 'kernel.plan' },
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
  const calls = toolCalls.map(call => {
    const { toolCallId, toolName, resultOutcome, displayTitle, resultSummary, createdAtMs } = call;
    const icon = toolName.startsWith('web.') ? 'web' : assistantRunToolKind(`tool.${toolName}`);
    return workEntry({
      ...placeOf(call),
      key: toolCallId,
      kind: icon === 'command' || icon === 'file' ? icon : 'observe',
      status: resultOutcome ? STATUSES[resultOutcome] : terminal ? 'cancelled' : 'running',
      startedAtMs: createdAtMs,
      view: {
        type: 'line',
        icon,
        title: displayTitle?.[language] ?? t[TOOL_TITLES[icon]],
        about: resultSummary?.[language] ?? (resultOutcome === 'refused' ? t.notRun : undefined),
        details: detailsOf(call, speech),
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
  return [...calls, ...notes, ...pauseEntries(plane, reply)];
}
