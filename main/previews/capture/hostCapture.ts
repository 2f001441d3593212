/** Pictures of pages on this computer, for the Runner: kept with the run, or handed over in memory. Never with secrets on them that could be found. */
import { RUNNER_IDENTIFIER } from '../../../core-contracts/conversation-facts/runEvidence.ts';
import { hexId } from '../../../core-contracts/ids.ts';
import type { HostPreviewCaptureArgs, HostPreviewCaptureResultV1 } from '../../../core-contracts/runner/hostCapture.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import type { OperationResult } from '../../../window-contract/requests/runner/operation.ts';
import type { CaptureLayout, CaptureWindow } from './captureWindow.ts';
import { maskedPicture, type PagePicture } from './pagePicture.ts';
import type { FittedPicture, PictureEncoder } from './pictureEncoder.ts';
import {
  bitmapLooksBlank,
  hostCaptureFinalUrl,
  hostScreenshotLoopbackUrl,
  makeHostScreenshotThumbnail,
} from './pictureRules.ts';
import type { CaptureTarget } from './runnerPreviewView.ts';

export const AGENT_SCREENSHOT_MAX_BYTES = 5 * 1024 * 1024;
/** For a picture that belongs to no run. */
export const LOCAL_VESK_USE_EVIDENCE_RUN = 'vesk_use_local';
const CAPTURE_MAX_WIDTH = 2_048;
/** For what is too large as PNG: the best one that is small enough. */
const CAPTURE_JPEG_QUALITIES = [80, 60, 40, 30];

export type HostScreenshotCode =
  | 'host_screenshot_unavailable'
  | 'host_screenshot_request_invalid'
  | 'host_screenshot_preview_unknown'
  | 'host_screenshot_target_rejected'
  | 'host_screenshot_capture_failed'
  | 'host_screenshot_too_large';

export interface HostCaptureOptions {
  /** A preview that the Runner serves; null for all others. */
  resolvePreview(previewId: string): { url: string; port: number } | null;
  /** Of the page beside the chat, if it shows that. */
  captureShown(target: CaptureTarget): Promise<PagePicture | null>;
  window: Pick<CaptureWindow, 'capture'>;
  encoder: PictureEncoder;
  /** Null while no Runner could keep it. */
  put(): ((record: object) => Promise<OperationResult<{ evidence: { ref: string }; reported: boolean }>>) | null;
  log: Pick<Log, 'info' | 'warn'>;
  now?(): Date;
}

const previewId = hexId('preview_session');
const identifier = (value: unknown) => (typeof value === 'string' && RUNNER_IDENTIFIER.test(value) ? value : null);

interface ScreenshotRequest {
  target: { previewId: string } | { url: string };
  runId: string | null;
  toolCallId: string | null;
  stepKey: string | null;
}

export function readHostPreviewScreenshotRequest(value: unknown): ScreenshotRequest | null {
  const target = isRecord(value) ? own(value, 'target') : null;
  if (!isRecord(value) || !isRecord(target)) return null;
  const [preview, url] = [own(target, 'previewId'), own(target, 'url')];
  const of = { runId: identifier(value['runId']), stepKey: identifier(value['stepKey']) };
  const more = { ...of, toolCallId: identifier(value['toolCallId']) };
  if (typeof url === 'string') return typeof preview === 'string' ? null : { target: { url }, ...more };
  return typeof preview === 'string' && previewId.test(preview) ? { target: { previewId: preview }, ...more } : null;
}

const isPicture = ({ bitmap: { width, height, data } }: PagePicture) =>
  width > 0 && height > 0 && data.byteLength >= width * height * 4;

export type HostCapture = ReturnType<typeof createHostCapture>;

export function createHostCapture(options: HostCaptureOptions) {
  const { resolvePreview, captureShown, window, encoder, put, log, now = () => new Date() } = options;
  const refuse = (code: HostScreenshotCode) => ({ ok: false as const, code });
  const orNull = <T>(work: Promise<T>): Promise<T | null> => work.catch(() => null);

  function addressOf(target: ScreenshotRequest['target']): URL | HostScreenshotCode {
    if ('url' in target) return hostScreenshotLoopbackUrl(target.url) ?? 'host_screenshot_target_rejected';
    const known = resolvePreview(target.previewId);
    if (!known) return 'host_screenshot_preview_unknown';
    const url = hostScreenshotLoopbackUrl(known.url);
    return url && Number(url.port) === known.port ? url : 'host_screenshot_target_rejected';
  }

  async function keep(request: ScreenshotRequest, picture: object) {
    const { runId, toolCallId, stepKey } = request;
    const store = put();
    if (!store) return null;
    const kept = await store({
      runId: runId ?? LOCAL_VESK_USE_EVIDENCE_RUN,
      source: 'preview_panel',
      ...picture,
      capturedAt: now().toISOString(),
      ...(toolCallId !== null && { toolCallId }),
      ...(stepKey !== null && { stepKey }),
    }).catch(() => ({ ok: false as const, code: 'evidence_put_failed' }));
    if (kept.ok) return kept.value;
    log.warn(`Host preview screenshot not kept as run evidence (${kept.code}).`);
    return null;
  }

  /** Answers what is known of the picture. The picture itself goes to the Runner's own store alone. */
  async function answerHostPreviewScreenshot(params: unknown) {
    const request = readHostPreviewScreenshotRequest(params);
    if (!request) return refuse('host_screenshot_request_invalid');
    const url = addressOf(request.target);
    if (typeof url === 'string') {
      if (url === 'host_screenshot_target_rejected') log.warn(`Host preview screenshot refused (${url}).`);
      return refuse(url);
    }
    const shownId = 'previewId' in request.target ? request.target.previewId : null;
    const picture = (await orNull(captureShown({ previewId: shownId, url }))) ?? (await orNull(window.capture(url)));
    if (!picture || picture === 'unreachable' || !isPicture(picture)) return refuse('host_screenshot_capture_failed');
    const { bitmap, maskApplied } = maskedPicture(picture);
    const png = encoder.png(bitmap);
    if (!png) return refuse('host_screenshot_capture_failed');
    if (png.bytes.byteLength > AGENT_SCREENSHOT_MAX_BYTES) return refuse('host_screenshot_too_large');
    const { viewport } = picture;
    const small = makeHostScreenshotThumbnail(encoder.thumbnail, png.bytes, bitmap, viewport.height / viewport.width);

    const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64');
    const facts = { mimeType: 'image/png', width: bitmap.width, height: bitmap.height, maskApplied };
    const kept = await keep(request, {
      ...facts,
      data: base64(png.bytes),
      ...(small && { thumbnail: { mimeType: 'image/jpeg', data: base64(small.bytes) } }),
    });
    return {
      ok: true as const,
      localRef: kept?.evidence.ref ?? null,
      reported: kept?.reported === true,
      ...facts,
      thumbnail: small && { mimeType: 'image/jpeg', width: small.width, height: small.height },
    };
  }

  /** The Runner gets the picture itself; nothing of it stays here. Null when nobody is left who asked for it. */
  async function answerHostPreviewCapture(
    args: HostPreviewCaptureArgs,
    isWanted: () => boolean = () => true,
  ): Promise<HostPreviewCaptureResultV1 | null> {
    const notTaken = (reason: 'page_unreachable' | 'capture_failed' | 'capture_invalid') => {
      log.info(`Host preview capture not taken (${reason}).`);
      return { captured: false as const, reason };
    };
    const { url: address, ...wishes } = args;
    const url = new URL(address);
    const layout: CaptureLayout = wishes;
    // What is laid out in another way is not what the person sees.
    const isAsShown = Object.keys(wishes).length === 0;
    const shown = isAsShown ? await orNull(captureShown({ previewId: null, url, exactPath: true })) : null;
    const picture = shown ? { ...shown, probe: null, failedRequests: [] } : await orNull(window.capture(url, layout));
    if (!isWanted()) {
      log.info('Host preview capture dropped (runner_disconnected).');
      return null;
    }
    if (picture === 'unreachable') return notTaken('page_unreachable');
    if (!picture) return notTaken('capture_failed');
    if (!isPicture(picture)) return notTaken('capture_invalid');
    const { bitmap, maskApplied } = maskedPicture(picture);
    const smallEnough = (one: FittedPicture | null) =>
      one && one.bytes.byteLength <= AGENT_SCREENSHOT_MAX_BYTES ? one : null;
    const png = smallEnough(encoder.png(bitmap, CAPTURE_MAX_WIDTH));
    let encoded = png;
    for (const quality of CAPTURE_JPEG_QUALITIES) {
      encoded ??= smallEnough(encoder.jpeg(bitmap, CAPTURE_MAX_WIDTH, quality));
    }
    if (!encoded) return notTaken('capture_invalid');
    const { bytes, width, height } = encoded;
    const mimeType = png ? 'image/png' : 'image/jpeg';
    const blank = bitmapLooksBlank(bitmap);
    const mask = `mask ${maskApplied ? 'applied' : 'not applied'}${blank ? ', blank' : ''}`;
    log.info(`Host preview capture answered (${mimeType} ${width}×${height}, ${mask}).`);
    return {
      captured: true,
      mimeType,
      width,
      height,
      maskApplied,
      blank,
      data: Buffer.from(bytes).toString('base64'),
      finalUrl: hostCaptureFinalUrl(picture.finalUrl, Number(url.port || 80)),
      probe: picture.probe,
      failedRequests: picture.failedRequests,
    };
  }

  return { answerHostPreviewScreenshot, answerHostPreviewCapture };
}
