/**
 * The screenshots that a run keeps of what it did, on the device that took them or at Core.
 * Assumed are the sources of screenshots, and the states, the codes of errors and the reasons for clearing of evidence.
 */

import { RUN_TIMELINE_EVIDENCE_LIMITS } from '../factValues.ts';
import { hexId } from '../ids.ts';
import { runRoutes } from '../run-stream/routes.ts';

export const RUNNER_EVIDENCE_REF = hexId('runner_evidence');
export const SCREENSHOT_ATTACHMENT_ID = /^(?:browser|device)_attachment_[a-f0-9]{32}$/;
export const RUN_TIMELINE_SCREENSHOT_MIME_TYPES = ['image/png', 'image/jpeg', 'image/webp'] as const;
/** The assistant's own captures, steps of desktop control, and pages of a preview. */
export const RUN_TIMELINE_SCREENSHOT_SOURCES = ['vesk_use', 'desktop_control', 'preview_panel'] as const;
export const RUN_EVIDENCE_VARIANTS = ['full', 'thumbnail'] as const;

/** The list of a run's evidence; DELETE clears it. */
export const RUN_EVIDENCE_ROUTES = { bff: runRoutes.evidenceList.template } as const;
/** How many items of one run are read. */
export const RUN_EVIDENCE_LIST_ITEMS = 500;
export const RUN_EVIDENCE_STATES = ['available', 'device_offline', 'unavailable', 'cleared', 'expired'] as const;
export const RUN_EVIDENCE_CLEARED_REASONS = [
  'user',
  'retention',
  'quota',
  'run_deleted',
  'conversation_deleted',
  'device_removed',
] as const;
export const RUN_EVIDENCE_DEVICE_CLEAR_STATES = [
  'cleared',
  'nothing_held',
  'queued',
  'device_offline',
  'not_allowed',
  'failed',
] as const;
export const RUN_EVIDENCE_ERROR_CODES = [
  'evidence_request_invalid',
  'evidence_not_found',
  'evidence_not_allowed',
  'evidence_cleared',
  'evidence_expired',
  'evidence_too_large',
  'evidence_not_image',
  'evidence_unavailable',
  'evidence_device_timeout',
  'device_offline',
] as const;

export const LOCAL_RUNNER_EVIDENCE_LIMITS = {
  bytes: RUN_TIMELINE_EVIDENCE_LIMITS.bytes,
  thumbnailBytes: 256 * 1024,
  listItems: RUN_EVIDENCE_LIST_ITEMS,
} as const;
/** A run as the Local Runner names it, or `vesk_use_local` for a capture that belongs to none. */
export const RUNNER_IDENTIFIER = /^[A-Za-z0-9_.:-]{1,160}$/;
