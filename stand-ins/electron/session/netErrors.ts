import type { Protocol } from 'devtools-protocol';

const codes: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_ACCESS_DENIED: -10,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_BLOCKED_BY_RESPONSE: -27,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_ABORTED: -103,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_INVALID_URL: -300,
  ERR_UNKNOWN_URL_SCHEME: -302,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_EMPTY_RESPONSE: -324,
};

export interface NetError {
  /** Without its `net::`. */
  name: string;
  code: number;
}

export function netError(text: string): NetError {
  const name = text.replace(/^net::/, '');
  return { name, code: codes[name] ?? codes.ERR_FAILED! };
}

/** `ConnectionRefused`, as a paused request has it, is `ERR_CONNECTION_REFUSED` everywhere else. */
export const netErrorOfReason = (reason: Protocol.Network.ErrorReason) =>
  netError(`ERR${reason.replace(/[A-Z]/g, letter => `_${letter}`).toUpperCase()}`);
