/** Pages that the Runner serves of a run's work. Their addresses hold tokens, and never leave this process. */
import {
  previewStartForBindingRequest,
  readLocalRunnerPreviewForBinding,
} from '../../../core-adapter/conversation-facts/progress/bindingPreview.ts';
import { isLocalRootId, isOpaqueRunnerId, isSafeRelativePath } from '../../../core-contracts/runner/forms.ts';
import {
  isLinkPreviewId,
  isLocalPreviewId,
  LOCAL_PREVIEW_PORTS,
  LOCAL_PREVIEW_RETAIN,
  type LocalPreview,
  loopbackPreviewUrl,
  sanitizeLocalPreview,
} from '../../../core-contracts/runner/runs/previewFact.ts';
import { isRecord, type JsonRecord, list, own } from '../../../shared/reading/read.ts';
import { int, object, text } from '../../../shared/reading/values.ts';
import type { LocalPreviewAnswer, ProjectPreviewAnswer } from '../../../window-contract/requests/runner/runnerRuns.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import { type RunnerLink, requireConnection } from '../connection/runnerLink.ts';
import type { FolderRecords } from '../folders/folderRecords.ts';
import type { RunFolders } from '../folders/runFolders.ts';

export interface LocalPreviewTarget {
  /** What the isolated view may load. */
  url: string;
  port: number;
  runId: string | null;
  rootId: string | null;
  kind: LocalPreview['kind'];
  /** A link that was opened, without a Runner behind it. */
  link?: boolean;
  /** Such a link to the public web. */
  web?: boolean;
}

export interface PreviewsOptions {
  link: Pick<RunnerLink, 'current' | 'onDisconnected'>;
  records: Pick<FolderRecords, 'all' | 'isOwn' | 'isStrictlyOwn' | 'requireFolder'>;
  runFolders: RunFolders;
  timings: { healthTimeoutMs: number; previewStartTimeoutMs: number };
  /** Closes the view that shows this preview. */
  closeIfShowing(previewId: string): void;
}

export type Previews = ReturnType<typeof createPreviews>;

const argument = text(1_024);
const argumentList = list(value => (String(value).includes('\0') ? undefined : argument(value)), 32, 1);
const port = int(LOCAL_PREVIEW_PORTS.min, LOCAL_PREVIEW_PORTS.max);

export function createPreviews({ link, records, runFolders, timings, closeIfShowing }: PreviewsOptions) {
  const targets = new Map<string, LocalPreviewTarget>();
  const starting = { timeoutMs: timings.previewStartTimeoutMs };

  function forget(previewId: string): boolean {
    closeIfShowing(previewId);
    return targets.delete(previewId);
  }
  function forgetSessions(goOn: (previewId: string) => boolean = () => false) {
    for (const [previewId, target] of [...targets]) if (!target.link && !goOn(previewId)) forget(previewId);
  }
  link.onDisconnected(() => forgetSessions());

  /** Of an answer, or of a row of the ledger, which may hold no address. Null also for what another person's folder serves. */
  function rememberPreview(row: unknown): LocalPreviewAnswer | null {
    const preview = sanitizeLocalPreview(row);
    if (!preview || !isRecord(row)) return null;
    const { previewId, runId, kind } = preview;
    const named = own(row, 'rootId');
    const rootId = isLocalRootId(named) ? named : runFolders.rootOf(runId);
    runFolders.learn(runId, rootId);
    if (runFolders.isOfOthers(rootId)) return null;
    const url = loopbackPreviewUrl(own(row, 'url'), preview.port);
    if (url) targets.set(previewId, { url: url.href, port: preview.port, runId, rootId, kind });
    return { ...preview, rootId, projectId: runFolders.projectOfRun(rootId, runId) };
  }

  async function start(method: string, params: JsonRecord): Promise<LocalPreviewAnswer> {
    const { rpc } = requireConnection(link);
    const answer = await rpc.request(method, { ...params, retain: LOCAL_PREVIEW_RETAIN[0] }, starting);
    const preview = rememberPreview(answer);
    if (!preview) throw hostError('runner_preview_invalid');
    return preview;
  }

  function checkedRun(runId: unknown): string {
    if (!isOpaqueRunnerId(runId)) throw hostError('agent_run_invalid');
    return runId;
  }
  function checkedPath(path: unknown): string | null {
    if (!path) return null;
    if (!isSafeRelativePath(path)) throw hostError('preview_request_invalid');
    return path;
  }

  async function startForBinding(bindingId: unknown, entry: unknown): Promise<ProjectPreviewAnswer> {
    const request = previewStartForBindingRequest(bindingId, entry);
    if (!request) throw hostError('preview_request_invalid');
    const record = records.all().find(one => one.workspaceBindingId === request.bindingId && records.isOwn(one));
    if (!record) throw hostError('preview_binding_not_found');
    records.requireFolder(record.rootId);
    const { rpc } = requireConnection(link);
    const preview = readLocalRunnerPreviewForBinding(await rpc.request('preview.startForBinding', request, starting));
    const url = loopbackPreviewUrl(preview?.url, preview?.port);
    if (!preview || !url) throw hostError('runner_preview_invalid');
    const { rootId } = record;
    const served = { previewId: preview.previewId, runId: null, kind: preview.kind, port: preview.port };
    targets.set(preview.previewId, { url: url.href, port: preview.port, runId: null, rootId, kind: preview.kind });
    return {
      ...served,
      retain: LOCAL_PREVIEW_RETAIN[0],
      startedAt: null,
      rootId,
      projectId: records.isStrictlyOwn(record) ? record.projectId : null,
      reused: preview.reused,
      entry: preview.entry,
      ...(preview.ready && { ready: preview.ready }),
    };
  }

  const listPreviews = (runId?: unknown) =>
    call(async () => {
      const params = runId ? { runId: checkedRun(runId) } : {};
      const { rpc } = requireConnection(link);
      const answer = object(await rpc.request('preview.list', params, { timeoutMs: timings.healthTimeoutMs })) ?? {};
      const rows = own(answer, 'previews');
      const previews = (Array.isArray(rows) ? rows : []).map(rememberPreview).filter(preview => preview !== null);
      if (!runId && Array.isArray(rows)) {
        const listed = new Set(previews.map(({ previewId }) => previewId));
        forgetSessions(previewId => listed.has(previewId));
      }
      return previews;
    }, 'previews_failed');

  return {
    targets,
    rememberPreview,
    /** A port that a row about the end of a preview no longer names. */
    portOf: (previewId: string) => targets.get(previewId)?.port ?? null,
    /** Its port is free for any other program from now on. */
    forgetStopped: forget,
    /** With the session. Whoever comes next has no business with them; the Runner lists again what is one's own. */
    sessionEnded() {
      for (const previewId of [...targets.keys()]) forget(previewId);
    },
    listPreviews,

    startStaticPreview: (runId: unknown, entry?: unknown) =>
      call(() => {
        const run = checkedRun(runId);
        const path = checkedPath(entry);
        return start('preview.startStatic', { runId: run, ...(path !== null && { entry: path }) });
      }, 'preview_start_failed'),

    /** Of a folder that no run works in. */
    startPreviewForBinding: (bindingId: unknown, entry?: unknown) =>
      call(() => startForBinding(bindingId, entry), 'preview_start_failed'),

    /** The arguments go to the program as they are, and through no shell. */
    startDevServerPreview: (runId: unknown, argv: unknown, cwd?: unknown) =>
      call(() => {
        const run = checkedRun(runId);
        const args = argumentList(argv);
        if (!args) throw hostError('preview_request_invalid');
        const path = checkedPath(cwd);
        return start('preview.startDevServer', { runId: run, argv: args, ...(path !== null && { cwd: path }) });
      }, 'preview_start_failed'),

    stopPreview: (previewId: unknown) =>
      call(async () => {
        if (isLinkPreviewId(previewId)) return { stopped: forget(previewId) };
        if (!isLocalPreviewId(previewId)) throw hostError('preview_request_invalid');
        const answer = object(await requireConnection(link).rpc.request('preview.stop', { previewId }, starting)) ?? {};
        forget(previewId);
        return { stopped: own(answer, 'stopped') === true };
      }, 'preview_stop_failed'),

    /** Its port may change. */
    restartPreview: (previewId: unknown) =>
      call(async () => {
        if (!isLocalPreviewId(previewId) || isLinkPreviewId(previewId)) throw hostError('preview_request_invalid');
        const { rpc } = requireConnection(link);
        const answer = await rpc.request('preview.restart', { previewId }, starting).catch(error => {
          const isOlder = codeOfFailure(error, '') === 'runner_method_unsupported';
          throw isOlder ? hostError('preview_restart_unsupported') : error;
        });
        const told = object(answer) ?? {};
        const restarted = own(told, 'restarted') === true;
        // The row about its new start may lack the address, and the old one may be somebody else's now.
        if (restarted && targets.delete(previewId)) await listPreviews();
        return { restarted, port: port(own(told, 'port')) ?? null };
      }, 'preview_restart_failed'),
  };
}
