import { hostname } from 'node:os';
import { join } from 'node:path';
import { app, powerMonitor, safeStorage, shell } from 'electron';
import { createHeldDeletionConfirmer } from '../approvals/heldDeletionConfirm.ts';
import { createNativeApprovalConfirmer } from '../approvals/nativeApprovalConfirm.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { logger } from '../shared/platform/logger.ts';
import { guardedOpenPath } from '../shared/platform/openPathGuard.ts';
import { PrivilegedCommandHost } from '../shared/platform/privilegedCommandHost.ts';
import { capturedMainProcessEnv } from '../shared/platform/processEnvironment.ts';
import {
  keepsNoCredentials,
  mainWindow,
  nativeBoxes,
  personAsked,
  pickFolder,
  prefersChinese,
  setTrayLine,
} from '../shared/processWide.wiring.ts';
import { createTrustedIpcSender } from '../shared/window/trustedSender.ts';
import type { PairingStorage } from './connection/hostPairing.ts';
import { type LocalRunnerHub, openLocalRunner } from './openLocalRunner.ts';

const secureStorage: PairingStorage = {
  isEncryptionAvailable: () => safeStorage.isEncryptionAvailable(),
  isPlainText: () => safeStorage.getSelectedStorageBackend?.() === 'basic_text',
  encryptString: text => safeStorage.encryptString(text),
  decryptString: bytes => safeStorage.decryptString(Buffer.from(bytes)),
};

const log = logger.of('local-runner');
const locale = () => (prefersChinese() ? 'zh' : 'en');

async function pickFile(title: string, extensions: string[]): Promise<string | null> {
  const { canceled, filePaths } = await nativeBoxes.showOpenDialog(mainWindow(), {
    title,
    message: title,
    properties: ['openFile'],
    filters: [{ name: 'OpenVPN', extensions }],
  });
  return canceled ? null : (filePaths[0] ?? null);
}

/** A release carries the helper that runs as root beside its other programs. */
const openAdministrator = () =>
  new PrivilegedCommandHost({
    // Beside the companion.
    helperPath: process.resourcesPath ? join(process.resourcesPath, 'bin', 'veskbrell-privileged-helper') : null,
    // Only there is a Dock.
    platform: 'darwin',
    prefersChinese,
  });

/** Once more for the requests that decide what runs here. The gate before it has looked at the address. */
const guard = {
  admits: createTrustedIpcSender({ contents: () => mainWindow()?.webContents ?? null, appUrlTrust: () => true }),
};

export interface DesktopLocalRunnerHub extends Omit<LocalRunnerHub, 'coreUrl'> {
  /** Aborts when the session that is there now ends. */
  sessionSignal(): AbortSignal;
}

export function openDesktopLocalRunner({ sessionSignal, ...hub }: DesktopLocalRunnerHub) {
  const runner = openLocalRunner(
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
      confirmer: createNativeApprovalConfirmer({ person: personAsked, locale, sessionSignal }),
      confirmHeldDeletion: createHeldDeletionConfirmer(personAsked, locale),
      ...(app.dock && { administrator: openAdministrator() }),
      pickFolder,
      pickFile,
      openExternal: url => shell.openExternal(url),
      logTail: logger.tail,
      rendererAvailable: () => mainWindow() !== null,
      onSystemSleep: listener => powerMonitor.on('suspend', listener),
      showItemInFolder: path => shell.showItemInFolder(path),
      openPath: guardedOpenPath(path => shell.openPath(path), log),
      log,
    },
    { ...hub, coreUrl: CORE_REQUEST_BASES.gateway },
  );
  return { ...runner, guard };
}
