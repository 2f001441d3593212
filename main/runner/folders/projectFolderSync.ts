/** Folders that Core wants made for projects, and giving a project a folder of the person's own. */
import { LOCAL_RUNNER_CONTROL_ROUTES } from '../../../core-contracts/runner/controlRoutes.ts';
import { isLocalRootId } from '../../../core-contracts/runner/forms.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../../shared/deadline.ts';
import type { Log } from '../../../shared/log.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { ProjectFolderMigration } from '../../../window-contract/requests/runner/projectFolders.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import { type RunnerLink, requireConnection } from '../connection/runnerLink.ts';
import type { ControlRequest } from '../relay/controlRequest.ts';
import type { FolderBinding } from './folderBinding.ts';
import type { FolderRecords } from './folderRecords.ts';

export interface FolderAutoCreate {
  projectId: string;
  slug: string;
}
/** Makes, fills and removes the folders themselves; it is given this module's ways to bind them. */
export interface ProjectFolderCreator {
  isAutoCreated(rootId: string): boolean;
  readPending(answer: JsonRecord): FolderAutoCreate[];
  autoCreate(item: FolderAutoCreate): Promise<{ rootId: string }>;
  /** Forgets the folder, and removes it when nothing is in it. */
  discard(projectId: string): Promise<void>;
  bindMigrate(rootId: string): Promise<ProjectFolderMigration>;
}

export const FOLDER_AUTO_CREATE_SYNC = {
  minIntervalMs: 60_000,
  /** After Core said that it asks for no folders. */
  offMs: 60 * 60_000,
  askFloorMs: 5_000,
} as const;

export interface ProjectFolderSyncOptions {
  link: Pick<RunnerLink, 'current'>;
  records: FolderRecords;
  binding: Pick<FolderBinding, 'bindFolder' | 'revokeBinding'>;
  control: ControlRequest;
  creator: ProjectFolderCreator;
  ownerKey(): string | null;
  isDeskReady(): boolean;
  clock?: Clock;
  log: Pick<Log, 'warn'>;
}

export function createProjectFolderSync(options: ProjectFolderSyncOptions) {
  const { link, records, binding, control, creator, ownerKey, isDeskReady, clock = systemClock, log } = options;
  const { minIntervalMs, offMs, askFloorMs } = FOLDER_AUTO_CREATE_SYNC;
  let running: Promise<void> | null = null;
  let floor: Deadline | null = null;
  let next: Deadline | null = null;
  let off: Deadline | null = null;

  async function makeFolder(item: FolderAutoCreate) {
    const { rootId } = await creator.autoCreate(item);
    const code = records.hostRecord(rootId)?.coreRegistration.code;
    // Another computer of the account was first. A folder that the person chose is theirs and stays bound.
    if (code !== 'workspace_binding_project_already_bound' || !creator.isAutoCreated(rootId)) return;
    await binding.revokeBinding(rootId);
    await creator.discard(item.projectId);
  }

  async function sync(): Promise<void> {
    const owner = ownerKey();
    let pending: FolderAutoCreate[];
    try {
      pending = creator.readPending(await control('GET', LOCAL_RUNNER_CONTROL_ROUTES.folderAutoCreates.path()));
      next = deadlineIn(clock, minIntervalMs);
      off = null;
    } catch (error) {
      const isOff = ['core_http_404', 'folder_auto_create_disabled'].includes(codeOfFailure(error, ''));
      next = deadlineIn(clock, isOff ? offMs : minIntervalMs);
      if (isOff) off = next;
      return;
    }
    for (const item of pending.toReversed()) {
      // The rest is for whoever asked, not for who signed in meanwhile.
      if (ownerKey() !== owner) return;
      await makeFolder(item).catch(error => {
        const code = codeOfFailure(error, 'project_folder_create_failed');
        log.warn(`Project folder auto-create for ${item.projectId.slice(0, 26)}… failed (${code}).`);
      });
    }
  }

  const bindMigrateProjectFolder = (rootId: unknown) =>
    call(() => {
      if (!isLocalRootId(rootId)) throw hostError('binding_root_invalid');
      requireConnection(link);
      return creator.bindMigrate(rootId);
    }, 'project_folder_migrate_failed');

  return {
    /** After each poll of this device; `now` when the chat shows that it wants a folder. */
    syncFolderAutoCreates({ now = false }: { now?: boolean } = {}): Promise<void> {
      if (running) return running;
      const isOver = (deadline: Deadline | null) => timeLeft(clock, deadline) === 0;
      const isDue = isOver(next) || (now && isOver(off) && isOver(floor));
      if (!isDue || !link.current() || !isDeskReady()) return Promise.resolve();
      floor = deadlineIn(clock, askFloorMs);
      running = sync().finally(() => {
        running = null;
      });
      return running;
    },

    bindMigrateProjectFolder,

    /** One picker, and nothing else is asked. */
    async chooseProjectFolder(projectId: string) {
      const held = records.all().find(record => record.projectId === projectId && records.isOwn(record));
      if (!held || !creator.isAutoCreated(held.rootId)) {
        const bound = await binding.bindFolder({ projectId });
        return bound.ok ? { ok: true as const, value: { ...bound.value, migrated: null } } : bound;
      }
      const migrated = await bindMigrateProjectFolder(held.rootId);
      if (!migrated.ok) return migrated;
      const record = records.hostRecord(held.rootId);
      if (!record) return { ok: false as const, code: 'binding_not_found' };
      return { ok: true as const, value: { binding: records.summary(record), migrated: migrated.value } };
    },
  };
}
