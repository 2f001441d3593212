/** Folders for projects as one piece of the hub: made when Core asks for them, and moved when the person wants that. */
import { join } from 'node:path';
import { call } from '../runner/connection/operation.ts';
import type { FolderBinding } from '../runner/folders/folderBinding.ts';
import { createProjectFolderSync, type ProjectFolderSyncOptions } from '../runner/folders/projectFolderSync.ts';
import { withoutEvent } from '../shared/window/requestRegistrar.ts';
import { createProjectFolders, type ProjectFoldersOptions } from './projectFolders.ts';

export interface OpenProjectFoldersOptions
  extends Omit<ProjectFoldersOptions, 'statePath' | 'records' | 'binding' | 'log' | 'now'>,
    Omit<ProjectFolderSyncOptions, 'creator' | 'binding' | 'log'> {
  binding: ProjectFoldersOptions['binding'] &
    ProjectFolderSyncOptions['binding'] &
    Pick<FolderBinding, 'lookForRegistered'>;
  userData: string;
  log: ProjectFoldersOptions['log'];
  /** Of this device at Core, which may have a project without a folder by then. */
  onPolled(listener: () => void): unknown;
}

export function openProjectFolders(options: OpenProjectFoldersOptions) {
  const folders = createProjectFolders({ ...options, statePath: join(options.userData, 'project-folders.json') });
  const sync = createProjectFolderSync({ ...options, creator: folders });
  options.onPolled(() => {
    void sync.syncFolderAutoCreates();
    void options.binding.lookForRegistered();
  });

  return {
    isAutoCreated: folders.isAutoCreated,
    handlers: withoutEvent({
      'projectFolders:getRoot': () => folders.projectsRoot(),
      'projectFolders:chooseRoot': () => call(folders.chooseProjectsRoot, 'projects_root_failed'),
      'projectFolders:resetRoot': () => call(folders.resetProjectsRoot, 'projects_root_failed'),
      'projectFolders:choose': sync.chooseProjectFolder,
      'projectFolders:migrate': sync.bindMigrateProjectFolder,
      'projectFolders:make': () => sync.syncFolderAutoCreates({ now: true }),
    }),
  };
}
