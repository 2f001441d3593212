/** What this device itself asks of Core about its folders: signed, and with the version of the protocol. */
import { LOCAL_RUNNER_CONTROL_PROTOCOL } from '../../../core-contracts/runner/controlRoutes.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { CoreRequest } from '../../device-node/coreRequest.ts';
import { hostError } from '../connection/hostError.ts';
import { coreFailure } from './coreFailure.ts';

/** Core's answer. A failure is a `HostError` with Core's own code, and with what Core holds in its details. */
export type ControlRequest = (method: string, path: string, body?: unknown) => Promise<JsonRecord>;

export const createControlRequest =
  (request: CoreRequest, timeoutMs: number): ControlRequest =>
  async (method, path, body) => {
    const { header, current } = LOCAL_RUNNER_CONTROL_PROTOCOL;
    const headers = { [header]: String(current) };
    const { data } = await request(method, path, { signed: true, headers, timeoutMs, body }).catch(failure => {
      throw controlFailure(failure);
    });
    if (!isRecord(data)) throw hostError('core_answer_invalid');
    return data;
  };

function controlFailure(failure: unknown) {
  if (!isRecord(failure)) return failure;
  const { code, status, detail } = failure;
  if (typeof status === 'number' && status > 0) return coreFailure({ status, body: { error: detail } });
  return hostError(typeof code === 'string' ? code : 'core_unreachable');
}
