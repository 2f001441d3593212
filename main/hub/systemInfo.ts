import os from 'node:os';
import type { SystemInfo } from '../../window-contract/requests/window.ts';
import { accountHome, accountName } from '../shared/platform/processEnvironment.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';

export type ApplicationFacts = Pick<SystemInfo, 'appVersion' | 'appPath' | 'userData'>;

/** This computer as the settings page describes it, read anew each time. */
export const systemInfoHandlers = (application: () => ApplicationFacts) =>
  ({
    'system:getInfo'(): SystemInfo {
      const processors = os.cpus();
      return {
        os: process.platform,
        osVersion: os.release(),
        arch: process.arch,
        cpuModel: processors[0]?.model || 'Unknown',
        cpuCores: processors.length,
        totalMemory: os.totalmem(),
        freeMemory: os.freemem(),
        hostname: os.hostname(),
        username: accountName(),
        homeDir: accountHome(),
        uptime: os.uptime(),
        ...application(),
      };
    },
  }) satisfies RequestHandlers<unknown>;
