import type {} from 'electron';
import type { AppEvents, app } from './app.ts';
import type { BrowserWindow, WindowEvents } from './browserWindow.ts';
import type { desktopCapturer } from './desktopCapturer.ts';
import type { protocol, session } from './index.ts';
import type { ipcMain } from './ipcMain.ts';
import type { DebuggerEvents } from './page/debugger.ts';
import type { WebFrameMain } from './page/frames.ts';
import type { WebContentsEvents } from './page/pageEvents.ts';
import type { IpcRenderer, PreloadModule } from './page/preloadWorld.ts';
import type { Session, SessionEvents } from './session/session.ts';
import type { WebRequest } from './session/webRequest.ts';
import type * as surfaces from './surfaces/index.ts';
import type { loginItem } from './surfaces/system.ts';
import type { View, WebContentsView } from './views/view.ts';
import type { WebContents } from './webContents.ts';

type None<Names extends never> = Names;

/** Members that the platform does not have, but for those that only the stand-in itself uses. */
type Unknown<Mine, Whole, OwnUse extends keyof Mine = never> = Exclude<keyof Mine, keyof Whole | OwnUse>;

// biome-ignore lint/suspicious/noExplicitAny: only the names are compared.
type AnyListener = (...args: any[]) => void;

type UnknownEvents<Names, Whole> = Names extends string
  ? Whole extends { on(name: Names, listener: AnyListener): unknown }
    ? never
    : Names
  : never;

/** Fails the build when the stand-in offers a member or an event that Electron does not have. */
export type OfferedMembers = [
  None<Unknown<typeof app, Electron.App, 'begin'>>,
  None<UnknownEvents<keyof AppEvents, Electron.App>>,
  None<Unknown<BrowserWindow, Electron.BrowserWindow, 'activated' | 'family' | 'seen' | 'surface' | 'takesClicks'>>,
  None<Unknown<typeof BrowserWindow, typeof Electron.BrowserWindow>>,
  None<UnknownEvents<keyof WindowEvents, Electron.BrowserWindow>>,
  None<Unknown<WebContents, Electron.WebContents, OfPage>>,
  None<UnknownEvents<Exclude<keyof WebContentsEvents, 'resize'>, Electron.WebContents>>,
  None<Unknown<View, Electron.View, OfView>>,
  None<Unknown<WebContentsView, Electron.WebContentsView, OfView>>,
  None<Unknown<WebContents['navigationHistory'], Electron.NavigationHistory, 'read'>>,
  None<Unknown<WebContents['debugger'], Electron.Debugger>>,
  None<UnknownEvents<keyof DebuggerEvents, Electron.Debugger>>,
  None<Unknown<WebFrameMain, Electron.WebFrameMain, 'id' | 'line' | 'world' | 'navigated' | 'end'>>,
  None<Unknown<Session, Electron.Session, 'contextId' | 'partition' | 'handlers' | 'identity' | 'proxy'>>,
  None<UnknownEvents<keyof SessionEvents, Electron.Session>>,
  None<Unknown<WebRequest, Electron.WebRequest, OfRequests>>,
  None<Unknown<typeof session, typeof Electron.Session & { defaultSession: unknown }>>,
  None<Unknown<typeof desktopCapturer, Electron.DesktopCapturer>>,
  None<Unknown<typeof protocol, Electron.Protocol>>,
  None<Unknown<typeof ipcMain, Electron.IpcMain, 'receive'>>,
  None<Unknown<IpcRenderer, Electron.IpcRenderer>>,
  None<Unknown<PreloadModule['contextBridge'], Electron.ContextBridge>>,
  None<Unknown<PreloadModule['webFrame'], Electron.WebFrame>>,
  None<Unknown<PreloadModule['webUtils'], Electron.WebUtils>>,
  None<Unknown<typeof surfaces, typeof Electron>>,
  None<Unknown<typeof surfaces.clipboard, Electron.Clipboard>>,
  None<Unknown<surfaces.ClipboardItem, Electron.ClipboardItem>>,
  None<Unknown<typeof surfaces.dialog, Electron.Dialog>>,
  None<Unknown<surfaces.Menu, Electron.Menu>>,
  None<Unknown<typeof surfaces.Menu, typeof Electron.Menu>>,
  None<Unknown<surfaces.MenuItem, Electron.MenuItem>>,
  None<Unknown<surfaces.NativeImage, Electron.NativeImage>>,
  None<Unknown<typeof surfaces.nativeImage, typeof Electron.NativeImage>>,
  None<Unknown<typeof surfaces.nativeTheme, Electron.NativeTheme>>,
  None<Unknown<typeof surfaces.net, Electron.Net>>,
  None<Unknown<surfaces.Notification, Electron.Notification>>,
  None<Unknown<typeof surfaces.Notification, typeof Electron.Notification>>,
  None<Unknown<typeof surfaces.powerMonitor, Electron.PowerMonitor>>,
  None<Unknown<typeof surfaces.safeStorage, Electron.SafeStorage>>,
  None<Unknown<typeof surfaces.screen, Electron.Screen>>,
  None<Unknown<typeof surfaces.shell, Electron.Shell>>,
  None<Unknown<typeof surfaces.systemPreferences, Electron.SystemPreferences>>,
  None<Unknown<surfaces.Tray, Electron.Tray>>,
  None<Unknown<typeof loginItem, Electron.App>>,
];

type OfPage =
  | 'opened'
  | 'ended'
  | 'place'
  | 'drawing'
  | 'bringForward'
  | 'zoom'
  | 'tell'
  | 'followTheme'
  | 'crashed'
  | 'preventsNavigation'
  | 'documentAnswered'
  | 'takeRequest'
  | 'hasPlugins'
  | 'certificateRefused'
  | 'loginAsked';
type OfView = 'parent' | 'holds' | 'root' | 'draw' | 'layOut' | 'isShownInside';
type OfRequests = 'beforeRequest' | 'beforeSendHeaders' | 'headersReceived' | 'completed' | 'errorOccurred';
