import { dirname, join } from 'node:path';
import { app, BrowserWindow, type WebContents } from 'electron';
import {
  SURFACE_POPOVER_APP_EVENT_CHANNEL,
  SURFACE_POPOVER_EVENT_CHANNEL,
  SURFACE_POPOVER_RESIZE_CHANNEL,
} from '../../../window-contract/requests/views/surfacePopover.ts';
import { logger } from '../../shared/platform/logger.ts';
import { enforceSandboxedWebPreferences } from '../../shared/platform/sandboxPolicy.ts';
import { mainWindow, trustedIpcMain } from '../../shared/processWide.wiring.ts';
import { focusPage } from '../../shared/window/focusWindow.ts';
import type { RequestHandlers } from '../../shared/window/requestRegistrar.ts';
import { DesktopSurfacePopoverController } from './surfacePopover.ts';

type FromPage = { sender: WebContents };

export function openSurfacePopover({ sendToRenderer }: { sendToRenderer(channel: string, data: unknown): void }) {
  const popover = new DesktopSurfacePopoverController({
    parentWindow: mainWindow,
    createWindow: (parent, { webPreferences, ...options }) =>
      new BrowserWindow({
        ...options,
        parent,
        webPreferences: enforceSandboxedWebPreferences(webPreferences, 'surface popover window'),
      }),
    leave: () => focusPage(mainWindow()),
    bridgeScript: join(dirname(import.meta.dirname), 'window-bridge', 'surfacePopover.js'),
    emit: event => sendToRenderer(SURFACE_POPOVER_APP_EVENT_CHANNEL, event),
    isPackaged: app.isPackaged,
    log: logger.of('previews'),
  });
  return {
    handlers: {
      'surfacePopover:show': async ({ sender }, input) => ({ success: await popover.show(sender, input) }),
      'surfacePopover:hide': ({ sender }, ownerId) => ({
        success: popover.hide(sender, ownerId),
      }),
    } satisfies RequestHandlers<FromPage>,
    start() {
      trustedIpcMain.on(SURFACE_POPOVER_EVENT_CHANNEL, (event: FromPage, sent) =>
        popover.handlePageEvent(event.sender, sent),
      );
      trustedIpcMain.on(SURFACE_POPOVER_RESIZE_CHANNEL, (event: FromPage, sent) =>
        popover.handleResize(event.sender, sent),
      );
    },
    stop: () => popover.destroy(),
    prepare: () => popover.prepare(),
  };
}
