/** Which answers of Core prove that a sign-in is gone. Every other failure leaves it alone. */
import {
  EXPIRED_CODES,
  INVALID_CODES,
  PUSH_EVENT_TYPES,
  SIGNED_OUT_ELSEWHERE_CODES,
} from '../../core-contracts/account/sessionEnd.ts';
import { DEVICE_MODEL } from '../../core-contracts/account/values.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';

export type AuthSessionInvalidReason = 'signed_out_elsewhere' | 'expired' | 'invalid';

export interface AuthSessionInvalidation {
  code: string;
  reason: AuthSessionInvalidReason;
  /** What kind of computer the sign-out was made on, where Core tells. */
  byDeviceModel?: string | null;
}

const REASONS: ReadonlyMap<string, AuthSessionInvalidReason> = new Map([
  ...SIGNED_OUT_ELSEWHERE_CODES.map(code => [code, 'signed_out_elsewhere'] as const),
  ...EXPIRED_CODES.map(code => [code, 'expired'] as const),
  ...INVALID_CODES.map(code => [code, 'invalid'] as const),
]);
/** Older builds of Core say it in words only. */
const INVALID_MESSAGE_PATTERNS = [/gateway token is invalid/i];
const CODE = /^[a-z0-9_.:-]{1,120}$/;
const EVENTS_MAX = 50;

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const ofError = (payload: JsonRecord): JsonRecord => {
  const error = own(payload, 'error');
  return isRecord(error) ? error : {};
};

/** The code of a refusal in lower case, or the empty text. */
export function readAuthFailureCode(payload: unknown): string {
  if (!isRecord(payload)) return '';
  const codes = [
    own(ofError(payload), 'code'),
    own(payload, 'code'),
    own(payload, 'errorCode'),
    own(payload, 'error_code'),
  ];
  return codes.map(trimmed).find(Boolean)?.toLowerCase() ?? '';
}

export const authSessionInvalidReasonForCode = (code: string): AuthSessionInvalidReason | null =>
  REASONS.get(code.toLowerCase()) ?? null;

/** Null unless the answer proves that the sign-in of the presented token is gone. */
export function classifyAuthSessionFailure(status: number, payload: unknown): AuthSessionInvalidation | null {
  if (status !== 401) return null;
  const code = readAuthFailureCode(payload);
  if (code !== '') {
    const reason = authSessionInvalidReasonForCode(code);
    return reason && { code, reason };
  }
  if (!isRecord(payload)) return null;
  const error = ofError(payload);
  const messages = [
    own(payload, 'error'),
    own(payload, 'message'),
    own(payload, 'detail'),
    own(error, 'message'),
    own(error, 'detail'),
  ].map(trimmed);
  const saysSo = messages.some(message => INVALID_MESSAGE_PATTERNS.some(pattern => pattern.test(message)));
  return saysSo ? { code: 'auth_gateway_token_invalid', reason: 'invalid' } : null;
}

/** An invalidation that came over a border; null when it is none. */
export function normalizeAuthSessionInvalidation(value: unknown): AuthSessionInvalidation | null {
  if (!isRecord(value)) return null;
  const code = trimmed(own(value, 'code')).toLowerCase().slice(0, 120);
  const reason = own(value, 'reason');
  if (reason !== 'signed_out_elsewhere' && reason !== 'expired' && reason !== 'invalid') return null;
  if (code !== '' && !CODE.test(code)) return null;
  const byDeviceModel = normalizeDeviceModelCoarse(own(value, 'byDeviceModel'));
  return { code, reason, ...(byDeviceModel && { byDeviceModel }) };
}

/** Another device's model as Core relays it; null for what could be more than a model. */
export function normalizeDeviceModelCoarse(value: unknown): string | null {
  const model = trimmed(value).replace(/\s+/g, ' ');
  return DEVICE_MODEL.test(model) ? model : null;
}

/** The first end of the sign-in that Core has put into an answer, whatever else that is about. */
export function readPushedSessionRevocation(payload: unknown): AuthSessionInvalidation | null {
  if (!isRecord(payload)) return null;
  const found = revocationFromEvent(payload) ?? revocationFromEvent(own(payload, 'event'));
  if (found) return found;
  const named = [own(payload, 'sessionRevoked'), own(payload, 'session_revoked')].find(isRecord);
  if (named) return revocationFromEvent({ type: 'session.revoked', ...named });
  const events = own(payload, 'events');
  for (const event of Array.isArray(events) ? events.slice(0, EVENTS_MAX) : []) {
    const revocation = revocationFromEvent(event);
    if (revocation) return revocation;
  }
  return null;
}

function revocationFromEvent(event: unknown): AuthSessionInvalidation | null {
  if (!isRecord(event)) return null;
  const type = trimmed(own(event, 'type')).toLowerCase();
  if (!(PUSH_EVENT_TYPES as readonly string[]).includes(type)) return null;
  const hasExpired = type === 'session.expired';
  const given = trimmed(own(event, 'code')).toLowerCase();
  const implied = hasExpired ? 'auth_product_session_expired' : 'auth_product_session_revoked';
  const code = CODE.test(given) ? given : implied;
  const says = hasExpired || own(event, 'reason') === 'expired' ? 'expired' : 'signed_out_elsewhere';
  return { code, reason: authSessionInvalidReasonForCode(code) ?? says, byDeviceModel: deviceModelIn(event) };
}

function deviceModelIn(event: JsonRecord): string | null {
  const device = [own(event, 'byDevice'), own(event, 'by_device'), own(event, 'source')].find(isRecord) ?? {};
  const named = ['deviceModel', 'device_model', 'deviceModelCoarse', 'device_model_coarse'].map(key =>
    own(device, key),
  );
  const models = [...named, own(event, 'deviceModel'), own(event, 'deviceModelCoarse')];
  return normalizeDeviceModelCoarse(models.find(model => model !== undefined && model !== null));
}
