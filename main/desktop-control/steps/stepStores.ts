/** Stores what a step has seen, while it goes on. */
import type { Log } from '../../../shared/log.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import {
  type DesktopControlLocalEvidenceWorkV1,
  type DesktopControlLocalScreenshotV1,
  type EvidenceHost,
  keepDesktopControlScreenshot,
  type ScreenshotPurpose,
} from '../screen/desktopControlLocalEvidence.ts';
import { DesktopControlAborted } from './step.ts';

export interface StoredPicture {
  purpose: ScreenshotPurpose;
  mimeType: string;
  bytes: Uint8Array;
  maskApplied: boolean;
  captureMs: number;
  filterMs: number;
  assign(attachmentId: string | null): void;
}

export interface StepStoresOptions {
  /** Sends it to Core, and answers its attachment. */
  upload(purpose: string, mimeType: string, bytes: Uint8Array): Promise<string>;
  /** Set when Core wants the pictures to stay on this computer. */
  local: { host: EvidenceHost; work: DesktopControlLocalEvidenceWorkV1 } | null;
  evidence: JsonRecord;
  log: Pick<Log, 'info' | 'warn'>;
}

export type StepStores = ReturnType<typeof createStepStores>;

export function createStepStores({ upload, local, evidence, log }: StepStoresOptions) {
  const running: Promise<{ error: unknown } | null>[] = [];
  const timings: { purpose: string; captureMs: number; filterMs: number; storeMs: number | null; local: boolean }[] =
    [];
  let readyAt = 0;

  async function keep(picture: Pick<StoredPicture, 'purpose' | 'mimeType' | 'bytes' | 'maskApplied'>) {
    const { purpose, mimeType, bytes } = picture;
    if (local) {
      const capturedAt = new Date().toISOString();
      const kept = await keepDesktopControlScreenshot(local.host, { work: local.work, ...picture, capturedAt });
      if (kept.ok) {
        const before = (evidence['localScreenshots'] ?? []) as DesktopControlLocalScreenshotV1[];
        evidence['localScreenshots'] = [...before.filter(one => one.purpose !== purpose), kept.screenshot];
        return null;
      }
      log.warn(`Desktop control ${purpose} not kept in the evidence folder (${kept.code}); uploading it instead.`);
    }
    return upload(purpose, mimeType, bytes);
  }

  /** A failure waits until somebody asks: nobody may be listening yet. */
  function run(store: () => Promise<unknown>): void {
    running.push(
      store().then(
        () => null,
        (error: unknown) => ({ error }),
      ),
    );
  }

  return {
    keep,
    defer({ assign, captureMs, filterMs, ...picture }: StoredPicture): void {
      const timing = { purpose: picture.purpose, captureMs, filterMs, storeMs: null as number | null, local: false };
      timings.push(timing);
      const startedAt = performance.now();
      run(async () => {
        const attachmentId = await keep(picture);
        Object.assign(timing, { storeMs: performance.now() - startedAt, local: attachmentId === null });
        assign(attachmentId);
      });
    },
    /** Anything else for Core. */
    deferUpload(purpose: string, mimeType: string, bytes: Uint8Array, assign: (attachmentId: string) => void): void {
      run(async () => assign(await upload(purpose, mimeType, bytes)));
    },
    /**
     * Waits for all that was begun. What is lost after an input only leaves its place empty: the input has happened, and
     * must not be told as failed for the want of a picture.
     */
    async flush({ mayLose }: { mayLose: boolean }): Promise<void> {
      const failures = (await Promise.all(running.splice(0))).filter(result => result !== null);
      readyAt = performance.now();
      for (const { error } of failures) {
        if (!mayLose || error instanceof DesktopControlAborted) throw error;
        log.warn(`Desktop control: a picture of a finished step was lost (${messageOf(error)}).`);
      }
    },
    /** One line, without content. */
    logTimings(capability: string, startedAt: number, actionEndedAt: number | null): void {
      if (timings.length === 0) return;
      const entries = timings.map(({ purpose, captureMs, filterMs, storeMs, local: isLocal }) => {
        const name = purpose.replace(/_?screenshot_?/, '');
        const stored = `${isLocal ? 'kept' : 'uploaded'} ${storeMs === null ? '-' : Math.round(storeMs)}`;
        return `${name} capture ${Math.round(captureMs)} / mask ${Math.round(filterMs)} / ${stored}`;
      });
      const isReady = actionEndedAt !== null && readyAt >= actionEndedAt;
      const ready = isReady ? `; observation ready ${Math.round(readyAt - actionEndedAt)} ms after the action` : '';
      const whole = `step ${Math.round(performance.now() - startedAt)} ms`;
      log.info(`Desktop control timing (${capability}): ${entries.join('; ')}${ready}; ${whole}.`);
    },
  };
}
