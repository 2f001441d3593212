import { DEVICE_CREDENTIAL_FAILURE_CODES } from '../../../core-contracts/device-node/values.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';

interface CoreAnswerFacts {
  status?: number;
  detail?: JsonRecord | null;
  retryAfterMs?: number | null;
}

/** Every failure on the device's way to Core. */
export class NativeArtifactError extends Error {
  override readonly name = 'NativeArtifactError';
  readonly code: string;
  /** 0 when no answer was read. */
  readonly status: number;
  /** Core's own error record. */
  readonly detail: JsonRecord | null;
  /** Of a 429 or 503. */
  readonly retryAfterMs: number | null;

  constructor(code: string, message: string, { status = 0, detail = null, retryAfterMs = null }: CoreAnswerFacts = {}) {
    super(message);
    this.code = code;
    this.status = status;
    this.detail = detail;
    this.retryAfterMs = retryAfterMs;
  }
}

const NAMES_DEVICE = /(?:^|_)device(?:_|$)/;
const NAMES_USER_SESSION = /^auth_(?:session|token|user)_/;

/** Whether Core no longer accepts this desktop's own credential. A user's session that ended is another matter. */
export function isDeviceCredentialFailure(error: unknown): error is NativeArtifactError {
  if (!(error instanceof NativeArtifactError)) return false;
  const { code, status } = error;
  return (
    (DEVICE_CREDENTIAL_FAILURE_CODES as readonly string[]).includes(code) ||
    (status === 401 && NAMES_DEVICE.test(code) && !NAMES_USER_SESSION.test(code))
  );
}
