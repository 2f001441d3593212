import { readCoreUnavailable } from '../../../core-adapter/core-access/coreReconnect.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { NativeArtifactError } from '../keys/nativeArtifactError.ts';

/** What came of one poll. */
export type DevicePollOutcome =
  | {
      kind: 'ok';
      /** There was nothing to do. */
      idle: boolean;
      /** Core has done the waiting. */
      longPolled: boolean;
      /** When Core wants to be asked again. */
      hintMs: number | null;
    }
  /** Nothing reached Core, or nobody waited for its answer. */
  | { kind: 'skipped' }
  | { kind: 'rate-limited'; retryAfterMs: number | null; message: string }
  | {
      kind: 'failed';
      message: string;
      /** Core restarts or cannot be reached, and may be back in a moment. */
      reconnect?: { retryAfterMs: number | null };
    };

export const SKIPPED: DevicePollOutcome = Object.freeze({ kind: 'skipped' });

/** Whether Core did not answer, or said that it is not there now. A request that was never sent is neither. */
export function isCoreUnavailable(error: unknown): error is NativeArtifactError {
  if (!(error instanceof NativeArtifactError)) return false;
  const { code, status, detail } = error;
  return code === 'core_unreachable' || (status !== 0 && readCoreUnavailable(status, detail) !== null);
}

/** The outcome of a poll that threw. */
export function failedPollOutcome(error: unknown): DevicePollOutcome {
  const message = messageOf(error);
  if (!(error instanceof NativeArtifactError)) return { kind: 'failed', message };
  const { code, status, retryAfterMs } = error;
  if (code === 'core_request_aborted' || code === 'not_signed_in') return SKIPPED;
  if (status === 429) return { kind: 'rate-limited', retryAfterMs, message };
  return isCoreUnavailable(error)
    ? { kind: 'failed', message, reconnect: { retryAfterMs } }
    : { kind: 'failed', message };
}
