/**
 * Plays the desktop of a Mac around the application: its apps and displays, the companion that acts on them, and the
 * tools of macOS that the application calls. Files and processes stay those of this computer.
 */
import childProcess from 'node:child_process';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { DISPLAYS } from '../companion/desktop/apps.ts';
import { PlayedDesktop } from '../companion/desktop/desktop.ts';
import { drawDesktop, type OwnPicture, type Picture } from '../companion/desktop/draw.ts';
import type { Rect } from '../companion/desktop/parts.ts';
import { MAC_TOOLS } from '../companion/macTools.ts';
import { type ServedDesktop, serveDesktop } from '../companion/serve.ts';
import { makeKeychainTool } from '../keychain/keychainTool.ts';
import { app } from './app.ts';
import { clickBy, typeText } from './page/input.ts';
import { hasPerson } from './session/settings.ts';
import { clipboard } from './surfaces/clipboard.ts';
import { watchDesktop } from './surfaces/desktopWatch.ts';
import { dialog } from './surfaces/dialog.ts';
import { changeSettings, onSettingsChange, settings } from './surfaces/settings.ts';
import { WindowPage } from './views/windowPage.ts';
import { windows } from './windows.ts';

const COMPANION = join(import.meta.dirname, '../companion');
let played: ServedDesktop | null = null;

/** Null where the application runs without a desktop around it. */
export const playedMac = (): ServedDesktop | null => played;

export async function playMac(): Promise<void> {
  changeSettings({ displays: structuredClone(DISPLAYS) as typeof settings.displays });
  const desktop = new PlayedDesktop({
    own: {
      pid: process.pid,
      bundleId: 'com.veskbrell.desktop',
      name: 'VeskBrell',
      list: () =>
        shownWindows().map(window => ({ id: window.id, title: window.getTitle(), frame: window.getBounds() })),
      click: point => void clickOwn(point),
      type: text => void typeIntoOwn(text),
    },
    permissions: () => ({
      accessibility: settings.accessibilityTrusted,
      screenCapture: settings.mediaAccess.screen === 'granted',
    }),
    moved: cursor => changeSettings({ cursor }),
    activated(app) {
      const focused = windows.focused();
      if (app && focused) windows.unfocus(focused);
    },
    clipboard: { read: () => clipboard.readText() },
  });
  windows.onFocus(() => desktop.activate(null));
  onSettingsChange(() => Object.assign(desktop.cursor, settings.cursor));
  played = await serveDesktop(desktop, authenticates);
  process.once('exit', () => played?.close());
  if (hasPerson()) watchDesktop(played, pictureOfDesktop);
  playTools();
}

/** The system's own prompt. */
async function authenticates(prompt: string): Promise<boolean> {
  const box = { message: prompt, buttons: ['Cancel', 'OK'], defaultId: 1, cancelId: 0 };
  return (await dialog.showMessageBox(box)).response === 1;
}

const shownWindows = () => windows.stacked().filter(window => window.takesClicks);

async function clickOwn({ x, y }: { x: number; y: number }) {
  const { bounds } = shownWindows()
    .map(window => ({ window, bounds: window.getBounds() }))
    .findLast(
      ({ bounds }) => x >= bounds.x && y >= bounds.y && x < bounds.x + bounds.width && y < bounds.y + bounds.height,
    )!;
  const session = await WindowPage.front();
  await clickBy(event => session.send('Input.dispatchMouseEvent', event), { x: x - bounds.x, y: y - bounds.y });
}

async function typeIntoOwn(text: string) {
  const page = windows.stacked().at(-1)?.webContents;
  if (page) await typeText(page, text);
}

/** The application's own windows that lie on this part of the desktop. A person also sees those that no picture may hold. */
async function ownPictures({ x, y, width, height }: Rect, byPerson: boolean): Promise<OwnPicture[]> {
  const there = windows.stacked().filter(window => {
    const bounds = window.getBounds();
    return bounds.x < x + width && bounds.x + bounds.width > x && bounds.y < y + height && bounds.y + bounds.height > y;
  });
  const seen = await Promise.all(there.map(window => window.seen({ byPerson })));
  return seen.flatMap(one => {
    if (!one || one.picture.isEmpty()) return [];
    const picture = { ...one.picture.getSize(), data: one.picture.toBitmap() };
    return [{ frame: one.bounds, isOnTop: one.isOnTop, picture }];
  });
}

export async function pictureOfDesktop(
  area: Rect,
  size: Pick<Picture, 'width' | 'height'>,
  { byPerson = false } = {},
): Promise<Picture> {
  return drawDesktop(played!.desktop, area, size, await ownPictures(area, byPerson));
}

/** The tools keep their paths of macOS, at which this computer may have other programs. */
function playTools() {
  const { execFile, spawn } = childProcess;
  // It outlives the application, and lies outside its folder.
  const keychain = makeKeychainTool(`${app.getPath('userData')}-keychain`);
  const inPlace =
    (run: (program: string, args: string[], ...rest: unknown[]) => unknown) =>
    (program: string, args: string[], ...rest: unknown[]) =>
      program === '/usr/bin/security'
        ? run(keychain.path, args, ...rest)
        : Object.hasOwn(MAC_TOOLS, program)
          ? run(process.execPath, [join(COMPANION, 'main.ts'), program, ...args], ...rest)
          : run(program, args, ...rest);
  Object.assign(childProcess, { execFile: inPlace(execFile as never), spawn: inPlace(spawn as never) });
  syncBuiltinESMExports();
}
