/** Folders that the application makes for projects, and where it makes them. */

import { guardedRequest, request } from '../request.ts';
import type { OperationResult } from './operation.ts';
import type { LocalRunnerBindingSummary } from './runner.ts';
import { id, rootId } from './runnerArguments.ts';

/** Where new project folders go. */
export interface ProjectsRoot {
  displayPath: string;
  isDefault: boolean;
}

/** A project's folder was moved into one of the person's. */
export interface ProjectFolderMigration {
  rootId: string;
  folderName: string;
  displayPath: string;
  movedFiles: number;
  /** Kept beside another file of the same name. */
  conflictCopies: number;
  identicalSkipped: number;
  sourceDeleted: boolean;
}

type Asked<Value> = OperationResult<Value>;

export const projectFolderRequests = {
  'projectFolders:getRoot': request<[], ProjectsRoot>()(),
  /** Null when the person closed the box. */
  'projectFolders:chooseRoot': guardedRequest(request<[], Asked<ProjectsRoot | null>>()()),
  'projectFolders:resetRoot': guardedRequest(request<[], Asked<ProjectsRoot>>()()),
  /** Opens the system's box: for a project without a folder, or with one that was made for it. */
  'projectFolders:choose': guardedRequest(
    request<
      [projectId: string],
      Asked<{ binding: LocalRunnerBindingSummary; migrated: ProjectFolderMigration | null }>
    >()(id),
  ),
  'projectFolders:migrate': guardedRequest(request<[rootId: string], Asked<ProjectFolderMigration>>()(rootId)),
  /** When the chat says that a project gets a folder: it is made now, and not after the next poll. */
  'projectFolders:make': request<[], void>()(),
};
