/**
 * What the timeline of a run shows to everybody, and what only to those who open its details.
 * All values here are assumed.
 */
import { ASSISTANT_RUN_TERMINAL_EVENTS } from '../assistant-run/values.ts';
import { ASSISTANT_RUN_COMMENTARY_EVENT_TYPE } from '../conversation-facts/commentary.ts';
import { ASSISTANT_USER_INTERJECTION_EVENT_TYPE } from '../conversation-facts/fullDuplex.ts';
import {
  ASSISTANT_RUN_MODEL_CALL_STEP_ID,
  ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID,
  ASSISTANT_RUN_PROGRESS_STALLED_STEP_ID,
  ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID,
  CONTENT_PROVENANCE_STEP_ID,
} from '../conversation-facts/stepIds.ts';
import { ASSISTANT_RUN_PROVIDER_HEARTBEAT_STEP_ID } from './runProgress.ts';

/** Events that are no steps and belong to the timeline. */
export const TIMELINE_TYPES = [
  ASSISTANT_RUN_COMMENTARY_EVENT_TYPE,
  ASSISTANT_USER_INTERJECTION_EVENT_TYPE,
  'artifact_version_committed',
  'artifact_self_repair_started',
  'artifact_self_repair_done',
  'artifact_self_repair_failed',
  ...Object.keys(ASSISTANT_RUN_TERMINAL_EVENTS),
];
export const DETAIL_STEP_IDS = [
  'route.started',
  ASSISTANT_RUN_MODEL_CALL_STEP_ID,
  ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID,
  ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID,
  ASSISTANT_RUN_PROVIDER_HEARTBEAT_STEP_ID,
  CONTENT_PROVENANCE_STEP_ID,
];
/** The steps that an incident counts: its row stands for them. */
export const AGGREGATED_STEP_IDS = [
  'agent.step.failed',
  'agent.task.reflected',
  ASSISTANT_RUN_PROGRESS_STALLED_STEP_ID,
];
