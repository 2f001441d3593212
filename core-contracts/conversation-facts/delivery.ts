/**
 * What a run handed over at its end, and when it was last heard of.
 * All values here but `ASSISTANT_RUN_DELIVERY_CHECK_STATES` and `ASSISTANT_RUN_ACTIVITY_CLOCK_KEYS` are assumed.
 */

export const ASSISTANT_RUN_DELIVERY_EXECUTION = [
  'completed',
  'partial',
  'not_completed',
  'failed',
  'cancelled',
  'timed_out',
  'interrupted',
] as const;
export const ASSISTANT_RUN_DELIVERY_DELIVERABLE_KINDS = [
  'artifact',
  'file',
  'project_file',
  'project_change',
  'document',
  'image',
  'video',
  'page',
  'preview',
  'url',
  'message',
  'attachment',
  'command',
  'process',
  'task',
  'memory',
  'other',
] as const;
export const ASSISTANT_RUN_DELIVERY_CHECK_STATES = ['passed', 'failed', 'unverified'] as const;
export const ASSISTANT_RUN_DELIVERY_LIMITS = {
  deliverables: 64,
  checks: 64,
  unresolved: 64,
  ref: 1_024,
  text: 500,
  scope: 500,
} as const;
/** Names what was delivered: an id, a path or an address on one line. */
export const DELIVERABLE_REF = /^[^\s\u0000-\u001f\u007f](?:[^\u0000-\u001f\u007f]*[^\s\u0000-\u001f\u007f])?$/;
export const UNRESOLVED_CODE = /^[A-Za-z0-9_.:-]{1,120}$/;

export const ASSISTANT_RUN_ACTIVITY_CLOCK_KEYS = [
  'lastContactAt',
  'lastModelOutputAt',
  'lastMeaningfulProgressAt',
] as const;
