/** The window's requests that need nothing of the hub but its way to the window. */
import { app, BrowserWindow, clipboard, type IpcMainInvokeEvent, Menu } from 'electron';
import { coreRequestMeter } from '../../core-adapter/core-access/coreRequestMeter.ts';
import { probeClipboard } from '../attachments/local/clipboardPaths.ts';
import { searchHandlers } from '../search/searchHandlers.ts';
import { logger } from '../shared/platform/logger.ts';
import { applicationMenu, mainWindow, nativeBoxes, prefersChinese } from '../shared/processWide.wiring.ts';
import { type DeveloperMenuOptions, installDevVaultAcceptanceMenu } from './developerMenu.ts';
import { type DeveloperRequestsOptions, developerHandlers } from './developerRequests.ts';
import { nativeChoiceHandlers } from './nativeChoices.ts';
import { systemInfoHandlers } from './systemInfo.ts';
import { windowControlHandlers } from './windowControls.ts';

const windowHandlers = (hub: DeveloperRequestsOptions) => ({
  ...windowControlHandlers({ window: mainWindow, quit: () => app.quit() }),
  ...systemInfoHandlers(() => ({
    appVersion: app.getVersion(),
    appPath: app.getAppPath(),
    userData: app.getPath('userData'),
  })),
  ...nativeChoiceHandlers({
    windowOf: (event: IpcMainInvokeEvent) => BrowserWindow.fromWebContents(event.sender),
    showMessageBox: nativeBoxes.showMessageBox,
    popUpMenu: (window, items, callback) => Menu.buildFromTemplate(items).popup({ window, callback }),
    prefersChinese,
  }),
  ...searchHandlers(),
  ...developerHandlers(hub),
});

/** For builds that are run by their developers; in others nothing happens. */
function openDeveloperTools(of: Pick<DeveloperMenuOptions, 'vault' | 'fileActionStatus'>): void {
  const { isPackaged } = app;
  if (!isPackaged) coreRequestMeter.enable();
  installDevVaultAcceptanceMenu({
    ...of,
    menu: applicationMenu,
    mainWindow,
    isPackaged,
    log: logger.of('ipc'),
    probeClipboard: () => probeClipboard(clipboard, process.platform),
    showMessage: (message, detail) =>
      nativeBoxes.showMessageBox(mainWindow(), { type: 'info', title: message, message, detail }),
  });
}

export const openWindowRequests = (
  hub: DeveloperRequestsOptions & Pick<DeveloperMenuOptions, 'vault' | 'fileActionStatus'>,
) => ({
  handlers: windowHandlers(hub),
  start: () => openDeveloperTools(hub),
});
