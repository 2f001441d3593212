/**
 * Carries one claimed step through to its receipt.
 * `homeAccess`, and what the digest of a failure is made of, are assumed.
 */
import type { ProductContext } from '../../../core-adapter/core-access/productContext.ts';
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { deviceTaskFailureMaterial } from '../../../core-contracts/device-node/signedTexts.ts';
import { pause } from '../../../shared/clock.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { sha256Hex } from '../../device-node/keys/coreDeviceSignatures.ts';
import { NativeArtifactError } from '../../device-node/keys/nativeArtifactError.ts';
import { bindLease, type LeaseProof, runLeased } from '../../device-node/leasedTask.ts';
import { noteDesktopScreenshotInput } from '../../shared/pictures/desktopScreenshotMask.ts';
import { recordOf } from '../companion/answers.ts';
import { type InputAuthority, requireInputAllowed } from '../companion/computerGate.ts';
import { DesktopControlError, notGranted } from '../companion/desktopControlError.ts';
import { BUNDLE_ID_PATTERN } from '../screen/desktopAppResolver.ts';
import {
  type DesktopControlLocalEvidenceWorkV1,
  type EvidenceHost,
  readDesktopControlLocalEvidenceWork,
} from '../screen/desktopControlLocalEvidence.ts';
import type { DesktopControlExtension } from '../step-kinds/controlExtension.ts';
import type { BegunSteps } from './begunSteps.ts';
import { isBuiltIn, kindOfWork, runBuiltIn } from './builtInSteps.ts';
import { normalizeTargetApp, recentApp, rememberActedApp } from './focusGuard.ts';
import { readDesktopObserveAfter } from './observeAfter.ts';
import { createReceipts, type SignedRequest } from './receipts.ts';
import { type AbortReason, DesktopControlAborted, type Step, type StepWorld, tellPresenter } from './step.ts';
import { createStepStores } from './stepStores.ts';
import { displayIdOf } from './targets.ts';

export const DESKTOP_CONTROL_HEARTBEAT_MS = 20_000;
/** The companion types slowly, so a long text gets more. */
export const DESKTOP_CONTROL_EXECUTION_TIMEOUT_MS = 120_000;
const TYPING_MS_PER_UNIT = 100;
const FRONT_CHANGED = ['desktop_target_app_not_frontmost', 'desktop_frontmost_app_changed'];
const HAND_NOTICED_WITHIN_MS = 200;
/** For these Core expects no receipt from here. */
const NOT_OURS: ReadonlySet<AbortReason> = new Set(['revoked', 'session_lost', 'context_changed']);
const FAILURE_CODE = /^[A-Za-z0-9_.:@-]{1,160}$/;

export interface DesktopControlBinding {
  task: JsonRecord;
  lease: LeaseProof;
  params: JsonRecord;
  localEvidence: DesktopControlLocalEvidenceWorkV1 | null;
  homeAccess: 'read' | 'read_write' | null;
}

export function readDesktopHomeAccessWork(value: unknown): DesktopControlBinding['homeAccess'] {
  const { homeAccess } = recordOf(value);
  return homeAccess === 'read' || homeAccess === 'read_write' ? homeAccess : null;
}

/** Null for work that does not hold together. Its lease runs out at Core. */
export function bindControlWork(work: JsonRecord): DesktopControlBinding | null {
  const bound = bindLease(work);
  const params = own(work, 'params');
  if (!bound || !isRecord(params)) return null;
  return {
    ...bound,
    params,
    localEvidence: readDesktopControlLocalEvidenceWork(own(work, 'localEvidence')),
    homeAccess: readDesktopHomeAccessWork(own(work, 'filesystem')),
  };
}

export interface ControlStepOptions extends StepWorld, InputAuthority {
  request: SignedRequest;
  extensions: ReadonlyMap<string, DesktopControlExtension>;
  localEvidence: EvidenceHost | null;
  begunSteps: BegunSteps;
  /** Both tokens are there. */
  hasSession(): boolean;
  currentContextBinding(): ProductContext | null;
  contextStillBound(binding: ProductContext | null): boolean;
  isPausedByUser(): boolean;
  reportsInterruptedByUser(): boolean;
  /** The Runner ends what it still does for this step. */
  onHostTaskEnded(commandId: string, reason: 'failed' | 'stopped'): void;
  heartbeatMs?: number;
}

export interface RunningStep {
  /** Takes effect before the next effect of the step. */
  abort(reason: AbortReason): void;
  ended: Promise<void>;
}

export function createControlSteps(options: ControlStepOptions) {
  const { request, extensions, clock, log, platform, memory, begunSteps } = options;
  const receipts = createReceipts({ request, log });

  function run({ task, lease, params, localEvidence, homeAccess }: DesktopControlBinding): RunningStep {
    const capability = String(params['action'] ?? own(task, 'capability') ?? '');
    const context = options.currentContextBinding();
    const startedAt = performance.now();
    const evidence: JsonRecord = {};
    const commandId = String(own(task, 'commandId') ?? lease.taskId);
    let aborted: AbortReason | null = null;
    let hasBegun = false;
    let actedAt: number | null = null;

    const overtaken = (): AbortReason | null => {
      if (aborted !== null && !NOT_OURS.has(aborted)) return aborted;
      return options.isPausedByUser() ? 'user_takeover' : null;
    };
    /** What has happened has happened: the person's hand and the clock come too late for it. */
    function stillOurs() {
      if (aborted === 'revoked') throw new DesktopControlAborted(aborted);
      if (!options.hasSession()) throw new DesktopControlAborted('session_lost');
      if (!options.contextStillBound(context)) throw new DesktopControlAborted('context_changed');
    }
    function checkpoint() {
      stillOurs();
      const reason = actedAt === null ? overtaken() : null;
      if (reason) throw new DesktopControlAborted(reason);
      if (options.isWithdrawn()) throw notGranted();
    }

    function noteBegun() {
      if (!hasBegun) begunSteps.begin(lease.taskId);
      hasBegun = true;
    }
    function begin() {
      requireInputAllowed(options);
      noteBegun();
    }

    const step: Step = {
      platform,
      presenter: options.presenter,
      clock,
      log,
      memory,
      ...(options.targetActivationTimeoutMs !== undefined && {
        targetActivationTimeoutMs: options.targetActivationTimeoutMs,
      }),
      ...(options.frontmostPollMs !== undefined && { frontmostPollMs: options.frontmostPollMs }),
      capability,
      params,
      evidence,
      checkpoint,
      begin,
      isPersonAsked: options.isPersonAsked,
      isWithdrawn: options.isWithdrawn,
      acted: () => void (actedAt = performance.now()),
      isCutShort: () => actedAt !== null && overtaken() !== null,
    };
    const attach = (purpose: string, mimeType: string, bytes: Uint8Array) =>
      receipts.upload(lease, purpose, mimeType, bytes);
    const stores = createStepStores({
      upload: attach,
      local: options.localEvidence && localEvidence ? { host: options.localEvidence, work: localEvidence } : null,
      evidence,
      log,
    });

    async function execute(): Promise<JsonRecord> {
      const observeAfter = readDesktopObserveAfter(capability, params);
      checkpoint();
      const extension = extensions.get(capability);
      if (extension) {
        (extension.pressesNothing ? noteBegun : begin)();
        const hold = { checkpoint, commandId, homeAccess, attach };
        Object.assign(evidence, await extension.execute({ ...params, action: capability }, evidence, hold));
        actedAt ??= performance.now();
      } else if (isBuiltIn(capability)) {
        await runBuiltIn({ step, stores, observeAfter, attach });
      } else {
        throw new DesktopControlError('desktop_step_unsupported', 'This desktop does not know such steps.');
      }
      await stores.flush({ mayLose: actedAt !== null });
      return evidence;
    }

    /** What failed may only show that the step was stopped: its own code says more. */
    async function causeOf(error: unknown): Promise<unknown> {
      try {
        // Its requests fail too once another account is signed in.
        stillOurs();
      } catch (gone) {
        return gone;
      }
      // A click of the person brings another app to the front a moment before their hand is noticed.
      if (error instanceof DesktopControlError && FRONT_CHANGED.includes(error.code)) {
        await pause(clock, HAND_NOTICED_WITHIN_MS);
      } else if (error instanceof DesktopControlError || error instanceof DesktopControlAborted) return error;
      const reason = actedAt === null ? overtaken() : null;
      return reason ? new DesktopControlAborted(reason) : error;
    }

    async function executeOnce(): Promise<JsonRecord> {
      const before = begunSteps.of(lease.taskId);
      if (!before) {
        try {
          const told = await execute();
          if (hasBegun) begunSteps.end(lease.taskId, { told });
          return told;
        } catch (thrown) {
          const error = await causeOf(thrown);
          // What it has seen is stored by the time that Core hears of the failure.
          if (!(error instanceof DesktopControlAborted)) await stores.flush({ mayLose: true }).catch(() => {});
          // Stopped while it only looked: what it was for has happened.
          const isFinished = actedAt !== null && error instanceof DesktopControlAborted;
          if (hasBegun) begunSteps.end(lease.taskId, isFinished ? { told: evidence } : { code: failureOf(error).code });
          throw error;
        }
      }
      log.info(`Desktop control step ${capability} came again; it is not done twice.`);
      if ('told' in before) return before.told;
      throw new DesktopControlError(before.code, 'The step had begun when it was given out before.');
    }

    function failureOf(error: unknown): { code: string; candidates: DesktopControlError['candidates'] } {
      if (error instanceof DesktopControlAborted) {
        const taken = options.reportsInterruptedByUser() ? 'interrupted_by_user' : 'desktop_user_takeover';
        return { code: error.reason === 'user_takeover' ? taken : `desktop_step_${error.reason}`, candidates: [] };
      }
      const code = error instanceof Error && 'code' in error ? String(error.code) : '';
      const candidates = error instanceof DesktopControlError ? error.candidates : [];
      if (FAILURE_CODE.test(code)) return { code, candidates };
      const isCompanionGone = platform.platform === 'darwin' && platform.input.mode() !== 'native';
      return { code: isCompanionGone ? 'desktop_executor_unavailable' : 'desktop_step_failed', candidates };
    }
    /** Core has given the step to nobody or somebody else, or another account is signed in. */
    const isOver = (error: unknown) => error instanceof DesktopControlAborted && NOT_OURS.has(error.reason);

    async function carryThrough(): Promise<void> {
      // Since the last step the person may have opened anything.
      noteDesktopScreenshotInput();
      tellPresenter(options, overlay => {
        const app = shownApp(options, capability, params);
        const displayIndex = displayIdOf(params) ?? displayIdOf(recordOf(params['target']));
        const shown = { capability: kindOfWork(capability, params), app };
        overlay.stepStarted({ ...shown, ...(displayIndex !== undefined && { displayIndex }) });
      });
      const typed = typeof params['text'] === 'string' ? params['text'].length * TYPING_MS_PER_UNIT : 0;
      const boundMs = extensions.get(capability)?.executionTimeoutMs() ?? DESKTOP_CONTROL_EXECUTION_TIMEOUT_MS + typed;
      const stopTimer = clock.after(boundMs, () => void (aborted ??= 'timed_out'));
      let isDone = false;
      const end = await runLeased({
        async execute() {
          const told = await executeOnce();
          isDone = true;
          stopTimer();
          return told;
        },
        checkpoint: stillOurs,
        async beat() {
          stillOurs();
          await request('POST', signedDeviceRoutes.controlHeartbeat.path({ taskId: lease.taskId }), lease);
        },
        onBeatRefused(error) {
          const status = error instanceof NativeArtifactError ? error.status : 0;
          if (status >= 400 && status < 500 && status !== 429) aborted = 'revoked';
          else log.warn(`Desktop control heartbeat failed: ${messageOf(error)}`);
        },
        complete: told => receipts.completeWithEvidence(lease, told),
        async fail(error) {
          // A step that is done is never told as failed, or it would be done again.
          if (isDone || isOver(error)) return;
          const { code: failureCode, candidates } = failureOf(error);
          const argumentsDigest = String(own(task, 'argumentsDigest') ?? '');
          const evidenceDigest = sha256Hex(
            deviceTaskFailureMaterial({ taskId: lease.taskId, argumentsDigest, failureCode }),
          );
          await receipts.failWithCandidates(lease, { failureCode, evidenceDigest }, candidates);
        },
        beatMs: options.heartbeatMs ?? DESKTOP_CONTROL_HEARTBEAT_MS,
        clock,
      });
      stopTimer();
      const isTold = end.kind === 'failed' && !('unreported' in end) && !isDone && !isOver(end.error);
      if (end.kind === 'completed' || isTold) begunSteps.confirmed(lease.taskId);
      // A look at an app is no work in it.
      if (actedAt !== null) rememberActedApp(step);
      settle(end.kind === 'completed' ? null : end.error, isDone);
    }

    function settle(error: unknown, isDone: boolean) {
      const isStopped = error instanceof DesktopControlAborted;
      const isRevoked = isStopped && error.reason === 'revoked';
      if (!isDone) {
        options.onHostTaskEnded(commandId, isStopped ? 'stopped' : 'failed');
        log.info(`Desktop control step ${capability} was not done: ${failureOf(error).code}`);
      } else if (error)
        log.warn(`Desktop control step ${capability} is done, but Core has not confirmed it: ${messageOf(error)}`);
      const outcome = isDone ? 'done' : isRevoked ? 'revoked' : isStopped ? 'stopped' : 'failed';
      tellPresenter(options, overlay => overlay.stepEnded(outcome));
      stores.logTimings(capability, startedAt, actedAt);
    }

    return {
      abort: reason => void (aborted ??= reason),
      ended: carryThrough().catch(error => log.warn(`Desktop control step ${capability} ended oddly.`, error)),
    };
  }

  return { run };
}

/** By the name that the step gives it, else the app that the last one acted on. */
function shownApp(world: StepWorld, capability: string, params: JsonRecord): string | null {
  if (capability === 'desktop.open_app') {
    return typeof params['appName'] === 'string' ? params['appName'].trim() || null : null;
  }
  const named = normalizeTargetApp(params['targetApp'])?.names.find(name => !BUNDLE_ID_PATTERN.test(name));
  return named ?? recentApp(world)?.name ?? null;
}
