import { join } from 'node:path';
import { app } from 'electron';
import type { Secrets } from '../ipc/secrets.ts';
import { logger } from '../shell/logger.ts';
import { keepsNoCredentials, mainWindow, nativeBoxes, prefersChinese } from '../shell/processWide.ts';
import type { DeviceIdentity, IdentityStorage } from './identity.ts';
import { createIdentityRequests } from './identityRequests.ts';

export const deviceIdentityStorage = (secrets: Secrets): IdentityStorage => ({
  path: join(app.getPath('userData'), 'device-identity.json'),
  secrets,
  memoryOnly: keepsNoCredentials(),
  log: logger.of('identity'),
});

export const desktopIdentityRequests = (holder: { identity: DeviceIdentity }, storage: IdentityStorage) =>
  createIdentityRequests({
    holder,
    storage,
    boxes: {
      showSaveDialog: box => nativeBoxes.showSaveDialog(mainWindow(), box),
      showOpenDialog: box => nativeBoxes.showOpenDialog(mainWindow(), box),
    },
    prefersChinese,
  });
