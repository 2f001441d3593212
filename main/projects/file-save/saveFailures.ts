/** Why a state of a project was not written into its folder. Nothing here names a place on this computer. */
export const DESKTOP_PROJECT_SAVE_FAILURES = Object.freeze({
  rootUnbound: 'desktop_project_root_unbound',
  pathRejected: 'desktop_project_path_rejected',
  writeFailed: 'desktop_project_write_failed',
  runnerFilesUnsupported: 'desktop_project_runner_files_unsupported',
  runnerUnavailable: 'desktop_project_runner_files_unavailable',
  runnerBusy: 'desktop_project_runner_files_busy',
  runnerPolicyDenied: 'desktop_project_runner_files_policy_denied',
});
type Failure = keyof typeof DESKTOP_PROJECT_SAVE_FAILURES;

export class DesktopProjectSaveError extends Error {
  override readonly name = 'DesktopProjectSaveError';
  readonly code: string;
  constructor(failure: Failure, message: string) {
    super(message);
    this.code = DESKTOP_PROJECT_SAVE_FAILURES[failure];
  }
}

const RUNNER: readonly (readonly [codes: RegExp, failure: Failure, message: string])[] = [
  [
    /^runner_(?:files|method)_unsupported$/,
    'runnerFilesUnsupported',
    'The Local Runner on this desktop cannot write files for the trusted UI (files.v1).',
  ],
  [
    /^runner_(?:unavailable|not_installed|not_running)$/,
    'runnerUnavailable',
    'The Local Runner is not running on this desktop.',
  ],
  [/^fs_binding_busy$/, 'runnerBusy', 'A run is writing this folder; the checkpoint was not saved.'],
  [/^binding_root_unavailable$/, 'rootUnbound', 'The project folder is not available on this desktop.'],
  [/^policy_denied$/, 'runnerPolicyDenied', 'The folder policy does not allow writes.'],
];

/** What the Runner refused, in the words of a save. */
export function runnerFailure(code: string, operation: string): DesktopProjectSaveError {
  const known = RUNNER.find(([codes]) => codes.test(code));
  if (known) return new DesktopProjectSaveError(known[1], known[2]);
  const shown = /^[a-z0-9_]{1,64}$/.test(code) ? code : 'runner_error';
  if (/^(?:fs_path_|fs_protected_path|files_request_invalid$|path_denied$)/.test(code)) {
    return new DesktopProjectSaveError('pathRejected', `Path is not allowed (${shown}).`);
  }
  return new DesktopProjectSaveError('writeFailed', `The Local Runner could not ${operation} (${shown}).`);
}
