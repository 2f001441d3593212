/**
 * Steps that say what happened in a run and change nothing of how it stands.
 * All values here are assumed.
 */
import { ASSISTANT_RUN_ATTACHMENT_READ_STEP_ID, ASSISTANT_RUN_WEB_SEARCH_STEP_ID } from './stepIds.ts';

/** Why a run kept a screenshot. */
export const ASSISTANT_RUN_SCREENSHOT_PURPOSES = [
  'observe',
  'before_action',
  'after_action',
  'verify',
  'preview',
  'delivery',
  'user_request',
] as const;

/** The tools that an ordinary chat calls by itself, without an agent. */
export const ASSISTANT_RUN_CHAT_TOOL_STEP_IDS = [
  ASSISTANT_RUN_WEB_SEARCH_STEP_ID,
  ASSISTANT_RUN_ATTACHMENT_READ_STEP_ID,
] as const;
export const CHAT_TOOL_STATUSES = ['started', 'completed', 'failed', 'cancelled'] as const;
export const ASSISTANT_RUN_CHAT_TOOL_RESULT_CODES = [
  'ok',
  'partial',
  'no_results',
  'not_found',
  'not_readable',
  'access_denied',
  'rate_limited',
  'quota_exceeded',
  'timeout',
  'unavailable',
  'cancelled',
  'failed',
] as const;
export const RUN_TIMELINE_CHAT_TOOL_TARGET_KINDS = ['search', 'attachment'] as const;
export const CHAT_TOOL_CALL_ID = /^(?:agent_|chat_)?tool_call_[a-f0-9]{32}$/;
export const ASSISTANT_RUN_CHAT_TOOL_LIMITS = {
  sources: 64,
  url: 2_048,
  title: 300,
  label: 300,
  searchRequests: 1_000,
} as const;
