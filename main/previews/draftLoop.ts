/** A page that the assistant is writing, rebuilt here from Core's frames and shown as it grows. */
import { type DraftReference, previewIdentifier } from '../../core-contracts/previews/previewIds.ts';
import { DESKTOP_DRAFT_CANVAS_RUNTIME_PATH, DESKTOP_DRAFT_FRAME_PATH } from '../../core-contracts/previews/routes.ts';
import { type Cancel, type Clock, steadyClock } from '../../shared/clock.ts';
import type { Turn } from '../../shared/latest.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { type LocalDraftCanvasRuntime, readLocalDraftCanvasRuntimeAnswer } from './local/canvasRuntime.ts';
import {
  applyLocalDraftFrame,
  DESKTOP_DRAFT_LOCAL_BACKOFF_MAX_MS,
  DESKTOP_DRAFT_LOCAL_MAX_MS,
  DESKTOP_DRAFT_LOCAL_POLL_MS,
  localDraftFrameFailure,
  parseLocalDraftFrame,
} from './local/draftFrames.ts';
import { LOCAL_DRAFT_CLOSE_CALL, localDraftRenderCall } from './local/draftViewer.ts';
import {
  LOCAL_ARTIFACT_MAX_BYTES,
  LOCAL_DRAFT_MAX_CHARS,
  type LocalArtifactMounts,
} from './local/localArtifactMounts.ts';
import { needsCoreNetworkPreview } from './previewRules.ts';
import type { PreviewStage } from './previewStage.ts';

export interface DraftLoopOptions {
  stage: PreviewStage;
  mounts: LocalArtifactMounts;
  signedCoreRequest(method: 'POST', path: string, body: unknown): Promise<unknown>;
  landed?(artifactVersionId: string, max: number): Promise<Uint8Array | null>;
  signedIn(): boolean;
  background: string;
  clock: Clock;
  log: Pick<Log, 'info' | 'warn'>;
}

interface Draft {
  runId: string;
  reference: DraftReference;
  html: string | null;
  /** The version that is being edited, until there is something of the new one. */
  preset: string | null;
  /** 0 while no document is held: the next request asks for a whole one. */
  seq: number;
  startedAt: number;
  failures: number;
}

export type DraftLoop = ReturnType<typeof createDraftLoop>;

const ENDED = { code: 'core_http_410', message: 'The draft is no longer active.' };
const codeOf = (error: unknown, fallback: string) => {
  const { code } = (error ?? {}) as { code?: unknown };
  return typeof code === 'string' && code ? code : fallback;
};

export function createDraftLoop(options: DraftLoopOptions) {
  const { stage, mounts, signedCoreRequest, landed, signedIn, background, log } = options;
  const clock = steadyClock(options.clock);
  let current: Draft | null = null;
  let cancelTick: Cancel | null = null;
  let runtime: LocalDraftCanvasRuntime | null = null;

  const askFrame = ({ runId, reference, seq }: Draft) =>
    signedCoreRequest('POST', DESKTOP_DRAFT_FRAME_PATH, {
      runId,
      draftId: reference.draftId,
      attemptGeneration: reference.attemptGeneration,
      afterSeq: seq,
    });

  async function canvasRuntime(): Promise<LocalDraftCanvasRuntime | null> {
    if (runtime) return runtime;
    try {
      const answer = await signedCoreRequest('POST', DESKTOP_DRAFT_CANVAS_RUNTIME_PATH, {});
      runtime = readLocalDraftCanvasRuntimeAnswer(answer);
      if (!runtime) {
        log.warn('Local canvas runtime refused (shape or digest mismatch); the canvas renders without it.');
      }
    } catch (error) {
      if (localDraftFrameFailure(error) !== 'unsupported') {
        log.info(`Local canvas runtime unavailable (${codeOf(error, 'local_canvas_runtime_failed')}).`);
      }
    }
    return runtime;
  }

  async function presetOf({ baseArtifactReference: base }: DraftReference): Promise<string | null> {
    const ids = isRecord(base) ? ['artifactId', 'artifactVersionId'].map(key => previewIdentifier(own(base, key))) : [];
    const version = ids[1];
    if (!ids[0] || !version) return null;
    const bytes = await landed?.(version, LOCAL_ARTIFACT_MAX_BYTES).catch(() => null);
    const html = bytes ? new TextDecoder().decode(bytes) : null;
    return html && html.length <= LOCAL_DRAFT_MAX_CHARS && !needsCoreNetworkPreview(html) ? html : null;
  }

  function apply(draft: Draft, answer: unknown) {
    const sent = isRecord(answer) ? (own(answer, 'frame') ?? null) : null;
    if (sent === null) return;
    const { draftId, attemptGeneration } = draft.reference;
    const frame = parseLocalDraftFrame(sent, { runId: draft.runId, draftId, attemptGeneration });
    const html = frame && applyLocalDraftFrame(draft.html, frame);
    draft.html = html;
    draft.seq = html === null ? 0 : frame!.seq;
    if (html === null) return void log.info('Local draft frame refused; asking for the whole document.');
    if (stage.localHost) mounts.updateDraft(stage.localHost, html);
    push();
  }

  /** The document goes straight to its viewer, and never through the window's page. */
  function push() {
    const html = current && (current.html ?? current.preset);
    if (!html || !stage.localHost || stage.state.status !== 'open') return;
    stage.page?.page.executeJavaScript(localDraftRenderCall(html)).catch(() => {});
  }

  function stop() {
    cancelTick?.();
    cancelTick = null;
    current = null;
  }

  const schedule = (draft: Draft, turn: Turn, ms: number) => {
    cancelTick?.();
    cancelTick = clock.after(ms, () => void tick(draft, turn));
  };

  async function tick(draft: Draft, turn: Turn) {
    const isStill = () => turn.current && current === draft;
    if (!isStill()) return;
    if (clock.now() - draft.startedAt > DESKTOP_DRAFT_LOCAL_MAX_MS) {
      log.info('Local draft poll ended (time ceiling).');
      return stop();
    }
    try {
      const answer = await askFrame(draft);
      if (!isStill()) return;
      draft.failures = 0;
      apply(draft, answer);
      schedule(draft, turn, DESKTOP_DRAFT_LOCAL_POLL_MS);
    } catch (error) {
      if (!isStill()) return;
      if (localDraftFrameFailure(error) !== 'closed') {
        draft.failures++;
        const ms = DESKTOP_DRAFT_LOCAL_POLL_MS * 2 ** Math.min(draft.failures, 4);
        return schedule(draft, turn, Math.min(ms, DESKTOP_DRAFT_LOCAL_BACKOFF_MAX_MS));
      }
      const code = codeOf(error, 'local_draft_frame_closed');
      if (draft.html !== null) {
        log.info(`Draft ended at Core (${code}); holding its last frame.`);
        return stop();
      }
      log.info(`Draft ended at Core (${code}) before its first frame.`);
      stage.page?.page.executeJavaScript(LOCAL_DRAFT_CLOSE_CALL).catch(() => {});
      stage.teardown();
      stage.publish({ status: 'error', ...ENDED });
    }
  }

  async function open(turn: Turn, runId: string, reference: DraftReference): Promise<'opened' | 'fallback'> {
    if (!stage.canServe) return 'fallback';
    const startedAt = clock.now();
    const draft: Draft = { runId, reference, html: null, preset: null, seq: 0, startedAt, failures: 0 };
    let first: unknown;
    try {
      first = await askFrame(draft);
    } catch (error) {
      if (!turn.current) return 'opened';
      const kind = localDraftFrameFailure(error);
      if (kind === 'closed') {
        stage.fail(ENDED);
        return 'opened';
      }
      const code = codeOf(error, 'local_draft_frame_failed');
      log.info(
        kind === 'unsupported'
          ? 'Core has no draft frame route; using the isolated renderer.'
          : `Local draft frames unavailable (${code}); using the isolated renderer.`,
      );
      return 'fallback';
    }
    const isStill = () => turn.current && signedIn();
    const libraries = isStill() ? await canvasRuntime() : null;
    if (!isStill()) return 'opened';
    let mount: ReturnType<typeof mounts.mountDraft>;
    try {
      mount = mounts.mountDraft(`draft:${runId}:${reference.draftId}`, { runtime: libraries });
    } catch (error) {
      const code = codeOf(error, 'local_draft_mount_failed');
      log.warn(`Local draft viewer refused (${code}); using the isolated renderer.`);
      return 'fallback';
    }
    current = draft;
    apply(draft, first);
    if (draft.html === null) draft.preset = await presetOf(reference);
    if (!isStill() || current !== draft) {
      mounts.unmount(mount.host);
      return 'opened';
    }
    const held = draft.html ?? draft.preset;
    if (held !== null) mounts.updateDraft(mount.host, held);
    if (!(await stage.openLocal(turn, mount, { background }))) {
      stop();
      return 'fallback';
    }
    if (!turn.current || current !== draft) return 'opened';
    const what = draft.html === null ? 'no document yet' : `${draft.html.length} chars`;
    log.info(`Draft opened in the local viewer (Core frames, ${what}).`);
    schedule(draft, turn, DESKTOP_DRAFT_LOCAL_POLL_MS);
    return 'opened';
  }

  return { open, push, stop };
}
