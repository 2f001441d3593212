import { homedir } from 'node:os';
import { app } from 'electron';
import type { openDesktopLocalRunner } from '../runner/localRunner.wiring.ts';
import { privateFiles } from '../shared/files/privateFiles.ts';
import { logger } from '../shared/platform/logger.ts';
import { pickFolder } from '../shared/processWide.wiring.ts';
import { type OpenProjectFoldersOptions, openProjectFolders } from './openProjectFolders.ts';

export interface DesktopProjectFoldersHub
  extends Pick<OpenProjectFoldersOptions, 'onPolled' | 'ownerKey' | 'isDeskReady'> {
  runner: ReturnType<typeof openDesktopLocalRunner>;
}

export const openDesktopProjectFolders = ({ runner: { host, services, guard }, ...hub }: DesktopProjectFoldersHub) => ({
  ...openProjectFolders({
    ...hub,
    ...services,
    link: host,
    files: privateFiles,
    home: homedir(),
    userData: app.getPath('userData'),
    documentsDir: () => app.getPath('documents'),
    pickFolder,
    log: logger.of('projects'),
  }),
  guard,
});
