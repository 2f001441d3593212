/** Looks into the files of a project, and changes them once the person has confirmed the plan. */
import { commandRoutes } from '../../../core-contracts/commands/routes.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../../core-contracts/headers.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Approvals } from '../chat/approvals.ts';
import type { Artifacts } from '../chat/artifacts.ts';
import type { CommandOwner } from '../commands/commands.ts';
import type { Core } from '../core.ts';
import { type Account, type AskedByUser, hex } from '../server/accounts.ts';
import { notFound, ok, type Reply, refuse, serve } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';
import { type Change, NOTHING, type Project, type Projects, sha256 } from './projects.ts';

/** What one step of a plan will leave in the project, and what it found there when it was planned. */
interface Planned {
  relativePath: string;
  /** In base64. */
  content: string;
  /** Null for a file that must not be there yet. */
  expected: string | null;
  source: Change['source'];
}
export interface ProjectCommand {
  commandId: string;
  projectId: string;
  userId: string;
  command: JsonRecord;
  plan: JsonRecord;
  planned: Planned[];
  lifecycle: 'awaiting_confirmation' | 'succeeded' | 'conflicted' | 'cancelled';
  /** The paths that somebody else changed before it was confirmed. */
  conflicts: string[];
  /** What it brings waits, once it is confirmed, until whoever wished for it asks again. */
  isStaged?: boolean;
}

export type ProjectCommands = ReturnType<typeof openProjectCommands>;

export function openProjectCommands(of: {
  records: Records;
  projects: Projects;
  approvals: Pick<Approvals, 'ask'>;
  commands: { join(owner: CommandOwner): void };
}) {
  const { records, projects, approvals } = of;
  const held = records.listed<ProjectCommand>('project-commands');

  const current = (project: Project, path: string) => {
    const file = projects.active(project).find(one => one.relativePath === path);
    return file ? { file, version: projects.versionOf(project, file.currentFileVersionId) } : null;
  };

  function settle(one: ProjectCommand, lifecycle: ProjectCommand['lifecycle'], conflicts: string[] = []) {
    held.put(one.commandId, { ...one, lifecycle, conflicts });
    const project = projects.get(one.projectId, one.userId)!;
    const changesets = project.changesets.map(set => (set.commandId === one.commandId ? { ...set, lifecycle } : set));
    projects.happened({ ...project, changesets }, `changeset.${lifecycle}`);
  }

  function confirmed(commandId: string): void {
    const one = held.get(commandId);
    if (one?.lifecycle !== 'awaiting_confirmation') return;
    const project = projects.get(one.projectId, one.userId)!;
    const conflicts = one.planned
      .filter(step => (current(project, step.relativePath)?.version.fileVersionId ?? null) !== step.expected)
      .map(step => step.relativePath);
    // All of it or nothing: what somebody wrote in between stays as it is.
    if (conflicts.length > 0) {
      settle(one, 'conflicted', conflicts);
      return;
    }
    if (!one.isStaged) commit(one);
    settle(one, 'succeeded');
  }

  function commit({ commandId, projectId, userId, planned }: ProjectCommand): void {
    const project = projects.get(projectId, userId)!;
    const changes = planned.map(({ relativePath, content, source }) => ({
      relativePath,
      source,
      content: Buffer.from(content, 'base64'),
    }));
    projects.commit(project, changes, project.changesets.find(set => set.commandId === commandId)!.changesetId);
  }

  of.commands.join({
    hydrate(commandId, account) {
      const one = held.get(commandId);
      if (one?.userId !== account.userId) return null;
      const command = { ...one.command, lifecycle: one.lifecycle };
      return { command, plan: one.plan, receipt: null, actionReceipts: [], events: [] };
    },
    confirmed,
    cancelled(commandId) {
      const one = held.get(commandId);
      if (one?.lifecycle === 'awaiting_confirmation') settle(one, 'cancelled');
    },
  });

  return {
    get: (commandId: string) => held.get(commandId) ?? null,
    current,
    commit,
    /** Waits for the person from now on. */
    plan(
      project: Project,
      by: Pick<ProjectCommand, 'isStaged'> & {
        account: Account;
        productForm: string;
        intent: string;
        runBinding?: JsonRecord | null;
      },
      steps: { effect: string; relativePath: string; content: string; patch?: JsonRecord; source: Change['source'] }[],
    ): ProjectCommand {
      const { account, productForm, intent, runBinding = null, isStaged = false } = by;
      const commandId = hex('command');
      const changesetId = hex('workspace_changeset');
      const operations = steps.map(({ effect, relativePath, content, patch }, at) => {
        const now = current(project, relativePath);
        const facts = {
          ordinal: at + 1,
          effect,
          relativePath,
          fileId: now?.file.fileId ?? null,
          fileVersionId: now?.version.fileVersionId ?? null,
          currentContentDigest: now?.version.contentDigest ?? null,
          proposedContentDigest: sha256(content),
          requiresConfirmation: true,
          source: null,
        };
        return patch ? { ...facts, patch } : facts;
      });
      const review = approvals.ask({
        kind: 'command_plan',
        action: 'project.edit',
        object: project.title,
        recoverable: 'recoverable',
        actionLabel: { zh: '修改项目文件', en: 'Change files of a project' },
        fullParams: { intent, files: steps.map(step => step.relativePath) },
      });
      const planId = review.id;
      const command = {
        commandId,
        planId,
        authorizationVersion: 1,
        contextId: account.contextId,
        product: 'veskbrell',
        productForm,
        domain: 'assistant',
        ownerUserId: account.userId,
        mode: 'edit',
        intentDigest: sha256(intent),
        requestHash: sha256(JSON.stringify(operations)),
        targetDigest: sha256(project.projectId),
        projectId: project.projectId,
        changesetId,
        artifactId: null,
        artifactVersionId: null,
        mediaJobId: null,
        runBinding,
        generation: 1,
        fence: 1,
        latestEventSeq: 0,
      };
      const plan = {
        commandId,
        planId,
        authorizationVersion: 1,
        planDigest: sha256(JSON.stringify(operations)),
        operations,
        confirmationChallenge: sha256(`${planId} confirmed`),
      };
      const planned = steps.map(({ relativePath, content, source }, at) => ({
        relativePath,
        content: Buffer.from(content).toString('base64'),
        source,
        expected: operations[at]!.fileVersionId,
      }));
      const one: ProjectCommand = {
        commandId,
        projectId: project.projectId,
        userId: account.userId,
        command,
        plan,
        planned,
        lifecycle: 'awaiting_confirmation',
        conflicts: [],
        isStaged,
      };
      held.put(commandId, one);
      const set = { changesetId, commandId, title: intent, lifecycle: one.lifecycle };
      projects.happened({ ...project, changesets: [...project.changesets, set] }, 'changeset.planned');
      return one;
    },
  };
}

type Patched = { text: string } | { conflict: JsonRecord };

/** The text with all hunks, or why one of them does not fit. */
export function patchedText(before: string, hunks: unknown): Patched {
  let text = before;
  for (const [hunkIndex, hunk] of (Array.isArray(hunks) ? hunks : []).filter(isRecord).entries()) {
    const { find, replace, occurrence } = hunk as { find: string; replace: string; occurrence?: number };
    const pieces = text.split(find);
    if (pieces.length === 1) return { conflict: { kind: 'find_not_found', hunkIndex, find } };
    if (pieces.length > 2 && occurrence === undefined) {
      return { conflict: { kind: 'find_ambiguous', hunkIndex, occurrenceCount: pieces.length - 1 } };
    }
    const at = occurrence ?? 1;
    if (at >= pieces.length) return { conflict: { kind: 'occurrence_out_of_range', hunkIndex, occurrence: at } };
    text = pieces.slice(0, at).join(find) + replace + pieces.slice(at).join(find);
  }
  return text === before ? { conflict: { kind: 'noop' } } : { text };
}

const RESULTS = 200;

export function projectCommandHandlers({ accounts, artifacts, projects, projectCommands, records }: Core) {
  /** What was answered to a key: whoever lost the answer asks with it again. */
  const answered = records.listed<{ asked: string; body: JsonRecord }>('project-command-keys');
  function once(request: AskedByUser, work: () => Reply): Reply {
    const key = `${request.account.userId} ${request.headers[IDEMPOTENCY_KEY_HEADER.toLowerCase()]}`;
    const asked = sha256(JSON.stringify([request.path, request.body]));
    const before = answered.get(key);
    if (before && before.asked !== asked) {
      return refuse(409, 'project_workspace_idempotency_conflict', 'The key belongs to another request.');
    }
    if (before) return ok(replayed(before.body));
    const reply = work();
    if (reply.status === 200) answered.put(key, { asked, body: reply.body as JsonRecord });
    return reply;
  }

  const inProject = (work: (project: Project, request: AskedByUser) => Reply) => (request: AskedByUser) => {
    const project = projects.get(request.body['projectId'], request.account.userId);
    return project ? work(project, request) : notFound('project_workspace');
  };
  const entryOf = ({ projectId }: Project, one: Project['files'][number]) => ({
    projectId,
    fileId: one.fileId,
    fileVersionId: one.currentFileVersionId,
    relativePath: one.relativePath,
  });
  const search = (isHit: (line: string, query: string) => boolean) =>
    inProject((project, { body }) => {
      const query = String(body['query']);
      const results = projects.active(project).flatMap(file =>
        projects
          .textOf(project, file.relativePath)!
          .split('\n')
          .flatMap((line, at) =>
            isHit(line, query) ? [{ ...entryOf(project, file), line: at + 1, preview: line.trim().slice(0, 300) }] : [],
          ),
      );
      return ok({ results: results.slice(0, Math.min(RESULTS, Number(body['limit']))) });
    });

  return serve(commandRoutes, accounts.signedIn, {
    fileTree: inProject(project => ok({ files: projects.active(project).map(one => entryOf(project, one)) })),
    fileRead: inProject((project, { body }) => {
      const content = contentOf(projects, project, body['fileId'], body['fileVersionId']);
      return content ? ok({ content }) : notFound('workspace_file');
    }),
    searchCode: search((line, query) => line.toLowerCase().includes(query.toLowerCase())),
    searchSymbol: search((line, query) =>
      new RegExp(`\\b(?:function|class|const|let|type)\\s+${escaped(query)}`).test(line),
    ),
    editPlan: request =>
      once(request, () => {
        const { body, account, session } = request;
        const target = body['target'] as JsonRecord;
        const project = projects.get(target['projectId'], account.userId);
        if (!project) return notFound('project_workspace');
        const steps: Parameters<typeof projectCommands.plan>[2] = [];
        for (const one of body['operations'] as JsonRecord[]) {
          const relativePath = String(one['relativePath']);
          const now = projectCommands.current(project, relativePath);
          const expected = one['expectedFileVersionId'];
          if (expected !== undefined && expected !== now?.version.fileVersionId) {
            return patchConflict({ kind: 'base_mismatch', relativePath });
          }
          if (one['effect'] === 'read') continue;
          if (one['effect'] !== 'patch') {
            const from = one['source'] as JsonRecord;
            const found = artifactText(artifacts, from, account.userId);
            if (!found) return notFound('project_workspace_source');
            steps.push({ effect: String(one['effect']), relativePath, ...found });
            continue;
          }
          const patch = one['patch'] as JsonRecord;
          if (patch['baseContentHash'] !== now?.version.contentDigest) {
            return patchConflict({ kind: 'base_mismatch', relativePath });
          }
          const result = patchedText(projects.textOf(project, relativePath)!, patch['hunks']);
          if ('conflict' in result) return patchConflict({ relativePath, ...result.conflict });
          // A patched version comes from where the one before it came from.
          const { source } = now!.version;
          steps.push({ effect: 'patch', relativePath, content: result.text, patch, source });
        }
        const by = { account, productForm: session.productForm, intent: String(body['intent']) };
        const { command, plan } = projectCommands.plan(project, by, steps);
        return ok({ replayed: false, command, plan });
      }),
    syntaxCheck: inProject((project, { body }) => {
      const { changesetId } = body;
      const set = project.changesets.find(one => one.changesetId === changesetId);
      const planned = set && projectCommands.get(set.commandId)?.planned;
      if (!planned) return notFound('workspace_changeset');
      const files = planned.map(syntaxFile);
      const status = files.some(one => one.status === 'failed') ? 'failed' : 'passed';
      const { projectId } = project;
      return ok({ check: { type: 'project_workspace.syntax_check.v1', projectId, changesetId, status, files } });
    }),
    checkpointRestore: request =>
      once(request, () => {
        const { body, account } = request;
        const project = projects.get(body['projectId'], account.userId);
        const from = project?.checkpoints.find(one => one.checkpointId === body['checkpointId']);
        if (!project || !from) return notFound('workspace_checkpoint');
        const head = project.checkpoints.at(-1)!;
        const expected = body['expectedHeadCheckpointId'];
        if (expected !== undefined && expected !== head.checkpointId) {
          return refuse(409, 'project_workspace_checkpoint_conflict', 'The project has changed in the meantime.');
        }
        const wanted = new Map(from.entries.map(entry => [entry.relativePath, entry]));
        const gone = projects.active(project).filter(file => !wanted.has(file.relativePath));
        const changed = from.entries.filter(entry => {
          return projectCommands.current(project, entry.relativePath)?.version.contentDigest !== entry.contentDigest;
        });
        const next = projects.commit(project, [
          ...gone.map(({ relativePath }) => ({
            relativePath,
            content: null,
            source: { ...NOTHING, domain: 'assistant' },
          })),
          ...changed.map(({ relativePath, contentDigest, fileVersionId }) => ({
            relativePath,
            content: projects.content(contentDigest),
            source: projects.versionOf(project, fileVersionId).source,
          })),
        ]);
        const { projectId } = project;
        return ok({
          restore: {
            type: 'project_workspace.checkpoint_restore.v1',
            projectId,
            fromCheckpointId: from.checkpointId,
            previousHeadCheckpointId: head.checkpointId,
            checkpoint: { projectId, ...next.checkpoints.at(-1)! },
            restoredFileCount: changed.length,
            deletedFileCount: gone.length,
            replayed: false,
            unchangedFileCount: from.entries.length - changed.length,
          },
        });
      }),
  });
}

/** Of what a plan will leave; only JSON is looked at. */
function syntaxFile({ relativePath, content }: Planned) {
  const facts = { relativePath, fileId: hex('workspace_file'), fileVersionId: hex('workspace_file_version') };
  if (!relativePath.endsWith('.json')) return { ...facts, language: null, status: 'skipped', diagnostics: [] };
  const text = Buffer.from(content, 'base64').toString();
  try {
    JSON.parse(text);
    return { ...facts, language: 'json', status: 'passed', diagnostics: [] };
  } catch (error) {
    const at = Number(/position (\d+)/.exec(String(error))?.[1] ?? text.length);
    const lines = text.slice(0, at).split('\n');
    const place = { line: lines.length, column: lines.at(-1)!.length + 1 };
    const diagnostics = [{ ...place, message: (error as Error).message.slice(0, 300) }];
    return { ...facts, language: 'json', status: 'failed', diagnostics };
  }
}

const escaped = (text: string) => text.replace(/[^\w]/g, '\\$&');
const patchConflict = (details: JsonRecord) =>
  refuse(409, 'command_patch_conflict', 'The change does not fit the file.', { details });

function replayed(body: JsonRecord): JsonRecord {
  const { ok: _, ...rest } = body;
  if (!isRecord(rest['restore'])) return { ...rest, replayed: true };
  return { restore: { ...rest['restore'], replayed: true } };
}

function artifactText(artifacts: Artifacts, asked: JsonRecord, userId: string) {
  const { artifactId, artifactVersionId, filePath } = asked;
  const found = artifacts.whole(String(artifactId), String(artifactVersionId), userId);
  const at = found?.files.findIndex(file => filePath === undefined || file.filePath === filePath) ?? -1;
  const content = found?.contents[at];
  if (!found || content === undefined) return null;
  const { runId, conversationId, ...version } = found.version;
  const ids = { artifactId: version.artifactId, artifactVersionId: version.artifactVersionId };
  return { content, source: { domain: 'assistant', runId, conversationId, ...ids } };
}

export function contentOf(
  projects: Projects,
  project: Project,
  fileId: unknown,
  fileVersionId: unknown,
): JsonRecord | null {
  const file = project.files.find(one => one.fileId === fileId);
  const wanted = fileVersionId ?? file?.currentFileVersionId;
  const version = project.versions.find(one => one.fileVersionId === wanted && one.fileId === fileId);
  if (!version) return null;
  const { contentDigest, byteLength } = version;
  const data = projects.content(contentDigest).toString('base64');
  const ids = { projectId: project.projectId, fileId, fileVersionId: wanted };
  return { ...ids, encoding: 'base64', data, byteLength, contentDigest };
}

/** Adds a line to the first text of the chat's project, and a new file, once the person has said so. */
export function planInProject(
  { conversations, projects, projectCommands }: Core,
  { runId, conversationId }: { runId: string; conversationId: string },
  { account, productForm }: { account: Account; productForm: string },
): boolean {
  const chat = conversations.get(conversationId, account.userId);
  const project = projects.get(chat?.projectId, account.userId);
  if (!project) return false;
  const file = projects.active(project).find(one => /\.(?:md|txt)$/.test(one.relativePath));
  const text = file && projects.textOf(project, file.relativePath);
  const runBinding = { domain: 'assistant', runId, conversationId };
  const source = { domain: 'assistant', runId, conversationId, artifactId: 'none', artifactVersionId: 'none' };
  const steps: Parameters<typeof projectCommands.plan>[2] = [
    { effect: 'create', relativePath: `notes/${runId.slice(-6)}.md`, content: '# Notes\n', source },
  ];
  if (file && text) {
    const { version } = projectCommands.current(project, file.relativePath)!;
    const [line = ''] = text.split('\n');
    const replace = `${line} (checked)`;
    const patch = { baseContentHash: version.contentDigest, hunks: [{ find: line, replace, occurrence: 1 }] };
    const content = text.replace(line, () => replace);
    steps.push({ effect: 'patch', relativePath: file.relativePath, content, patch, source: version.source });
  }
  projectCommands.plan(project, { account, productForm, intent: 'Check the notes', runBinding }, steps);
  return true;
}
