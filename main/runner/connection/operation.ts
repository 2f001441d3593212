/** What the window asks of the Runner's host never throws: it ends with a value, or with a code that says why not. */
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { ifReads, isRecord, own, readable, record } from '../../../shared/reading/read.ts';
import { digest, int, like } from '../../../shared/reading/values.ts';
import type { OperationResult } from '../../../window-contract/requests/runner/operation.ts';
import { codeOfFailure } from './hostError.ts';
import { LocalRunnerRpcError } from './rpcClient.ts';

/** The versions that Core names beside a refusal. */
export const supportedVersions = readable(int(Number.MIN_SAFE_INTEGER), { keep: 8 });

const relayedDetails = record({
  status: ifReads(int(Number.MIN_SAFE_INTEGER)),
  currentGeneration: ifReads(int(1)),
  supportedVersions: ifReads(supportedVersions),
  reason: ifReads(like(/^[a-z0-9_]{1,64}$/)),
  currentRevision: ifReads(digest),
});

/** What the window may know beside the code: Core's own facts, from here or handed on by the Runner. */
export function failureDetails(error: unknown): JsonRecord | undefined {
  if (!isRecord(error)) return undefined;
  const given = own(error, 'details');
  const data = own(error, 'data');
  const relayed = isRecord(data) ? relayedDetails(own(data, 'details')) : undefined;
  const details = { ...(isRecord(given) && given), ...relayed };
  return Object.keys(details).length > 0 ? details : undefined;
}

/** Only the Runner's own words are passed on; any other failure may name what nobody should read. */
export async function call<Value>(
  work: () => Promise<Value> | Value,
  fallback: string,
): Promise<OperationResult<Value>> {
  try {
    return { ok: true, value: await work() };
  } catch (error) {
    const details = failureDetails(error);
    return {
      ok: false,
      code: codeOfFailure(error, fallback),
      ...(error instanceof LocalRunnerRpcError && { message: error.message }),
      ...(details && { details }),
    };
  }
}
