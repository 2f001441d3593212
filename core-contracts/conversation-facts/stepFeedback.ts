/**
 * All values here but `STEP_FEEDBACK_TOOL_STEP_IDS`, `ASSISTANT_RUN_TOOL_STEP_FEEDBACK_KEYS` and `STEP_FEEDBACK_LIMITS`
 * are assumed.
 */

/** A device's quick check of the files that a step wrote. */

/** The steps that may carry one, and the key under which they do. */
export const STEP_FEEDBACK_TOOL_STEP_IDS = [
  'tool.project.write_file',
  'tool.project.propose_patch',
  'tool.project.file_batch',
] as const;
export const ASSISTANT_RUN_TOOL_STEP_FEEDBACK_KEYS = ['feedback'] as const;

export const STEP_FEEDBACK_LIMITS = {
  files: 32,
  label: 512,
  count: 100_000,
  lines: 1_000_000,
  position: 10_000_000,
  relatedTests: 16,
} as const;
/** Why there was no check, which never means that it passed. */
export const STEP_FEEDBACK_REASONS = [
  'no_device',
  'device_offline',
  'device_unsupported',
  'disabled',
  'no_files',
  'too_large',
  'timeout',
  'failed',
] as const;
export const STEP_FEEDBACK_COUNT_KEYS = ['files', 'checked', 'errors', 'warnings'] as const;
export const STEP_FEEDBACK_CHECK_STATES = ['passed', 'failed', 'partial', 'not_run', 'unavailable', 'timeout'] as const;
export const STEP_FEEDBACK_LANGUAGES = [
  'typescript',
  'javascript',
  'json',
  'html',
  'css',
  'markdown',
  'yaml',
  'toml',
  'xml',
  'sql',
  'shell',
  'python',
  'ruby',
  'php',
  'go',
  'rust',
  'java',
  'kotlin',
  'swift',
  'c',
  'cpp',
  'csharp',
  'other',
] as const;
export const STEP_FEEDBACK_FILE_STATUSES = [
  'clean',
  'warnings',
  'errors',
  'not_checked',
  'unsupported',
  'too_large',
  'deleted',
] as const;
