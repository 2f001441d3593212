/** Projects as the window asks for them: the list, one as a whole, and how they come to be. */
import { artifactFactRoutes, projectRoutes } from '../../../core-contracts/projects/routes.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import type { DeviceFolder } from '../runner/folders.ts';
import { type Account, type AskedByUser, hex } from '../server/accounts.ts';
import { notFound, ok, refuse, serve } from '../server/handlers.ts';
import { checkpointForFolder } from './folderSaves.ts';
import { contentOf, type ProjectCommand } from './projectCommands.ts';
import { NOTHING, type Project, projectRecord, sha256 } from './projects.ts';

export function projectHandlers(core: Core) {
  const { accounts, artifacts, conversations, deviceFolders, projects, projectCommands, projectPreviews, records } =
    core;
  const adoptions = records.listed<{ commandId: string; targetDir: string; paths: string[] }>('project-adoptions');
  const promoted = records.listed<{ asked: string; projectId: string }>('project-promotions');

  /** A folder that stays on its computer: nothing but its name is here. */
  function onDevice({ binding, deviceId, userId }: DeviceFolder): Project {
    const { projectId, rootLabel, ownerNodeId, createdAt } = binding as JsonRecord & DeviceFolder['binding'];
    const at = String(createdAt);
    const folder = { rootPathDigest: '', deviceId, deviceNodeId: String(ownerNodeId), rootLabel: String(rootLabel) };
    return {
      projectId,
      userId,
      title: String(rootLabel),
      lifecycle: 'active',
      scopeId: `path_scope_${projectId.slice(-32)}`,
      binding: { domain: 'assistant', ...NOTHING },
      folder: { ...folder, imports: 0, known: {}, placeholders: [] },
      files: [],
      versions: [],
      checkpoints: [],
      changesets: [],
      events: [],
      createdAt: at,
      updatedAt: at,
    };
  }
  const foldersOf = (account: Account) =>
    deviceFolders.all().filter(one => one.userId === account.userId && !one.revokedAt);
  const toldOnDevice = (folder: DeviceFolder, { account, session }: AskedByUser) => {
    const project = onDevice(folder);
    const localFolder = { storageLocation: 'device', deviceNodeId: project.folder!.deviceNodeId };
    return { ...projectRecord(project, account, session.productForm), localFolder };
  };

  function hydrate(project: Project, { account, session }: AskedByUser): JsonRecord {
    const { projectId, files, versions, checkpoints, changesets, events, folder } = project;
    const its = (one: object) => ({ projectId, ...one });
    const { localFolder: _, ...record } = projectRecord(project, account, session.productForm);
    return {
      project: record,
      files: files.map(its),
      fileVersions: versions.map(its),
      changesets: changesets.map(its),
      operations: [],
      reviews: [],
      ...projectPreviews.of(projectId),
      checkpoints: checkpoints.map(one => its(checkpointForFolder(project, one))),
      events: events.map(its),
      ...(folder && {
        origin: {
          kind: 'local_folder',
          rootLabel: folder.rootLabel,
          deviceNodeId: folder.deviceNodeId,
          storageLocation: 'cloud',
          placeholders: folder.placeholders,
        },
      }),
    };
  }

  const checkpointOf = ({ changesets, checkpoints }: Project, { commandId }: Pick<ProjectCommand, 'commandId'>) => {
    const set = changesets.find(one => one.commandId === commandId);
    return set && checkpoints.find(one => one.changesetId === set.changesetId);
  };

  function adoption(
    project: Project,
    asked: JsonRecord,
    { targetDir, paths }: { targetDir: string; paths: string[] },
    one: ProjectCommand,
  ) {
    const { commandId, plan, lifecycle } = one;
    const waits = lifecycle === 'awaiting_confirmation';
    const checkpoint = checkpointOf(project, one);
    const ends = {
      succeeded: checkpoint ? 'adopted' : 'staging',
      cancelled: 'declined',
      conflicted: 'failed',
    } as const;
    const { planId, authorizationVersion, confirmationChallenge } = plan;
    const changes = paths.map(path => ({ path }));
    return {
      projectId: project.projectId,
      artifactId: asked['artifactId'],
      artifactVersionId: asked['artifactVersionId'],
      targetDir,
      paths,
      commandId,
      status: lifecycle === 'awaiting_confirmation' ? lifecycle : ends[lifecycle],
      confirmation: waits
        ? { commandId, planId, authorizationVersion, confirmationChallenge, risk: 'medium', changes }
        : null,
      checkpointId: checkpoint?.checkpointId ?? null,
      checkpointOrdinal: checkpoint?.ordinal ?? null,
    };
  }

  const placements = serve(artifactFactRoutes, accounts.signedIn, {
    projectPlacement({ account, values }) {
      const version = artifacts.whole(values.artifactId, values.artifactVersionId, account.userId);
      if (!version) return notFound('artifact');
      const chat = conversations.get(version.version.conversationId, account.userId);
      const project = projects.get(chat?.projectId, account.userId);
      const held = project && adoptions.get(`${project.projectId} ${values.artifactVersionId}`);
      const checkpoint = project && held && checkpointOf(project, held);
      const placement = {
        projectId: project?.projectId ?? null,
        inProject: checkpoint !== undefined,
        keptReason: null,
        state: !project ? 'not_bound' : checkpoint ? 'written' : 'not_written',
        checkpointId: checkpoint?.checkpointId ?? null,
        localFolderWritten: null,
        filesAuthority: project ? 'core' : null,
      };
      return ok({ placement });
    },
  });

  const served = serve(projectRoutes, accounts.signedIn, {
    list: request => {
      const own = projects
        .of(request.account.userId)
        .map(one => projectRecord(one, request.account, request.session.productForm));
      return ok({ projects: [...own, ...foldersOf(request.account).map(one => toldOnDevice(one, request))] });
    },
    hydrate(request) {
      const project = projects.get(request.values.projectId, request.account.userId);
      if (project) return ok({ hydrate: hydrate(project, request) });
      const folder = foldersOf(request.account).find(one => one.binding.projectId === request.values.projectId);
      if (!folder) return notFound('project_workspace');
      const { bindingId, rootId, generation } = folder.binding;
      const whole = hydrate(onDevice(folder), request);
      const origin = { ...(whole['origin'] as JsonRecord), storageLocation: 'device', filesAuthority: 'device' };
      return ok({ hydrate: { ...whole, origin: { ...origin, bindingId, rootId, generation } } });
    },
    events({ account, values }) {
      const project = projects.get(values.projectId, account.userId);
      if (!project) return notFound('project_workspace');
      const { projectId } = project;
      const afterSeq = Number(values.afterSeq);
      const events = project.events.filter(one => one.seq > afterSeq).map(one => ({ projectId, ...one }));
      return ok({ page: { projectId, afterSeq, latestSeq: project.events.at(-1)?.seq ?? 0, events } });
    },
    fileContent({ account, values }) {
      const project = projects.get(values.projectId, account.userId);
      const content = project && contentOf(projects, project, values.workspaceFileId, values.fileVersionId);
      return content ? ok({ content }) : notFound('workspace_file');
    },

    promote(request) {
      const { account, body, session } = request;
      const source = isRecord(body['source']) ? body['source'] : {};
      const conversation = conversations.get(String(source['conversationId']), account.userId);
      const answer = (project: Project, replayed: boolean) => {
        const { conversationId, projectId, version } = conversations.get(conversation!.conversationId, account.userId)!;
        const project_ = projectRecord(project, account, session.productForm);
        return ok({
          replayed,
          project: project_,
          conversation: { conversationId, projectId, version, createdBy: null },
        });
      };
      if (!conversation) return notFound('assistant_conversation');
      const key = `${account.userId} ${body['idempotencyKey']}`;
      const asked = sha256(JSON.stringify(body));
      const before = promoted.get(key);
      if (before) {
        if (before.asked === asked) return answer(projects.get(before.projectId, account.userId)!, true);
        return refuse(409, 'project_workspace_idempotency_conflict', 'The key belongs to another request.');
      }
      if (conversation.projectId) {
        return refuse(409, 'assistant_conversation_project_conflict', 'The conversation belongs to a project.');
      }
      const expected = body['expectedConversationVersion'];
      if (expected !== undefined && expected !== conversation.version) {
        return refuse(409, 'assistant_conversation_version_conflict', 'The conversation has changed.');
      }
      const text = (name: string) => (typeof source[name] === 'string' ? String(source[name]) : null);
      const binding = {
        domain: 'assistant' as const,
        runId: text('runId'),
        conversationId: conversation.conversationId,
        artifactId: text('artifactId'),
        artifactVersionId: text('artifactVersionId'),
      };
      let project = projects.create({ userId: account.userId, title: String(body['title']), binding });
      const version = binding.artifactVersionId
        ? artifacts.whole(binding.artifactId!, binding.artifactVersionId, account.userId)
        : null;
      const files = (version?.files ?? []).map(({ filePath }) => ({
        relativePath: filePath,
        content: artifacts.fileOf(version!, filePath)!,
        source: binding,
      }));
      project = projects.commit(project, files);
      conversations.put({ ...conversation, projectId: project.projectId, version: conversation.version + 1 });
      promoted.put(key, { asked, projectId: project.projectId });
      return answer(project, false);
    },

    adoptArtifact({ account, session, body, values }) {
      const project = projects.get(values.projectId, account.userId);
      const version = artifacts.whole(String(body['artifactId']), String(body['artifactVersionId']), account.userId);
      if (!project || !version) return notFound(project ? 'artifact' : 'project_workspace');
      const key = `${values.projectId} ${body['artifactVersionId']}`;
      const before = adoptions.get(key);
      const found = before && projectCommands.get(before.commandId);
      if (found) {
        const answer = ok({ adoption: adoption(project, body, before, found) });
        const isStaging = found.lifecycle === 'succeeded' && !checkpointOf(project, found);
        if (isStaging) projectCommands.commit(found);
        return answer;
      }
      const { runId, conversationId, artifactId, artifactVersionId, title } = version.version;
      const slug =
        title
          .toLowerCase()
          .replace(/[^\p{L}\p{N}]+/gu, '-')
          .replace(/^-|-$/g, '') || hex('artifact', 3);
      const targetDir = typeof own(body, 'targetDir') === 'string' ? String(body['targetDir']) : `generated/${slug}`;
      const paths = version.files.map(file => `${targetDir}/${file.filePath}`);
      const source = { domain: 'assistant', runId, conversationId, artifactId, artifactVersionId };
      const steps = paths.map((relativePath, at) => ({
        effect: 'create',
        relativePath,
        content: version.contents[at]!,
        source,
      }));
      const by = { account, productForm: session.productForm, intent: title, isStaged: true };
      const one = projectCommands.plan(project, by, steps);
      const kept = { commandId: one.commandId, targetDir, paths };
      adoptions.put(key, kept);
      return ok({ adoption: adoption(projects.get(values.projectId, account.userId)!, body, kept, one) });
    },
  });
  return [...served, ...placements];
}
