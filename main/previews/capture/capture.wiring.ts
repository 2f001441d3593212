import { app, BrowserWindow, nativeImage } from 'electron';
import {
  HOST_PREVIEW_CAPTURE_KIND,
  HOST_PREVIEW_SCREENSHOT_METHOD,
} from '../../../core-contracts/runner/hostCapture.ts';
import { sanitizeHostRequest } from '../../../core-contracts/runner/hostRequest.ts';
import type { OpenLocalRunner } from '../../runner/openLocalRunner.ts';
import { pictureDecoder } from '../../shared/pictures/pictureCodec.ts';
import { logger } from '../../shared/platform/logger.ts';
import { enforceSandboxedWebPreferences } from '../../shared/platform/sandboxPolicy.ts';
import { keepDrawn } from '../../shared/views/keepDrawn.ts';
import { openPartition, UNTRUSTED_PREFERENCES } from '../../shared/views/views.wiring.ts';
import { type PageRules, watchPage } from '../../shared/views/watchedPage.ts';
import { createCaptureWindow, HOST_SCREENSHOT_PARTITION } from './captureWindow.ts';
import {
  answerFileOpenCheck,
  LOCAL_RUNNER_FILE_OPEN_CHECK_KIND,
  sanitizeFileOpenCheckRequest,
} from './fileOpenCheck.ts';
import { createFileOpenCheckRunner, FILE_OPEN_CHECK_PARTITION } from './fileOpenCheckRunner.ts';
import type { HiddenPage } from './hiddenPage.ts';
import { createHostCapture } from './hostCapture.ts';
import { createPictureEncoder } from './pictureEncoder.ts';
import type { RunnerPreviewView } from './runnerPreviewView.ts';

interface Size {
  width: number;
  height: number;
}

/** Painted although nobody sees it. */
function openHiddenPage(partition: string, label: string, size: Size, rules: PageRules): HiddenPage {
  const window = new BrowserWindow({
    ...size,
    useContentSize: true,
    enableLargerThanScreen: true,
    show: false,
    paintWhenInitiallyHidden: true,
    skipTaskbar: true,
    focusable: false,
    webPreferences: enforceSandboxedWebPreferences(
      { ...UNTRUSTED_PREFERENCES, partition, backgroundThrottling: false, devTools: !app.isPackaged },
      label,
    ),
  });
  const page = watchPage(window.webContents, rules, { isPackaged: app.isPackaged });
  // The platform itself only draws what was shown once.
  keepDrawn(window.webContents.debugger);
  const resize = ({ width, height }: Size) => window.setContentSize(width, height);
  return {
    page,
    resize,
    emulate({ deviceScaleFactor, ...viewSize }) {
      resize(viewSize);
      window.webContents.enableDeviceEmulation({
        screenPosition: 'mobile',
        screenSize: viewSize,
        viewSize,
        viewPosition: { x: 0, y: 0 },
        deviceScaleFactor,
        scale: 1,
      });
    },
  };
}

type Runner = Pick<OpenLocalRunner, 'services' | 'host'>;

/** Answers the Runner when it wants to see a page that it serves, or to know whether a file opens. */
export function serveHostCaptures(
  { services, host }: Runner,
  { captureForEvidence }: Pick<RunnerPreviewView, 'captureForEvidence'>,
) {
  const log = logger.of('local-runner');
  const window = createCaptureWindow({
    openPartition,
    openPage: (size, rules) => openHiddenPage(HOST_SCREENSHOT_PARTITION, 'host preview capture window', size, rules),
    decodePng: pictureDecoder(nativeImage),
  });
  const capture = createHostCapture({
    resolvePreview(previewId) {
      const target = services.previews.targets.get(previewId);
      return target && !target.link && !target.web ? target : null;
    },
    captureShown: captureForEvidence,
    window,
    encoder: createPictureEncoder(nativeImage),
    put: () => (host.current() ? services.putEvidence : null),
    log,
  });
  const checks = createFileOpenCheckRunner({
    openPartition,
    openPage: (size, rules) => openHiddenPage(FILE_OPEN_CHECK_PARTITION, 'host file-open check window', size, rules),
  });

  services.requests.serve(HOST_PREVIEW_SCREENSHOT_METHOD, capture.answerHostPreviewScreenshot);
  services.hostRequests.serve(HOST_PREVIEW_CAPTURE_KIND, async (params, connection) => {
    const read = sanitizeHostRequest(params);
    if ('invalid' in read) {
      return read.requestId === null ? null : { requestId: read.requestId, ok: false, code: 'app_invalid_input' };
    }
    const { request } = read;
    if (request.kind !== HOST_PREVIEW_CAPTURE_KIND) return null;
    const { requestId, args } = request;
    const isWanted = () => host.current() === connection && !host.isStopping;
    const result = await capture.answerHostPreviewCapture(args, isWanted);
    return result ? { requestId, ok: true, result } : { requestId, ok: false, code: 'app_source_unavailable' };
  });
  services.hostRequests.serve(LOCAL_RUNNER_FILE_OPEN_CHECK_KIND, async params => {
    const read = sanitizeFileOpenCheckRequest(params);
    if ('invalid' in read) {
      return read.requestId === null ? null : { requestId: read.requestId, ok: false, code: 'app_invalid_input' };
    }
    const resolve = (rootId: string, path: string) => services.boundFiles.resolveBoundFile(rootId, path, 'file_open');
    const result = await answerFileOpenCheck({ observe: checks.observe, resolve, log }, read.args);
    return { requestId: read.requestId, ok: true, result };
  });

  function cancel(reason: string) {
    checks.cancelAll();
    const stopped = window.cancelPending();
    if (stopped > 0) log.info(`Stopped ${stopped} host preview capture(s) (${reason}).`);
  }
  host.onDisconnected(() => cancel('runner_disconnected'));
  return { stop: () => cancel('app_quit') };
}
