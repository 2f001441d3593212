/**
 * Shows one page of a preview beside the chat: what the Local Runner serves here, or a link that was clicked. Nothing in
 * it reaches another port of this computer, and nothing stays of it when it is closed.
 */
import type { WebContentsView } from 'electron';
import { isAllowedWebPreviewRequest, linkPreviewTarget } from '../../../core-contracts/runner/runs/linkTarget.ts';
import { isLoopbackHost, plainAddress } from '../../../core-contracts/runner/runs/previewFact.ts';
import { Latest } from '../../../shared/latest.ts';
import type { Log } from '../../../shared/log.ts';
import type { LocalRunnerPreviewState } from '../../../window-contract/requests/runner/runnerRuns.ts';
import type { PreviewView } from '../../runner/runs/openPreview.ts';
import type { Partition } from '../../shared/platform/partition.ts';
import type { UntrustedPartition } from '../../shared/views/hardenedPartition.ts';
import type { PageRules, WatchedPage } from '../../shared/views/watchedPage.ts';
import { capturePreviewContents, type DecodePng, type PagePicture } from './pagePicture.ts';

export const LOCAL_PREVIEW_PARTITION = 'vesk-local-runner-preview-v1';
/** Under it the window's page keeps a place for the view. */
const RUNNER_PREVIEW_VIEW = 'runner-preview';

export interface RunnerPreviewViewOptions {
  openPartition(row: UntrustedPartition): PreviewPartition;
  /** Lets the page place the view; answers what takes it out of the window again. */
  offer(id: string, view: WebContentsView): () => void;
  emit(state: LocalRunnerPreviewState): void;
  /** Gives the keyboard back to the window's own page. */
  leave(): void;
  decodePng: DecodePng;
  log: Pick<Log, 'info'>;
}

export interface PreviewPartition extends Pick<Partition, 'decideDownloads'> {
  /** Before the next page opens there: waits for a wipe that still runs. */
  ready(): Promise<void>;
  wipe(closed?: Promise<unknown>): Promise<unknown>;
  openView(rules: PageRules): { view: WebContentsView; page: WatchedPage };
}

interface Scope {
  mode: 'loopback' | 'web';
  port: number;
}

export function isAllowedLocalPreviewRequest(address: string, port: number): boolean {
  if (/^(?:data|blob):/.test(address)) return true;
  const url = plainAddress(address);
  return url !== null && /^(?:http|ws):$/.test(url.protocol) && isLoopbackHost(url.hostname) && portOf(url) === port;
}
const portOf = (url: URL) => Number(url.port || 80);

const mayShow = (address: string, { mode, port }: Scope): boolean => {
  const target = linkPreviewTarget(address);
  return target !== null && (mode === 'web' ? !target.loopback : target.loopback && target.port === port);
};

/** A page that the Runner wants a picture of. */
export interface CaptureTarget {
  previewId: string | null;
  url: URL;
  /** That very page, and no other of its server. */
  exactPath?: boolean;
}

const IDLE: LocalRunnerPreviewState = { status: 'idle', previewId: null, code: null };
type Direction = 'back' | 'forward';
const DIRECTIONS: Readonly<Record<string, Direction>> = { '[': 'back', ']': 'forward' };

export type RunnerPreviewView = ReturnType<typeof createRunnerPreviewView>;

export function createRunnerPreviewView(options: RunnerPreviewViewOptions) {
  const { openPartition, offer, emit, leave, decodePng, log } = options;
  let partition: ReturnType<typeof openPartition> | null = null;
  let scope: Scope | null = null;
  let shown: { page: WatchedPage; leaveWindow(): void } | null = null;
  /** Where the file lies that the page led to last. */
  let file: string | null = null;
  let state = IDLE;
  const opens = new Latest();

  function partitionOf() {
    if (partition) return partition;
    partition = openPartition({
      name: LOCAL_PREVIEW_PARTITION,
      admits({ url }) {
        if (!scope) return false;
        return scope.mode === 'web' ? isAllowedWebPreviewRequest(url) : isAllowedLocalPreviewRequest(url, scope.port);
      },
    });
    partition.decideDownloads(({ address, pageId }) => {
      if (shown?.page.isLive() && shown.page.page.id === pageId) ledToFile(address);
      return false;
    });
    return partition;
  }

  /** Nothing is saved here. A page that was there stays. */
  function ledToFile(address: string) {
    file = address;
    tell({ ...state, status: state.status === 'open' ? 'open' : 'error', code: 'local_preview_file' });
  }

  function history(): Pick<LocalRunnerPreviewState, 'history'> {
    if (!shown?.page.isLive()) return {};
    const { navigationHistory: pages } = shown.page.page;
    return { history: { canGoBack: pages.canGoBack(), canGoForward: pages.canGoForward() } };
  }
  function tell(next: Omit<LocalRunnerPreviewState, 'history' | 'escape'>): LocalRunnerPreviewState {
    state = { ...next, ...history() };
    emit(state);
    return state;
  }

  /** Also between two previews: the token of one must not go to the next, which may run anybody's code. */
  async function letGo(): Promise<void> {
    const { page, leaveWindow } = shown ?? {};
    shown = null;
    scope = null;
    file = null;
    leaveWindow?.();
    await partition?.wipe(page?.close());
  }

  function navigate(previewId: string, direction: Direction): boolean {
    if (!shown?.page.isLive() || state.previewId !== previewId) return false;
    const { navigationHistory: pages } = shown.page.page;
    const can = direction === 'back' ? pages.canGoBack() : pages.canGoForward();
    if (can) direction === 'back' ? pages.goBack() : pages.goForward();
    return can;
  }

  const open: PreviewView['open'] = async ({ previewId, url, port, mode }) => {
    const turn = opens.next();
    void letGo();
    const { ready, openView } = partitionOf();
    await ready();
    if (!turn.current) return state;
    const own: Scope = { mode, port };
    scope = own;
    const { view, page } = openView({
      mayNavigate: (address, isMainFrame) =>
        isMainFrame
          ? mayShow(address, own)
          : address.startsWith('about:') || isAllowedLocalPreviewRequest(address, port) || mayShow(address, own),
      onLoaded: () => void tell({ status: 'open', previewId, code: null }),
      onLoadFailed: () => void tell({ status: 'error', previewId, code: 'local_preview_load_failed' }),
      onGone() {
        if (!turn.current) return;
        shown?.leaveWindow();
        shown = null;
        tell({ status: 'error', previewId, code: 'local_preview_crashed' });
      },
      onKey({ type, key, meta, control, alt, shift }) {
        if (type !== 'keyDown') return false;
        if (key === 'Escape') {
          leave();
          emit({ ...state, escape: true });
        }
        const direction = (meta || control) && !alt && !shift ? DIRECTIONS[key] : undefined;
        return direction !== undefined && navigate(previewId, direction);
      },
    });
    shown = { page, leaveWindow: offer(RUNNER_PREVIEW_VIEW, view) };
    page.page.on('did-navigate-in-page', () => {
      if (turn.current && state.status === 'open') tell({ ...state, code: null });
    });
    const loading = tell({ status: 'loading', previewId, code: null });
    // How it ended is told by the page's own events.
    page.page.loadURL(url).catch(() => {});
    return loading;
  };

  async function close(reason = 'closed'): Promise<LocalRunnerPreviewState> {
    const turn = opens.next();
    const wasShown = shown !== null || state.status !== 'idle';
    await letGo();
    // A page that closes one preview opens the next in the same breath.
    if (!turn.current || !wasShown) return state;
    log.info(`Local preview view closed (${reason}).`);
    return tell(
      reason === 'preview_stopped' ? { status: 'closed', previewId: null, code: 'local_preview_stopped' } : IDLE,
    );
  }

  return {
    open,
    close,
    navigate,
    reload(previewId: string): boolean {
      if (!shown?.page.isLive() || state.previewId !== previewId) return false;
      shown.page.page.reload();
      return true;
    },
    closeIfShowing(previewId: string): void {
      if (state.previewId === previewId) void close('preview_stopped');
    },
    state: () => state,
    /** Where the page led to last that is no page. What a page has made itself lies nowhere. */
    fileOf: (previewId: string) => (state.previewId === previewId && /^https?:/.test(file ?? '') ? file : null),
    /** Null unless it shows that page, as the Runner serves it. What was opened from the web is never captured. */
    async captureForEvidence({ previewId, url, exactPath = false }: CaptureTarget): Promise<PagePicture | null> {
      if (!shown?.page.isLive() || scope?.mode !== 'loopback' || state.status !== 'open') return null;
      const address = shown.page.page.getURL();
      const at = mayShow(address, scope) && URL.canParse(address) ? new URL(address) : null;
      if (!at) return null;
      const isThere = at.origin === url.origin;
      if (exactPath ? !isThere || at.pathname !== url.pathname : !isThere && previewId !== state.previewId) return null;
      return capturePreviewContents(shown.page, decodePng);
    },
  };
}
