import { cpus } from 'node:os';
import { app, net, shell } from 'electron';
import { logger } from '../shared/platform/logger.ts';
import { mainWindow, nativeBoxes, notifications, onWake, prefersChinese } from '../shared/processWide.wiring.ts';
import { focusPage } from '../shared/window/focusWindow.ts';
import { accountPageHandlers } from './accountPageHandlers.ts';
import { adminHandlers } from './adminHandlers.ts';
import { type AccountHub, openAccount } from './openAccount.ts';
import type { Heartbeat } from './pages/accountRequests.ts';
import { accountSessionHandlers } from './sessionHandlers.ts';
import { accountSignInHandlers } from './signInHandlers.ts';

export function openDesktopAccount(hub: AccountHub & { heartbeatDesktopDevice: Heartbeat }) {
  const account = openAccount(
    {
      window: {
        visible() {
          const window = mainWindow();
          return window?.isVisible() === true && !window.isMinimized();
        },
        bringToFront: () => focusPage(mainWindow()),
        ask: async box => (await nativeBoxes.showMessageBox(mainWindow(), box)).response,
        notify: box => nativeBoxes.showMessageBox(mainWindow(), box, true),
      },
      openInBrowser: url => shell.openExternal(url),
      notices: {
        setBadge: text => app.dock?.setBadge(text),
        notificationsSupported: notifications.supported,
        showNotification: notifications.show,
      },
      isOnline: () => net.isOnline(),
      onWake,
      locale: () => (prefersChinese() ? 'zh' : 'en'),
      platform: process.platform,
      env: process.env,
      cpuModel: () => cpus()[0]?.model ?? '',
      log: logger.of('ipc'),
    },
    hub,
  );
  const handlers = {
    ...accountSignInHandlers(account),
    ...accountSessionHandlers(account),
    ...adminHandlers(account),
    ...accountPageHandlers(account, hub),
  };
  return { ...account, handlers };
}
