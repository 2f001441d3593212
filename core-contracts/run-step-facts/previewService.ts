/**
 * How what a run produced will be previewed: by a service that the user allows, or by opening the file.
 * All values here but `ASSISTANT_RUN_PREVIEW_SERVICE_DECISION_PATH`, `ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_KEYS` and
 * `ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_KEYS` are assumed.
 */
import { runRoutes } from '../run-stream/routes.ts';

export const ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_STEP_ID = 'preview.service.proposed';
export const ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_STEP_ID = 'preview.service.not_needed';

export const ASSISTANT_RUN_PREVIEW_SERVICE_KINDS = ['dev_server', 'static'] as const;
/** Why a development server is needed. */
export const ASSISTANT_RUN_PREVIEW_SERVICE_RUNTIME_REASONS = [
  'dev_script',
  'framework',
  'build_step',
  'server_code',
  'api_routes',
  'typescript_sources',
  'package_imports',
] as const;
/** Why the files must be served, though nothing has to run. */
export const ASSISTANT_RUN_PREVIEW_SERVICE_STATIC_REASONS = [
  'module_scripts',
  'local_requests',
  'absolute_paths',
  'service_worker',
  'several_pages',
  'media_files',
  'wasm',
] as const;
export const ASSISTANT_RUN_PREVIEW_SERVICE_CONSENT = ['required', 'remembered', 'not_required', 'declined'] as const;
export const ASSISTANT_RUN_PREVIEW_SERVICE_OUTCOMES = [
  'awaiting_user',
  'starting',
  'started',
  'skipped',
  'failed',
] as const;
export const ASSISTANT_RUN_PREVIEW_SERVICE_VERIFICATION = ['not_run', 'passed', 'failed'] as const;

export const ASSISTANT_RUN_PREVIEW_SERVICE_DIRECT_REASONS = [
  'self_contained',
  'static_entry',
  'single_file',
  'no_service_needed',
] as const;
export const ASSISTANT_RUN_PREVIEW_SERVICE_STATIC_ENTRIES = [
  'index_html',
  'html_file',
  'svg',
  'image',
  'pdf',
  'markdown',
] as const;
export const ASSISTANT_RUN_PREVIEW_SERVICE_OPEN_ISSUES = [
  'missing_local_ref',
  'absolute_ref',
  'outside_root_ref',
  'module_script',
  'local_request',
  'empty_document',
  'unreadable_entry',
] as const;
export const ASSISTANT_RUN_PREVIEW_SERVICE_RECORD_OUTCOMES = ['pending', 'started', 'skipped', 'failed'] as const;

/** Where the user's decision is posted. */
export const ASSISTANT_RUN_PREVIEW_SERVICE_DECISION_PATH = runRoutes.previewService;

// assumed: the keys of each fact that a run's state keeps.
export const ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_KEYS = [
  'stepId',
  'kind',
  'reasons',
  'reason',
  'consent',
  'outcome',
  'verification',
  'failureCode',
  'decision',
  'command',
  'port',
  'nextAction',
  'history',
  'localizedDetail',
] as const;
export const ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_KEYS = [
  'stepId',
  'reason',
  'entry',
  'openCheck',
  'fileOpen',
  'localizedDetail',
] as const;
