import type {} from 'electron';
import type { ClipboardItem, clipboard } from './clipboard.ts';
import type { dialog } from './dialog.ts';
import type { Menu, MenuItem } from './menu.ts';
import type { NativeImage, nativeImage } from './nativeImage.ts';
import type { nativeTheme } from './nativeTheme.ts';
import type { Notification } from './notification.ts';
import type { safeStorage } from './safeStorage.ts';
import type { screen } from './screen.ts';
import type { shell } from './shell.ts';
import type { loginItem, net, powerMonitor, systemPreferences } from './system.ts';
import type { Tray } from './tray.ts';

/** Fails the build when the stand-in offers a member that Electron does not have. */
export type MembersOf<Whole, Names extends keyof Whole> = Pick<Whole, Names>;

export type OfferedMembers = [
  MembersOf<Electron.App, keyof typeof loginItem>,
  MembersOf<Electron.Clipboard, keyof typeof clipboard>,
  MembersOf<Electron.ClipboardItem, keyof ClipboardItem>,
  MembersOf<Electron.Dialog, keyof typeof dialog>,
  MembersOf<Electron.Menu, keyof Menu>,
  MembersOf<typeof Electron.Menu, keyof typeof Menu>,
  MembersOf<Electron.MenuItem, keyof MenuItem>,
  MembersOf<Electron.NativeImage, keyof NativeImage>,
  MembersOf<typeof Electron.NativeImage, keyof typeof nativeImage>,
  MembersOf<Electron.NativeTheme, keyof typeof nativeTheme>,
  MembersOf<Electron.Net, keyof typeof net>,
  MembersOf<Electron.Notification, keyof Notification>,
  MembersOf<typeof Electron.Notification, keyof typeof Notification>,
  MembersOf<Electron.PowerMonitor, keyof typeof powerMonitor>,
  MembersOf<Electron.SafeStorage, keyof typeof safeStorage>,
  MembersOf<Electron.Screen, keyof typeof screen>,
  MembersOf<Electron.Shell, keyof typeof shell>,
  MembersOf<Electron.SystemPreferences, keyof typeof systemPreferences>,
  MembersOf<Electron.Tray, keyof Tray>,
];
