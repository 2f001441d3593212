/** What an action worked on, how far it got, and which version a preview shows. In Core's order. */
export const WORK_TARGET_KINDS = Object.freeze(['artifact', 'runtime', 'browser', 'file'] as const);
export const WORK_TARGET_VIEW_MODES = Object.freeze(['compact', 'expanded'] as const);
export const WORK_TARGET_CAPABILITIES = Object.freeze([
  'view',
  'live_frames',
  'interact',
  'take_over',
  'select_element',
  'edit',
] as const);
export const WORK_TARGET_BROWSER_PLANES = Object.freeze([
  'cloud',
  'extension',
  'desktop_in_app',
  'web_reader',
] as const);
export const WORK_TARGET_FILE_SCOPES = Object.freeze(['workspace', 'attachment', 'device'] as const);

export const ACTION_RESULT_STATES = Object.freeze([
  'queued',
  'dispatched',
  'opened',
  'rendered',
  'verified',
  'result_pending',
  'failed',
  'refused',
] as const);
export const ACTION_RESULT_EXECUTION_SITES = Object.freeze([
  'core_cloud',
  'cloud_browser',
  'desktop',
  'browser_extension',
  'runner',
] as const);

export const PREVIEW_VERSION_STATES = Object.freeze(['preparing', 'ready', 'failed'] as const);

export const WORK_TARGET_ID = /^[A-Za-z0-9_.:@-]{1,128}$/;
