/** Core as the executor sees it: hands out the steps of a test, and takes their receipts. */
import type { TestContext } from 'node:test';
import { systemClock } from '../../../shared/clock.ts';
import { recordingLog } from '../../../shared/log.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { nativeImage } from '../../../stand-ins/electron/surfaces/nativeImage.ts';
import { sha256Hex } from '../../device-node/keys/coreDeviceSignatures.ts';
import { NativeArtifactError } from '../../device-node/keys/nativeArtifactError.ts';
import {
  createDesktopScreenshotFilter,
  createScreenshotMaskDeps,
  DESKTOP_SCREENSHOT_JPEG_QUALITY,
  registerDesktopScreenshotFilter,
} from '../../shared/pictures/desktopScreenshotMask.ts';
import { createPictureCodec } from '../../shared/pictures/pictureCodec.ts';
import { gateComputerInput } from '../companion/computerGate.ts';
import { createDesktopControlPlatform } from '../screen/desktopControlPlatform.ts';
import { registerDesktopImageCodec } from '../screen/desktopHitZoom.ts';
import { cachedSensitiveRegionReader, createNativeSensitiveRegionReader } from '../screen/sensitiveRegions.ts';
import { createBegunSteps } from '../steps/begunSteps.ts';
import { createDesktopControlExecutor, type DesktopControlExecutorOptions } from '../steps/desktopControlExecutor.ts';
import { openTestDesk, type TestDeskOptions, testShell } from './desk.ts';

export const refusal = (status: number, code: string) => new NativeArtifactError(code, code, { status });

export interface Receipt {
  kind: 'complete' | 'fail';
  evidence: JsonRecord;
  failureCode?: string;
  body: JsonRecord;
}

/** Short waits pass twenty times as fast. The companion is a real process, and keeps the time that it needs. */
const quickClock = {
  now: () => Date.now(),
  after: (ms: number, work: () => void) => systemClock.after(ms > 30_000 ? ms : ms / 20, work),
};

export interface ControlDeskOptions extends TestDeskOptions {
  executor?: Partial<DesktopControlExecutorOptions>;
  /** Answers in the place of Core, or lets it pass by answering undefined. */
  answer?: (path: string, body: JsonRecord) => unknown;
}

export async function openControlDesk(t: TestContext, options: ControlDeskOptions = {}) {
  const desk = await openTestDesk(t, options);
  const { computer, served, desktop } = desk;
  const shell = testShell(served);
  const state = { isPersonAsked: false, isWithdrawn: false, session: true, context: 1, inProgress: true };
  const gated = gateComputerInput(computer, {
    isPersonAsked: () => state.isPersonAsked,
    isWithdrawn: () => state.isWithdrawn,
  });
  const platform = createDesktopControlPlatform(gated, shell);
  const codec = createPictureCodec(nativeImage, DESKTOP_SCREENSHOT_JPEG_QUALITY);
  registerDesktopImageCodec(codec);
  const regions = createNativeSensitiveRegionReader({
    platform: 'darwin',
    available: () => computer.supports('ax-elements'),
    axTree: of => computer.axTree(of),
    listWindows: () => computer.listWindows(),
    fallback: async () => null,
  });
  const { screen } = shell;
  registerDesktopScreenshotFilter(
    createDesktopScreenshotFilter(
      createScreenshotMaskDeps({ nativeImage, screen }, cachedSensitiveRegionReader(regions)),
    ),
  );

  const waiting: JsonRecord[] = [];
  const receipts: Receipt[] = [];
  const pictures = new Map<string, { purpose: string; bytes: Buffer }>();
  const asked: { path: string; body: JsonRecord }[] = [];
  const log = recordingLog();
  let last = 0;

  async function request(_: string, path: string, body?: unknown): Promise<unknown> {
    const given = (body ?? {}) as JsonRecord;
    asked.push({ path, body: given });
    const answer = await options.answer?.(path, given);
    if (answer !== undefined) return answer;
    const action = path.split('/').at(-1);
    if (action === 'claim') {
      const work = given['pausedByUser'] ? undefined : waiting.shift();
      return { ...(work && { work }), desktopRunInProgress: state.inProgress, desktopRunId: 'run-1' };
    }
    if (action === 'attachments') {
      const bytes = Buffer.from(String(given['contentBase64']), 'base64');
      if (sha256Hex(bytes) !== given['contentDigest']) throw refusal(400, 'digest');
      const attachmentId = `attachment-${++last}`;
      pictures.set(attachmentId, { purpose: String(given['purpose']), bytes });
      return { attachment: { attachmentId } };
    }
    if (action === 'complete' || action === 'fail') {
      const evidence = (given['evidence'] ?? {}) as JsonRecord;
      const failureCode = given['failureCode'] === undefined ? {} : { failureCode: String(given['failureCode']) };
      receipts.push({ kind: action, evidence: structuredClone(evidence), ...failureCode, body: given });
    }
    return {};
  }

  const executor = createDesktopControlExecutor({
    request,
    platform,
    log,
    clock: quickClock,
    presenter: null,
    localEvidence: null,
    inAppBrowserAvailable: () => false,
    onUserPauseEnded() {},
    hasSession: () => state.session,
    currentContextBinding: () => ({ of: state.context }) as never,
    contextStillBound: binding => (binding as unknown as { of: number }).of === state.context,
    isWithdrawn: () => state.isWithdrawn,
    isPersonAsked: () => state.isPersonAsked,
    begunSteps: createBegunSteps(),
    reportsInterruptedByUser: () => true,
    onHostTaskEnded() {},
    ...options.executor,
  });

  const work = (params: JsonRecord): JsonRecord => {
    const taskId = `device_task_${String(++last).padStart(32, '0')}`;
    const proof = { taskId, generation: 1, fence: 1 };
    return { task: proof, lease: { ...proof, leaseId: 'lease-1', leaseToken: 'token-1' }, params };
  };
  const claim = () => executor.claim({ waitMs: 0, signal: new AbortController().signal });

  return {
    ...desk,
    desktop,
    executor,
    state,
    receipts,
    pictures,
    asked,
    log,
    waiting,
    work,
    claim,
    /** Does these steps, and answers their receipts. */
    async run(...steps: JsonRecord[]): Promise<Receipt[]> {
      const before = receipts.length;
      waiting.push(...steps.map(work));
      await claim();
      return receipts.slice(before);
    },
    decoded: (attachmentId: unknown) => codec.decode(pictures.get(String(attachmentId))!.bytes)!,
  };
}
