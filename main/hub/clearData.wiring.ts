import { existsSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { app, shell } from 'electron';
import { createDestructiveActionConfirmer } from '../approvals/destructiveActionConfirm.ts';
import { outsideAddresses } from '../search/outsideAddresses.ts';
import { logger } from '../shared/platform/logger.ts';
import { personAsked } from '../shared/processWide.wiring.ts';
import { type ClearDataOptions, clearDataHandlers, createClearData } from './clearData.ts';
import { LEGACY_PAIRING_FILE_LABEL, type LegacyGatewayOptions, retireLegacyGateway } from './legacyGateway.ts';

type DesktopOptions = 'confirmDestructive' | 'openDownloadPage' | 'quit' | 'log';

const log = logger.of('ipc');

export function openDesktopClearData(hub: Omit<ClearDataOptions, DesktopOptions>) {
  const clearData = createClearData({
    ...hub,
    confirmDestructive: createDestructiveActionConfirmer(personAsked, () => app.getLocale()),
    openDownloadPage: () => shell.openExternal(outsideAddresses(process.env).downloadPage),
    quit: () => app.quit(),
    log,
  });
  return { ...clearData, handlers: clearDataHandlers(clearData) };
}

export function retireDesktopLegacyGateway(store: LegacyGatewayOptions['store']): void {
  const pairingFile = join(app.getPath('userData'), LEGACY_PAIRING_FILE_LABEL);
  retireLegacyGateway({ pairingFile, fs: { existsSync, unlinkSync }, store }, log);
}
