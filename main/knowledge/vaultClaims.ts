/** Claims what Core has for this computer's vaults: often while somebody works with them, else every few minutes. */
import { VAULT_LIMITS, vaultDeviceRoutes } from '../../core-contracts/knowledge/vault.ts';
import { type Clock, steadyClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';

const RECENT_MS = 120_000;
const IDLE_MS = [30_000, 60_000, 120_000, VAULT_LIMITS.idleClaimMaxMs] as const;

/** `streak`: how often in a row there was nothing. */
export const vaultIdleClaimDelayMs = (streak: number): number =>
  IDLE_MS[Math.min(Math.max(streak, 1), IDLE_MS.length) - 1]!;

/** Whether Core has given its answer: asked again, it would say the same. */
export const hasRefused = (error: unknown): boolean =>
  error instanceof NativeArtifactError && error.status > 0 && error.status < 500 && error.status !== 429;

export interface VaultClaimsOptions {
  coreRequest(method: string, path: string, body: unknown): Promise<unknown>;
  /** Whether there is a vault to work for, and one to write to. */
  hasVaults(): { any: boolean; active: boolean };
  execute(work: JsonRecord): Promise<void>;
  executeWrite(work: JsonRecord): Promise<void>;
  /** Core is about to be asked for notes to write. */
  askingForWrites(): void;
  clock: Clock;
  log: Pick<Log, 'warn'>;
}

export function createVaultClaims(options: VaultClaimsOptions) {
  const { coreRequest, hasVaults, log } = options;
  const clock = steadyClock(options.clock);
  let lastActivityAt = Number.NEGATIVE_INFINITY;
  let inFlight = false;
  let claimStreak = 0;
  let idleClaimAt = 0;
  let rateLimitedUntil = 0;
  let writeClaimsOffUntil = 0;

  const noteActivity = () => {
    lastActivityAt = clock.now();
  };
  const hasRecentActivity = () => clock.now() - lastActivityAt < RECENT_MS;
  const claimDue = () => clock.now() >= rateLimitedUntil && (hasRecentActivity() || clock.now() >= idleClaimAt);

  /** Does one task after the other. Whether there was any. */
  async function claimAll(
    path: string,
    startedAt: number,
    run: (work: JsonRecord) => Promise<void>,
    asking = () => {},
  ): Promise<boolean> {
    let claimed = false;
    for (let at = 0; at < VAULT_LIMITS.tasksPerPoll; at++) {
      if (clock.now() - startedAt >= VAULT_LIMITS.pollBudgetMs) break;
      asking();
      const answer = await coreRequest('POST', path, { leaseSeconds: VAULT_LIMITS.leaseSeconds });
      const work = isRecord(answer) ? own(answer, 'work') : null;
      if (!isRecord(work)) break;
      claimed = true;
      noteActivity();
      await run(work);
    }
    return claimed;
  }

  async function pollWrites(startedAt: number): Promise<boolean> {
    if (clock.now() < writeClaimsOffUntil || !hasVaults().active) return false;
    try {
      return await claimAll(
        vaultDeviceRoutes.writeClaim.path(),
        startedAt,
        options.executeWrite,
        options.askingForWrites,
      );
    } catch (error) {
      const isAway =
        error instanceof NativeArtifactError && (error.status === 404 || error.code === 'feature_disabled');
      if (!isAway) throw error;
      // This Core writes no notes; it goes on reading them.
      writeClaimsOffUntil = clock.now() + VAULT_LIMITS.idleClaimMaxMs;
      return false;
    }
  }

  function foundNothing() {
    claimStreak++;
    idleClaimAt = clock.now() + vaultIdleClaimDelayMs(claimStreak);
  }

  return {
    noteActivity,
    hasRecentActivity,
    async poll(): Promise<void> {
      if (inFlight || !hasVaults().any || !claimDue()) return;
      inFlight = true;
      const startedAt = clock.now();
      try {
        const hasRead = await claimAll(vaultDeviceRoutes.claim.path(), startedAt, options.execute);
        const hasWritten = await pollWrites(startedAt);
        if (!hasRead && !hasWritten) return foundNothing();
        claimStreak = 0;
        idleClaimAt = 0;
      } catch (error) {
        if (error instanceof NativeArtifactError && error.status === 429) {
          const { rateLimitFloorMs, rateLimitMaxMs } = VAULT_LIMITS;
          const asked = Math.max(error.retryAfterMs ?? 0, rateLimitFloorMs);
          rateLimitedUntil = clock.now() + Math.min(asked, rateLimitMaxMs);
        }
        foundNothing();
        log.warn(`Obsidian vault poll failed: ${messageOf(error)}`);
      } finally {
        inFlight = false;
      }
    },
  };
}
