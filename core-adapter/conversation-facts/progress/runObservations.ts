/** Steps that say what happened in a run and change nothing of how it stands. */
import { ASSISTANT_RUN_SCREENSHOT_PURPOSES } from '../../../core-contracts/conversation-facts/runObservations.ts';
import {
  ASSISTANT_RUN_AGENT_VERIFICATION_STEP_ID,
  ASSISTANT_RUN_DESKTOP_STEP_REFUSED_STEP_ID,
  ASSISTANT_RUN_SCREENSHOT_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
import { AGENT_RUN_VERIFICATION_LIMITS } from '../../../core-contracts/factValues.ts';
import { ASSISTANT_DESKTOP_CONTROL_MODES } from '../../../core-contracts/run-step-facts/desktopControl.ts';
import { orNull, type Read, record, to } from '../../../shared/reading/read.ts';
import { code, int, is, like, oneOf } from '../../../shared/reading/values.ts';
import {
  type Bilingual,
  bilingual,
  items,
  ofStep,
  safeCode,
  stepKey,
  taskId,
  tolerant,
} from '../../fact-forms/forms.ts';
import { observation } from '../../fact-forms/observation.ts';
import { deviceTaskId, toolCallId } from '../../fact-forms/stepIds.ts';
import { checkResult, stepInTimeline, stepOrder, stepTitle } from '../timeline/runTimelineFacts.ts';
import { screenshot } from './runEvidence.ts';

const mostChecks = AGENT_RUN_VERIFICATION_LIMITS.checks;
const verification = ofStep(
  ASSISTANT_RUN_AGENT_VERIFICATION_STEP_ID,
  record({
    taskId,
    status: oneOf(['completed', 'failed']),
    stepKey: oneOf(['verify', 'summarize']),
    order: orNull(stepOrder),
    met: orNull(int(0, mostChecks)),
    total: orNull(int(1, mostChecks)),
    checks: items(checkResult, { look: 2 * mostChecks, keep: mostChecks }),
    localizedTitle: stepTitle,
    ...stepInTimeline,
  }),
  'agent',
);
export type AssistantRunAgentVerification = Read<typeof verification>;
/** What came of the acceptance checks of an agent's task. */
export const readAssistantRunAgentVerification = tolerant(verification);

const neutralLine = (title: Bilingual, detail: Bilingual | null): Bilingual =>
  detail ? { zh: `${title.zh}：${detail.zh}`, en: `${title.en}: ${detail.en}` } : title;
const refusal = to(
  ofStep(
    ASSISTANT_RUN_DESKTOP_STEP_REFUSED_STEP_ID,
    record({
      displayTitle: bilingual(120),
      reasonCode: safeCode,
      mode: orNull(oneOf(ASSISTANT_DESKTOP_CONTROL_MODES)),
      toolName: orNull(like(/^desktop\.[a-z_]{1,60}$/)),
      toolCallId: orNull(code(200)),
      localizedDetail: orNull(bilingual(400)),
    }),
  ),
  ({ localizedDetail, ...refused }) => ({ ...refused, line: neutralLine(refused.displayTitle, localizedDetail) }),
);
export type AssistantRunDesktopStepRefused = Read<typeof refusal>;
/** A call of the desktop that did not run. */
export const readAssistantRunDesktopStepRefused = tolerant(refusal);
export const parseAssistantRunDesktopStepRefusedEvent = observation({
  stepIds: [ASSISTANT_RUN_DESKTOP_STEP_REFUSED_STEP_ID],
  payload: refusal,
  result: 'same',
});

const capture = to(
  ofStep(
    ASSISTANT_RUN_SCREENSHOT_STEP_ID,
    record({
      status: is('completed'),
      taskId: orNull(taskId),
      stepKey: orNull(stepKey),
      toolCallId: orNull(toolCallId),
      order: orNull(stepOrder),
      screenshot,
      localizedTitle: stepTitle,
      ...stepInTimeline,
      deviceTaskId: orNull(deviceTaskId),
      loopRound: orNull(int(1, 64)),
      purpose: orNull(oneOf(ASSISTANT_RUN_SCREENSHOT_PURPOSES)),
    }),
    'tool',
  ),
  ({ status: _, ...kept }) => kept,
);
export type AssistantRunScreenshot = Read<typeof capture>;
/** A screenshot that the run kept: what is known of it, never the image. */
export const readAssistantRunScreenshot = tolerant(capture);
export const parseAssistantRunScreenshotEvent = observation({
  stepIds: [ASSISTANT_RUN_SCREENSHOT_STEP_ID],
  payload: capture,
  result: 'same',
});
