/** The request that creates a run at Core, and what a failed one means. */
import {
  type AssistantRunQuotaRefusal,
  parseAssistantRunQuotaRefusal,
} from '../../core-adapter/account/quotaRefusal.ts';
import { buildRunDeviceLocalAttachments } from '../../core-adapter/attachments/deviceLocalAttachments.ts';
import type { AttachmentReference } from '../../core-adapter/run-stream/inFlightRuns.ts';
import {
  canonicalAssistantRunUserText,
  normalizeAssistantRunIntentStrict,
  normalizeAssistantRunResumeRunId,
  normalizeAssistantRunSourceRefs,
} from '../../core-adapter/run-stream/runCreateFields.ts';
import {
  normalizeRunModelPolicy,
  RunCreateHttpError,
  runCreatePreflightRefusal,
} from '../../core-adapter/run-stream/runCreateRefusals.ts';
import { normalizeAssistantRunUiFollowup } from '../../core-adapter/ui-components/followup.ts';
import { jsonWithin } from '../../core-adapter/ui-components/specs/forms.ts';
import { VESKBRELL_EFFORT_TIERS } from '../../core-contracts/account/effortTiers.ts';
import { DEVICE_LOCAL_RUN_ERROR_CODES } from '../../core-contracts/attachments/deviceLocal.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import {
  DESKTOP_PERMISSION_LEVELS,
  REQUESTED_MODEL_ID_MAX,
  RUN_PERMISSION_MODES,
  RUN_TARGET_DATA_POLICY_UNKNOWN_CODE,
} from '../../core-contracts/run-stream/runCreate.ts';
import { either, type JsonRecord, own, type Reader, where } from '../../shared/reading/read.ts';
import { any, code, like, object, oneOf, text } from '../../shared/reading/values.ts';

export * from '../../core-adapter/run-stream/runCreateRefusals.ts';

export interface RunIds {
  conversationId: string;
  runId: string;
  clientMessageId: string;
  assistantMessageId: string;
}

export interface RunCreateInput extends RunIds {
  userText: string;
  attachments: readonly AttachmentReference[];
  /** What the window chose for the message. Only what reads is sent: one malformed field would refuse the whole run. */
  [choice: string]: unknown;
}

const OPTION_SIZE = 64 * 1024;
const OPTION_DEPTH = 16;
/** A record that Core alone knows, as plain data. */
const plainRecord = where(object, value => jsonWithin(value, OPTION_SIZE, OPTION_DEPTH));

const filled = text();

/** For a choice that `read` takes; anything else is left out. */
const choice =
  (read: Reader<unknown> | ((value: unknown) => unknown)) =>
  (input: JsonRecord, key: string): unknown =>
    read(own(input, key)) ?? undefined;
type Choice = ReturnType<typeof choice>;

/** With a chosen model its own settings hold, and a policy about substitutes needs one. */
const withoutModel =
  (inner: Choice): Choice =>
  (input, key) =>
    filled(own(input, 'modelSelectionId')) ? undefined : inner(input, key);
const withModel =
  (inner: Choice): Choice =>
  (input, key) =>
    filled(own(input, 'modelSelectionId')) ? inner(input, key) : undefined;

/** In the order in which they are sent. */
const CHOICES: Readonly<Record<string, Choice>> = {
  modelSelectionId: choice(filled),
  videoModelSelectionId: choice(filled),
  requestedImageModelId: choice(like(ID_FORMS.modelId, REQUESTED_MODEL_ID_MAX)),
  effortTier: withoutModel(choice(oneOf(VESKBRELL_EFFORT_TIERS))),
  artifactReference: choice(any),
  surfaceSelection: choice(plainRecord),
  agentTaskReference: choice(plainRecord),
  desktopPermissionLevel: choice(oneOf(DESKTOP_PERMISSION_LEVELS)),
  permissionMode: choice(oneOf(RUN_PERMISSION_MODES)),
  runTarget: choice(plainRecord),
  capabilityHint: choice(either(code(120), plainRecord)),
  resumeRunId: choice(normalizeAssistantRunResumeRunId),
  deviceLocalAttachments: input => buildRunDeviceLocalAttachments(own(input, 'deviceLocalRefIds')) ?? undefined,
  modelPolicy: withModel(choice(normalizeRunModelPolicy)),
  uiFollowup: choice(normalizeAssistantRunUiFollowup),
  sourceRefs: choice(normalizeAssistantRunSourceRefs),
  intent: choice(normalizeAssistantRunIntentStrict),
};

export type RunCreateBody = RunIds & {
  /** The client message id: the same message never starts two runs. */
  idempotencyKey: string;
  userText: string;
  attachments: readonly AttachmentReference[];
} & JsonRecord;

export function buildDesktopAssistantRunCreateBody(input: RunCreateInput): RunCreateBody {
  const { conversationId, runId, clientMessageId, assistantMessageId, userText, attachments } = input;
  const chosen = Object.entries(CHOICES)
    .map(([key, read]) => [key, read(input, key)] as const)
    .filter(([, value]) => value !== undefined);
  return {
    conversationId,
    runId,
    clientMessageId,
    assistantMessageId,
    idempotencyKey: clientMessageId,
    userText: canonicalAssistantRunUserText(userText),
    attachments,
    ...Object.fromEntries(chosen),
  };
}

/** With these Core promises that no run was created. */
export const DEFINITE_RUN_CREATE_REFUSAL_CODES: ReadonlySet<string> = new Set([
  ...Object.values(DEVICE_LOCAL_RUN_ERROR_CODES),
  RUN_TARGET_DATA_POLICY_UNKNOWN_CODE,
]);

/** @public */
export function definiteRunCreateRefusal(
  status: number,
  body: unknown,
): { code: string; message: string | null } | null {
  const refusal = status === 409 ? runCreatePreflightRefusal(status, body, null, () => null) : null;
  const isDefinite = refusal !== null && DEFINITE_RUN_CREATE_REFUSAL_CODES.has(refusal.code);
  return isDefinite ? { code: refusal.code, message: refusal.message } : null;
}

export type RunCreateSettlement =
  | {
      refused: true;
      failure: {
        error: string;
        preflightFailed: true;
        errorCode: string;
        quotaRefusal?: AssistantRunQuotaRefusal & { selection: string | null };
      };
    }
  | { refused: false; error: RunCreateHttpError };

/** Tells a refusal from before there was a run from a failure after which it may exist. */
export function settleRunCreateFailure(input: {
  status: number;
  data: unknown;
  sent: unknown;
  fallbackMessage(): string;
  log(refusal: { status: number; code: string }): void;
  /** Nothing was created: there is nothing left to stop. */
  acknowledge(): void;
}): RunCreateSettlement {
  const { status, data, sent, fallbackMessage } = input;
  const refusal = runCreatePreflightRefusal<AssistantRunQuotaRefusal>(
    status,
    data,
    sent,
    parseAssistantRunQuotaRefusal,
  );
  if (!refusal) return { refused: false, error: new RunCreateHttpError(fallbackMessage(), status, data) };
  const { code: errorCode, message, quotaRefusal } = refusal;
  input.log({ status, code: errorCode });
  input.acknowledge();
  return {
    refused: true,
    failure: {
      error: message ?? fallbackMessage(),
      preflightFailed: true,
      errorCode,
      ...(quotaRefusal && { quotaRefusal }),
    },
  };
}
