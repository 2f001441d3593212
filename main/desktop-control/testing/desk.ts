/** A played desktop in the test's own process, and the real companion as its child. */
import { join, resolve } from 'node:path';
import type { TestContext } from 'node:test';
import { type DesktopOptions, PlayedDesktop } from '../../../stand-ins/companion/desktop/desktop.ts';
import { type CompanionSwitches, serveDesktop } from '../../../stand-ins/companion/serve.ts';
import { ComputerService } from '../companion/computerService.ts';
import { NativeComputerHelper } from '../companion/nativeComputerHelper.ts';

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
