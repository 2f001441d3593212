/** What can act for the user, as the account's own pages show it. */
import {
  type DeviceRegistrySnapshot,
  normalizeDeviceRegistrySnapshot,
} from '../../core-contracts/domains/devices/registry.ts';
import { recordOf } from '../../shared/reading/loose.ts';

/**
 * Reads a whole answer of the BFF. Where the caller knows the answer's devices to be browser companions, it names them:
 * otherwise each would be listed as a device of the account too.
 */
export function normalizeDesktopDeviceRegistrySnapshot(
  answer: unknown,
  { browserAgents }: { browserAgents?: unknown } = {},
): DeviceRegistrySnapshot {
  if (browserAgents === undefined) return normalizeDeviceRegistrySnapshot(answer);
  const { devices: _, ...rest } = recordOf(answer);
  return normalizeDeviceRegistrySnapshot({ ...rest, browserAgents });
}
