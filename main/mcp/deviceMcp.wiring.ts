import type { OpenLocalRunner } from '../runner/openLocalRunner.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../shared/core-requests/fetchJson.ts';
import { logger } from '../shared/platform/logger.ts';
import { createCoreMcpConfigs } from './coreMcpConfigs.ts';
import { type DeviceMcpOptions, openDeviceMcp } from './deviceMcp.ts';

export interface DesktopDeviceMcpHub extends Pick<DeviceMcpOptions, 'emit' | 'deviceNodeId'> {
  runner: Pick<OpenLocalRunner, 'host' | 'services'>;
  userToken(): string;
}

export function openDesktopDeviceMcp({ runner: { host, services }, userToken, ...hub }: DesktopDeviceMcpHub) {
  const { timings } = host;
  return {
    ...openDeviceMcp({
      ...{ ...hub, ...services, link: host, timings, keychain: null, log: logger.of('mcp') },
    }),
    configs: createCoreMcpConfigs({
      ...{ coreUrl: CORE_REQUEST_BASES.gateway, fetchJson, userToken, timeoutMs: timings.coreRequestTimeoutMs },
    }),
  };
}
