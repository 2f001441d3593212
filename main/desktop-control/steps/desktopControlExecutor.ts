/**
 * Does the steps with which Core acts on this computer's desktop. Each was confirmed by the person before Core hands it
 * out. One runs at a time, and the person's own hand ends it before its next effect.
 */
import { type CoreUserCooldown, coreUserCooldown } from '../../../core-adapter/core-access/coreUserCooldown.ts';
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import {
  DESKTOP_CLAIM_INVALID_CODE,
  DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS,
  DEVICE_LEASE_SECONDS,
} from '../../../core-contracts/device-node/values.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { ControlWorker } from '../../device-node/deviceTaskClaims.ts';
import { NativeArtifactError } from '../../device-node/keys/nativeArtifactError.ts';
import { type DevicePollOutcome, SKIPPED } from '../../device-node/polling/devicePollOutcome.ts';
import { createReprobe } from '../../device-node/polling/reprobe.ts';
import { recordOf } from '../companion/answers.ts';
import { DESKTOP_CONTROL_V1_FEATURES } from '../screen/desktopControlLocalEvidence.ts';
import type { DesktopControlExtension } from '../step-kinds/controlExtension.ts';
import { builtInCapabilities } from './builtInSteps.ts';
import { bindControlWork, type ControlStepOptions, createControlSteps, type RunningStep } from './controlStep.ts';

export const DESKTOP_CONTROL_LONG_POLL_MARGIN_MS = 10_000;
export const DESKTOP_CONTROL_LONG_POLL_REPROBE_MS = 600_000;
export const DESKTOP_CONTROL_FEATURES_REPROBE_MS = 600_000;
const RUN_ID = /^[A-Za-z0-9_.:@-]{1,160}$/;

export interface DesktopControlExecutorOptions
  extends Omit<ControlStepOptions, 'extensions' | 'isPausedByUser' | 'memory'> {
  /** The in-app browser answers the Runner's actions. */
  inAppBrowserAvailable(): boolean;
  /** Core says that the run is over which the person interrupted. */
  onUserPauseEnded(cause: 'run_ended'): void;
  /** A pause that Core asked of all that runs in the background. */
  cooldown?: Pick<CoreUserCooldown, 'remainingMs'>;
}

export interface DesktopControlExecutor extends ControlWorker {
  registerDesktopControlExtension(extension: DesktopControlExtension): void;
  capabilities(): string[];
  /** The person has taken over: the step ends, and no further one is claimed until they hand back. */
  pauseForUser(): void;
  resumeForUser(): void;
  /** The person stopped this run: its step ends now, and not only when Core refuses the lease. */
  runStopped(runId: string): void;
  stepActive(): boolean;
  /** Ends the running step; resolves when it has ended. */
  stop(): Promise<void>;
}

export function createDesktopControlExecutor(options: DesktopControlExecutorOptions): DesktopControlExecutor {
  const { request, platform, clock, log, localEvidence, cooldown = coreUserCooldown } = options;
  const extensions = new Map<string, DesktopControlExtension>();
  const longPoll = createReprobe(clock, DESKTOP_CONTROL_LONG_POLL_REPROBE_MS);
  const featuresTaken = createReprobe(clock, DESKTOP_CONTROL_FEATURES_REPROBE_MS);
  const pauseReport = createReprobe(clock, DESKTOP_CONTROL_LONG_POLL_REPROBE_MS);
  let coreRun: { inProgress: boolean; runId: string | null } | null = null;
  let userPause: { since: number; runId: string | null } | null = null;
  let running: RunningStep | null = null;
  let waiting: AbortController | null = null;

  const steps = createControlSteps({
    ...options,
    extensions,
    memory: { lastActedApp: null },
    isPausedByUser: () => userPause !== null,
  });

  const capabilities = () => [
    ...builtInCapabilities(platform.platform),
    ...[...extensions.values()]
      .filter(extension => extension.available(platform.platform as NodeJS.Platform))
      .map(({ capability }) => capability),
  ];

  function features(): string[] {
    if (!featuresTaken.allowed()) return [];
    const holds = (available: () => boolean) => {
      try {
        return available();
      } catch {
        return false;
      }
    };
    const declarable = [
      localEvidence !== null && holds(() => localEvidence.available()),
      holds(options.inAppBrowserAvailable),
    ];
    return DESKTOP_CONTROL_V1_FEATURES.filter((_, at) => declarable[at]);
  }

  function noteCoreRun(answer: unknown): void {
    const { desktopRunInProgress: inProgress, desktopRunId } = recordOf(answer);
    if (typeof inProgress !== 'boolean') {
      coreRun = null;
      return;
    }
    const runId = inProgress && typeof desktopRunId === 'string' && RUN_ID.test(desktopRunId) ? desktopRunId : null;
    const before = coreRun?.inProgress ?? false;
    coreRun = { inProgress, runId };
    if (inProgress === before) return;
    log.info(
      inProgress
        ? `Desktop control: a desktop run is in progress on this node${runId ? ` (${runId})` : ''}; claiming continues while the window is hidden.`
        : 'Desktop control: no desktop run in progress on this node.',
    );
  }

  const path = signedDeviceRoutes.controlClaim.path();
  const isFieldRefused = (error: unknown) =>
    error instanceof NativeArtifactError && error.status === 400 && error.code === DESKTOP_CLAIM_INVALID_CODE;

  /** An older Core refuses the fields that it does not know: they are left out one after the other, to find which. */
  async function claimWork(waitMs: number, signal: AbortSignal): Promise<unknown> {
    const base = { capabilities: capabilities(), leaseSeconds: DEVICE_LEASE_SECONDS };
    const wait = longPoll.allowed() ? Math.min(Math.max(0, waitMs), DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS) : 0;
    const offered = features();
    const ask = (withWait: boolean, withFeatures: boolean) => {
      const body = { ...base, ...(withWait && { waitMs: wait }), ...(withFeatures && { features: offered }) };
      return request('POST', path, body, withWait ? wait + DESKTOP_CONTROL_LONG_POLL_MARGIN_MS : undefined, signal);
    };
    const [waits, offers] = [wait > 0, offered.length > 0];
    const tries = [
      { withWait: waits, withFeatures: offers },
      ...(offers ? [{ withWait: waits, withFeatures: false }] : []),
      ...(waits && offers ? [{ withWait: false, withFeatures: true }] : []),
      ...(waits ? [{ withWait: false, withFeatures: false }] : []),
    ];
    for (const [at, { withWait, withFeatures }] of tries.entries()) {
      try {
        const answer = await ask(withWait, withFeatures);
        if (waits && !withWait) longPoll.refuse();
        if (offers && !withFeatures) featuresTaken.refuse();
        return answer;
      } catch (error) {
        if (!isFieldRefused(error) || at === tries.length - 1) throw error;
      }
    }
    return null;
  }

  /** Tells Core that the person is at work. It never brings a step. */
  async function reportUserPause(pause: NonNullable<typeof userPause>, signal: AbortSignal): Promise<void> {
    if (!pauseReport.allowed()) return;
    const since = new Date(pause.since).toISOString();
    const pausedByUser = { since, ...(pause.runId && { runId: pause.runId }) };
    let answer: unknown;
    try {
      const body = { capabilities: capabilities(), leaseSeconds: DEVICE_LEASE_SECONDS, pausedByUser };
      answer = await request('POST', path, body, undefined, signal);
      pauseReport.accept();
    } catch (error) {
      if (error instanceof NativeArtifactError && error.status === 429) throw error;
      if (isFieldRefused(error)) {
        pauseReport.refuse();
        log.info(
          'Desktop control: Core does not take the take-over pause report yet; the pause stays local (bounded idle / "交还给 Vesk").',
        );
      }
      return;
    }
    if (isRecord(recordOf(answer)['work'])) {
      log.warn('Desktop control: Core answered a pause report with a step; it is not run (its lease expires).');
    }
    noteCoreRun(answer);
    const isOver = coreRun && (!coreRun.inProgress || (pause.runId && coreRun.runId && coreRun.runId !== pause.runId));
    if (userPause !== pause || !isOver) return;
    log.info(`Desktop control: the paused run ended${pause.runId ? ` (${pause.runId})` : ''}; claiming resumes.`);
    userPause = null;
    try {
      options.onUserPauseEnded('run_ended');
    } catch {
      // What only shows the pause must not keep claims from going on.
    }
  }

  async function doStep(work: JsonRecord): Promise<boolean> {
    const binding = bindControlWork(work);
    if (!binding) {
      log.warn('Desktop control: Core handed out a step that does not hold together; it is not run.');
      return false;
    }
    running = steps.run(binding);
    await running.ended;
    running = null;
    return true;
  }

  return {
    /** Steps of one run follow each other closely, so each is followed by another claim at once. */
    async claim({ waitMs, signal }): Promise<DevicePollOutcome> {
      while (!signal.aborted) {
        const startedAt = clock.now();
        waiting = new AbortController();
        const either = AbortSignal.any([signal, waiting.signal]);
        if (userPause) {
          await reportUserPause(userPause, either);
          return SKIPPED;
        }
        let answer: unknown;
        try {
          answer = await claimWork(waitMs, either);
        } catch (error) {
          // The person took over while Core had nothing to do: it hears of that at once.
          if (waiting.signal.aborted && !signal.aborted) continue;
          throw error;
        }
        noteCoreRun(answer);
        const work = own(recordOf(answer), 'work');
        if (!isRecord(work)) {
          const longPolled = longPoll.allowed() && clock.now() - startedAt >= waitMs / 2;
          return { kind: 'ok', idle: true, longPolled, hintMs: null };
        }
        if (!(await doStep(work)) || cooldown.remainingMs() > 0) break;
      }
      return SKIPPED;
    },
    desktopRunInProgress: () => coreRun?.inProgress ?? false,
    capabilities,
    registerDesktopControlExtension: extension => void extensions.set(extension.capability, extension),
    runStopped(runId) {
      if (coreRun?.runId === runId) running?.abort('revoked');
    },
    stepActive: () => running !== null,
    pauseForUser() {
      userPause ??= { since: clock.now(), runId: coreRun?.inProgress ? coreRun.runId : null };
      running?.abort('user_takeover');
      waiting?.abort();
    },
    resumeForUser: () => void (userPause = null),
    async stop() {
      running?.abort('closed');
      waiting?.abort();
      await running?.ended;
    },
  };
}
