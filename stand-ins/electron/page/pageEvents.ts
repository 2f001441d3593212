import type { PlatformEvent } from '../session/emitter.ts';
import type { ContextMenuParams } from './contextMenu.ts';
import type { WebFrameMain } from './frames.ts';

export interface Navigation {
  url: string;
  isSameDocument: boolean;
  isMainFrame: boolean;
  frame: WebFrameMain | null;
}

export type ConsoleLevel = Electron.WebContentsConsoleMessageEventParams['level'];
type ConsoleLine = { message: string; level: ConsoleLevel; lineNumber: number; sourceId: string };

/** The events of a page and their arguments. */
/** What a site or a proxy wants, and how it is answered. */
export type PasswordAsked = [
  details: { url: string; pid: number; firstAuthAttempt: boolean },
  authInfo: Electron.AuthInfo,
  callback: (username?: string, password?: string) => void,
];

export interface WebContentsEvents {
  'did-start-loading': [];
  'did-stop-loading': [];
  'did-finish-load': [];
  'did-fail-load': [event: PlatformEvent, code: number, description: string, url: string, isMainFrame: boolean];
  'dom-ready': [];
  'did-start-navigation': [details: PlatformEvent<Navigation>, url: string];
  'will-navigate': [details: PlatformEvent<Navigation>, url: string];
  'will-frame-navigate': [details: PlatformEvent<Navigation>];
  'will-redirect': [details: PlatformEvent<Navigation>, url: string];
  'did-navigate': [event: PlatformEvent, url: string, httpResponseCode: number, httpStatusText: string];
  'did-navigate-in-page': [event: PlatformEvent, url: string, isMainFrame: boolean];
  'page-title-updated': [event: PlatformEvent, title: string, explicitSet: boolean];
  'render-process-gone': [event: PlatformEvent, details: Electron.RenderProcessGoneDetails];
  'console-message': [details: PlatformEvent<ConsoleLine>];
  'preload-error': [event: PlatformEvent, preloadPath: string, error: Error];
  'will-prevent-unload': [event: PlatformEvent];
  'enter-html-full-screen': [];
  /** Never raised: no page here can hold such a tag. */
  'will-attach-webview': [event: PlatformEvent];
  'before-input-event': [event: PlatformEvent, input: Electron.Input];
  /** Of all frames. Nothing can be kept from the page here. */
  'before-mouse-event': [event: PlatformEvent, input: Electron.InputEvent];
  /** Not of frames of other sites. */
  'input-event': [event: PlatformEvent, input: Electron.InputEvent];
  'page-favicon-updated': [event: PlatformEvent, favicons: string[]];
  'certificate-error': [
    event: PlatformEvent,
    url: string,
    error: string,
    certificate: Electron.Certificate | null,
    callback: (isTrusted: boolean) => void,
    isMainFrame: boolean,
  ];
  login: [event: PlatformEvent, ...PasswordAsked];
  'context-menu': [event: PlatformEvent, params: ContextMenuParams];
  'devtools-opened': [];
  'devtools-closed': [];
  focus: [];
  blur: [];
  /** For the stand-in itself: the person changed the size of the browser's window. */
  resize: [];
  unresponsive: [];
  responsive: [];
  destroyed: [];
}
