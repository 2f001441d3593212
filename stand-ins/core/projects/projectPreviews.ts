/** Programs that show a project. They only say that they run, and write a few lines. */
import { gzipSync } from 'node:zlib';
import { CORE_RENDERER_ORIGIN } from '../../../core-contracts/previews/origins.ts';
import { projectRoutes } from '../../../core-contracts/projects/routes.ts';
import { routes } from '../../../core-contracts/routes.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { type AskedByUser, hex, iso } from '../server/accounts.ts';
import { notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';
import type { Project } from './projects.ts';

interface Session {
  previewSessionId: string;
  projectId: string;
  checkpointId: string;
}
interface Runtime {
  runtimeBindingId: string;
  projectId: string;
  previewSessionId: string;
  checkpointId: string;
  runId: string;
  lifecycle: 'running' | 'stopped';
  generation: number;
  revision: number;
  log: string[];
  startedAt: string;
}
export type ProjectPreviews = ReturnType<typeof openProjectPreviews>;

const START_MS = 1_000;

export function openProjectPreviews({ records, clock }: { records: Records; clock: Clock }) {
  const sessions = records.listed<Session>('project-preview-sessions');
  const runtimes = records.listed<Runtime>('project-runtimes');
  return {
    sessions,
    runtimes,
    told,
    of: (projectId: string) => ({
      previewSessions: sessions.all().filter(one => one.projectId === projectId),
      runtimeBindings: runtimes
        .all()
        .filter(one => one.projectId === projectId)
        .map(told),
    }),
  };

  function told({ log: _, ...runtime }: Runtime): JsonRecord {
    const { projectId, runtimeBindingId, startedAt } = runtime;
    const path = `/v1/project-workspaces/${projectId}/runtime-bindings/${runtimeBindingId}`;
    const isReady = clock.now() >= Date.parse(startedAt) + START_MS;
    const lifecycle = runtime.lifecycle === 'running' && !isReady ? 'starting' : runtime.lifecycle;
    const isRunning = lifecycle === 'running';
    return {
      ...runtime,
      lifecycle,
      domain: 'assistant',
      fence: runtime.generation,
      reused: false,
      failureDetail: null,
      timings: {
        claimedAt: startedAt,
        packageReadyAt: startedAt,
        sessionReadyAt: startedAt,
        launchReadyAt: isReady ? startedAt : null,
      },
      actions: {
        canOpen: isRunning,
        canEmbed: isRunning,
        canDownload: true,
        proxyGrantUrl: isRunning ? `${path}/proxy-grants` : null,
        packageDownloadRequestUrl: `${path}/package-downloads`,
      },
    };
  }
}

const packageRoutes = routes('gateway', {
  download: {
    methods: ['GET'],
    path: '/v1/project-workspaces/:projectId/runtime-bindings/:runtimeBindingId/package-download',
    needs: { checkpointId: /^workspace_checkpoint_[a-f0-9]{32}$/ },
  },
});

/** The files of a state of a project, as one. */
export const projectPackageHandlers = ({ accounts, projects }: Core) =>
  serve(packageRoutes, accounts.signedIn, {
    download({ account, values }) {
      const project = projects.get(values.projectId, account.userId);
      const state = project?.checkpoints.find(one => one.checkpointId === values.checkpointId);
      if (!state) return notFound('workspace_checkpoint');
      const files = state.entries.map(({ relativePath, contentDigest }) => ({
        relativePath,
        data: projects.content(contentDigest).toString('base64'),
      }));
      return new Reply(200, gzipSync(JSON.stringify({ files })), { 'content-type': 'application/gzip' });
    },
  });

export function projectPreviewHandlers({ accounts, clock, projects, projectPreviews }: Core) {
  const { sessions, runtimes, told } = projectPreviews;
  const now = () => iso(clock.now());

  type WithRuntime = AskedByUser & { values: { projectId: string; runtimeBindingId: string } };
  /** Whoever saw an earlier state of it does not decide on this one. */
  const ofRuntime =
    (work: (runtime: Runtime, request: WithRuntime) => Reply, checks = true) =>
    (request: WithRuntime) => {
      const { values, account, body } = request;
      const runtime = runtimes.get(values.runtimeBindingId);
      const isTheirs = runtime?.projectId === values.projectId && projects.get(values.projectId, account.userId);
      if (!runtime || !isTheirs) return notFound('workspace_runtime');
      const isCurrent = body['generation'] === runtime.generation && body['revision'] === runtime.revision;
      if (checks && !isCurrent)
        return refuse(409, 'workspace_runtime_stale', 'The preview has changed in the meantime.');
      return work(runtime, request);
    };
  const change = (runtime: Runtime, changes: Partial<Runtime>, line: string) => {
    const next = { ...runtime, ...changes, revision: runtime.revision + 1, log: [...runtime.log, line] };
    runtimes.put(runtime.runtimeBindingId, next);
    return ok({ runtime: told(next) });
  };
  const runOf = (project: Project, checkpointId: string) => {
    const { folder, binding, versions, checkpoints } = project;
    const shown = checkpoints.find(one => one.checkpointId === checkpointId);
    const sources = versions.filter(one => shown?.entries.some(entry => entry.fileVersionId === one.fileVersionId));
    const imported = sources.find(one => one.source.localImportId)?.source.localImportId;
    return (folder ? imported : (binding.runId ?? sources.find(one => one.source.runId)?.source.runId)) ?? 'run';
  };

  return serve(projectRoutes, accounts.signedIn, {
    previewSession({ account, values, body }) {
      const project = projects.get(values.projectId, account.userId);
      const checkpointId = String(body['checkpointId'] ?? project?.checkpoints.at(-1)?.checkpointId);
      if (!project?.checkpoints.some(one => one.checkpointId === checkpointId)) return notFound('workspace_checkpoint');
      const session = { previewSessionId: hex('workspace_preview_session'), projectId: values.projectId, checkpointId };
      sessions.put(session.previewSessionId, session);
      return ok({ previewSession: session });
    },
    bindRuntime({ account, values }) {
      const project = projects.get(values.projectId, account.userId);
      const session = sessions.get(values.previewSessionId);
      if (!project || session?.projectId !== values.projectId) return notFound('workspace_preview_session');
      const runtime: Runtime = {
        ...session,
        runtimeBindingId: hex('workspace_runtime'),
        runId: runOf(project, session.checkpointId),
        lifecycle: 'running',
        generation: 1,
        revision: 1,
        startedAt: now(),
        log: [`Serving ${projects.active(project).length} files`, 'Ready'],
      };
      runtimes.put(runtime.runtimeBindingId, runtime);
      return ok({ runtime: told(runtime) });
    },
    runtimeLogs: ofRuntime(({ projectId, runtimeBindingId, log }, { values }) => {
      const { cursor, limit } = values as unknown as { cursor: string; limit: string };
      const entries = log.map((message, at) => ({ seq: at + 1, stream: 'stdout', message, occurredAt: now() }));
      const shown = entries.slice(Number(cursor), Number(cursor) + Number(limit));
      return ok({ page: { projectId, runtimeBindingId, nextCursor: Number(cursor) + shown.length, entries: shown } });
    }, false),
    restartRuntime: ofRuntime(one =>
      change(one, { lifecycle: 'running', generation: one.generation + 1, startedAt: now() }, 'Started again'),
    ),
    stopRuntime: ofRuntime(one => change(one, { lifecycle: 'stopped' }, 'Stopped')),
    requestPackage: ofRuntime(({ projectId, runtimeBindingId }, { body }) => {
      const checkpointId = String(body['checkpointId']);
      const downloadUrl = packageRoutes.download.path({ projectId, runtimeBindingId, checkpointId });
      return ok({ package: { projectId, runtimeBindingId, downloadUrl } });
    }),
    proxyGrant: ofRuntime(({ lifecycle }) => {
      if (lifecycle !== 'running') return refuse(409, 'workspace_runtime_not_running', 'The preview does not run.');
      const url = `${CORE_RENDERER_ORIGIN}/v1/project-workspace-preview/${hex('preview_grant')}`;
      return ok({ grant: { rendererOrigin: CORE_RENDERER_ORIGIN, openUrl: `${url}/open`, embedUrl: `${url}/embed` } });
    }),
  });
}
