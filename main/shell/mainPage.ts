import { app, type BrowserWindow } from 'electron';
import { RENDERER_ERROR_CHANNEL, SANDBOX_ATTESTATION_CHANNEL } from '../../window-contract/events.ts';
import { logger } from '../shared/platform/logger.ts';
import {
  mainWindow,
  nativeBoxes,
  prefersChinese,
  processMetrics,
  trustedIpcMain,
} from '../shared/processWide.wiring.ts';
import { MainWindowSandboxMonitor } from '../shared/window/mainWindowSandboxMonitor.ts';
import { createRendererErrorLog } from '../shared/window/rendererErrorLog.ts';
import { createTrustedIpcSender, createVerifiedSenderCheck } from '../shared/window/trustedSender.ts';
import { failurePageUrl } from './failurePage.ts';
import { createPageRecovery } from './pageRecovery.ts';
import { watchStart } from './startWatchdog.ts';

const log = logger.of('window');
/** A load that another one replaced. */
const ERR_ABORTED = -3;

export interface MainPageOptions {
  window: BrowserWindow;
  url: string;
  isTrustedRendererUrl(url: string): boolean;
  /** Called once, when the page is loaded and its sandbox verified. */
  onUp(): void;
  restart(): void;
  quit(): void;
  /** New pages that are tried out: their owner loads the window anew, or brings the earlier ones back. */
  trial: { minds(): boolean; crashed(): Promise<void> };
}

/**
 * The life of the main window's page: loaded, verified before any of its requests is answered, loaded anew when it is
 * lost, and replaced by a page that says why when it cannot be trusted.
 */
export function createMainPage({ window, url, isTrustedRendererUrl, onUp, restart, quit, trial }: MainPageOptions) {
  const { webContents: contents } = window;
  const page = () => mainWindow()?.webContents ?? null;
  let isLoaded = false;
  let isLost = false;
  let crashes = 0;
  let isUp = false;
  let endStartWatch = () => {};
  let failureUrl: string | null = null;

  const load = () => {
    isLost = false;
    // A failure is reported by its event.
    window.loadURL(failureUrl ?? url).catch(() => {});
  };
  const noteProgress = () => {
    if (isUp || !isLoaded || !sandbox.isVerified(contents)) return;
    isUp = true;
    endStartWatch();
    onUp();
  };

  const sandbox = new MainWindowSandboxMonitor<BrowserWindow['webContents']>({
    page,
    osProcessId: it => it.getOSProcessId(),
    processMetrics,
    mustFail: !app.isPackaged && process.env['VESKBRELL_DEV_FORCE_SANDBOX_SELFCHECK_FAIL'] === '1',
    onVerified: noteProgress,
    onFailed(failure) {
      endStartWatch();
      failureUrl = failurePageUrl(failure, prefersChinese());
      load();
    },
    log,
  });

  const recovery = createPageRecovery({
    reload: load,
    endPage: () => page()?.forcefullyCrashRenderer(),
    ask: askAfterLoss,
    restart,
    quit,
    log,
  });
  const lost = (reason: string) => {
    isLoaded = false;
    isLost = true;
    sandbox.pageGone();
    if (trial.minds()) recovery.answers();
    else recovery.gone(reason);
  };

  contents.on('did-finish-load', () => {
    // An error page loads as well.
    if (isLost) return;
    isLoaded = true;
    sandbox.pageLoaded();
    noteProgress();
  });
  contents.on('did-navigate', (_event, _url, status) => {
    if (status >= 400) lost(`status ${status}`);
  });
  contents.on('did-fail-load', (_event, code, description, _url, isMainFrame) => {
    if (isMainFrame && code !== ERR_ABORTED) lost(`not loaded: ${description || code}`);
  });
  contents.on('render-process-gone', (_event, { reason }) => {
    crashes++;
    lost(reason);
    trial.crashed().catch(error => log.error('The pages could not be loaded anew.', error));
  });
  contents.on('unresponsive', recovery.hangs);
  contents.on('responsive', recovery.answers);

  const errors = createRendererErrorLog(logger.of('renderer'));
  contents.on('console-message', ({ level, message, sourceId }) => {
    if (level === 'error') errors.console(message, sourceId);
  });

  const isMainPage = createTrustedIpcSender({ contents: page, appUrlTrust: isTrustedRendererUrl });
  trustedIpcMain.configureTrustedIpcSender(createVerifiedSenderCheck({ isMainPage, sandbox }), log);
  trustedIpcMain.on(SANDBOX_ATTESTATION_CHANNEL, (event, report) => sandbox.handleAttestation(event, report));
  trustedIpcMain.on(RENDERER_ERROR_CHANNEL, (_event, report) => errors.report(report));

  return {
    sandbox,
    /** Whether the failure page stands in the page's place. */
    hasFailed: () => failureUrl !== null,
    /** Whether the page is there and hears the main process. */
    isUp: () => !window.isDestroyed() && isLoaded && failureUrl === null && sandbox.isVerified(contents),
    /** Shows the pages as they are served now. Rejects when they do not load; a crash is heard of as a crash. */
    async reload() {
      if (failureUrl !== null || window.isDestroyed()) return;
      const before = crashes;
      isLost = false;
      try {
        await window.loadURL(url);
      } catch (error) {
        const isReplaced = (error as { errno?: unknown }).errno === ERR_ABORTED;
        if (!isReplaced && crashes === before) throw error;
      }
    },
    load() {
      endStartWatch = watchStart({ reload: load, quit, log });
      load();
    },
  };
}

async function askAfterLoss(): Promise<'restart' | 'quit'> {
  const zh = prefersChinese();
  const { response } = await nativeBoxes.showMessageBox(mainWindow(), {
    type: 'error',
    message: zh ? 'VeskBrell 的窗口再次停止工作' : "VeskBrell's window stopped working again",
    detail: zh ? '重新启动通常可以解决问题。' : 'Starting VeskBrell again usually helps.',
    buttons: zh ? ['重新启动', '退出'] : ['Restart', 'Quit'],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  });
  return response === 0 ? 'restart' : 'quit';
}
