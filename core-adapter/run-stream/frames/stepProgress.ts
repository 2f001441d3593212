/** The live heartbeat of the step that a run is working on, with what the step has written so far. */
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import {
  AGENT_STEP_ID_PREFIX,
  ASSISTANT_RUN_STEP_PROGRESS_LIMITS,
  ASSISTANT_RUN_STEP_PROGRESS_PHASES,
} from '../../../core-contracts/run-stream/stepProgress.ts';
import { ifReads, list, or, orNull, type Read, readable, record, to } from '../../../shared/reading/read.ts';
import { canonical, code, count, cut, int, is, oneOf, text, time } from '../../../shared/reading/values.ts';
import { stepKey, tolerant } from '../../fact-forms/forms.ts';
import { textFrom } from '../../fact-forms/growingText.ts';

export { AGENT_STEP_ID_PREFIX, ASSISTANT_RUN_STEP_PROGRESS_LIMITS, ASSISTANT_RUN_STEP_PROGRESS_PHASES };
export const ASSISTANT_RUN_STEP_PROGRESS_FRAME_TYPE = RUN_FRAME_TYPES.stepProgress;

const limits = ASSISTANT_RUN_STEP_PROGRESS_LIMITS;
const runId = canonical(512);
const anyText = text(Number.POSITIVE_INFINITY, 0);
const attempt = int(1, limits.attempt);
const files = list(record({ path: text(limits.pathChars), bytesSoFar: count }), limits.files);

const partial = to(
  record({ text: ifReads(text(limits.textChars)), textOffset: ifReads(count), files: ifReads(files) }),
  ({ text, textOffset, files }) =>
    text === undefined && files === undefined
      ? undefined
      : {
          ...(text !== undefined && { text, ...(textOffset !== undefined && { textOffset }) }),
          ...(files && { files }),
        },
);

const progress = {
  phase: oneOf(ASSISTANT_RUN_STEP_PROGRESS_PHASES),
  elapsedMs: count,
  outputBytes: count,
};

const frame = record({
  type: is(ASSISTANT_RUN_STEP_PROGRESS_FRAME_TYPE),
  runId,
  stepId: code(limits.stepIdChars),
  ...progress,
  label: text(limits.labelChars),
  progressSeq: int(1),
  afterSeq: count,
  updatedAt: time,
  stepKey: ifReads(stepKey),
  attempt: ifReads(attempt),
  outputTokens: ifReads(count),
  partial: ifReads(partial),
});
export type AssistantRunStepProgressFrame = Read<typeof frame>;
export const readAssistantRunStepProgressFrame = tolerant(frame);

const KEPT_CHARS = 16_000;
/** The end of a long text, which is where it goes on. It may grow to twice that, so that it is rarely cut. */
const bounded = (value: string): string => (value.length > 2 * KEPT_CHARS ? lastOf(value) : value);
function lastOf(value: string): string {
  const start = value.length - KEPT_CHARS;
  const splits = value.charCodeAt(start) >= 0xdc00 && value.charCodeAt(start) <= 0xdfff;
  return value.slice(splits ? start + 1 : start);
}

const heldStep = record({
  stepId: code(),
  stepKey: orNull(stepKey),
  attempt: orNull(attempt),
  ...progress,
  outputTokens: orNull(count),
  label: to(text(), value => cut(value, limits.labelChars)),
  text: to(anyText, bounded),
  files: or(files, []),
  progressSeq: int(1),
  afterSeq: count,
  updatedAt: anyText,
});
/** What is known of a step that is under way. */
export type AssistantRunStepProgress = Readonly<Read<typeof heldStep>>;

const update = record({ sessionId: orNull(anyText), runId, steps: readable(heldStep) });
export type AssistantRunStepProgressUpdate = Read<typeof update>;
export const readAssistantRunStepProgressUpdate = tolerant(update);

/** The step after one more heartbeat; the very same one after a late or a repeated one. */
export function applyAssistantRunStepProgressFrame(
  previous: AssistantRunStepProgress | null | undefined,
  frame: AssistantRunStepProgressFrame,
): AssistantRunStepProgress {
  if (previous && frame.progressSeq <= previous.progressSeq) return previous;
  const { stepId, phase, elapsedMs, outputBytes, label, progressSeq, afterSeq, updatedAt, partial } = frame;
  const attempt = frame.attempt ?? null;
  const held = previous?.attempt === attempt ? previous : null;
  const heldText = held?.text ?? '';
  return {
    stepId,
    stepKey: frame.stepKey ?? null,
    attempt,
    phase,
    elapsedMs,
    outputBytes,
    outputTokens: frame.outputTokens ?? held?.outputTokens ?? null,
    label,
    text: bounded(
      partial?.text === undefined ? heldText : textFrom(heldText, partial.textOffset ?? heldText.length, partial.text),
    ),
    files: partial?.files ?? held?.files ?? [],
    progressSeq,
    afterSeq,
    updatedAt,
  };
}

/** The key of the agent's step that an id or its own key names. */
export const agentStepKeyOf = ({ stepId, stepKey }: Pick<AssistantRunStepProgress, 'stepId' | 'stepKey'>) =>
  stepKey ?? (stepId.startsWith(AGENT_STEP_ID_PREFIX) ? stepId.slice(AGENT_STEP_ID_PREFIX.length) : null);
