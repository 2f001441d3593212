/** What the assistant gets to see of this computer. */
import { pause } from '../../../shared/clock.ts';
import { applyDesktopScreenshotFilter, type DesktopCapture } from '../../shared/pictures/desktopScreenshotMask.ts';
import { recordOf } from '../companion/answers.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';
import {
  type AxTree,
  type AxUnavailableReason,
  DESKTOP_AX_LIMITS,
  shapeAxTree,
  unavailableAxTree,
} from '../screen/desktopAxTree.ts';
import type { AppInFront } from '../screen/desktopControlPlatform.ts';
import { DESKTOP_HIT_ZOOM_LIMITS, desktopImageCodec, drawZoomGrid, zoomBitmap } from '../screen/desktopHitZoom.ts';
import { DESKTOP_ATTACHMENT_MAX_BYTES } from '../screen/desktopPictures.ts';
import { capture, captureWindow, noteMask, shoot } from './capture.ts';
import {
  focusGuard,
  frontmostOrNull,
  normalizeTargetApp,
  noteFront,
  reactivateRecentApp,
  recentApp,
  requireScreenRecording,
  sameFrontmost,
} from './focusGuard.ts';
import { DESKTOP_OBSERVE_AFTER_LIMITS } from './observeAfter.ts';
import type { Step } from './step.ts';
import type { StepStores } from './stepStores.ts';
import { displayIdOf } from './targets.ts';

/** A window takes this long to come up whole. */
export const DESKTOP_CONTROL_OBSERVE_SETTLE_MS = 300;

const screenOf = ({ width, height, scale }: DesktopCapture) => ({ width, height, scale });
const settle = (step: Step) => pause(step.clock, DESKTOP_CONTROL_OBSERVE_SETTLE_MS);
const NOT_IN_FRONT = new Set(['desktop_target_app_not_frontmost', 'desktop_frontmost_app_changed']);

export async function observe(step: Step, displayId?: number, resolution?: 'full'): Promise<DesktopCapture> {
  const { params, evidence } = step;
  const isVerify = params['purpose'] === 'verify';
  const { targetApp } = params;
  const target = normalizeTargetApp(targetApp) ? targetApp : isVerify ? recentApp(step) : null;
  Object.assign(evidence, { targetApp: null, captureBounds: null });
  if (target) {
    try {
      return await observeTarget(step, target, displayId, isVerify);
    } catch (error) {
      if (!isVerify || !(error instanceof DesktopControlError) || !NOT_IN_FRONT.has(error.code)) throw error;
      throw new DesktopControlError(
        'desktop_observe_target_not_frontmost',
        'The app to verify is not in front; no screenshot was taken.',
      );
    }
  }
  const reactivated = await reactivateRecentApp(step);
  if (reactivated) await settle(step);
  const front = reactivated ?? (await frontmostOrNull(step));
  Object.assign(evidence, {
    frontmostApp: front && { bundleId: front.bundleId, name: front.name },
    reactivatedApp: reactivated !== null,
    captureScope: 'screen',
  });
  return capture(step, displayId, resolution);
}

async function observeTarget(step: Step, target: unknown, displayId: number | undefined, isVerify: boolean) {
  requireScreenRecording(step);
  const guard = await focusGuard(step, target);
  noteFront(step, guard);
  await settle(step);
  await guard.check();
  const { front, resolved } = guard;
  const bundleId = resolved?.app.bundleId ?? front.bundleId;
  const window = step.platform.input.supports('capture-window')
    ? await captureWindow(step, { bundleId, pid: front.pid })
    : null;
  const taken = window ?? (await capture(step, displayId));
  Object.assign(
    step.evidence,
    window ? { captureScope: 'window', captureBounds: window.bounds } : { captureScope: 'screen' },
  );
  if (isVerify) await guard.check();
  return taken;
}

/** Stores a picture as the step's observation, with the elements of the window in front where they are wanted. */
export async function storeObservation(
  step: Step,
  stores: StepStores,
  taken: DesktopCapture,
  of: { grid: boolean; elements: boolean; displayId: number | undefined; captureMs: number },
): Promise<void> {
  const observation = {
    screenshotAttachmentId: null as string | null,
    accessibilityTreeAttachmentId: null as string | null,
    screen: screenOf(taken),
    elementCount: null as number | null,
  };
  step.evidence['observation'] = observation;
  await shoot(step, stores, {
    purpose: 'observation_screenshot',
    taken,
    grid: of.grid,
    displayId: of.displayId,
    captureMs: of.captureMs,
    assign: id => void (observation.screenshotAttachmentId = id),
  });
  if (!of.elements || step.isCutShort()) return;
  const tree = await readAxTree(step, of.displayId ?? 0);
  step.checkpoint();
  observation.elementCount = tree.elements.length;
  const bytes = new TextEncoder().encode(JSON.stringify(tree));
  stores.deferUpload('accessibility_tree', 'application/json', bytes, id => {
    observation.accessibilityTreeAttachmentId = id;
  });
}

/** Never throws: a tree that could not be read says why. */
export async function readAxTree(step: Step, displayId: number): Promise<AxTree> {
  const { platform, evidence } = step;
  const unavailable = (reason: AxUnavailableReason, app: AppInFront | null = null) =>
    unavailableAxTree(reason, displayId, app && { bundleId: app.bundleId, name: app.name });
  const display = platform.display(displayId);
  if (!display) return unavailable('error');
  if ((await platform.input.accessibility().catch(() => 'unknown')) !== 'granted')
    return unavailable('permission_denied');
  const front = await frontmostOrNull(step);
  if (!front) return unavailable('no_frontmost_app');
  if (platform.isSelfApp(front)) return unavailable('self_app', front);
  const { maxElements, maxDepth, timeBudgetMs } = DESKTOP_AX_LIMITS;
  let raw: unknown;
  try {
    raw = await platform.input.axTree({ maxElements, maxDepth, timeBudgetMs });
  } catch (error) {
    return unavailable(/timed? ?out/i.test(String(error)) ? 'timeout' : 'error', front);
  }
  const tree = shapeAxTree(raw, { displayId, display });
  if (tree.status === 'ok') {
    const { pid, bundleId } = recordOf(recordOf(raw)['app']);
    const walked = {
      pid: Number.isInteger(pid) ? (pid as number) : null,
      bundleId: typeof bundleId === 'string' ? bundleId : null,
      name: null,
    };
    const areKnown =
      (walked.pid !== null && front.pid !== null) || (walked.bundleId !== null && front.bundleId !== null);
    // Another app came to the front in between: its elements are not those of the picture.
    if (areKnown && !sameFrontmost(walked, front)) return unavailable('error', front);
  }
  evidence['frontmostApp'] ??= { bundleId: front.bundleId, name: front.name };
  return tree;
}

/** A part of the screen, larger and with a fine grid. */
export async function zoom(step: Step, stores: StepStores): Promise<void> {
  const { params, evidence } = step;
  const codec = desktopImageCodec();
  if (!codec) throw new DesktopControlError('desktop_zoom_unavailable', 'This desktop cannot zoom screenshots yet.');
  const { x, y, width, height } = recordOf(params['region']) as Record<string, number>;
  const region = { x: x!, y: y!, width: width!, height: height! };
  const { zoomMinPoints } = DESKTOP_HIT_ZOOM_LIMITS;
  const isFine = Object.values(region).every(Number.isInteger) && region.x >= 0 && region.y >= 0;
  if (!isFine || region.width < zoomMinPoints || region.height < zoomMinPoints) {
    throw new DesktopControlError('desktop_control_params_invalid', 'The zoom region is invalid.');
  }
  requireScreenRecording(step);
  const displayId = displayIdOf(params);
  const { targetApp: _app, purpose: _purpose, ...plain } = params;
  const taken = await observe({ ...step, params: plain }, displayId, 'full');
  if (region.x + region.width > taken.width || region.y + region.height > taken.height) {
    throw new DesktopControlError('desktop_target_out_of_bounds', 'The zoom region is outside the display.');
  }
  const filtered = await applyDesktopScreenshotFilter(taken, {
    grid: false,
    ...(displayId !== undefined && { displayId }),
  });
  const { bytes, mimeType } = filtered ?? taken;
  const bitmap = codec.decode(bytes, mimeType);
  const zoomed = bitmap && zoomBitmap(bitmap, taken, region);
  if (!zoomed) throw new DesktopControlError('desktop_zoom_failed', 'The screenshot could not be zoomed.');
  drawZoomGrid(zoomed, region);
  const encoded = codec.encode(zoomed, 'image/png');
  if (!encoded || encoded.bytes.byteLength > DESKTOP_ATTACHMENT_MAX_BYTES) {
    throw new DesktopControlError('desktop_zoom_failed', 'The zoomed screenshot could not be encoded.');
  }
  step.checkpoint();
  const maskApplied = filtered?.maskApplied === true;
  const screenshotAttachmentId = await stores.keep({ purpose: 'observation_screenshot', ...encoded, maskApplied });
  noteMask(step, maskApplied);
  Object.assign(evidence, {
    gridApplied: true,
    outcomeCode: 'desktop_screen_observed',
    observation: {
      screenshotAttachmentId,
      accessibilityTreeAttachmentId: null,
      elementCount: null,
      screen: screenOf(taken),
    },
    zoom: { region, imageWidth: zoomed.width, imageHeight: zoomed.height },
  });
}

/** The plain observation: a picture, with a grid and the elements where Core asks for them. How it asks is assumed. */
export async function observeScreen(step: Step, stores: StepStores): Promise<void> {
  const { params, evidence } = step;
  if ((params['region'] ?? null) !== null) return zoom(step, stores);
  requireScreenRecording(step);
  const include = Array.isArray(params['include']) ? params['include'] : [];
  const displayId = displayIdOf(params);
  const startedAt = performance.now();
  const taken = await observe(step, displayId);
  step.checkpoint();
  await storeObservation(step, stores, taken, {
    grid: params['grid'] === true || include.includes('grid'),
    elements: params['elements'] === true || include.includes('elements'),
    displayId,
    captureMs: performance.now() - startedAt,
  });
  evidence['outcomeCode'] = 'desktop_screen_observed';
}

/** Waits until the screen has come to rest after an action: the same app is in front twice, and it is not this one. */
export async function settleForObservation(step: Step, maxMs: number, actionEndedAt: number): Promise<void> {
  const { settleMaxMs, settleMinMs, settlePollMs } = DESKTOP_OBSERVE_AFTER_LIMITS;
  const bound = Math.min(Math.max(0, maxMs), settleMaxMs);
  const elapsed = () => Math.max(0, performance.now() - actionEndedAt);
  const least = Math.min(bound, settleMinMs);
  const { input, isSelfApp } = step.platform;
  const reads = input.mode() === 'native' && input.supports('frontmost-app');
  let before = reads ? await frontmostOrNull(step) : null;
  if (elapsed() < least) await pause(step.clock, least - elapsed());
  if (!reads) return;
  for (let left = Math.ceil(Math.max(0, bound - least) / settlePollMs) + 1; left > 0; left--) {
    const now = await frontmostOrNull(step);
    if (now && before && sameFrontmost(now, before) && !isSelfApp(now)) return;
    if (elapsed() >= bound || step.isCutShort()) return;
    before = now;
    await pause(step.clock, Math.max(1, Math.min(settlePollMs, bound - elapsed())));
  }
}
