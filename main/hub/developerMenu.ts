import { type ApplicationMenu, developerConsoleMenuItem } from '../shared/native/applicationMenu.ts';

export interface DeveloperMenuOptions {
  menu: Pick<ApplicationMenu, 'hasSection' | 'setSection'>;
  mainWindow: Parameters<typeof developerConsoleMenuItem>[0];
  isPackaged: boolean;
}

/** Only in builds that are run by their developers. */
export function installDevVaultAcceptanceMenu({ menu, mainWindow, isPackaged }: DeveloperMenuOptions): void {
  if (isPackaged || menu.hasSection('developer')) return;
  menu.setSection('developer', zh => ({
    id: 'veskbrell-dev-acceptance',
    label: zh ? '开发' : 'Developer',
    submenu: [developerConsoleMenuItem(mainWindow, isPackaged)],
  }));
}
