// What the module name `electron` stands for where Electron's binary cannot be had.

import type { PreloadModule } from './page/preloadWorld.ts';
import { registerSchemesAsPrivileged } from './session/protocol.ts';
import { session } from './session/session.ts';

export { app } from './app.ts';
export { BrowserWindow, type BrowserWindowConstructorOptions } from './browserWindow.ts';
export { desktopCapturer } from './desktopCapturer.ts';
export { ipcMain } from './ipcMain.ts';
export { session } from './session/session.ts';
export * from './surfaces/index.ts';
export { View, WebContentsView } from './views/view.ts';

export const protocol = {
  registerSchemesAsPrivileged,
  handle: (...given: Parameters<typeof session.defaultSession.protocol.handle>) =>
    session.defaultSession.protocol.handle(...given),
  unhandle: (scheme: string) => session.defaultSession.protocol.unhandle(scheme),
  isProtocolHandled: (scheme: string) => session.defaultSession.protocol.isProtocolHandled(scheme),
};

export type { IpcMainEvent, IpcMainInvokeEvent } from './ipcMain.ts';
// For the second type check, which asks whether the application keeps to what is offered here.
export type { ContextMenuParams } from './page/contextMenu.ts';
export type { WebFrameMain } from './page/frames.ts';
export type { DownloadItem, Session } from './session/session.ts';
export type { WebContents } from './webContents.ts';
export type CustomScheme = Electron.CustomScheme;
export type Input = Electron.Input;
export type MenuItemConstructorOptions = Electron.MenuItemConstructorOptions;
export type MessageBoxOptions = Electron.MessageBoxOptions;
export type MessageBoxReturnValue = Electron.MessageBoxReturnValue;
export type OpenDialogOptions = Electron.OpenDialogOptions;
export type OpenDialogReturnValue = Electron.OpenDialogReturnValue;
export type ProcessMetric = Electron.ProcessMetric;
export type Rectangle = Electron.Rectangle;
export type SaveDialogOptions = Electron.SaveDialogOptions;
export type SaveDialogReturnValue = Electron.SaveDialogReturnValue;
export type WebPreferences = Electron.WebPreferences;

// These exist in preload scripts only.
export declare const contextBridge: PreloadModule['contextBridge'];
export declare const ipcRenderer: PreloadModule['ipcRenderer'];
export declare const webFrame: PreloadModule['webFrame'];
export declare const webUtils: PreloadModule['webUtils'];
