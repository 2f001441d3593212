/** What this device itself asks of Core about its folders: signed, and with the version of the protocol. */
import { LOCAL_RUNNER_CONTROL_PROTOCOL } from '../../../core-contracts/runner/controlRoutes.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { int } from '../../../shared/reading/values.ts';
import type { CoreRequest } from '../../device-node/coreRequest.ts';
import { hostError } from '../connection/hostError.ts';
import { supportedVersions } from '../connection/operation.ts';

/** Core's answer. A failure is a `HostError` with Core's own code, and with what Core holds in its details. */
export type ControlRequest = (method: string, path: string, body?: unknown) => Promise<JsonRecord>;

const generation = int(1);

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
  const told = isRecord(detail) ? detail : {};
  const currentGeneration = generation(own(told, 'currentGeneration'));
  const versions = supportedVersions(own(told, 'supportedVersions'));
  const http = typeof status === 'number' && status > 0 ? { status } : {};
  return hostError(typeof code === 'string' ? code : 'core_unreachable', {
    ...http,
    details: {
      ...http,
      ...(currentGeneration && { currentGeneration }),
      ...(versions && { supportedVersions: versions }),
    },
  });
}
