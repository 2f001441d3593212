/** Pictures of the screen for a step, with nothing of the overlay in them. */
import {
  applyDesktopScreenshotFilter,
  type DesktopCapture,
  prefetchDesktopScreenshotMask,
} from '../../shared/pictures/desktopScreenshotMask.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';
import type { ScreenshotPurpose } from '../screen/desktopControlLocalEvidence.ts';
import { DESKTOP_ATTACHMENT_MAX_BYTES } from '../screen/desktopPictures.ts';
import { requireScreenRecording } from './focusGuard.ts';
import type { Step } from './step.ts';
import type { StepStores } from './stepStores.ts';

/** Hides the overlay meanwhile where it can be hidden. The picture is taken once, whatever happens around it. */
export async function aroundCapture<T>({ presenter }: Step, capture: () => Promise<T>): Promise<T> {
  if (!presenter) return capture();
  let taken: Promise<T> | null = null;
  const once = () => (taken ??= capture());
  try {
    await presenter.aroundCapture(once);
  } catch {
    // The overlay has failed, or the capture: that decides below.
  }
  return once();
}

export async function capture(step: Step, displayId?: number, resolution?: 'full'): Promise<DesktopCapture> {
  requireScreenRecording(step);
  const hiddenThen = prefetchDesktopScreenshotMask();
  let taken: DesktopCapture;
  try {
    taken = await aroundCapture(step, () => step.platform.captureScreen(displayId, resolution && { resolution }));
  } catch (error) {
    if (error instanceof DesktopControlError) throw error;
    throw new DesktopControlError('desktop_screenshot_failed', 'The screen could not be captured.');
  }
  if (taken.bytes.byteLength === 0) {
    throw new DesktopControlError('desktop_screenshot_failed', 'The screen capture was empty.');
  }
  if (taken.bytes.byteLength > DESKTOP_ATTACHMENT_MAX_BYTES) {
    throw new DesktopControlError('desktop_screenshot_too_large', 'The screenshot exceeds 5 MiB.');
  }
  return { ...taken, hiddenThen };
}

/** Null when the window alone cannot be had. */
export async function captureWindow(
  step: Step,
  target: { bundleId: string | null; pid: number | null },
): Promise<DesktopCapture | null> {
  const hiddenThen = prefetchDesktopScreenshotMask();
  const taken = await aroundCapture(step, () => step.platform.captureWindow(target)).catch(() => null);
  const isFine = taken && taken.bytes.byteLength > 0 && taken.bytes.byteLength <= DESKTOP_ATTACHMENT_MAX_BYTES;
  return isFine ? { ...taken, hiddenThen } : null;
}

export interface Shot {
  purpose: ScreenshotPurpose;
  taken: DesktopCapture;
  grid: boolean;
  displayId: number | undefined;
  /** How long the capture took; 0 for one that is used again. */
  captureMs: number;
  /** Called once the picture is stored: with its attachment, or with null when it stays on this computer. */
  assign(attachmentId: string | null): void;
}

/** Masks a picture, and stores it while the step goes on. */
export async function shoot(step: Step, stores: StepStores, shot: Shot): Promise<void> {
  const { purpose, taken, grid, displayId, captureMs, assign } = shot;
  const startedAt = performance.now();
  const filtered = await applyDesktopScreenshotFilter(taken, { grid, ...(displayId !== undefined && { displayId }) });
  noteMask(step, filtered?.maskApplied === true);
  if (grid) step.evidence['gridApplied'] = filtered?.gridApplied === true;
  const { bytes, mimeType } = filtered ?? taken;
  stores.defer({
    purpose,
    mimeType,
    bytes,
    captureMs,
    maskApplied: filtered?.maskApplied === true,
    filterMs: performance.now() - startedAt,
    assign,
  });
}

/** One picture without a mask decides for the whole step. */
export function noteMask({ evidence }: Step, maskApplied: boolean): void {
  evidence['maskApplied'] = maskApplied && evidence['maskApplied'] !== false;
}
