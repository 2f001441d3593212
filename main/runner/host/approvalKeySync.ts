/**
 * Keeps the key in the Runner by which it checks approvals from elsewhere: Core's current one, for as long as this
 * computer may be controlled from there. The Runner holds it in memory, so each connection starts over.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { Log } from '../../../shared/log.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { createWorkInTurn } from '../../../shared/workByKey.ts';
import type { OperationResult } from '../../../window-contract/requests/runner/operation.ts';
import {
  type RemoteApprovalPublicKeyV1,
  remoteApprovalRotationPath,
} from '../../device-node/keys/remoteApprovalKey.ts';
import type { RemoteApprovalKeyPlan } from '../../device-node/keys/remoteApprovalKeySource.ts';
import { codeOfFailure } from '../connection/hostError.ts';
import type { RunnerConnection, RunnerLink } from '../connection/runnerLink.ts';

/** A new key of Core's reaches a connected Runner this long after the last look. */
export const REMOTE_APPROVAL_KEY_RECHECK_MS = 15 * 60_000;
/** In the Runner's folder: one that has it takes the key at its start. */
export const RUNNER_REMOTE_APPROVAL_MODULE = 'host/remoteApproval.ts'; // assumed

export interface RemoteApprovalPinState {
  state: 'pinned' | 'not_pinned' | 'unpinned' | 'unsupported';
  keyId: string | null;
  diagnostic: string | null;
  /** Milliseconds since 1970; null before the first look has ended. */
  at: number | null;
}
export type ApprovalKeySyncReason = 'connected' | 'recheck' | 'device_switch';

export interface ApprovalKeySyncOptions {
  link: Pick<RunnerLink, 'current'>;
  source: { resolve(): Promise<RemoteApprovalKeyPlan> };
  /** Core's switches for this device. */
  remoteSettings(): Promise<OperationResult<{ allowRemoteControl?: boolean | undefined }>>;
  timeoutMs: number;
  log: Pick<Log, 'info'>;
}

const UNSUPPORTED = new Set(['runner_method_unsupported', 'rpc_method_not_found']);
type Outcome = Omit<RemoteApprovalPinState, 'at'>;
const lacksIt: Outcome = { state: 'unsupported', keyId: null, diagnostic: 'runner_without_remote_approval' };

export function createApprovalKeySync({ link, source, remoteSettings, timeoutMs, log }: ApprovalKeySyncOptions) {
  const inTurn = createWorkInTurn<'sync'>();
  let pin: RemoteApprovalPinState = { state: 'not_pinned', keyId: null, diagnostic: null, at: null };
  let handoffKey: RemoteApprovalPublicKeyV1 | null = null;
  let endedAt: number | null = null;

  /** Null when the Runner lacks the method. */
  async function ask({ rpc }: RunnerConnection, method: string, params = {}): Promise<object | null> {
    try {
      const answer = await rpc.request(`remoteApproval.${method}`, params, { timeoutMs });
      return isRecord(answer) ? answer : {};
    } catch (error) {
      if (UNSUPPORTED.has(codeOfFailure(error, ''))) return null;
      throw error;
    }
  }

  async function outcomeOf(
    connection: RunnerConnection,
    reason: ApprovalKeySyncReason,
    saved: boolean | undefined,
  ): Promise<Outcome> {
    const { state: before, keyId } = pin;
    let allowed = saved;
    if (allowed === undefined) {
      const settings = await remoteSettings();
      if (!settings.ok) return { state: before, keyId, diagnostic: 'remote_settings_unavailable' };
      allowed = settings.value.allowRemoteControl === true;
    }
    if (!allowed) {
      handoffKey = null;
      const isGone = await ask(connection, 'unpinKey');
      return { state: isGone ? 'unpinned' : 'unsupported', keyId: null, diagnostic: 'device_switch_off' };
    }
    const plan = await source.resolve();
    if (plan.state !== 'pin') {
      return { state: before === 'pinned' ? 'pinned' : 'not_pinned', keyId, diagnostic: plan.reason };
    }
    const { key, rotations } = plan;
    const pinned: Outcome = { state: 'pinned', keyId: key.keyId, diagnostic: null };
    handoffKey = key;
    const status = await ask(connection, 'status');
    if (!status) return lacksIt;
    const held =
      own(status as Record<string, unknown>, 'pinned') === true
        ? own(status as Record<string, unknown>, 'keyId')
        : null;
    if (held === key.keyId) return pinned;
    if (typeof held === 'string') {
      if (await rotate(connection, remoteApprovalRotationPath(rotations, held, key.keyId))) {
        log.info(`Remote approval key rotated in the Runner (${reason}).`);
        return pinned;
      }
      // The new key was accepted here already, so the Runner may begin anew with it.
      await ask(connection, 'unpinKey');
    }
    const { algorithm, keyId: newId, publicKey } = key;
    if (!(await ask(connection, 'pinKey', { algorithm, keyId: newId, publicKey }))) return lacksIt;
    log.info(`Remote approval key pinned in the Runner (${reason}).`);
    return pinned;
  }

  async function rotate(connection: RunnerConnection, path: ReturnType<typeof remoteApprovalRotationPath>) {
    if (!path) return false;
    try {
      for (const rotation of path) if (!(await ask(connection, 'rotateKey', { rotation }))) return false;
      return true;
    } catch {
      return false;
    }
  }

  return {
    /** Never fails, and asks nobody. `allowRemoteControl` is what was just saved. */
    syncRemoteApprovalKey: (
      reason: ApprovalKeySyncReason,
      allowRemoteControl?: boolean,
    ): Promise<RemoteApprovalPinState> =>
      inTurn('sync', async () => {
        // Also while none runs: the next one would be started with the key.
        if (allowRemoteControl === false) handoffKey = null;
        const connection = link.current();
        if (!connection || connection.rpc.closed) return pin;
        let outcome: Outcome;
        try {
          outcome = await outcomeOf(connection, reason, allowRemoteControl);
        } catch (error) {
          outcome = { ...pin, diagnostic: codeOfFailure(error, 'remote_approval_pin_failed') };
        }
        endedAt = performance.now();
        pin = { ...outcome, at: Date.now() };
        return pin;
      }),
    isDue: () => endedAt !== null && performance.now() - endedAt >= REMOTE_APPROVAL_KEY_RECHECK_MS,
    remoteApprovalPinState: (): RemoteApprovalPinState => ({ ...pin }),
    /** For the next Runner that is started, if it takes one then. */
    handoffKeyFor({ runnerDir }: { runnerDir: string }) {
      if (!handoffKey || !runnerTakesApprovalKey(runnerDir)) return null;
      const { algorithm, keyId, publicKey } = handoffKey;
      return { algorithm, keyId, publicKey };
    },
  };
}

function runnerTakesApprovalKey(runnerDir: string): boolean {
  try {
    return statSync(join(runnerDir, RUNNER_REMOTE_APPROVAL_MODULE)).isFile();
  } catch {
    return false;
  }
}
