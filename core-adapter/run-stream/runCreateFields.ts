/**
 * Reads optional fields of a request that creates a run, and what Core answers about them. A field that does not read is
 * left out, and the message is sent without it.
 */
import {
  ASSISTANT_RUN_INTENT_ACTIONS,
  ASSISTANT_RUN_INTENT_LIMITS,
  ASSISTANT_RUN_INTENT_REFUSAL_CODE,
  ASSISTANT_RUN_INTENT_TEMPLATE_ID,
  ASSISTANT_RUN_RESUME_RUN_ID,
  ASSISTANT_RUN_ROUTINE_APPROVAL_ACTIONS,
  ASSISTANT_RUN_SOURCE_REF_ID,
  ASSISTANT_RUN_SOURCE_REFS_LIMIT,
  ROUTINE_CONFIRMATION_TOKEN,
  WATCH_ID,
} from '../../core-contracts/run-stream/runCreate.ts';
import {
  either,
  exact,
  ifReads,
  isRecord,
  type JsonRecord,
  list,
  map,
  optional,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  to,
  variants,
  where,
} from '../../shared/reading/read.ts';
import { bool, cut, int, is, like, number, object, oneOf, text, uuid } from '../../shared/reading/values.ts';
import { tolerant } from '../fact-forms/forms.ts';

export {
  ASSISTANT_RUN_INTENT_ACTIONS,
  ASSISTANT_RUN_INTENT_LIMITS,
  ASSISTANT_RUN_INTENT_REFUSAL_CODE,
  ASSISTANT_RUN_INTENT_TEMPLATE_ID,
  ASSISTANT_RUN_RESUME_RUN_ID,
  ASSISTANT_RUN_ROUTINE_APPROVAL_ACTIONS,
  ASSISTANT_RUN_SOURCE_REF_ID,
  ASSISTANT_RUN_SOURCE_REFS_LIMIT,
};

const limits = ASSISTANT_RUN_INTENT_LIMITS;
const id = like(ASSISTANT_RUN_SOURCE_REF_ID);

// The card of a routine, which the user confirms and Core repeats.

/** Measured and kept without white space at its ends. */
const words = (max: number): Reader<string> =>
  to(text(), value => {
    const kept = value.trim();
    return kept !== '' && kept.length <= max ? kept : undefined;
  });
const schedule = where(
  map(like(/^[A-Za-z][A-Za-z_]{0,39}$/), either(text(limits.scheduleValue, 0), number(), bool), limits.scheduleFields),
  fields => Object.keys(fields).length > 0,
);
const target = variants('kind', {
  vesk_reply: exact({ kind: is('vesk_reply') }),
  new_session: exact({ kind: is('new_session') }),
  continue: exact({ kind: is('continue'), conversationId: id }),
});
const approvalAction = oneOf(ASSISTANT_RUN_ROUTINE_APPROVAL_ACTIONS);
const token = like(ROUTINE_CONFIRMATION_TOKEN);
const routine = exact({
  name: optional(words(limits.routineName)),
  prompt: optional(words(limits.routinePrompt)),
  schedule,
  target: optional(target),
  approvalActions: optional(
    to(list(approvalAction, ASSISTANT_RUN_ROUTINE_APPROVAL_ACTIONS.length), actions => [...new Set(actions)]),
  ),
  approvalConfirmation: optional(exact({ token })),
});
export type AssistantRunIntentRoutine = Read<typeof routine>;
export const normalizeAssistantRunIntentRoutine = tolerant(routine);

// The item of the wheel that a message came from.

const intent = where(
  record({
    templateId: like(ASSISTANT_RUN_INTENT_TEMPLATE_ID),
    version: int(1),
    action: oneOf(ASSISTANT_RUN_INTENT_ACTIONS),
  }),
  // The system has no item of its own for this action.
  it => it.action !== 'ask_vesk' || !it.templateId.startsWith('sys_'),
);
export type AssistantRunIntent = Read<typeof intent> & { routine?: JsonRecord };

const looseRoutine = (value: unknown): JsonRecord | null =>
  isRecord(value) && isRecord(value.schedule) ? { ...value } : null;

export function normalizeAssistantRunIntent(
  value: unknown,
  strictRoutine: (value: unknown) => JsonRecord | null = looseRoutine,
): AssistantRunIntent | null {
  const read = intent(value);
  if (!read || !isRecord(value) || !Object.hasOwn(value, 'routine')) return read ?? null;
  const card = read.action === 'routine' ? strictRoutine(value.routine) : null;
  return card && { ...read, routine: card };
}

export const normalizeAssistantRunIntentStrict = (value: unknown): AssistantRunIntent | null =>
  normalizeAssistantRunIntent(value, normalizeAssistantRunIntentRoutine);

const receipt = record({ source: or(is('user'), 'system'), memoryId: ifReads(uuid) });
export type AssistantRunIntentReceipt = Read<typeof intent> & Read<typeof receipt> & { detail?: JsonRecord };

/** What Core made of the item, from the answer that created the run. */
export function readAssistantRunIntentReceipt(payload: unknown): AssistantRunIntentReceipt | null {
  const sent = isRecord(payload) ? own(payload, 'intent') : null;
  const read = intent(sent);
  const more = receipt(sent);
  if (!read || !more || !isRecord(sent)) return null;
  const hasDetail = sent.rewrite || sent.watchId || sent.routineId;
  return { ...read, ...more, ...(hasDetail ? { detail: sent } : {}) };
}

const receiptDetail = record({
  rewrite: ifReads(
    record({
      text: to(text(), value => (value.trim() === '' ? undefined : cut(value, limits.rewriteText))),
      brief: orNull(object),
    }),
  ),
  watchId: ifReads(like(WATCH_ID)),
  watchedConversationId: ifReads(id),
  routineId: ifReads(text(200)),
});
export type AssistantRunIntentReceiptDetail = Read<typeof receiptDetail>;
export const readAssistantRunIntentReceiptDetail = (raw: unknown): AssistantRunIntentReceiptDetail =>
  receiptDetail(raw) ?? {};

const shortened = (max: number): Reader<string> => to(text(Number.POSITIVE_INFINITY, 0), value => cut(value, max));
const confirmation = record({
  token,
  actions: where(readable(approvalAction), actions => actions.length > 0),
  routine: record({ name: shortened(200), prompt: shortened(300) }),
  ownerVeskId: text(),
  target,
});
export type AssistantRunRoutineConfirmation = Read<typeof confirmation>;

/** What Core asks the user to confirm once before it takes a routine. */
export function readAssistantRunRoutineConfirmation(payload: unknown): AssistantRunRoutineConfirmation | null {
  if (!isRecord(payload)) return null;
  const { details, error } = payload;
  const inner = isRecord(error) ? error.details : null;
  const found = [details, inner, payload].find(isRecord);
  return confirmation(found?.confirmation) ?? null;
}

// What a message goes on from, and what it is sent with.

export const normalizeAssistantRunResumeRunId = tolerant(like(ASSISTANT_RUN_RESUME_RUN_ID));

const sourceRef = variants('kind', {
  message: record({ kind: is('message'), conversationId: id, messageId: id }),
  artifact_version: record({ kind: is('artifact_version'), artifactId: id, artifactVersionId: id }),
});
export type AssistantRunSourceRef = Read<typeof sourceRef>;
const sourceRefs = readable(sourceRef, { by: it => JSON.stringify(it) });

/** More than Core takes are not cut: the field is left out, and the user's choice is never silently halved. */
export function normalizeAssistantRunSourceRefs(value: unknown): AssistantRunSourceRef[] | null {
  if (!Array.isArray(value) || value.length > ASSISTANT_RUN_SOURCE_REFS_LIMIT) return null;
  const refs = sourceRefs(value);
  return refs && refs.length > 0 ? refs : null;
}

/** The text as Core takes it. The user's own message is shown as it was typed. */
export const canonicalAssistantRunUserText = (value: unknown): string =>
  typeof value === 'string' ? value.trim() : '';
