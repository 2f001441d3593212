/** A played desktop in the test's own process, and the real companion as its child. */
import { join, resolve } from 'node:path';
import type { TestContext } from 'node:test';
import { type DesktopOptions, PlayedDesktop } from '../../../stand-ins/companion/desktop/desktop.ts';
import { drawDesktop } from '../../../stand-ins/companion/desktop/draw.ts';
import { MAC_TOOLS } from '../../../stand-ins/companion/macTools.ts';
import { type CompanionSwitches, type ServedDesktop, serveDesktop } from '../../../stand-ins/companion/serve.ts';
import { nativeImage } from '../../../stand-ins/electron/surfaces/nativeImage.ts';
import { ComputerService } from '../companion/computerService.ts';
import { NativeComputerHelper } from '../companion/nativeComputerHelper.ts';
import type { DesktopShell } from '../screen/desktopControlPlatform.ts';

export const COMPANION_FOLDER = resolve(import.meta.dirname, '../../../stand-ins/companion');

export const createTestHelper = (platform = 'darwin') =>
  new NativeComputerHelper({ platform, scripts: join(COMPANION_FOLDER, 'none'), resources: COMPANION_FOLDER });

export interface TestDeskOptions extends DesktopOptions {
  switches?: CompanionSwitches;
}

export async function openTestDesk(t: TestContext, { switches = {}, ...options }: TestDeskOptions = {}) {
  const served = await serveDesktop(new PlayedDesktop(options));
  served.switches = switches;
  const computer = new ComputerService({
    platform: 'darwin',
    createHelper: () => createTestHelper(),
    primaryDisplaySize: () => ({ width: 1440, height: 900 }),
  });
  t.after(() => {
    computer.disposeAll();
    served.close();
  });
  await computer.initialize();
  return { served, desktop: served.desktop, computer };
}

/** Pictures, displays, apps and clipboard of the played desktop, as the platform gives them. */
export function testShell(served: ServedDesktop): DesktopShell {
  const { desktop } = served;
  const displays = () => desktop.displays.map(({ id, bounds, scaleFactor }) => ({ id, bounds, scaleFactor }));
  const clipboard = { text: '' };
  return {
    platform: 'darwin',
    home: '/Users/me',
    isPackaged: false,
    processId: process.pid,
    exists: async () => false,
    async runTool(program, args) {
      const { code, stdout } = MAC_TOOLS[program]!(desktop, args);
      return { code, stdout, stderr: '' };
    },
    screen: {
      getPrimaryDisplay: () => displays()[0]!,
      getAllDisplays: displays,
      getDisplayMatching: area => displays().find(({ bounds }) => area.x < bounds.x + bounds.width) ?? displays()[0]!,
    },
    getSources: async ({ thumbnailSize }) =>
      displays().map(({ id, bounds }) => {
        const scale = Math.min(thumbnailSize.width / bounds.width, thumbnailSize.height / bounds.height);
        const size = { width: Math.round(bounds.width * scale), height: Math.round(bounds.height * scale) };
        const { data } = drawDesktop(desktop, bounds, size);
        return { display_id: String(id), thumbnail: nativeImage.createFromBitmap(Buffer.from(data), size) };
      }),
    createFromBuffer: bytes => nativeImage.createFromBuffer(bytes),
    screenAccess: () => (desktop.permissions.screenCapture ? 'granted' : 'denied'),
    ownWindows: () => desktop.own.list().map(({ frame }) => frame),
    cursorPosition: () => desktop.cursor,
    openExternal: async url => void (clipboard.text = url),
    readClipboardText: async () => clipboard.text,
    writeClipboardText: async text => void (clipboard.text = text),
  };
}
