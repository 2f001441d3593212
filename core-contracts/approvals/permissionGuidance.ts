/** The events of a live session that ask the user for consent. */
import { firstGiven } from '../../shared/reading/loose.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { normalizeVeskLiveGuidanceEvent } from '../domains/live-session/records.ts';
import { permissionTruth } from '../truths.ts';

const asksForConsent = firstGiven('requiresConsent', value => permissionTruth(value) === true);

/** Null for everything that asks for nothing. */
export function normalizeVeskPermissionGuidanceEvent(value: unknown) {
  if (!isRecord(value) || own(value, 'type') !== 'vesk_live_preview.guidance_event' || !asksForConsent(value)) {
    return null;
  }
  const event = normalizeVeskLiveGuidanceEvent(value);
  return event.requiresConsent ? { ...event, requiresConsent: true as const } : null;
}
