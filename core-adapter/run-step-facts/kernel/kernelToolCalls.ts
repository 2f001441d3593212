/** The tool calls of a run of the agent kernel. What does not read is left out alone, and nothing is made up for it. */
import {
  ASSISTANT_RUN_KERNEL_READ_PLANE_REFUSAL_CODES,
  ASSISTANT_RUN_KERNEL_SIDE_EFFECT_CLASSES,
  ASSISTANT_RUN_KERNEL_SIDE_EFFECT_OUTCOMES,
  ASSISTANT_RUN_KERNEL_TOOL_CALL_SITES,
  ASSISTANT_RUN_KERNEL_TOOL_RESULT_OUTCOMES,
  KERNEL_DELIVERABLE_VERIFY_TOOL,
  KERNEL_PROVENANCE_ID,
} from '../../../core-contracts/run-step-facts/kernel/kernelReadPlane.ts';
import { KERNEL_TOOL_NAME } from '../../../core-contracts/run-step-facts/kernel/kernelTools.ts';
import { snakeCase } from '../../../shared/reading/loose.ts';
import {
  isRecord,
  type JsonRecord,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  self,
  to,
} from '../../../shared/reading/read.ts';
import { count, digest, int, like, oneOf, time } from '../../../shared/reading/values.ts';
import { readAssistantRunToolResultSummary } from '../../conversation-facts/timeline/runTimelineFacts.ts';
import { flag } from '../../fact-forms/forms.ts';
import { toolCallId } from '../../fact-forms/stepIds.ts';
import { kernelCallFacts, readAssistantRunKernelDeliverableVerification } from './kernelCallFacts.ts';
import { readAssistantRunKernelRefusal } from './kernelRefusals.ts';

export const instantMs = orNull(to(time, Date.parse));

/** Core may write these keys in either case. The camel-case one counts when it is there, whatever it holds. */
function eitherCase<T>(key: string, read: Reader<T>): Reader<T> {
  const snake = snakeCase(key);
  return self(row => read(own(row, Object.hasOwn(row, key) ? key : snake)));
}

const toolName = eitherCase('toolName', like(KERNEL_TOOL_NAME));
const resultOutcome = orNull(eitherCase('resultOutcome', oneOf(ASSISTANT_RUN_KERNEL_TOOL_RESULT_OUTCOMES)));
const refusalCode = eitherCase('refusalCode', oneOf(ASSISTANT_RUN_KERNEL_READ_PLANE_REFUSAL_CODES));

const call = record({
  toolCallId: eitherCase('toolCallId', toolCallId),
  toolName,
  arguments: self(row => (row.argumentsOmitted === true ? null : (own(row, 'arguments') ?? null))),
  argumentsOmitted: flag,
  toolVersion: orNull(eitherCase('toolVersion', digest)),
  site: orNull(oneOf(ASSISTANT_RUN_KERNEL_TOOL_CALL_SITES)),
  /** Null until the call has settled. */
  resultOutcome,
  refusalCode: self(row => readAssistantRunKernelRefusal(row.refusal)?.code ?? refusalCode(row) ?? null),
  refusal: self(row => {
    const refusal = readAssistantRunKernelRefusal(row.refusal);
    return refusal?.toolName === toolName(row) ? refusal : null;
  }),
  sideEffectClass: orNull(eitherCase('sideEffectClass', oneOf(ASSISTANT_RUN_KERNEL_SIDE_EFFECT_CLASSES))),
  sideEffectOutcome: orNull(eitherCase('sideEffectOutcome', oneOf(ASSISTANT_RUN_KERNEL_SIDE_EFFECT_OUTCOMES))),
  createdAtMs: eitherCase('createdAt', instantMs),
  seq: orNull(count),
  ordinal: orNull(int(1)),
  resultSummary: self(row => (resultOutcome(row) === null ? null : readAssistantRunToolResultSummary(row))),
  deliverable: self(row =>
    toolName(row) === KERNEL_DELIVERABLE_VERIFY_TOOL
      ? readAssistantRunKernelDeliverableVerification(row.deliverable)
      : null,
  ),
  provenanceId: orNull(like(KERNEL_PROVENANCE_ID)),
});

const toolCall = (value: unknown) => {
  const read = call(value);
  return read && { ...read, ...kernelCallFacts(read, value as JsonRecord) };
};
export type AssistantRunKernelToolCall = Read<typeof toolCall>;
export const readAssistantRunKernelToolCall = orNull(toolCall);

const toolCalls = readable(toolCall, { by: one => one.toolCallId });
/** The calls of a list, or of the answer that holds one. Of several rows of a call the first counts. */
export const readAssistantRunKernelToolCalls = (value: unknown): AssistantRunKernelToolCall[] =>
  toolCalls(isRecord(value) ? value.toolCalls : value) ?? [];
