/**
 * Which browser a run uses, and what the user is asked when a login needs their own computer.
 * All values here but `ASSISTANT_RUN_BROWSER_PLANE_STEP_ID` are assumed.
 */

export const ASSISTANT_RUN_BROWSER_PLANE_STEP_ID = 'run.browser_plane';

export const ASSISTANT_RUN_BROWSER_PLANE_REASON_CODES = [
  'desktop_available',
  'desktop_offline',
  'desktop_unsupported',
  'no_desktop',
  'login_needs_desktop',
  'user_choice',
  'policy',
] as const;
export const ASSISTANT_RUN_BROWSER_CLOUD_BACKENDS = ['core_browser', 'remote_browser'] as const;
/** Why a confirmation of the desktop's browser cannot be given on the web. */
export const ASSISTANT_RUN_BROWSER_WEB_APPROVAL_REASONS = [
  'remote_control_off',
  'approval_key_missing',
  'desktop_unsupported',
  'policy',
] as const;

export const ASSISTANT_RUN_BROWSER_BINDING_CARD_KIND = 'browser_login_binding';
/** What the card offers, in its order. */
export const ASSISTANT_RUN_BROWSER_PLANE_CHOICES = ['bind_desktop', 'continue_in_cloud'] as const;
/** What the user's choice is sent as. */
export interface BrowserPlaneChoiceRequest {
  choice: (typeof ASSISTANT_RUN_BROWSER_PLANE_CHOICES)[number];
}
/** Where it goes, by Core's own path or by the one that it has on the web side; it names the run. */
export const ASSISTANT_RUN_BROWSER_DECISION_PATH =
  /^\/(?:api|v1)\/chat\/runs\/(?!\.{1,2}\/)([A-Za-z0-9._:-]{1,512})\/browser-plane$/;
