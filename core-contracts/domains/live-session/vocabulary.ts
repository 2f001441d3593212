/** The words of live sessions: what is watched, what stands in the way, and what was allowed. */
import { fold, isFilled, vocabulary } from '../../../shared/reading/loose.ts';
import { or, own } from '../../../shared/reading/read.ts';

export const normalizeVeskLiveSessionStatus = or(
  vocabulary({
    draft: '',
    pending: 'queued',
    active: 'running live',
    paused: '',
    handoff_pending: 'handoff',
    resumable: '',
    completed: 'done',
    failed: 'error',
    closed: 'cancelled canceled',
  }),
  'unknown',
);
export const normalizeVeskLiveSourceType = or(
  vocabulary({
    mobile_camera: 'camera',
    mobile_screen: 'phone_screen',
    desktop_screen: 'screen',
    desktop_window: 'window',
    browser_tab: 'browser_extension browser_companion vesk_browser_companion current_tab tab',
    browser_dom: 'dom',
    browser_screenshot: 'screenshot',
    artifact_preview: '',
    audio_input: 'microphone mic',
  }),
  'unknown',
);
export const normalizeVeskLiveSourceBlockerKind = or(
  vocabulary({
    blocked_by_site_protection: 'site_protection site_protection_or_captcha request_blocked unusual_traffic',
    captcha_required: 'captcha recaptcha hcaptcha',
    login_required: 'sign_in_required signed_out authentication_required',
    permission_required: 'needs_permission approval_required confirmation_required',
    browser_permission_required: 'debugger_permission active_tab_permission',
    access_denied: 'forbidden 403',
    paywall_or_subscription: 'paywall subscription_required',
    form_validation_blocked: 'validation_blocked required_field',
    dynamic_page_unready: 'page_did_not_expose_usable_surface',
    network_or_timeout: 'timeout regional_site_unreachable_or_slow',
    source_unavailable: 'tab_summary_unavailable',
  }),
  'unknown',
);
export const normalizeVeskLiveFrameSampleKind = or(
  vocabulary({
    keyframe: 'frame',
    screenshot: '',
    camera_frame: 'camera',
    screen_frame: 'screen',
    dom_snapshot: 'dom',
    page_state: '',
    artifact_preview: '',
  }),
  'unknown',
);
export const normalizeVeskLiveAudioTurnSpeaker = or(
  vocabulary({ user: '', assistant: 'model', environment: 'ambient', system: '' }),
  'unknown',
);
export const normalizeVeskLiveGuidanceEventType = or(
  vocabulary({
    voice_guidance: 'voice',
    text_guidance: 'text',
    source_summary: 'summary',
    task_step: 'step',
    permission_request: 'permission',
    action_plan: 'plan',
    handoff: '',
    memory_candidate: '',
    risk_warning: 'risk',
  }),
  'unknown',
);
export const normalizeVeskLiveGuidanceStatus = or(
  vocabulary({
    queued: 'pending',
    running: 'active',
    waiting: '',
    requires_permission: 'permission',
    succeeded: 'success completed',
    failed: 'error',
    blocked: '',
    cancelled: 'canceled',
  }),
  'unknown',
);
export const normalizeVeskLiveHandoffStatus = or(
  vocabulary({
    draft: '',
    requested: 'pending',
    ready: '',
    claimed: '',
    running: 'active',
    completed: 'done',
    failed: '',
    cancelled: 'canceled',
    expired: '',
  }),
  'unknown',
);
export const normalizeVeskLiveConsentKind = or(
  vocabulary({
    camera: '',
    screen: '',
    microphone: 'mic',
    current_tab: 'browser_tab',
    dom: '',
    location: '',
    high_risk_automation: 'automation',
    graph_write: 'graph',
    maintenance_worker: 'maintenance',
    retention: '',
  }),
  'unknown',
);
export const normalizeVeskLiveConsentDecision = or(
  vocabulary({
    granted: 'allow approved',
    denied: 'deny rejected',
    ask: 'pending',
    revoked: '',
    expired: '',
  }),
  'unknown',
);
export const normalizeVeskLiveGateStatus = or(
  vocabulary({ disabled: '', gated: '', dry_run: 'dryrun', probe_only: 'probe', blocked: '' }),
  'unknown',
);

const VESK_LIVE_SOURCE_SIGNAL_KINDS = [
  'source.connected',
  'source.updated',
  'source.paused',
  'source.resumed',
  'source.disconnected',
  'frame.sampled',
  'audio.turn',
  'observation.created',
  'guidance.created',
  'handoff.requested',
  'consent.updated',
  'retention.updated',
] as const;
export type VeskLiveSourceSignalKind = (typeof VESK_LIVE_SOURCE_SIGNAL_KINDS)[number] | 'unknown';
const signalKinds = new Map<string, VeskLiveSourceSignalKind>(VESK_LIVE_SOURCE_SIGNAL_KINDS.map(kind => [kind, kind]));

/** These alone are written with dots, whatever stands between their words. */
export const normalizeVeskLiveSourceSignalKind = (value: unknown): VeskLiveSourceSignalKind =>
  signalKinds.get(fold(value).replaceAll('_', '.')) ?? 'unknown';

const permissionStatus = vocabulary({
  not_required: 'none optional',
  prompt: 'ask required not_determined missing',
  granted: 'allow allowed approved',
  limited: 'partial degraded',
  denied: 'deny rejected blocked',
  revoked: '',
  expired: '',
  unknown: '',
});
export type VeskLivePermissionStatus = NonNullable<ReturnType<typeof permissionStatus>>;
const DECIDED = new Map<unknown, VeskLivePermissionStatus>([
  ['granted', 'granted'],
  ['denied', 'denied'],
  ['ask', 'prompt'],
  ['revoked', 'revoked'],
  ['expired', 'expired'],
]);

/** Told by the decision where the status says nothing. */
export const normalizeVeskLivePermissionStatus = (
  value: unknown,
  fallbackDecision?: unknown,
): VeskLivePermissionStatus => permissionStatus(value) ?? DECIDED.get(fallbackDecision) ?? 'unknown';

const sourceStatus = vocabulary({
  connected: 'connect',
  active: 'running live updated resumed ok',
  paused: 'pause',
  limited: 'degraded partial',
  blocked: 'blocked_by_site_protection captcha_required login_required access_denied',
  permission_required: 'needs_permission',
  permission_denied: 'denied',
  disconnected: 'disconnect stopped',
  unknown: '',
});
export type VeskLiveSourceStatus = NonNullable<ReturnType<typeof sourceStatus>>;
const OF_PERMISSION = new Map<string, VeskLiveSourceStatus>([
  ['denied', 'permission_denied'],
  ['revoked', 'permission_denied'],
  ['prompt', 'permission_required'],
  ['limited', 'limited'],
]);
const permissionState = vocabulary({
  permission_denied: 'denied blocked not_allowed not_authorized',
  permission_required: 'prompt ask required missing not_determined',
});
const OF_SIGNAL = new Map<string, VeskLiveSourceStatus>([
  ['source.connected', 'connected'],
  ['source.updated', 'active'],
  ['source.resumed', 'active'],
  ['source.paused', 'paused'],
  ['source.disconnected', 'disconnected'],
]);

/** What was permitted counts before what the source says of itself. */
export const normalizeVeskLiveSourceStatus = (
  value: unknown,
  kind: string,
  permissionStateText: unknown,
  permission: string | undefined,
): VeskLiveSourceStatus =>
  OF_PERMISSION.get(permission ?? '') ??
  permissionState(permissionStateText) ??
  sourceStatus(value) ??
  OF_SIGNAL.get(kind) ??
  'unknown';

const retryability = vocabulary({
  retryable: 'retry transient',
  not_retryable: 'non_retryable no_retry terminal',
  user_action_required:
    'needs_user login_required permission_required captcha_required approval_required confirmation_required',
  unknown: '',
});
export type VeskLiveRetryability = NonNullable<ReturnType<typeof retryability>>;
const NEEDS_USER = new Set([
  'login_required',
  'permission_required',
  'browser_permission_required',
  'captcha_required',
]);

/** Whether it helps to try again, told by what stands in the way where nothing else says so. */
export function normalizeVeskLiveRetryability(value: unknown, blockerKind?: string): VeskLiveRetryability {
  let told = value;
  // A record may hold its word some records deep; one that holds itself ends the search.
  for (const seen = new Set(); isFilled(told) && !seen.has(told); ) {
    seen.add(told);
    const record = told;
    told = ['retryability', 'retry_ability', 'status', 'reason'].map(key => own(record, key)).find(one => one != null);
  }
  const known = retryability(told);
  if (known) return known;
  if (blockerKind === undefined || blockerKind === 'unknown') return 'unknown';
  return NEEDS_USER.has(blockerKind) ? 'user_action_required' : 'not_retryable';
}
