/**
 * A goal that Core pursues over many runs, and how the user steers it.
 * Values are assumed where nothing else is said.
 */
import { hexId } from '../ids.ts';

export const CONTINUOUS_TASK_ACTIVE_STATUSES = Object.freeze([
  'defining',
  'awaiting_criteria_confirmation',
  'running',
  'waiting',
  'paused',
] as const); // agreed
export const CONTINUOUS_TASK_STATUSES = Object.freeze([
  ...CONTINUOUS_TASK_ACTIVE_STATUSES,
  'completed',
  'stopped',
] as const); // agreed
export const CONTINUOUS_TASK_WAITING_KINDS = Object.freeze([
  'event',
  'delay',
  'user',
  'executor_offline',
  'budget',
] as const); // agreed
export const CONTINUOUS_TASK_END_REASONS = Object.freeze([
  'criteria_met',
  'user_stopped',
  'budget_declined',
  'user_accepted_current',
] as const); // agreed

export const CONTINUOUS_TASK_CONTROL_ACTIONS = [
  'confirm_criteria',
  'pause',
  'resume',
  'stop',
  'accept',
  'extend_budget',
  'decline_budget',
  'mark_manual_met',
] as const; // assumed, but for the last
export const CONTINUOUS_TASK_CONTROL_OUTCOMES = ['applied', 'unchanged', 'conflict', 'refused'] as const;
export const CONTINUOUS_TASK_CHECK_KINDS = ['command', 'file', 'record', 'model', 'manual'] as const;
export const CONTINUOUS_TASK_CRITERION_STATUSES = ['open', 'met', 'unmet', 'unverifiable'] as const;
export const CONTINUOUS_TASK_VERIFIERS = ['core', 'runner', 'model', 'user'] as const;
export const CONTINUOUS_TASK_PROGRESS_SOURCES = ['model', 'core', 'fallback'] as const;
export const CONTINUOUS_TASK_NEXT_KINDS = ['continue', 'wait', 'ask_user', 'finish'] as const;
export const CONTINUOUS_TASK_INTERJECT_DELIVERIES = ['current_iteration', 'next_iteration', 'queued'] as const;

export const CONTINUOUS_TASK_INTERJECTION_ID = hexId('ctint'); // agreed
export const CONTINUOUS_TASK_CONTROL_EVENT_ID = hexId('ctevt'); // agreed
export const CONTINUOUS_TASK_CRITERION_KEY = /^[A-Za-z0-9_.:-]{1,64}$/;
export const CONTINUOUS_TASK_RECORD_ID = /^[A-Za-z0-9_.:-]{1,512}$/;
export const CONTINUOUS_TASK_IDEMPOTENCY_KEY = /^[A-Za-z0-9_.:-]{8,128}$/; // agreed
export const CONTINUOUS_TASK_LIMITS = Object.freeze({ criteria: 24, didLines: 20, interjectionChars: 8_000 });
