/** Copies of Core's own limits. */
export const LOCAL_RUNNER_SHADOW_LIMITS = {
  /** Of a path inside a folder, in UTF-8. */
  pathBytes: 1_024,
  label: 160,
  revertTargets: 500,
  code: 128,
  /** A Runner with more names none, and Core then leaves its runs alone. */
  activeRunsPerRunner: 200,
} as const;

/** What a batch of file operations counts beside deletions, moves, creations and modifications. */
export const LOCAL_FILE_BATCH_FULL_OPS_COUNT_KEYS = [
  'copies',
  'renames',
  'movesOut',
  'copiesOut',
  'copiesIn',
  'movesIn',
] as const;
/** Of whole folders that are copied out of the project. */
export const LOCAL_FILE_BATCH_COPY_OUT_DIR_COUNT_KEYS = [
  'copiesOutDirs',
  'copiesOutDirFiles',
  'copiesOutDirBytes',
] as const;
