/** `ASSISTANT_ARTIFACT_PROJECT_PLACEMENT_STATES` and `ASSISTANT_ARTIFACT_PROJECT_NEXT_ACTIONS` are assumed. */

/** Where a version that a reply brought stands with respect to a project. */
export const ASSISTANT_ARTIFACT_PROJECT_PLACEMENT_STATES = ['not_bound', 'not_written', 'written'] as const;
/** Who holds the files of the project: Core, or the folder on a device that is bound to it. */
export const ASSISTANT_ARTIFACT_PROJECT_FILES_AUTHORITIES = ['core', 'device'] as const;
/** What the user can do about a version that is not yet in its project. */
export const ASSISTANT_ARTIFACT_PROJECT_NEXT_ACTIONS = [
  'write_to_project',
  'review_changes',
  'resolve_conflict',
  'choose_path',
  'reconnect_device',
  'retry',
  'keep_as_artifact',
] as const;
/** How many of them one version may have. */
export const ASSISTANT_ARTIFACT_PROJECT_NEXT_ACTIONS_MAX = 8;
