/**
 * What Core says of the files that a stopped or failed project edit had written on a device.
 * All values here but `DEVICE_PROJECT_EDIT_WRITE_STATES` and `DEVICE_RUN_REVERT_TYPE` are assumed.
 */

export const DEVICE_PROJECT_EDIT_WRITE_STATES = ['not_written', 'partially_written', 'unknown'] as const;
export const DEVICE_PROJECT_EDIT_WRITE_FILE_ACTIONS = [
  'create',
  'write',
  'update',
  'edit',
  'patch',
  'delete',
  'move',
  'rename',
  'copy',
] as const;
/** Core may name others: they all mean that it cannot tell what was written. */
export const DEVICE_PROJECT_EDIT_WRITE_UNKNOWN_REASONS = [
  'device_terminal_facts_missing',
  'write_in_flight',
  'commands_executed',
] as const;
export const DEVICE_PROJECT_EDIT_WRITE_ROLLBACK_KIND = 'device_run_revert';
export const DEVICE_PROJECT_EDIT_WRITE_STATE_LIMITS = {
  files: 500,
  count: 100_000,
  pathChars: 1_024,
  unknownReasons: 16,
} as const;

export const DEVICE_RUN_REVERT_TYPE = 'device_run_revert.v1';
export const DEVICE_RUN_REVERT_LIMITS = { paths: 500, pathChars: 1_024 } as const;
