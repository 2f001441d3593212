// The native surfaces as the module `electron` exports them.
export { ClipboardItem, clipboard } from './clipboard.ts';
export { dialog } from './dialog.ts';
export { Menu, MenuItem } from './menu.ts';
export { NativeImage, nativeImage } from './nativeImage.ts';
export { nativeTheme } from './nativeTheme.ts';
export { Notification } from './notification.ts';
export { safeStorage } from './safeStorage.ts';
export { screen } from './screen.ts';
export { shell } from './shell.ts';
export { net, powerMonitor, systemPreferences } from './system.ts';
export { Tray } from './tray.ts';
