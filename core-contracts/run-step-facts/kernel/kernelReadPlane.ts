/**
 * The tool calls and system lines of a run of the agent kernel, as Core tells them to who asks.
 * Values are assumed where nothing else is said.
 */
import { ASSISTANT_MEDIA_OUTPUT_FACT_TOOLS } from '../../attachments/mediaOutput.ts';
import { ASSISTANT_RUN_TOOL_DATA_POLICY_IDS } from '../toolStep.ts';
import { ASSISTANT_RUN_KERNEL_DISPATCH_CODES } from './kernelDispatch.ts';

export const ASSISTANT_RUN_KERNEL_READ_PLANE_LIMITS = { toolCalls: 2_000, reminders: 1_000 } as const;
export const ASSISTANT_RUN_KERNEL_READ_PLANE_DATA_POLICIES = ASSISTANT_RUN_TOOL_DATA_POLICY_IDS;
/** Whether Core kept where the content of the run comes from. */
export const KERNEL_READ_PLANE_PROVENANCES = ['recorded', 'none'] as const; // agreed

export const ASSISTANT_RUN_KERNEL_TOOL_CALL_SITES = [
  'core',
  'core_cloud',
  'cloud_browser',
  'runner',
  'desktop',
  'browser_extension',
] as const;
export const ASSISTANT_RUN_KERNEL_TOOL_RESULT_OUTCOMES = ['ok', 'tool_error', 'refused', 'cancelled'] as const;
/** A refusal that is told by its code alone. */
export const ASSISTANT_RUN_KERNEL_READ_PLANE_REFUSAL_CODES = [
  ...ASSISTANT_RUN_KERNEL_DISPATCH_CODES,
  'tool_unknown',
  'arguments_invalid',
  'budget_exceeded',
  'call_repeated',
  'run_cancelled',
] as const;
export const ASSISTANT_RUN_KERNEL_SIDE_EFFECT_CLASSES = [
  'none',
  'read',
  'write',
  'local_write',
  'remote_write',
  'external',
  'destructive',
] as const;
export const ASSISTANT_RUN_KERNEL_SIDE_EFFECT_OUTCOMES = ['none', 'succeeded', 'failed', 'unknown'] as const;
export const KERNEL_PROVENANCE_ID = /^[A-Za-z0-9_.:-]{1,160}$/;

/** A tool that is called by its name through this one stands for itself in the row. */
export const KERNEL_INVOKE_TOOL = 'tool.invoke'; // agreed
export const KERNEL_BINARY_INSPECT_TOOL = 'binary.inspect'; // agreed
export const KERNEL_DELIVERABLE_VERIFY_TOOL = 'deliverable.verify'; // agreed
export const MEDIA_ROW_TOOLS = ASSISTANT_MEDIA_OUTPUT_FACT_TOOLS; // agreed
export const FILE_CONVERT_ROW_TOOLS = ['file.convert'] as const; // agreed

/** The values that fill a text of Core's. */
export const KERNEL_TEMPLATE_VALUE_NAME = /^[A-Za-z]{1,40}$/; // agreed
export const KERNEL_TEMPLATE_VALUE_MAX = 400; // agreed
export const KERNEL_REMINDER_KIND = 'reminder_text'; // agreed
/** Its values are written for the model. */
export const ASSISTANT_RUN_KERNEL_FAILURE_REDIRECT_REMINDER = 'kernel.reminder.failure_redirect';
export const ASSISTANT_RUN_KERNEL_TOOL_ERROR_TEMPLATES = [
  'kernel.tool_error.not_found',
  'kernel.tool_error.timeout',
  'kernel.tool_error.too_large',
] as const;

export const ASSISTANT_RUN_KERNEL_TOOL_ERROR_REASON_CODES = [
  'arguments_invalid',
  'not_found',
  'access_denied',
  'unreachable',
  'rate_limited',
  'timeout',
  'too_large',
  'unsupported',
  'conflict',
  'dependency_missing',
  'internal',
] as const;
export const KERNEL_TOOL_ERROR_REASON_LINE_MAX = 160; // agreed
export const ASSISTANT_RUN_KERNEL_TOOL_CALL_DISPLAY_TITLE_MAX = 120;

export const ASSISTANT_RUN_KERNEL_DELIVERABLE_LIMITS = { checks: 64, gaps: 100, gapText: 400, path: 4_096 } as const;
export const ASSISTANT_RUN_KERNEL_DELIVERABLE_KINDS = [
  'file',
  'folder',
  'web_page',
  'document',
  'spreadsheet',
  'presentation',
  'pdf',
  'image',
  'audio',
  'video',
  'archive',
  'code',
  'data',
] as const;
export const ASSISTANT_RUN_KERNEL_DELIVERABLE_CHECKS = [
  'exists',
  'not_empty',
  'opens',
  'format',
  'size',
  'content',
  'links',
  'renders',
  'runs',
  'matches_request',
] as const;
export const ASSISTANT_RUN_KERNEL_DELIVERABLE_CHECK_STATES = ['passed', 'failed', 'skipped', 'unavailable'] as const;

/** Offers to let the conversation go on from another computer. */
export const KERNEL_REMOTE_CONTROL_OFFER_PLACE = 'desktop_thread_switch'; // agreed
export const KERNEL_REMOTE_CONTROL_DEVICE_NAME_MAX = 80; // agreed
export const KERNEL_REMOTE_CONTROL_CONVERSATION_ID = /^[A-Za-z0-9_.:@-]{1,128}$/; // agreed
