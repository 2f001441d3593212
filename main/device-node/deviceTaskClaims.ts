/** Asks Core what this device has to do, and sees to it. */

import { coreUserCooldown } from '../../core-adapter/core-access/coreUserCooldown.ts';
import { signedDeviceRoutes } from '../../core-contracts/device-node/routes.ts';
import {
  DESKTOP_CLAIM_INVALID_CODE,
  DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS,
  DEVICE_LEASE_SECONDS,
} from '../../core-contracts/device-node/values.ts';
import { systemClock } from '../../shared/clock.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import type { CoreAnswer, CoreRequest } from './coreRequest.ts';
import type { DeviceNodeOptions, DeviceNodeState } from './deviceNode.ts';
import type { DeviceRecord } from './deviceRegistration.ts';
import { type Claimant, createDeviceTaskRun, type DeviceTaskHandler } from './deviceTaskRun.ts';
import { NativeArtifactError } from './keys/nativeArtifactError.ts';
import { bindLease } from './leasedTask.ts';
import { type DevicePollOutcome, failedPollOutcome, SKIPPED } from './polling/devicePollOutcome.ts';
import { coreIdleHintMs } from './polling/idlePollPolicy.ts';
import { createReprobe } from './polling/reprobe.ts';

/** A long poll has this much longer than Core's wait. */
export const DESKTOP_CLAIM_LONG_POLL_MARGIN_MS = 10_000;
export const DESKTOP_CLAIM_LONG_POLL_REPROBE_MS = 600_000;
/** Each keeps its lease with a request every few seconds, also while it waits for a person. */
export const DEVICE_TASKS_AT_ONCE = 16;

/** Claims work of one kind for this device. Lanes wait at Core side by side, so that none holds up another. */
export interface ClaimLane {
  /** May throw what the request to Core threw. */
  claim(of: { waitMs: number; signal: AbortSignal }): Promise<DevicePollOutcome>;
}

/** Does the steps with which Core acts on this computer's screen. */
export interface ControlWorker extends ClaimLane {
  /** By Core's latest answer to a claim; false when it does not say. */
  desktopRunInProgress(): boolean;
}

/** The commands that a person has confirmed on this computer. */
export interface ConfirmedCommands {
  /** Gives up those that were never settled. */
  expireStaleFollows(): void;
  /** Asks Core how they fare. Throws only its 429. */
  followCommands(): Promise<void>;
  /** One of them still waits for this device to claim its task. */
  hasPendingCommands(): boolean;
}

export function createDeviceTaskClaims(
  node: DeviceNodeOptions,
  state: DeviceNodeState,
  of: { request: CoreRequest; heartbeat(device: DeviceRecord): Promise<void> },
) {
  const { clock = systemClock, cooldown = coreUserCooldown, log } = node;
  const { request, heartbeat } = of;
  const { executeHandler } = createDeviceTaskRun(node, request);
  const handlers = new Map<string, DeviceTaskHandler>();
  const running = new Set<Promise<void>>();
  const longPoll = createReprobe(clock, DESKTOP_CLAIM_LONG_POLL_REPROBE_MS);
  const lanes: ClaimLane[] = [];
  let controlWorker: ControlWorker | null = null;
  let commands: ConfirmedCommands | null = null;
  let claimIdleHintMs: number | null = null;

  const claimCapabilities = () =>
    [...handlers.values()].filter(handler => handler.available()).map(handler => handler.capability);

  /** How long Core may be asked to hold a claim; 0 for not at all. */
  function longPollWaitMs(requested: number): number {
    if (!Number.isSafeInteger(requested) || !longPoll.allowed()) return 0;
    return Math.min(Math.max(requested, 0), DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS);
  }

  async function claimDeviceWork(waitMs: number, signal?: AbortSignal): Promise<JsonRecord | null> {
    const path = signedDeviceRoutes.claim.path();
    const body = { capabilities: claimCapabilities(), leaseSeconds: DEVICE_LEASE_SECONDS };
    if (waitMs > 0) {
      const timeoutMs = waitMs + DESKTOP_CLAIM_LONG_POLL_MARGIN_MS;
      try {
        const answer = await request('POST', path, { body: { ...body, waitMs }, signed: true, timeoutMs, signal });
        longPoll.accept();
        return noteClaimHint(answer);
      } catch (error) {
        if (!(error instanceof NativeArtifactError)) throw error;
        if (error.code === 'core_request_aborted') return null;
        if (error.status !== 400 || error.code !== DESKTOP_CLAIM_INVALID_CODE) throw error;
        longPoll.refuse();
        log.info('Core does not long-poll device claims yet; short polling.');
      }
    }
    return noteClaimHint(await request('POST', path, { body, signed: true, signal }));
  }

  function noteClaimHint({ data, response }: CoreAnswer): JsonRecord | null {
    const work = isRecord(data) ? own(data, 'work') : null;
    if (isRecord(work)) {
      claimIdleHintMs = null;
      return work;
    }
    claimIdleHintMs = coreIdleHintMs(data, response.headers.get('retry-after'));
    return null;
  }

  /** One pass of the device's work. Only a waiting claim ends with the signal: a task goes on behind a hidden window. */
  async function poll(
    device: DeviceRecord,
    { waitMs = 0, signal }: { waitMs?: number; signal?: AbortSignal } = {},
  ): Promise<DevicePollOutcome> {
    // Core may ask for a pause with any answer, the one to a registration before this included.
    const mayAsk = () => !signal?.aborted && cooldown.remainingMs() === 0;
    state.inFlight = true;
    try {
      commands?.expireStaleFollows();
      if (mayAsk()) await heartbeat(device);
      if (mayAsk()) await commands?.followCommands();
      if (!mayAsk() || running.size >= DEVICE_TASKS_AT_ONCE) return SKIPPED;
      return await claimOnce(longPollWaitMs(waitMs), signal);
    } catch (error) {
      return failedPollOutcome(error);
    } finally {
      state.inFlight = false;
    }
  }

  async function claimOnce(waitMs: number, signal?: AbortSignal): Promise<DevicePollOutcome> {
    const claimant: Claimant = { userToken: node.getUserToken(), context: node.currentContextBinding() };
    const deviceToken = node.getDeviceToken();
    const startedAt = clock.now();
    const work = await claimDeviceWork(waitMs, signal);
    if (!work && signal?.aborted) return SKIPPED;
    if (node.getDeviceToken() === deviceToken) state.lastPollOkAt = clock.now();
    const longPolled = waitMs > 0 && longPoll.allowed() && clock.now() - startedAt >= waitMs / 2;
    return { kind: 'ok', idle: !work || !begin(work, claimant), longPolled, hintMs: claimIdleHintMs };
  }

  /** Starts claimed work, which may take long and is not waited for. */
  function begin(work: JsonRecord, claimant: Claimant): boolean {
    const bound = bindLease(work);
    if (!bound) {
      log.warn('Core device work binding is invalid; ignoring it.');
      return false;
    }
    const { task, lease } = bound;
    const args = own(work, 'arguments');
    const capability = String(own(task, 'capability'));
    const handler = handlers.get(capability) ?? servedByNobody(capability);
    const run = executeHandler(handler, task, lease, isRecord(args) ? args : {}, claimant);
    running.add(run);
    void run.finally(() => running.delete(run));
    return true;
  }

  return {
    poll,
    attachTaskHandler: (handler: DeviceTaskHandler): void => void handlers.set(handler.capability, handler),
    /** Claims beside the device's tasks. Lanes are attached before the polling starts. */
    attachClaimLane: (lane: ClaimLane): void => void lanes.push(lane),
    attachControlWorker(worker: ControlWorker): void {
      controlWorker = worker;
      lanes.push(worker);
    },
    attachConfirmedCommands(confirmed: ConfirmedCommands): void {
      commands = confirmed;
    },
    furtherLanes: (): readonly ClaimLane[] => lanes,
    hasPendingCommands: () => commands?.hasPendingCommands() ?? false,
    desktopRunInProgress: () => controlWorker?.desktopRunInProgress() ?? false,
    keepsClaimingWhileHidden: () => controlWorker?.desktopRunInProgress() ?? false,
  };
}

const servedByNobody = (capability: string): DeviceTaskHandler => ({
  capability,
  available: () => false,
  async execute() {
    throw new NativeArtifactError('desktop_task_capability_unavailable', 'Nothing on this desktop does such tasks.');
  },
});
