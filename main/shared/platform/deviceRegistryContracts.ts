import { recordOf } from '../../../shared/reading/loose.ts';
import { type CoreContracts, coreContracts } from './coreAdapterContractsRuntime.ts';

export type DeviceRegistrySnapshot = ReturnType<CoreContracts['normalizeDeviceRegistrySnapshot']>;

export const normalizeDeviceRegistrySnapshot = (value: unknown): DeviceRegistrySnapshot =>
  coreContracts().normalizeDeviceRegistrySnapshot(value);

/**
 * What can act for the user, read from a whole answer of the BFF. Where the caller knows the answer's devices to be
 * browser companions, it names them: otherwise each would be listed as a device of the account too.
 */
export function normalizeDesktopDeviceRegistrySnapshot(
  answer: unknown,
  { browserAgents }: { browserAgents?: unknown } = {},
): DeviceRegistrySnapshot {
  if (browserAgents === undefined) return normalizeDeviceRegistrySnapshot(answer);
  const { devices: _, ...rest } = recordOf(answer);
  return normalizeDeviceRegistrySnapshot({ ...rest, browserAgents });
}
