/** What Core tells of a run of its agent kernel to who asks: the calls, the system lines, and how the run stands. */
import {
  ASSISTANT_RUN_KERNEL_FAILURE_REDIRECT_REMINDER,
  ASSISTANT_RUN_KERNEL_READ_PLANE_DATA_POLICIES,
  ASSISTANT_RUN_KERNEL_READ_PLANE_LIMITS,
  KERNEL_READ_PLANE_PROVENANCES,
  KERNEL_REMINDER_KIND,
} from '../../../core-contracts/run-step-facts/kernel/kernelReadPlane.ts';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import { from, isRecord, orNull, type Read, record, self, to } from '../../../shared/reading/read.ts';
import { bool, count, is, oneOf, text } from '../../../shared/reading/values.ts';
import { flag, items, safeCode } from '../../fact-forms/forms.ts';
import { templateValue, templateValueName } from './kernelCallFacts.ts';
import { readAssistantRunKernelClosure, readAssistantRunKernelPause } from './kernelRunState.ts';
import { isAssistantRunKernelTemplateKey, type KernelTemplateValues } from './kernelTemplates.ts';
import { instantMs, readAssistantRunKernelToolCalls } from './kernelToolCalls.ts';

/** Null for what is no id of a run. */
export const assistantRunKernelReadPlanePath = (runId: unknown): string | null =>
  runRoutes.kernelToolCalls.pathOrNull({ runId });

/** Values that do not read are left out alone: the line then shows their placeholders. */
function templateValues(values: unknown): KernelTemplateValues {
  const entries = Object.entries(isRecord(values) ? values : {});
  return Object.fromEntries(
    entries.flatMap(([name, sent]) => {
      const value = templateValue(sent);
      return value === undefined || templateValueName(name) === undefined ? [] : [[name, value]];
    }),
  );
}

const systemLine = to(
  record({
    kind: is(KERNEL_REMINDER_KIND),
    templateKey: value => (isAssistantRunKernelTemplateKey(value) ? value : undefined),
    values: value => templateValues(value),
    createdAtMs: self(row => instantMs(row.createdAt)),
    seq: orNull(count),
  }),
  ({ kind: _, ...line }) =>
    line.templateKey === ASSISTANT_RUN_KERNEL_FAILURE_REDIRECT_REMINDER ? { ...line, values: {} } : line,
);
export type AssistantRunKernelSystemLine = Read<typeof systemLine>;
export const readAssistantRunKernelSystemLine = orNull(systemLine);

const limits = ASSISTANT_RUN_KERNEL_READ_PLANE_LIMITS;
const readPlane = to(
  record({
    ok: is(true),
    runId: text(),
    kernel: bool,
    terminal: bool,
    dataPolicy: orNull(oneOf(ASSISTANT_RUN_KERNEL_READ_PLANE_DATA_POLICIES)),
    toolCalls: value =>
      Array.isArray(value) ? readAssistantRunKernelToolCalls(value.slice(0, limits.toolCalls)) : undefined,
    systemLines: from('reminders', items(systemLine, { look: limits.reminders })),
    closure: value => readAssistantRunKernelClosure(value),
    pause: value => readAssistantRunKernelPause(value),
    deviceRun: orNull(record({ state: safeCode, pauseReason: orNull(safeCode), localRunState: orNull(safeCode) })),
    truncated: flag,
    provenance: orNull(oneOf(KERNEL_READ_PLANE_PROVENANCES)),
  }),
  ({ ok: _, ...plane }) =>
    plane.kernel ? plane : { ...plane, toolCalls: [], systemLines: [], closure: null, pause: null, deviceRun: null },
);
export type AssistantRunKernelReadPlane = Read<typeof readPlane>;
export const readAssistantRunKernelReadPlane = orNull(readPlane);
