/**
 * The facts in which Core reports a run that controls the paired desktop: its plan, its steps, and the confirmations
 * that it asks of the user. The steps themselves run in the desktop control executor.
 */
import {
  ASSISTANT_DESKTOP_ATTACHMENT_PURPOSES,
  ASSISTANT_DESKTOP_BROWSER_PLANES,
  ASSISTANT_DESKTOP_BROWSER_PREFERENCES,
  ASSISTANT_DESKTOP_CONTROL_CAPABILITIES,
  ASSISTANT_DESKTOP_CONTROL_LIMITS,
  ASSISTANT_DESKTOP_CONTROL_MODES,
  ASSISTANT_DESKTOP_CONTROL_RISK_LEVELS,
  ASSISTANT_DESKTOP_CONTROL_RISK_REASONS,
  ASSISTANT_DESKTOP_HANDOVER_INSTRUCTION_MAX,
  ASSISTANT_DESKTOP_HANDOVER_KINDS,
  ASSISTANT_DESKTOP_IN_APP_BROWSER_UNAVAILABLE_REASONS,
  ASSISTANT_DESKTOP_VERIFICATION_BASES,
  ASSISTANT_DESKTOP_VERIFICATION_PASS_CONFIDENCE,
  ASSISTANT_RUN_DESKTOP_STEP_IDS,
  ASSISTANT_RUN_DESKTOP_STEP_PHASE,
  ASSISTANT_RUN_DESKTOP_STEP_STATUSES,
} from '../../core-contracts/run-step-facts/desktopControl.ts';
import {
  exact,
  ifReads,
  isRecord,
  list,
  nullable,
  or,
  orNull,
  own,
  type Read,
  record,
  self,
  to,
  variants,
  where,
} from '../../shared/reading/read.ts';
import { bool, canonical, code, digest, int, is, number, oneOf, text, time } from '../../shared/reading/values.ts';
import { among, bilingual, flag, items } from '../fact-forms/forms.ts';
import { observation } from '../fact-forms/observation.ts';
import {
  commandId,
  commandPlanId,
  deviceAttachmentId,
  deviceConfirmationId,
  deviceTaskId,
} from '../fact-forms/stepIds.ts';

const limits = ASSISTANT_DESKTOP_CONTROL_LIMITS;
const ordinal = int(1, limits.steps);
const stage = int(1, limits.stages);
const fraction = number(0, 1);
const failureCode = orNull(code(160));

const stepSummary = record({
  ordinal,
  stage: orNull(stage),
  capability: orNull(oneOf(ASSISTANT_DESKTOP_CONTROL_CAPABILITIES)),
  risk: orNull(oneOf(ASSISTANT_DESKTOP_CONTROL_RISK_LEVELS)),
  riskReasons: items(oneOf(ASSISTANT_DESKTOP_CONTROL_RISK_REASONS), { by: reason => reason }),
  label: orNull(canonical(limits.label)),
  coreInserted: flag,
  relativeTarget: orNull(
    to(record({ kind: is('screen_fraction'), x: fraction, y: fraction }), ({ x, y }) => ({ x, y })),
  ),
});
export type AssistantDesktopStepSummary = Read<typeof stepSummary>;

/** The window sends these fields back to Core to decide, so a block that differs in anything is no confirmation. */
const planConfirmation = to(
  exact({
    kind: is('command_plan'),
    commandId,
    planId: commandPlanId,
    authorizationVersion: int(1),
    confirmationChallenge: digest,
    stage,
    stepOrdinals: list(ordinal, limits.steps, 1),
    expiresAt: time,
  }),
  ({ kind: _, ...block }) => block,
);
const stepConfirmation = to(
  exact({
    kind: is('device_task'),
    commandId,
    taskId: deviceTaskId,
    confirmationId: deviceConfirmationId,
    argumentsDigest: digest,
    requiresExplicitDecision: bool,
    ready: bool,
    expiresAt: time,
  }),
  ({ kind: _, ...block }) => block,
);

const attachment = record({
  ordinal,
  purpose: oneOf(ASSISTANT_DESKTOP_ATTACHMENT_PURPOSES),
  attachmentId: deviceAttachmentId,
});
export type AssistantDesktopAttachment = Read<typeof attachment>;

const verification = record({
  achieved: bool,
  confidence: fraction,
  observed: to(or(text(500, 0), ''), observed => observed.trim()),
  attachmentId: orNull(deviceAttachmentId),
  passed: self(
    ({ achieved, confidence }) =>
      achieved === true && (confidence as number) >= ASSISTANT_DESKTOP_VERIFICATION_PASS_CONFIDENCE,
  ),
  basis: ifReads(oneOf(ASSISTANT_DESKTOP_VERIFICATION_BASES)),
});

const stepCount = orNull(int(0, limits.steps));
const outcome = record({
  succeeded: stepCount,
  failed: stepCount,
  notRun: stepCount,
  failureCode,
  attachments: items(attachment, { look: limits.steps * 4 }),
  verification: orNull(verification),
});

const tail = or(text(800, 0), '');
const commandFacts = record({
  command: canonical(200),
  cwdScope: canonical(200),
  exitCode: orNull(int(0, 255)),
  timedOut: flag,
  stdoutTail: tail,
  stderrTail: tail,
});

const ATTACHMENT_KEYS = {
  beforeScreenshotAttachmentId: 'screenshot_before',
  afterScreenshotAttachmentId: 'screenshot_after',
  observationScreenshotAttachmentId: 'observation_screenshot',
  clipboardAttachmentId: 'clipboard_text',
} as const;

function stepAttachments(value: unknown, of: number): AssistantDesktopAttachment[] {
  if (!isRecord(value)) return [];
  return Object.entries(ATTACHMENT_KEYS).flatMap(([key, purpose]) => {
    const attachmentId = deviceAttachmentId(own(value, key));
    return attachmentId === undefined ? [] : [{ ordinal: of, purpose, attachmentId }];
  });
}

const title = where(canonical(), line => [...line].length <= 120);
const stepDisplayTitle = exact({ zh: title, en: title });

const handover = exact({
  kind: oneOf(ASSISTANT_DESKTOP_HANDOVER_KINDS),
  instruction: bilingual(ASSISTANT_DESKTOP_HANDOVER_INSTRUCTION_MAX),
});
export const readAssistantDesktopHandover = orNull(handover);

const browserFacts = exact({
  preference: oneOf(ASSISTANT_DESKTOP_BROWSER_PREFERENCES),
  plane: oneOf(ASSISTANT_DESKTOP_BROWSER_PLANES),
  inAppUnavailableReason: nullable(oneOf(ASSISTANT_DESKTOP_IN_APP_BROWSER_UNAVAILABLE_REASONS)),
});
export const readAssistantDesktopBrowserFacts = orNull(browserFacts);

/** The run waits while the user works at the desktop, although its mode asks for no confirmations. */
const userTakeover = record({ mode: oneOf(['auto', 'bypass']), since: time });
export const readAssistantDesktopUserTakeover = orNull(userTakeover);

/** The place of a step among those that the desktop was given at once. */
const batchAction = where(record({ index: ordinal, count: ordinal }), ({ index, count }) => index <= count);
export const readAssistantDesktopBatchAction = orNull(batchAction);

const status = oneOf(ASSISTANT_RUN_DESKTOP_STEP_STATUSES);
const plan = record({
  stepId: is('desktop.plan'),
  status,
  mode: orNull(oneOf(ASSISTANT_DESKTOP_CONTROL_MODES)),
  stage: orNull(stage),
  steps: items(stepSummary, { look: limits.steps, by: step => step.ordinal }),
  confirmation: orNull(planConfirmation),
  outcome: orNull(outcome),
  browser: readAssistantDesktopBrowserFacts,
  loopRounds: orNull(int(0, limits.loopRounds)),
  failureCode,
});
const step = record({
  stepId: is('desktop.step'),
  status,
  step: stepSummary,
  displayTitle: orNull(stepDisplayTitle),
  confirmation: orNull(stepConfirmation),
  command: orNull(commandFacts),
  attachments: self(({ step: summary, evidence }) =>
    stepAttachments(evidence, isRecord(summary) ? (summary.ordinal as number) : 0),
  ),
  handover: readAssistantDesktopHandover,
  userTakeover: readAssistantDesktopUserTakeover,
  batch: readAssistantDesktopBatchAction,
  failureCode,
});
const fact = variants('stepId', { 'desktop.plan': plan, 'desktop.step': step });

export type AssistantRunDesktopPlanView = Read<typeof plan>;
export type AssistantRunDesktopStepView = Read<typeof step>;

export const isAssistantRunDesktopStepId = among(ASSISTANT_RUN_DESKTOP_STEP_IDS);

export const readAssistantRunDesktopStep = (
  payload: unknown,
): AssistantRunDesktopPlanView | AssistantRunDesktopStepView | null =>
  isRecord(payload) && payload.phase === ASSISTANT_RUN_DESKTOP_STEP_PHASE ? (fact(payload) ?? null) : null;

export const parseAssistantRunDesktopEvent = observation({
  stepIds: ASSISTANT_RUN_DESKTOP_STEP_IDS,
  phase: ASSISTANT_RUN_DESKTOP_STEP_PHASE,
  payload: fact,
  result: 'same',
});
