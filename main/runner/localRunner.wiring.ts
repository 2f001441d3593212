import { hostname } from 'node:os';
import { app, type IpcMainInvokeEvent, safeStorage } from 'electron';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { logger } from '../shared/platform/logger.ts';
import { capturedMainProcessEnv } from '../shared/platform/processEnvironment.ts';
import { keepsNoCredentials, mainWindow, personAsked, setTrayLine } from '../shared/processWide.wiring.ts';
import type { PairingStorage } from './connection/hostPairing.ts';
import { type LocalRunnerHub, openLocalRunner } from './openLocalRunner.ts';

const secureStorage: PairingStorage = {
  isEncryptionAvailable: () => safeStorage.isEncryptionAvailable(),
  isPlainText: () => safeStorage.getSelectedStorageBackend?.() === 'basic_text',
  encryptString: text => safeStorage.encryptString(text),
  decryptString: bytes => safeStorage.decryptString(Buffer.from(bytes)),
};

/** What changes what may run or be written here is asked by the window itself, never by a frame or view in it. */
const guard = {
  admits: ({ sender, senderFrame }: IpcMainInvokeEvent) =>
    sender === mainWindow()?.webContents && senderFrame !== null && senderFrame.parent === null,
};

export const openDesktopLocalRunner = (hub: Omit<LocalRunnerHub, 'coreUrl'>) => ({
  ...openLocalRunner(
    {
      platform: process.platform,
      isPackaged: app.isPackaged,
      resourcesPath: process.resourcesPath ?? '',
      appPath: app.getAppPath(),
      execPath: process.execPath,
      env: process.env,
      userData: app.getPath('userData'),
      appVersion: app.getVersion(),
      hostName: hostname,
      secureStorage: keepsNoCredentials() ? null : secureStorage,
      automation: personAsked.automation,
      sshAuthSock: capturedMainProcessEnv().sshAuthSock,
      setTrayLine: line => setTrayLine('local-runner', line),
      log: logger.of('local-runner'),
    },
    { ...hub, coreUrl: CORE_REQUEST_BASES.gateway },
  ),
  guard,
});
