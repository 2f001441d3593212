/** Carries a piece of work that Core has leased to this device through to its receipt. */
import { coreReconnectDelayMs } from '../../core-adapter/core-access/coreReconnect.ts';
import { CORE_COOLDOWN_DEFAULT_MS } from '../../core-adapter/core-access/coreUserCooldown.ts';
import { signedDeviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { DEVICE_LEASE_STALE_CODE, DEVICE_TASK_HEARTBEAT_MS } from '../../core-contracts/device-node/values.ts';
import { type Clock, every, pause, systemClock } from '../../shared/clock.ts';
import { deadlineIn, timeLeft } from '../../shared/deadline.ts';
import { isRecord, type JsonRecord, own, type Read, record, where } from '../../shared/reading/read.ts';
import { int, text } from '../../shared/reading/values.ts';
import { NativeArtifactError } from './keys/nativeArtifactError.ts';
import { isCoreUnavailable } from './polling/devicePollOutcome.ts';

// It stands in the paths of the task's receipts.
const taskId = where(text(), taskId => signedDeviceRoutes.task.pathOrNull({ taskId }) !== null);
const readLease = record({ taskId, leaseId: text(), leaseToken: text(), generation: int(), fence: int() });
/** Proves to Core that a request comes from who holds the task now. */
export type LeaseProof = Read<typeof readLease>;

/** The task and lease of claimed work; null when they do not belong together. */
export function bindLease(work: JsonRecord): { task: JsonRecord; lease: LeaseProof } | null {
  const task = own(work, 'task');
  const lease = readLease(own(work, 'lease'));
  if (!isRecord(task) || !lease || own(task, 'taskId') !== lease.taskId) return null;
  // Not every kind of task repeats these.
  const agrees = (key: 'generation' | 'fence') => {
    const told = own(task, key);
    return told === undefined || told === lease[key];
  };
  return agrees('generation') && agrees('fence') ? { task, lease } : null;
}

/** How long a receipt is repeated that Core does not answer. */
const RECEIPT_REPEAT_MS = 120_000;

export interface LeasedTask<Evidence> {
  execute(): Promise<Evidence>;
  /** Throws when the work may not go on. It is asked once more before Core is told that the work is done. */
  checkpoint(): void;
  /** Keeps the lease. */
  beat(): Promise<unknown>;
  /** The work goes on, unless this makes its next checkpoint throw. */
  onBeatRefused(error: unknown): void;
  complete(evidence: Evidence): Promise<unknown>;
  fail(error: unknown): Promise<unknown>;
  beatMs?: number;
  clock?: Clock;
}

export type LeasedEnd =
  | { kind: 'completed' }
  /** `unreported` is why Core did not take the receipt of it. */
  | { kind: 'failed'; error: unknown; unreported?: unknown }
  /** The work is done, but Core has not said that it knows. */
  | { kind: 'unconfirmed'; error: unknown };

/**
 * Never rejects. Work that is done is told as failed only when Core clearly refuses to count it: a receipt that may have
 * arrived, or that comes too late, must not turn it into a failure.
 */
export async function runLeased<Evidence>(leased: LeasedTask<Evidence>): Promise<LeasedEnd> {
  const { clock = systemClock, beatMs = DEVICE_TASK_HEARTBEAT_MS } = leased;
  const stopBeats = every(clock, beatMs, async () => {
    try {
      await leased.beat();
    } catch (error) {
      leased.onBeatRefused(error);
    }
  });

  async function failed(error: unknown): Promise<LeasedEnd> {
    const receipt = await deliver(clock, () => leased.fail(error));
    return receipt.taken ? { kind: 'failed', error } : { kind: 'failed', error, unreported: receipt.error };
  }

  try {
    let evidence: Evidence;
    try {
      evidence = await leased.execute();
      leased.checkpoint();
    } catch (error) {
      return await failed(error);
    }
    const receipt = await deliver(clock, () => leased.complete(evidence), leased.checkpoint);
    if (receipt.taken) return { kind: 'completed' };
    return receipt.refused ? await failed(receipt.error) : { kind: 'unconfirmed', error: receipt.error };
  } finally {
    stopBeats();
  }
}

type Delivery = { taken: true } | { taken: false; refused: boolean; error: unknown };

/** Sends a receipt, and the same one again while Core does not answer or has no time. */
async function deliver(clock: Clock, send: () => Promise<unknown>, checkpoint = () => {}): Promise<Delivery> {
  const startedAt = clock.now();
  const until = deadlineIn(clock, RECEIPT_REPEAT_MS);
  let mayHaveArrived = false;
  for (let attempt = 1; ; attempt++) {
    try {
      if (attempt > 1) checkpoint();
    } catch (error) {
      return { taken: false, refused: false, error };
    }
    try {
      await send();
      return { taken: true };
    } catch (error) {
      const wait = waitToRepeat(error, attempt, clock.now() - startedAt);
      if (wait === null) return { taken: false, refused: !mayHaveArrived && isVerdict(error), error };
      if (wait >= timeLeft(clock, until)) return { taken: false, refused: false, error };
      mayHaveArrived ||= isCoreUnavailable(error);
      await pause(clock, wait);
    }
  }
}

/** Null when Core has given its answer. */
function waitToRepeat(error: unknown, attempt: number, outageMs: number): number | null {
  if (!(error instanceof NativeArtifactError)) return null;
  const busy = error.status === 429;
  if (!busy && !isCoreUnavailable(error)) return null;
  const asked = error.retryAfterMs ?? (busy ? CORE_COOLDOWN_DEFAULT_MS : 0);
  return Math.max(asked, coreReconnectDelayMs(attempt, { outageMs }));
}

/** Whether Core looked at the receipt and did not accept it. It does not look at one whose lease ran out. */
const isVerdict = (error: unknown) =>
  !(error instanceof NativeArtifactError) || (error.status !== 0 && error.code !== DEVICE_LEASE_STALE_CODE);
