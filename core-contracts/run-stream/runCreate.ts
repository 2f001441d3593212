/**
 * The fields of a request that creates a run, as far as they have rules of their own.
 * `ROUTINE_CONFIRMATION_TOKEN`, `DESKTOP_PERMISSION_LEVELS` and `RUN_TARGET_DATA_POLICY_UNKNOWN_CODE` are assumed.
 */
import { hexId } from '../ids.ts';

export const ASSISTANT_RUN_INTENT_ACTIONS = [
  'brief_dispatch',
  'watch',
  'rewrite_draft',
  'open_vesk_chat',
  'remember',
  'summarize',
  'routine',
  'subtasks',
  'ask_vesk',
] as const;
/** One of the system's own items, or one that the user made. */
export const ASSISTANT_RUN_INTENT_TEMPLATE_ID =
  /^(?:sys_(?:brief_dispatch|watch|rewrite_draft|open_vesk_chat|remember|summarize|routine|subtasks)|vit_[a-f0-9]{24})$/;
export const ASSISTANT_RUN_INTENT_LIMITS = {
  routineName: 200,
  routinePrompt: 1_500,
  scheduleFields: 12,
  scheduleValue: 200,
  rewriteText: 6_000,
} as const;
export const ASSISTANT_RUN_ROUTINE_APPROVAL_ACTIONS = [
  'device_control',
  'send_message',
  'purchase',
  'delete_data',
  'publish',
  'external_write',
] as const;
export const ROUTINE_CONFIRMATION_TOKEN = /^rtc_[a-f0-9]{24}$/;
/** Refusals that belong to the item which a message came from. */
export const ASSISTANT_RUN_INTENT_REFUSAL_CODE = /^(?:intent|vesk|veskbrell|personal_agent)_[a-z_]{1,48}$/;
export const WATCH_ID = hexId('vesk_resp');

export const ASSISTANT_RUN_RESUME_RUN_ID = /^[A-Za-z0-9_.:-]{1,160}$/;
export const ASSISTANT_RUN_SOURCE_REFS_LIMIT = 8;
export const ASSISTANT_RUN_SOURCE_REF_ID = /^[A-Za-z0-9._:-]{1,512}$/;

export const RUN_MODEL_POLICY_CANDIDATE_LIMIT = 8;
export const RUN_MODEL_POLICY_MAX_PRICE_USD = 100_000;

/** How far the assistant may go on this computer, and when it asks. */
export const DESKTOP_PERMISSION_LEVELS = ['read_only', 'ask', 'auto', 'full'] as const;
export const RUN_PERMISSION_MODES = ['ask', 'auto', 'plan', 'bypass'] as const;
export const REQUESTED_MODEL_ID_MAX = 160;

/** Nobody knows any more what may leave the folder that the run would work in. */
export const RUN_TARGET_DATA_POLICY_UNKNOWN_CODE = 'run_target_data_policy_unknown';
