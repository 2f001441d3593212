import { cpus } from 'node:os';
import { shell } from 'electron';
import { focusWindow } from '../shell/focusWindow.ts';
import { logger } from '../shell/logger.ts';
import { mainWindow, nativeBoxes, prefersChinese } from '../shell/processWide.ts';
import { type AccountHub, openAccount } from './openAccount.ts';

export { accountSignInHandlers } from './signInRequests.ts';

export const openDesktopAccount = (hub: AccountHub) =>
  openAccount(
    {
      window: {
        visible() {
          const window = mainWindow();
          return window?.isVisible() === true && !window.isMinimized();
        },
        bringToFront: () => focusWindow(mainWindow()),
        ask: async box => (await nativeBoxes.showMessageBox(mainWindow(), box)).response,
        notify: box => nativeBoxes.showMessageBox(mainWindow(), box, true),
      },
      openInBrowser: url => shell.openExternal(url),
      locale: () => (prefersChinese() ? 'zh' : 'en'),
      platform: process.platform,
      env: process.env,
      cpuModel: () => cpus()[0]?.model ?? '',
      log: logger.of('ipc'),
    },
    hub,
  );
