/** Runs a task that Core leased to this device, in the account that it was claimed for. */
import {
  type ProductContext,
  productContextBindingKey,
  sameProductContextBinding,
} from '../../core-adapter/core-access/productContext.ts';
import { deviceRoutes, signedDeviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { deviceTaskFailureMaterial } from '../../core-contracts/device-node/signedTexts.ts';
import { BoundedMap } from '../../shared/boundedMap.ts';
import { systemClock } from '../../shared/clock.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { type JsonRecord, own } from '../../shared/reading/read.ts';
import { createJoinedWork } from '../../shared/workByKey.ts';
import type { CoreRequest } from './coreRequest.ts';
import type { DeviceNodeOptions } from './deviceNode.ts';
import { sha256Hex } from './keys/coreDeviceSignatures.ts';
import { NativeArtifactError } from './keys/nativeArtifactError.ts';
import { type LeaseProof, runLeased } from './leasedTask.ts';

export interface DeviceWork {
  task: JsonRecord;
  lease: LeaseProof;
  args: JsonRecord;
}

export interface DeviceTaskContext {
  /** Reads of project workspaces only. */
  coreGet(path: string): Promise<unknown>;
  /** To be called before each lasting effect. Throws when another account or workspace is in use by now. */
  checkpoint(): void;
}

/** What does one kind of task. It may take its time, and wait for a person: others run beside it. */
export interface DeviceTaskHandler {
  capability: string;
  /** Whether Core may hand out such tasks now. */
  available(): boolean;
  /** Resolves what proves to Core that it is done. A thrown error's `code` tells Core why it is not. */
  execute(work: DeviceWork, context: DeviceTaskContext): Promise<JsonRecord>;
}

/** In whose name a task was claimed. */
export interface Claimant {
  userToken: string;
  context: ProductContext | null;
}

const READ_TIMEOUT_MS = 60_000;
/** Core gives a task up long before so many have followed it. */
const KEPT_TASKS = 64;
const FAILURE_CODE = /^[A-Za-z0-9_.:@-]{1,160}$/;

export function createDeviceTaskRun(node: DeviceNodeOptions, request: CoreRequest) {
  const { clock = systemClock, log } = node;
  const folders = new Map<unknown, Promise<unknown>>();

  const atWork = createJoinedWork<string, JsonRecord>();
  const done = new BoundedMap<string, JsonRecord>(KEPT_TASKS);

  /**
   * Core hands a task out again when it has lost sight of it, also while it is being done, or when others have followed:
   * done twice, it would take their changes back. Each lease gets the same answer.
   */
  async function once(taskId: string, of: ProductContext | null, work: () => Promise<JsonRecord>): Promise<JsonRecord> {
    const told = done.get(taskId);
    if (told) return told;
    // One that was begun in an earlier session ends at its next checkpoint.
    return atWork(`${taskId} ${of && productContextBindingKey(of)}`, async () => {
      const evidence = await work();
      done.set(taskId, evidence);
      return evidence;
    });
  }

  /**
   * Tasks that write into the folder of one project wait for each other: an older state must not land last. They also wait
   * until Core was told: it says to the next one what the folder holds.
   */
  async function inTurn<T>(task: JsonRecord, told: Promise<void>, work: () => Promise<T>): Promise<T> {
    const folder = own(task, 'pathScopeId') ? own(task, 'projectId') : null;
    if (!folder) return work();
    const turn = (folders.get(folder) ?? Promise.resolve()).then(work);
    const over = turn.then(
      () => told,
      () => told,
    );
    folders.set(folder, over);
    void over.then(() => {
      if (folders.get(folder) === over) folders.delete(folder);
    });
    return turn;
  }

  async function readWorkspace(path: string): Promise<unknown> {
    if (!deviceRoutes.workspaceHydrate.accepts(path) && !deviceRoutes.workspaceFile.accepts(path)) {
      throw new NativeArtifactError('desktop_device_path_invalid', 'Only Project Workspace reads are allowed here.');
    }
    return (await request('GET', path, { timeoutMs: READ_TIMEOUT_MS })).data;
  }

  /** Always resolves: whatever happens ends in a receipt or a line in the log. */
  async function executeHandler(
    handler: DeviceTaskHandler,
    task: JsonRecord,
    lease: LeaseProof,
    args: JsonRecord,
    { userToken, context }: Claimant,
  ): Promise<void> {
    const { taskId } = lease;
    const { taskHeartbeat, taskComplete, taskFail } = signedDeviceRoutes;
    const changed = () => new NativeArtifactError('desktop_task_context_changed', 'Account changed during the task.');
    const checkpoint = () => {
      if (!sameProductContextBinding(context, node.currentContextBinding())) throw changed();
    };
    /** Another workspace keeps the token, and who signs in anew the id of the context. */
    const isSameAccount = () =>
      node.getUserToken() === userToken ||
      (context !== null && node.currentContextBinding()?.contextId === context.contextId);
    /** The next account neither keeps this one's lease nor answers for its tasks: Core gets them back in time. */
    const send = async (route: typeof taskHeartbeat | typeof taskComplete | typeof taskFail, body: unknown) => {
      if (!isSameAccount()) throw changed();
      return request('POST', route.path({ taskId }), { body, signed: true });
    };
    const coreGet = async (path: string) => {
      checkpoint();
      return readWorkspace(path);
    };

    const told = Promise.withResolvers<void>();
    const end = await runLeased({
      execute: () =>
        once(taskId, context, () =>
          inTurn(task, told.promise, async () => {
            checkpoint();
            try {
              return await handler.execute({ task, lease, args }, { coreGet, checkpoint });
            } catch (error) {
              // Its requests fail too once the session is another one.
              checkpoint();
              throw error;
            }
          }),
        ),
      checkpoint,
      beat: () => send(taskHeartbeat, lease),
      onBeatRefused: error => log.warn(`Desktop task heartbeat failed: ${messageOf(error)}`),
      complete: evidence => send(taskComplete, { lease, evidence }),
      fail(error) {
        const failureCode = failureCodeOf(error);
        const argumentsDigest = String(own(task, 'argumentsDigest'));
        const evidenceDigest = sha256Hex(deviceTaskFailureMaterial({ taskId, argumentsDigest, failureCode }));
        return send(taskFail, { lease, failureCode, evidenceDigest });
      },
      clock,
    }).finally(told.resolve);

    const name = `Desktop task ${taskId} (${handler.capability})`;
    if (end.kind === 'completed') return log.info(`${name} completed`);
    const code = failureCodeOf(end.error);
    if (end.kind === 'unconfirmed') return log.warn(`${name} is done, but Core has not confirmed it: ${code}`);
    if (end.unreported) log.warn(`Desktop task failure receipt was rejected: ${messageOf(end.unreported)}`);
    log.warn(`${name} failed closed: ${code}`);
  }

  return { executeHandler };
}

function failureCodeOf(error: unknown): string {
  const code = error instanceof Error && 'code' in error ? error.code : null;
  return typeof code === 'string' && FAILURE_CODE.test(code) ? code : 'desktop_task_failed';
}
