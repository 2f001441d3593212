/** How Core says that a sign-in is over. */ // assumed

/** With a 401: signed out elsewhere, or replaced by a newer session. */
export const SIGNED_OUT_ELSEWHERE_CODES = [
  'auth_product_session_revoked',
  'auth_product_session_stale',
  'auth_token_revoked',
] as const;

export const EXPIRED_CODES = [
  'auth_product_session_expired',
  'auth_jwt_expired',
  'auth_expired',
  'token_expired',
  'session_expired',
] as const;

export const INVALID_CODES = [
  'auth_gateway_token_invalid',
  'auth_jwt_invalid',
  'auth_jwt_signature_invalid',
  'auth_jwt_alg_invalid',
  'auth_jwt_audience_invalid',
  'auth_jwt_issuer_invalid',
  'auth_product_session_invalid',
  'auth_product_session_mismatch',
  'auth_product_session_required',
  'invalid_token',
  'invalid_or_expired_token',
] as const;

/** Of an event that Core puts into the answer of a long poll. */
export const PUSH_EVENT_TYPES = [
  'session.revoked',
  'session.expired',
  'auth.session_revoked',
  'auth.session.revoked',
] as const;
