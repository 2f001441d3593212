/** What Core refused, as an error of the host's own; and its wish to be left alone for a while. */
import { isRecord, own } from '../../../shared/reading/read.ts';
import { int, like, object } from '../../../shared/reading/values.ts';
import { parseRetryAfterMs } from '../../../shared/retryAfter.ts';
import { type HostError, hostError } from '../connection/hostError.ts';
import { supportedVersions } from '../connection/operation.ts';

const code = like(/^[a-z0-9_.:-]{1,128}$/);
const generation = int(1);
const RETRY_AFTER_MAX_MS = 15 * 60_000;

/** Of an answer that the caller judged to be one. */
export function coreFailure({ status, body }: { status: number; body: unknown }): HostError {
  const error = object(own(object(body) ?? {}, 'error')) ?? {};
  const currentGeneration = generation(own(error, 'currentGeneration'));
  const versions = supportedVersions(own(error, 'supportedVersions'));
  const details = {
    status,
    ...(currentGeneration !== undefined && { currentGeneration }),
    ...(versions && { supportedVersions: versions }),
  };
  return hostError(code(own(error, 'code')) ?? `core_http_${status}`, { status, details });
}

/** The Runner sees only the body, so a wait that stands in the header alone is written into it. */
export function withRetryAfterHint(body: unknown, retryAfter: unknown, now: number): unknown {
  const error = isRecord(body) ? own(body, 'error') : null;
  if (!isRecord(body) || !isRecord(error) || 'retryAfterMs' in error || 'retryAfter' in error) return body;
  const wait = parseRetryAfterMs(retryAfter, now);
  return wait === null ? body : { ...body, error: { ...error, retryAfterMs: Math.min(wait, RETRY_AFTER_MAX_MS) } };
}
