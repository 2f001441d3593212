import { powerMonitor } from 'electron';
import { logger } from '../shared/platform/logger.ts';
import { mainWindow } from '../shared/processWide.wiring.ts';
import { createDevicePolling, type DevicePollingOptions } from './devicePolling.ts';

export const createDesktopDevicePolling = (hub: Omit<DevicePollingOptions, 'mainWindow' | 'power' | 'log'>) =>
  createDevicePolling({ ...hub, mainWindow, power: powerMonitor, log: logger.of('ipc') });
