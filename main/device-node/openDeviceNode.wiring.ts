import { app } from 'electron';
import { logger } from '../shared/platform/logger.ts';
import { keepsNoCredentials, mainWindow, nativeBoxes } from '../shared/processWide.wiring.ts';
import { type DeviceNodeHub, openDeviceNode } from './openDeviceNode.ts';

export const openDesktopDeviceNode = (hub: DeviceNodeHub) =>
  openDeviceNode(
    {
      userData: app.getPath('userData'),
      appVersion: app.getVersion(),
      memoryOnly: keepsNoCredentials(),
      log: { identity: logger.of('identity'), device: logger.of('ipc') },
      boxes: {
        showSaveDialog: box => nativeBoxes.showSaveDialog(mainWindow(), box),
        showOpenDialog: box => nativeBoxes.showOpenDialog(mainWindow(), box),
      },
    },
    hub,
  );
