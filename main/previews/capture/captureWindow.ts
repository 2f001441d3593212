/**
 * Looks at pages on ports of this computer in a window that nobody sees: one at a time, since for as long as it is open
 * it reaches its own port and nothing else.
 */
import type {
  HostPreviewProbeRequestV1,
  HostPreviewProbeResultV1,
  HostPreviewViewportV1,
} from '../../../core-contracts/runner/hostCapture.ts';
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import type { OutcomeListener } from '../../shared/platform/partition.ts';
import type { UntrustedPartition } from '../../shared/views/hardenedPartition.ts';
import type { PageRules } from '../../shared/views/watchedPage.ts';
import type { HiddenPage } from './hiddenPage.ts';
import { hostLayoutProbeScript, readHostLayoutProbe } from './layoutProbe.ts';
import { capturePreviewContents, type DecodePng, HOST_PROBE_WORLD_ID, type PagePicture } from './pagePicture.ts';
import { fullPageHeight } from './pictureRules.ts';
import { isAllowedLocalPreviewRequest } from './runnerPreviewView.ts';

export const HOST_SCREENSHOT_PARTITION = 'vesk-host-screenshot-v1';
const OFFSCREEN_LOAD_LIMIT_MS = 15_000;
const SIZE = { width: 1280, height: 800 };
const FULL_PAGE_PAINT_MS = 250;
const DEVICE_EMULATION_SETTLE_MS = 300;
const HOST_PREVIEW_PROBE_TIMEOUT_MS = 3_000;
const MAX_FAILED = 20;

export interface CapturePartition {
  ready(): Promise<void>;
  wipe(closed?: Promise<unknown>): Promise<unknown>;
  watchOutcomes(listener: OutcomeListener): () => void;
}
export interface CaptureWindowOptions {
  openPartition(row: UntrustedPartition): CapturePartition;
  openPage(size: typeof SIZE, rules: PageRules): HiddenPage;
  decodePng: DecodePng;
  clock?: Clock;
}

export interface CaptureLayout {
  viewport?: HostPreviewViewportV1;
  settleMs?: number;
  fullPage?: boolean;
  probe?: HostPreviewProbeRequestV1;
}
export interface LaidOutPicture extends PagePicture {
  probe: HostPreviewProbeResultV1 | null;
  /** The paths of what its own server did not give. */
  failedRequests: string[];
}

export type CaptureWindow = ReturnType<typeof createCaptureWindow>;

export function createCaptureWindow(options: CaptureWindowOptions) {
  const { openPartition, openPage, decodePng, clock = systemClock } = options;
  let port: number | null = null;
  let partition: CapturePartition | null = null;
  let queue: Promise<unknown> = Promise.resolve();
  const asked = new Set<AbortController>();

  async function look(
    url: URL,
    layout: CaptureLayout,
    stop: AbortSignal,
  ): Promise<LaidOutPicture | 'unreachable' | null> {
    partition ??= openPartition({
      name: HOST_SCREENSHOT_PARTITION,
      admits: request => port !== null && isAllowedLocalPreviewRequest(request.url, port),
    });
    await partition.ready();
    if (stop.aborted) return null;
    const own = Number(url.port || 80);
    port = own;
    const failed = new Set<string>();
    const stopWatching = partition.watchOutcomes((request, outcome) => {
      const isFailure = 'error' in outcome || outcome.status >= 400;
      if (!isFailure || request.resourceType === 'mainFrame' || failed.size >= MAX_FAILED) return;
      if (URL.canParse(request.url) && isAllowedLocalPreviewRequest(request.url, own)) {
        failed.add(new URL(request.url).pathname.slice(0, 200));
      }
    });
    const { page, resize, emulate } = openPage(SIZE, {
      mayNavigate: address => isAllowedLocalPreviewRequest(address, own),
    });
    const close = () => page.close();
    stop.addEventListener('abort', close);
    try {
      const load = page.ask(() => page.load(url.href), {
        withinMs: OFFSCREEN_LOAD_LIMIT_MS,
        outlives: ['navigated', 'opened_window'],
      });
      const isLoaded = await load.then(
        () => true,
        () => false,
      );
      if (stop.aborted) return null;
      if (!isLoaded) return 'unreachable';
      const { viewport, settleMs = 0, fullPage, probe } = layout;
      if (viewport) {
        emulate(viewport);
        await pause(clock, DEVICE_EMULATION_SETTLE_MS);
      }
      const run = (code: string) =>
        page.ask(it => it.executeJavaScriptInIsolatedWorld(HOST_PROBE_WORLD_ID, [{ code }]), {
          withinMs: HOST_PREVIEW_PROBE_TIMEOUT_MS,
        });
      await pause(clock, settleMs);
      if (fullPage) {
        const { width, height } = viewport ?? SIZE;
        const told = Number(await run('document.documentElement.scrollHeight').catch(() => height));
        const whole = fullPageHeight(told, height, viewport?.deviceScaleFactor);
        if (viewport) emulate({ ...viewport, height: whole });
        else resize({ width, height: whole });
        await pause(clock, FULL_PAGE_PAINT_MS);
      }
      if (stop.aborted) return null;
      const picture = await capturePreviewContents(page, decodePng);
      if (!picture || stop.aborted) return null;
      const measured = probe && (await run(hostLayoutProbeScript(probe.selectors, probe.properties)).catch(() => null));
      return {
        ...picture,
        probe: probe ? readHostLayoutProbe(measured, probe, viewport ?? null) : null,
        failedRequests: [...failed],
      };
    } finally {
      stop.removeEventListener('abort', close);
      stopWatching();
      port = null;
      // What one preview stored must not reach the server that has the next port.
      void partition.wipe(page.close());
    }
  }

  return {
    /** Null when it was stopped, or gave no picture. */
    capture(url: URL, layout: CaptureLayout = {}): Promise<LaidOutPicture | 'unreachable' | null> {
      const stop = new AbortController();
      asked.add(stop);
      const taken = queue
        .then(() => (stop.signal.aborted ? null : look(url, layout, stop.signal)))
        .finally(() => asked.delete(stop));
      queue = taken.catch(() => {});
      return taken;
    },
    /** Answers how many were stopped, those included that still waited. */
    cancelPending(): number {
      const stopped = [...asked];
      asked.clear();
      for (const one of stopped) one.abort();
      return stopped.length;
    },
  };
}
