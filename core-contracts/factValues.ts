/**
 * The words, limits and id forms of the facts that a run reports of its steps.
 * Values are assumed where nothing else is said.
 */
import { hexId } from './ids.ts';

/** The key of one step of an agent's plan. */
export const STEP_KEY = /^[A-Za-z0-9_.:-]{1,160}$/; // agreed
/** A task that runs beside the chat: of the agent, of a subagent, or a continuous one. */
export const TASK_ID = /^(?:agent_run|stask|ctask)_[a-f0-9]{32}$/; // agreed
/** The name of a file, which is no path. */
export const ATTACHMENT_FILE_NAME = /^(?!\.{1,2}$)[^/\\\u0000-\u001f\u007f]{1,255}$/;
export const ATTACHMENT_ID = hexId('assistant_attachment'); // agreed
export const DEVICE_LOCAL_REF_ID = hexId('device_local_ref'); // agreed
/** Stands in place of a digest where the device keeps its content to itself; it is never compared with bytes. */
export const DEVICE_LOCAL_REVISION = /^dlr1:[a-f0-9]{64}$/; // agreed
/** A model as Core names it: `provider/model`, with a version where it has one. */
export const MODEL_REF = /^[A-Za-z0-9_.:/@-]{1,512}$/; // agreed

export const RUN_DURATION_MAX_MS = 7 * 24 * 60 * 60 * 1_000; // agreed

/** The sequences in which the places count that report facts of one run. */
export const RUN_TIMELINE_SOURCE_SEQ_SPACES = [
  'core',
  'agent_task',
  'device_run',
  'local_runner',
  'device_node',
] as const;
export const RUN_TIMELINE_FILE_OPS = [
  'read',
  'list',
  'search',
  'create',
  'write',
  'edit',
  'append',
  'patch',
  'delete',
  'move',
  'rename',
  'copy',
  'mkdir',
  'batch',
] as const;
export const RUN_TIMELINE_LINE_LIMIT = 100_000_000;
export const RUN_TIMELINE_APPROVAL_RESULTS = [
  'approved',
  'auto_approved',
  'denied',
  'expired',
  'cancelled',
  'superseded',
] as const;
export const RUN_TIMELINE_APPROVAL_SURFACES = ['desktop', 'web', 'ios', 'android', 'companion', 'core'] as const;
export const RUN_TIMELINE_TARGET_KINDS = [
  'project_file',
  'project_folder',
  'url',
  'preview',
  'search',
  'attachment',
  'document',
  'artifact',
  'memory',
  'chat',
  'task',
  'process',
  'terminal',
  'app',
  'window',
  'browser_tab',
  'device',
  'skill',
  'mcp',
] as const;
/** What the user is asked to confirm before a step that stopped goes on. */
export const RUN_TIMELINE_CONFIRMATION_KINDS = [
  'tool',
  'command',
  'file',
  'browser',
  'device',
  'desktop',
  'app',
  'mcp',
  'budget',
] as const;
export const RUN_TIMELINE_CONFIRMATION_LINK_KEYS = ['kind', 'toolCallId', 'toolStepId', 'confirmationId'] as const; // agreed

export const RUN_TIMELINE_EVIDENCE_LIMITS = {
  /** The largest evidence image. */
  bytes: 5 * 1024 * 1024,
  dimension: 32_768,
  title: 300,
  label: 300,
} as const; // agreed, but for the last three
/** What a tool call came to, in one line. */
export const ASSISTANT_RUN_TOOL_RESULT_SUMMARY_MAX = 400;
export const AGENT_RUN_PLAN_STEPS_LIMITS = { steps: 64, title: 200 } as const;
export const AGENT_RUN_VERIFICATION_LIMITS = { command: 2_000, cwd: 1_024, checks: 64 } as const;
