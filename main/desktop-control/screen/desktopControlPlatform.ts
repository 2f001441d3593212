/** All that a step on the desktop needs of this computer, in one record. */
import { type DesktopCapture, displayAt } from '../../shared/pictures/desktopScreenshotMask.ts';
import type { FrontmostApp } from '../companion/answers.ts';
import type { GatedComputer } from '../companion/computerGate.ts';
import type { DesktopAppCandidate } from '../companion/desktopControlError.ts';
import { createDesktopPictures, type DesktopPicturesOptions } from './desktopPictures.ts';
import { type AppQuery, createInstalledApps, type InstalledAppsOptions } from './installedApps.ts';

/** By the names of the steps, with those of the companion. */
const COMPANION_FEATURES = {
  'click-count': 'click-count',
  'key-modifiers': 'press-key-modifiers',
  'frontmost-app': 'frontmost-app',
  'typing-keycodes': 'type-text-keycodes',
  'input-source': 'input-source',
  'capture-window': 'capture-window',
  'ax-elements': 'ax-elements',
  'ax-focused': 'ax-focused',
  'window-ops': 'window-ops',
  'ax-find': 'ax-find',
  drag: 'drag',
  'menu-path': 'menu-path',
  'file-dialog': 'file-dialog',
  'paste-text': 'paste-text',
} as const;
export type DesktopFeature = keyof typeof COMPANION_FEATURES;

export interface DisplayInfo {
  originX: number;
  originY: number;
  width: number;
  height: number;
  /** Pixels a point. */
  scale: number;
}

export type AppInFront = Pick<FrontmostApp, 'pid' | 'bundleId' | 'name'>;

export interface DesktopInput
  extends Pick<
    GatedComputer,
    | 'ensureAsciiInput'
    | 'frontmostApp'
    | 'click'
    | 'pressKey'
    | 'scroll'
    | 'axTree'
    | 'axPress'
    | 'axSetValue'
    | 'axFocused'
    | 'desktopHelper'
  > {
  mode(): 'native' | 'mock';
  accessibility(): Promise<string>;
  supports(feature: DesktopFeature): boolean;
  restoreInputSource(id: string): Promise<boolean>;
  typeText(text: string): Promise<boolean>;
}

export interface DesktopControlPlatform {
  platform: string;
  /** "granted" when the screen may be captured. */
  screenRecording(): string;
  display(displayId?: number): DisplayInfo | null;
  captureScreen(displayId?: number, options?: { resolution?: 'full' }): Promise<DesktopCapture>;
  captureWindow(target: { bundleId?: string | null; pid?: number | null }): Promise<DesktopCapture>;
  isSelfApp(front: AppInFront): boolean;
  /** Where windows of this application lie that a click could hit, in global points. */
  ownWindows(): { x: number; y: number; width: number; height: number }[];
  cursorPosition(): { x: number; y: number };
  input: DesktopInput;
  openExternal(url: string): Promise<void>;
  openApp(app: { appName: string; bundleId?: string | null }): Promise<void>;
  appCandidates(query: AppQuery): Promise<DesktopAppCandidate[]>;
  readClipboardText(): Promise<string>;
  writeClipboardText(text: string): Promise<void>;
}

export interface DesktopShell
  extends DesktopPicturesOptions,
    InstalledAppsOptions,
    Pick<
      DesktopControlPlatform,
      'ownWindows' | 'cursorPosition' | 'openExternal' | 'readClipboardText' | 'writeClipboardText'
    > {
  /** Of macOS alone. */
  screenAccess(): string;
  isPackaged: boolean;
  processId: number;
}

const OWN_BUNDLE_ID = 'com.veskbrell';
const DEVELOPMENT_BUNDLE_ID = 'com.github.electron';

export function createDesktopControlPlatform(computer: GatedComputer, shell: DesktopShell): DesktopControlPlatform {
  const { platform, screen, isPackaged, processId } = shell;
  const pictures = createDesktopPictures(shell);
  const apps = createInstalledApps(shell);
  return {
    platform,
    screenRecording: () => (platform === 'darwin' ? shell.screenAccess() : 'granted'),
    display(displayId) {
      const display = displayAt(screen, displayId);
      if (!display) return null;
      const { x, y, width, height } = display.bounds;
      return { originX: x, originY: y, width, height, scale: display.scaleFactor || 1 };
    },
    captureScreen: pictures.captureScreen,
    captureWindow: async target => pictures.windowCapture(await computer.captureWindow(target)),
    isSelfApp({ bundleId, pid }) {
      const id = (bundleId ?? '').toLowerCase();
      if (id.startsWith(OWN_BUNDLE_ID) || (!isPackaged && id === DEVELOPMENT_BUNDLE_ID)) return true;
      return pid !== null && pid === processId;
    },
    ownWindows: shell.ownWindows,
    cursorPosition: shell.cursorPosition,
    input: {
      mode: () => computer.getAvailability().mode,
      accessibility: async () => (await computer.getPermissions()).accessibility,
      supports: feature => computer.supports(COMPANION_FEATURES[feature]),
      ensureAsciiInput: computer.ensureAsciiInput,
      restoreInputSource: computer.selectInputSource,
      frontmostApp: computer.frontmostApp,
      click: computer.click,
      typeText: text => computer.typeText({ text }),
      pressKey: computer.pressKey,
      scroll: computer.scroll,
      axTree: computer.axTree,
      axPress: computer.axPress,
      axSetValue: computer.axSetValue,
      axFocused: computer.axFocused,
      desktopHelper: computer.desktopHelper,
    },
    openExternal: shell.openExternal,
    ...apps,
    readClipboardText: shell.readClipboardText,
    writeClipboardText: shell.writeClipboardText,
  };
}
