/** Folders of a computer that become projects, again and again. Whatever was changed on both sides is kept from both. */
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import {
  PROJECT_WORKSPACE_LOCAL_IMPORT_V1_LIMITS as LIMITS,
  projectWorkspaceLocalImportMediaTypeAllowed,
  projectWorkspaceLocalImportPathViolation,
} from '../../../core-contracts/projects/pathPolicy.ts';
import type { Core } from '../core.ts';
import type { AskedByDevice } from '../device-node/devices.ts';
import { nodeIdOf } from '../runner/agentRuns.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, Reply, refuse, serve } from '../server/handlers.ts';
import { type Change, NOTHING, type Project, projectRecord, sha256 } from './projects.ts';

interface Entry {
  path: string;
  byteSize: number;
  contentHash: string;
  mediaType: string;
  encoding: 'utf8' | 'base64' | 'omitted';
  content?: string;
}

const bytesOf = ({ encoding, content = '' }: Entry) => Buffer.from(content, encoding === 'base64' ? 'base64' : 'utf8');

/** `plan.md` of the folder "garden" beside Core's own: `plan (garden).md`. */
function besides(path: string, rootLabel: string, taken: ReadonlySet<string>): string {
  const [, stem = path, ending = ''] = /^(.*?[^/])(\.[^./]+)?$/s.exec(path) ?? [];
  const label = rootLabel.replaceAll('/', '-');
  for (let number = 1; ; number++) {
    const name = `${stem} (${label}${number === 1 ? '' : ` ${number}`})${ending}`;
    if (!taken.has(name)) return name;
  }
}

function refusalOf({ path, byteSize, contentHash, mediaType, encoding, ...more }: Entry): string | null {
  const violation = projectWorkspaceLocalImportPathViolation(path);
  if (violation) return violation.code;
  if (!projectWorkspaceLocalImportMediaTypeAllowed(mediaType, encoding)) return 'local_import_media_type_invalid';
  if (encoding === 'omitted') return 'content' in more ? 'local_import_content_invalid' : null;
  const bytes = bytesOf({ path, byteSize, contentHash, mediaType, encoding, ...more });
  return bytes.byteLength === byteSize && sha256(bytes) === contentHash ? null : 'local_import_content_invalid';
}

export function folderImportHandlers({ devices, projects, clock }: Core) {
  function take(request: AskedByDevice, pinned: string | null): Reply {
    const { account, body, device } = request;
    const { title, rootLabel, rootPathDigest, deviceId } = body as Record<string, string>;
    const files = body['files'] as Entry[];
    if (deviceId !== device.deviceId || files.length > LIMITS.files) {
      return refuse(400, 'project_workspace_request_invalid', 'This is no snapshot of a folder.');
    }
    const refused = files.map(refusalOf).find(Boolean);
    if (refused) return refuse(400, refused, 'A file of the snapshot cannot be taken.');
    const isOfFolder = ({ folder }: Project) =>
      folder !== null && folder.rootPathDigest === rootPathDigest && folder.deviceId === deviceId;
    const found = pinned ? projects.get(pinned, account.userId) : projects.of(account.userId).find(isOfFolder);
    if (pinned && !found) return notFound('project_workspace');
    if (found?.lifecycle === 'archived') return refuse(409, 'project_workspace_archived', 'The project is archived.');
    if (found && !found.folder) {
      return refuse(409, 'local_import_not_local_project', 'The project does not come from a folder.');
    }
    if (found && !isOfFolder(found)) {
      return refuse(409, 'local_import_binding_revoked', 'The project belongs to another folder by now.');
    }
    const deviceNodeId = nodeIdOf(device.deviceId);
    const origin = {
      rootPathDigest: rootPathDigest!,
      deviceId: deviceId!,
      deviceNodeId,
      rootLabel: rootLabel!,
      imports: 0,
      known: {},
      placeholders: [],
    };
    const project =
      found ??
      projects.create({
        userId: account.userId,
        title: title!,
        folder: origin,
        binding: { domain: 'assistant', ...NOTHING },
      });
    return merge(request, project, files, !found);
  }

  function merge(request: AskedByDevice, project: Project, files: readonly Entry[], createdProject: boolean): Reply {
    const { account, body, session } = request;
    const folder = project.folder!;
    const importId = hex('local_import');
    const source = { ...NOTHING, domain: 'local_folder', localImportId: importId };
    const held = new Map(
      projects.active(project).map(file => {
        return [file.relativePath, projects.versionOf(project, file.currentFileVersionId).contentDigest];
      }),
    );
    const counts = { created: 0, updated: 0, deleted: 0, unchanged: 0, omitted: 0, preserved: 0, conflicts: 0 };
    const changes: Change[] = [];
    const conflicts: { relativePath: string; kind: string }[] = [];
    const carried = files.filter(({ encoding }) => encoding !== 'omitted');
    counts.omitted = files.length - carried.length;
    const taken = new Set([...held.keys(), ...files.map(({ path }) => path)]);
    for (const file of carried) {
      const [here, known] = [held.get(file.path), folder.known[file.path]];
      const put = (relativePath: string) => void changes.push({ relativePath, content: bytesOf(file), source });
      if (here === file.contentHash) counts.unchanged++;
      else if (known === file.contentHash) counts.preserved++;
      else if (here === undefined && known === undefined) {
        counts.created++;
        put(file.path);
      } else if (here === known) {
        counts.updated++;
        put(file.path);
      } else {
        counts.conflicts++;
        conflicts.push({ relativePath: file.path, kind: 'both_changed' });
        const copy = besides(file.path, folder.rootLabel, taken);
        taken.add(copy);
        put(copy);
      }
    }
    const sent = new Set(files.map(({ path }) => path));
    const isCut = (body['manifest'] as { truncated: boolean }).truncated;
    for (const [relativePath, digest] of Object.entries(folder.known)) {
      const here = held.get(relativePath);
      if (sent.has(relativePath) || here === undefined) continue;
      // What a cut snapshot leaves out is still in the folder.
      if (isCut) {
        counts.preserved++;
        continue;
      }
      if (here === digest) {
        counts.deleted++;
        changes.push({ relativePath, content: null, source });
      } else {
        counts.conflicts++;
        conflicts.push({ relativePath, kind: 'deleted_in_folder' });
      }
    }
    const isStill = ([path]: [string, string]) => sent.has(path) || isCut;
    const known = {
      ...Object.fromEntries(Object.entries(folder.known).filter(isStill)),
      ...Object.fromEntries(carried.map(({ path, contentHash }) => [path, contentHash])),
    };
    const placeholders = files
      .filter(({ encoding }) => encoding === 'omitted')
      .map(({ path: relativePath, byteSize, mediaType }) => ({ relativePath, byteSize, mediaType }));
    const checkpointCreated = changes.length > 0 || project.checkpoints.length === 0;
    const next = { ...project, folder: { ...folder, known, placeholders, imports: folder.imports + 1 } };
    const stored = checkpointCreated ? projects.commit(next, changes) : projects.happened(next, 'folder.imported');
    const { projectId } = project;
    const { deviceNodeId, rootLabel } = folder;
    return new Reply(createdProject ? 201 : 200, {
      ok: true,
      replayed: false,
      project: projectRecord(stored, account, session.productForm),
      origin: { kind: 'local_folder', rootLabel, deviceNodeId },
      import: {
        type: 'project_workspace.local_folder_import.v1',
        importId,
        projectId,
        deviceNodeId,
        createdProject,
        sequence: next.folder.imports,
        checkpointId: stored.checkpoints.at(-1)!.checkpointId,
        checkpointCreated,
        createdAt: iso(clock.now()),
        counts,
        manifest: body['manifest'],
        conflicts: conflicts.slice(0, LIMITS.conflictsReported),
        ...(conflicts.length > LIMITS.conflictsReported && { conflictsTruncated: true }),
      },
    });
  }

  return serve(signedDeviceRoutes, devices.signed, {
    importFolder: request => take(request, null),
    importFolderAgain: request => take(request, request.values.projectId),
  });
}
