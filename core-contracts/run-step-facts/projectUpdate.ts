/**
 * What Core reports of writing the files of an artifact's version into a project's folder on a device.
 * `ASSISTANT_RUN_PROJECT_UPDATE_NEXT_ACTIONS`, `PROJECT_UPDATE_COUNT_KEYS` and `PROJECT_APPLY_FILES_MEDIA_KINDS` are
 * assumed.
 */
import { SINGLE_FILE_KINDS } from './routeDecision.ts';

export const ASSISTANT_RUN_PROJECT_UPDATE_STEP_IDS = [
  'project.update.applied',
  'project.update.failed',
  'project.update.conflict',
] as const;

/** What the user may do after an update; readers take any code, so that a later Core can offer more. */
export const ASSISTANT_RUN_PROJECT_UPDATE_NEXT_ACTIONS = ['retry_apply', 'move_to_root'] as const;

export const PROJECT_UPDATE_LIMITS = {
  files: 500, // assumed
  path: 1_024,
  words: 400,
  order: 1_000,
  nextActions: 8,
} as const;
export const PROJECT_UPDATE_COUNT_KEYS = ['written', 'deleted', 'unchanged', 'conflicts', 'failed'] as const;
export const PROJECT_UPDATE_PLACEMENTS = ['root', 'subdir', 'explicit'] as const;
export const PROJECT_APPLY_FILES_MEDIA_KINDS = [...SINGLE_FILE_KINDS, 'image', 'video', 'audio', 'media_pack'] as const;
