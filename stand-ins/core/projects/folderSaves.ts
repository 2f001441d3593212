/** Brings what was changed in a project back into the folder that it came from, on the computer which has that. */
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Devices } from '../device-node/devices.ts';
import type { DeviceTasks } from '../device-node/deviceTasks.ts';
import type { Checkpoint, Project, Projects } from './projects.ts';

/** The checkpoint with what its folder held when it was last heard of, and the files that are to go there. */
export function checkpointForFolder({ files, folder, checkpoints }: Project, checkpoint: Checkpoint): JsonRecord {
  // An import after it has brought nothing into the folder.
  const isNewest = checkpoints.slice(checkpoints.indexOf(checkpoint) + 1).every(one => one.changesetId === null);
  if (!folder || !isNewest) return { ...checkpoint };
  const gone = files.filter(one => one.lifecycle === 'deleted' && folder.known[one.relativePath] !== undefined);
  return {
    ...checkpoint,
    entries: [
      ...checkpoint.entries.map(one => ({ ...one, previousDigest: folder.known[one.relativePath] ?? null })),
      ...gone.map(({ relativePath }) => ({
        relativePath,
        action: 'delete',
        previousDigest: folder.known[relativePath],
      })),
    ],
  };
}

export function openFolderSaves(of: { projects: Projects; devices: Devices; deviceTasks: DeviceTasks }) {
  const { projects, devices, deviceTasks } = of;

  async function save(project: Project) {
    const { projectId, userId, scopeId, folder, checkpoints } = project;
    const device = devices.ofNode(folder?.deviceNodeId, userId);
    const checkpoint = checkpoints.at(-1);
    if (!device || !checkpoint) return;
    const { deviceId } = device;
    const { checkpointId, entries } = checkpoint;
    const scope = { projectId, pathScopeId: scopeId, checkpointId };
    const { taskId } = deviceTasks.handOut({ deviceId, capability: 'project.file.save', ...scope });
    const { evidence } = await deviceTasks.settled(taskId);
    const now = projects.get(projectId, userId);
    const rows = isRecord(evidence) && Array.isArray(evidence['files']) ? evidence['files'] : [];
    if (!now?.folder || rows.length === 0) return;
    const known = { ...now.folder.known };
    for (const { path, action } of rows) {
      const entry = entries.find(one => one.relativePath === path);
      if (action === 'deleted' || action === 'absent') delete known[path];
      else if (action !== 'conflict' && entry) known[path] = entry.contentDigest;
    }
    projects.put({ ...now, folder: { ...now.folder, known } });
  }
  projects.onChangedHere(project => void save(project));
}
