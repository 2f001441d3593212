import { assistantArtifactPreviewNotReadyOf } from '../../core-adapter/artifacts/assistantArtifactPreviewTransport.ts';
import type { LiveSurfaceScroll } from '../../core-adapter/live-surface/liveSurfaceBridge.ts';
import {
  DESKTOP_DRAFT_PREVIEW_LAUNCH_PATH,
  DESKTOP_PREVIEW_LAUNCH_PATH,
  DESKTOP_PREVIEW_REVOKE_PATH,
} from '../../core-contracts/previews/routes.ts';
import type { Turn } from '../../shared/latest.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord } from '../../shared/reading/read.ts';
import type {
  ArtifactPreviewInput,
  DesktopPreviewState,
  DraftPreviewInput,
  LaunchOptions,
  PreviewOwner,
  PreviewReport,
  SurfaceEditCommand,
  WorkspacePreviewInput,
} from '../../window-contract/requests/views/desktopPreviews.ts';
import { createDraftLoop, type DraftLoop } from './draftLoop.ts';
import { LOCAL_ARTIFACT_MAX_BYTES, LocalArtifactError, type LocalArtifactMount } from './local/localArtifactMounts.ts';
import { readPreviewReport, workspacePreviewDocumentPath } from './pageReports.ts';
import {
  buildDesktopDraftBootstrapProofPayload,
  buildDesktopPreviewBootstrapProofPayload,
  DesktopPreviewError,
  type RendererLaunch,
  validateDesktopDraftLaunch,
  validateLaunch,
  validateWorkspacePreviewGrant,
  withDraftMotionFragment,
} from './previewLaunches.ts';
import { needsCoreNetworkPreview } from './previewRules.ts';
import { IDLE_PREVIEW, PreviewStage, type PreviewStageOptions } from './previewStage.ts';

export interface DesktopPreviewOptions extends PreviewStageOptions {
  signedCoreRequest(method: 'POST', path: string, body: unknown): Promise<unknown>;
  deviceId(): string;
  /** Null until Core knows this computer. */
  deviceNodeId(): string | null;
  /** By the device key. */
  sign(text: string): string;
  emitSelection?(report: PreviewReport): void;
  /** The person chooses an element now, and writes beside it next. */
  onSelecting?(): void;
  /** Where Core renders pages; for the message of a draft that could not be opened. */
  coreRendererOrigin?(): Promise<string | null>;
  /** What lies on this computer of a version, if it is still what Core delivered. */
  landed?(artifactVersionId: string, max: number): Promise<Uint8Array | null>;
  /** Gives the keyboard back to the window's own page. */
  leave?(): void;
  /** Whether drafts are rebuilt here, from Core's frames. */
  buildsDrafts?: boolean;
  log: Pick<Log, 'info' | 'warn'>;
}

const REVOKE_HOLDS_OPEN_MS = 2000;
const DRAFT_BACKGROUND = '#f7f5ef';
const WHITE = '#ffffff';
const codeOf = (error: unknown, fallback: string): string => {
  const code = isRecord(error) || error instanceof Error ? (error as { code?: unknown }).code : null;
  return typeof code === 'string' && code !== '' ? code : fallback;
};

/** One page of others at a time, from Core's renderer or from this computer. */
export class DesktopPreviewController {
  readonly #options: DesktopPreviewOptions;
  readonly #stage: PreviewStage;
  readonly #drafts: DraftLoop | null;
  #knownOrigin: string | null = null;
  #revoking: Promise<unknown> = Promise.resolve();
  #selecting: { zh: boolean } | null = null;

  constructor(options: DesktopPreviewOptions) {
    this.#options = options;
    this.#stage = new PreviewStage(options);
    this.#drafts = options.buildsDrafts && options.local ? this.#draftLoop(options.local.mounts) : null;
    this.#stage.onLeave = () => {
      this.#selecting = null;
      this.#drafts?.stop();
    };
    this.#stage.onOpen = isAgain => {
      // The page has loaded anew, and its script with it.
      if (isAgain && this.#selecting) this.#sendSelecting();
      this.#drafts?.push();
    };
    this.#stage.onEscape = () => {
      if (this.#selecting) {
        // The page ends the pointing, and they write on in the chat.
        options.leave?.();
        return false;
      }
      options.log.info('Desktop preview closed by Esc.');
      options.leave?.();
      void this.close('escape');
      return true;
    };
  }

  state(): DesktopPreviewState {
    return this.#stage.state;
  }
  readonly setBounds = (input: unknown): boolean => this.#stage.setBounds(input);

  async launch(input: ArtifactPreviewInput): Promise<DesktopPreviewState> {
    const { artifactId, artifactVersionId } = input;
    const base = { ...IDLE_PREVIEW, mode: 'artifact' as const, artifactId, artifactVersionId };
    const turn = this.#begin(input, base, held => held.mode === 'artifact' && held.artifactId === artifactId);
    if (!turn) return this.state();
    const mount = await this.localCommittedMount(artifactVersionId);
    if (!turn.current) {
      if (mount) this.#options.local?.mounts.unmount(mount.host);
      return this.state();
    }
    if (mount && (await this.#stage.openLocal(turn, mount, { background: WHITE }))) return this.state();
    if (!turn.current) return this.state();
    try {
      await this.#stage.within(this.#revoking, REVOKE_HOLDS_OPEN_MS);
      const answer = await this.#options.signedCoreRequest('POST', DESKTOP_PREVIEW_LAUNCH_PATH, {
        artifactId,
        artifactVersionId,
      });
      if (!this.#isStill(turn)) return this.state();
      const launch = validateLaunch(answer, this.#options.deviceNodeId(), { artifactId });
      this.#knownOrigin = launch.rendererOrigin;
      const { deliveredArtifactVersionId } = launch;
      if (deliveredArtifactVersionId !== artifactVersionId) this.#stage.publish({ deliveredArtifactVersionId });
      await this.#openRendered(turn, launch, buildDesktopPreviewBootstrapProofPayload, launch.bootstrapUrl, WHITE);
    } catch (error) {
      this.#refuse(turn, error, 'desktop_preview_launch_failed');
    }
    return this.state();
  }

  async launchWorkspace(input: WorkspacePreviewInput): Promise<DesktopPreviewState> {
    const { projectId, runtimeBindingId } = input;
    const grant = validateWorkspacePreviewGrant(input, this.#knownOrigin);
    if (!grant) {
      this.#options.log.warn('Desktop preview refused a workspace preview outside the renderer origin.');
      throw new DesktopPreviewError('desktop_preview_origin_untrusted', 'The preview source is not trusted.');
    }
    const { rendererOrigin, embedUrl, grantId: workspaceGrantId } = grant;
    const base = { ...IDLE_PREVIEW, mode: 'workspace' as const, projectId, runtimeBindingId, workspaceGrantId };
    const turn = this.#begin(input, base, held => held.mode === 'workspace' && held.projectId === projectId);
    if (!turn) return this.state();
    this.#stage.publish({ rendererOrigin });
    const bounds = { allowedOrigin: rendererOrigin, workspaceGrantId };
    await this.#stage.openCore(turn, bounds, { address: embedUrl, background: WHITE });
    return this.state();
  }

  async launchDraft(input: DraftPreviewInput): Promise<DesktopPreviewState> {
    const { runId, conversationId, reference, motion } = input;
    const base = { ...IDLE_PREVIEW, mode: 'draft' as const, runId, draftId: reference.draftId };
    const turn = this.#begin(input, base, held => held.mode === 'draft' && held.draftId === reference.draftId);
    if (!turn) return this.state();
    if ((await this.#drafts?.open(turn, runId, reference)) === 'opened') return this.state();
    if (!this.#isStill(turn)) return this.state();
    try {
      const body = { runId, conversationId, reference };
      const answer = await this.#options.signedCoreRequest('POST', DESKTOP_DRAFT_PREVIEW_LAUNCH_PATH, body);
      if (!this.#isStill(turn)) return this.state();
      const launch = validateDesktopDraftLaunch(answer, {
        deviceNodeId: this.#options.deviceNodeId(),
        runId,
        conversationId,
        reference,
        now: this.#options.clock.now(),
      });
      const address = withDraftMotionFragment(launch.bootstrapUrl, motion);
      await this.#openRendered(turn, launch, buildDesktopDraftBootstrapProofPayload, address, DRAFT_BACKGROUND);
    } catch (error) {
      const rendererOrigin = (await this.#options.coreRendererOrigin?.().catch(() => null)) ?? null;
      if (this.#isStill(turn)) this.#stage.publish({ rendererOrigin });
      this.#refuse(turn, error, 'desktop_draft_launch_failed');
    }
    return this.state();
  }

  #begin(
    { seamless, bounds, restoreScroll }: LaunchOptions,
    base: DesktopPreviewState,
    isOwners: (held: DesktopPreviewState) => boolean,
  ): Turn | null {
    return this.#stage.begin(
      base,
      { bounds, scroll: restoreScroll ?? null },
      seamless === true && isOwners(this.state()),
    );
  }

  #isStill = (turn: Turn) => turn.current && this.#options.signedIn();

  /** With the grant and a proof that this computer asks. */
  async #openRendered(
    turn: Turn,
    { rendererOrigin, grant }: RendererLaunch,
    payloadOf: typeof buildDesktopPreviewBootstrapProofPayload,
    address: string,
    background: string,
  ) {
    const { deviceId, deviceNodeId, sign, clock } = this.#options;
    const facts = { deviceId: deviceId(), deviceNodeId: deviceNodeId() ?? '', rendererOrigin, grant };
    const signedAt = new Date(clock.now()).toISOString();
    const proof = { ...facts, signedAt, signature: sign(payloadOf({ ...facts, signedAt })) };
    const options = {
      postData: [{ type: 'rawData' as const, bytes: Buffer.from(JSON.stringify(proof)) }],
      extraHeaders: 'Content-Type: application/json',
    };
    this.#stage.publish({ rendererOrigin });
    const bounds = { allowedOrigin: rendererOrigin, workspaceGrantId: null };
    await this.#stage.openCore(turn, bounds, { address, options, background });
  }

  /** The state says so too, and the last good page comes back; who asked is told by the error. */
  #refuse(turn: Turn, error: unknown, fallback: string): never | void {
    if (!turn.current) return;
    const message = error instanceof Error ? error.message : 'The preview could not be opened.';
    const reason = assistantArtifactPreviewNotReadyOf(error)?.reason ?? null;
    const code = codeOf(error, fallback);
    this.#stage.fail({ code, message, reason });
    throw new DesktopPreviewError(code, message, reason);
  }

  async localCommittedMount(artifactVersionId: string): Promise<LocalArtifactMount | null> {
    const { landed, local, log } = this.#options;
    if (!landed || !local || !this.#stage.canServe) return null;
    try {
      const bytes = await landed(artifactVersionId, LOCAL_ARTIFACT_MAX_BYTES);
      if (!bytes || needsCoreNetworkPreview(new TextDecoder().decode(bytes))) return null;
      return local.mounts.mountDocument('committed', bytes, `artifact:${artifactVersionId}`);
    } catch (error) {
      const isRefused = error instanceof LocalArtifactError;
      const code = codeOf(error, isRefused ? 'local_artifact_mount_failed' : 'local_artifact_unavailable');
      log.info(`Local preview skipped (${code}).`);
      return null;
    }
  }

  owns(owner: PreviewOwner): boolean {
    if (!this.#stage.isShowing) return true;
    const held = this.state();
    if (owner.mode !== (held.mode ?? 'artifact')) return false;
    if (owner.mode === 'draft') return held.runId === owner.runId && held.draftId === owner.draftId;
    if (owner.mode === 'workspace') {
      const isItsGrant = !owner.workspaceGrantId || held.workspaceGrantId === owner.workspaceGrantId;
      return held.projectId === owner.projectId && isItsGrant;
    }
    const isItsVersion = !owner.artifactVersionId || held.artifactVersionId === owner.artifactVersionId;
    return held.artifactId === owner.artifactId && isItsVersion;
  }

  /** `owner` keeps a panel that goes from closing what another one has opened in its place. */
  async close(reason = 'closed', owner: PreviewOwner | null = null): Promise<DesktopPreviewState> {
    if (owner && !this.owns(owner)) return this.state();
    const wasShown = this.#stage.isShowing;
    const { mode, source, rendererOrigin } = this.state();
    const hasSession = wasShown && mode === 'artifact' && source !== 'local' && rendererOrigin !== null;
    this.#stage.teardown();
    const { turn } = this.#stage;
    if (hasSession && this.#options.signedIn()) {
      this.#revoking = this.#revoke();
      await this.#revoking;
    }
    // The next one may have been opened meanwhile.
    if (!turn.current) return this.state();
    const code = reason === 'closed' ? null : reason;
    return this.#stage.publish({ ...IDLE_PREVIEW, status: wasShown ? 'closed' : 'idle', code });
  }

  async #revoke() {
    try {
      await this.#options.signedCoreRequest('POST', DESKTOP_PREVIEW_REVOKE_PATH, {});
    } catch (error) {
      this.#options.log.info(`Desktop preview revoke skipped: ${codeOf(error, 'desktop_preview_revoke_failed')}`);
    }
  }

  /** Somebody else is signed in: nothing of the one before stays, and Core's session was theirs. */
  invalidate(reason: string): void {
    const wasShown = this.#stage.isShowing;
    this.#stage.teardown();
    this.#knownOrigin = null;
    this.#stage.publish({ ...IDLE_PREVIEW, status: wasShown ? 'closed' : 'idle', code: wasShown ? reason : null });
  }

  setSelecting({ enabled: isEnabled, zh }: { enabled: boolean; zh: boolean }): boolean {
    const canSelect = this.state().status === 'open' && this.#options.selectionBridge !== undefined;
    this.#selecting = isEnabled && canSelect ? { zh } : null;
    if (!this.#sendSelecting()) return false;
    // The person goes from element to element with the keys.
    if (this.#selecting) {
      this.#stage.page?.page.focus();
      this.#options.onSelecting?.();
    }
    return this.#selecting !== null || !isEnabled;
  }
  isSelecting = (): boolean => this.#selecting !== null;
  #sendSelecting = () =>
    this.#stage.send({ type: 'select', enabled: this.#selecting !== null, zh: this.#selecting?.zh ?? false });

  clearSelection = (): boolean => this.#stage.send({ type: 'clear' });
  setEditing = (active: boolean): boolean => this.#stage.send({ type: 'editing', active });

  sendSurfaceEdit = (command: SurfaceEditCommand): boolean => this.#stage.send({ ...command });
  restoreScroll = (scroll: LiveSurfaceScroll): boolean => this.#stage.send({ type: 'scroll.restore', ...scroll });

  /** Of the page in sight only, and read again before the window hears of it. */
  handleSelectionEvent(sender: unknown, sent: unknown): void {
    const report = this.#stage.isFrom(sender) ? readPreviewReport(sent) : null;
    if (!report) return;
    if (report.type === 'exit') this.#selecting = null;
    const address = this.#stage.page?.page.getURL() ?? '';
    const documentPath = workspacePreviewDocumentPath(address, this.#stage.workspaceGrantId);
    const isPlaced = report.type === 'selection' && documentPath !== '';
    this.#options.emitSelection?.(isPlaced ? { ...report, documentPath } : report);
  }

  #draftLoop(mounts: NonNullable<DesktopPreviewOptions['local']>['mounts']): DraftLoop {
    const { signedCoreRequest, landed, signedIn, clock, log } = this.#options;
    return createDraftLoop({
      stage: this.#stage,
      mounts,
      signedCoreRequest,
      signedIn,
      clock,
      log,
      background: DRAFT_BACKGROUND,
      ...(landed && { landed }),
    });
  }
}
