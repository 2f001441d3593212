/** Documents that must not leave this computer: the Runner reads them, for this process alone. */
import { DEVICE_LOCAL_HANDLE_METHODS } from '../../../core-contracts/attachments/deviceLocal.ts';
import { codeOfFailure } from '../connection/hostError.ts';
import type { RunnerLink } from '../connection/runnerLink.ts';

const DEVICE_LOCAL_RUNNER_METHODS: ReadonlySet<string> = new Set(Object.values(DEVICE_LOCAL_HANDLE_METHODS));

export type DeviceLocalAnswer = { ok: true; value: unknown } | { ok: false; code: string };

/** Passes on these few methods and nothing else. What comes back is never logged. */
export const createDeviceLocalRequests =
  (link: Pick<RunnerLink, 'current'>, defaultTimeoutMs: number) =>
  async (method: string, params: unknown, timeoutMs = defaultTimeoutMs): Promise<DeviceLocalAnswer> => {
    if (!DEVICE_LOCAL_RUNNER_METHODS.has(method)) return { ok: false, code: 'device_local_method_invalid' };
    const rpc = link.current()?.rpc;
    if (!rpc || rpc.closed) return { ok: false, code: 'runner_unavailable' };
    try {
      return { ok: true, value: await rpc.request(method, params, { timeoutMs }) };
    } catch (error) {
      return { ok: false, code: codeOfFailure(error, 'device_local_failed') };
    }
  };
