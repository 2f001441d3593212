// What the module name `electron` stands for where Electron's binary cannot be had.
import { registerSchemesAsPrivileged } from './protocol.ts';
import { session } from './session.ts';

export { app } from './app.ts';
export { BrowserWindow } from './browserWindow.ts';
export { ipcMain } from './ipcMain.ts';
export { session } from './session.ts';
export * from './surfaces/index.ts';

export const protocol = {
  registerSchemesAsPrivileged,
  handle: (...given: Parameters<typeof session.defaultSession.protocol.handle>) =>
    session.defaultSession.protocol.handle(...given),
  unhandle: (scheme: string) => session.defaultSession.protocol.unhandle(scheme),
  isProtocolHandled: (scheme: string) => session.defaultSession.protocol.isProtocolHandled(scheme),
};
