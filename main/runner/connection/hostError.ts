import { isReasonCode } from '../../../shared/jsonRpc.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';

/** A failure of the host's own, with the code that the window, the Runner or the log is told. */
export class HostError extends Error {
  override readonly name = 'HostError';
  readonly code: string;
  /** What Core answered. */
  readonly status: number | undefined;
  readonly details: JsonRecord | undefined;

  constructor(code: string, { message = code, status, details }: HostErrorFacts = {}) {
    super(message);
    this.code = code;
    this.status = status;
    this.details = details;
  }
}

interface HostErrorFacts {
  message?: string;
  status?: number;
  details?: JsonRecord;
}

export const hostError = (code: string, facts?: HostErrorFacts): HostError => new HostError(code, facts);

/** The failure's own code when it has a well-formed one. */
export function codeOfFailure(error: unknown, fallback: string): string {
  const code = isRecord(error) ? error['code'] : null;
  return isReasonCode(code) ? code : fallback;
}
