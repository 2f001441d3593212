import { createHash, randomBytes } from 'node:crypto';
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { deviceTaskFailureMaterial } from '../../../core-contracts/device-node/signedTexts.ts';
import {
  DESKTOP_CLAIM_INVALID_CODE,
  DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS,
  DEVICE_LEASE_SECONDS,
  DEVICE_LEASE_STALE_CODE,
} from '../../../core-contracts/device-node/values.ts';
import type { Clock } from '../../../shared/clock.ts';
import { pause } from '../../../shared/clock.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { hex } from '../server/accounts.ts';
import { notFound, ok, refuse, serve } from '../server/handlers.ts';
import { createBell } from '../server/longPoll.ts';
import type { Records } from '../server/records.ts';
import type { AskedByDevice, Devices } from './devices.ts';

export interface DeviceTask {
  taskId: string;
  capability: string;
  argumentsDigest: string;
  projectId: string | null;
  pathScopeId: string | null;
  checkpointId: string | null;
  lifecycle: 'queued' | 'leased' | 'completed' | 'failed';
  /** Both rise whenever a lease is lost, so that a late receipt shows. */
  generation: number;
  fence: number;
  failureCode: string | null;
}

interface Work {
  deviceId: string;
  /** Null where nobody had signed in on the device yet: then it is for whoever does. */
  userId: string | null;
  task: DeviceTask;
  arguments: JsonRecord;
  lease: { leaseId: string; leaseToken: string; expiresAt: number } | null;
  evidence: unknown;
  /** Why it stands still on the device. */
  pause?: JsonRecord | null;
}

/** Work for one device, from whoever runs things in this Core or tests it. */
export interface NewDeviceTask {
  deviceId: string;
  capability: string;
  arguments?: JsonRecord;
  projectId?: string;
  pathScopeId?: string;
  checkpointId?: string;
}

export type DeviceTasks = ReturnType<typeof openDeviceTasks>;

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
const LEASE_MS = DEVICE_LEASE_SECONDS * 1_000;

export function openDeviceTasks({ records, clock, devices }: { records: Records; clock: Clock; devices: Devices }) {
  const shelf = records.listed<Work>('device-tasks');
  const bell = createBell(clock);
  const listeners = new Map<string, (progress: JsonRecord) => void>();
  const userOf = (deviceId: string) => devices.get(deviceId)?.userId ?? null;
  /** Whoever signs in next on a device gets none of the work for the account before. */
  const isFor = (work: Work, deviceId: string) =>
    work.deviceId === deviceId && (!work.userId || work.userId === userOf(deviceId));
  const put = (work: Work) => {
    shelf.put(work.task.taskId, work);
    bell.ring();
    return work;
  };
  const move = (work: Work, task: Partial<DeviceTask>, more: Partial<Work> = {}) =>
    put({ ...work, ...more, task: { ...work.task, ...task } });

  function giveBack(taskId: string, leaseId: string) {
    const work = shelf.get(taskId);
    if (work?.lease?.leaseId !== leaseId) return;
    const { generation, fence } = work.task;
    move(work, { lifecycle: 'queued', generation: generation + 1, fence: fence + 1 }, { lease: null });
  }
  function watchLease(taskId: string, leaseId: string) {
    const lease = shelf.get(taskId)?.lease;
    if (lease?.leaseId !== leaseId) return;
    const left = lease.expiresAt - clock.now();
    if (left <= 0) giveBack(taskId, leaseId);
    else void pause(clock, left).then(() => watchLease(taskId, leaseId));
  }
  for (const { task, lease } of shelf.all()) if (lease) watchLease(task.taskId, lease.leaseId);

  const proof = ({ task, lease }: Work) => ({
    taskId: task.taskId,
    leaseId: lease!.leaseId,
    leaseToken: lease!.leaseToken,
    generation: task.generation,
    fence: task.fence,
  });

  return {
    get: (taskId: string) => shelf.get(taskId),
    all: () => shelf.all(),
    /** The work that was handed out for a run. */
    ofRun: (runId: string) => shelf.all().find(work => work.arguments['runId'] === runId),

    handOut({ deviceId, capability, arguments: args = {}, ...scope }: NewDeviceTask): DeviceTask {
      const task: DeviceTask = {
        taskId: hex('device_task'),
        capability,
        argumentsDigest: sha256(JSON.stringify(args)),
        projectId: scope.projectId ?? null,
        pathScopeId: scope.pathScopeId ?? null,
        checkpointId: scope.checkpointId ?? null,
        lifecycle: 'queued',
        generation: 1,
        fence: 1,
        failureCode: null,
      };
      return put({ deviceId, userId: userOf(deviceId), task, arguments: args, lease: null, evidence: null }).task;
    },
    /** As after a receipt that never arrived. */
    giveAgain(taskId: string) {
      const { task } = shelf.get(taskId)!;
      move(shelf.get(taskId)!, { lifecycle: 'queued', generation: task.generation + 1, fence: task.fence + 1 });
    },
    /** What the device says of the task while it works on it. */
    onProgress: (taskId: string, hear: (progress: JsonRecord) => void) => void listeners.set(taskId, hear),
    progressed(taskId: string, { pause, ...progress }: JsonRecord) {
      if (isRecord(pause)) this.pause(shelf.get(taskId)!, pause);
      else listeners.get(taskId)?.(progress);
    },
    pause: (work: Work, pause: JsonRecord | null) => void put({ ...work, pause }),
    /** The task once the device has completed it or let it fail. */
    async settled(taskId: string): Promise<Work> {
      const never = new AbortController().signal;
      const look = () => {
        const work = shelf.get(taskId);
        return work?.task.lifecycle === 'completed' || work?.task.lifecycle === 'failed' ? work : null;
      };
      const work = (await bell.waitFor(look, Number.POSITIVE_INFINITY, never))!;
      listeners.delete(taskId);
      return work;
    },

    /** The oldest work for a device that can do it, leased; held open until there is some. */
    claim(deviceId: string, capabilities: unknown[], waitMs: number, gone: AbortSignal) {
      const lease = () => {
        const found = shelf.all().find(one => {
          const { lifecycle, capability } = one.task;
          return isFor(one, deviceId) && lifecycle === 'queued' && capabilities.includes(capability);
        });
        if (!found) return null;
        const leaseId = hex('device_lease');
        const leaseToken = randomBytes(32).toString('base64url');
        const work = move(
          found,
          { lifecycle: 'leased' },
          { lease: { leaseId, leaseToken, expiresAt: clock.now() + LEASE_MS } },
        );
        watchLease(work.task.taskId, leaseId);
        return { task: work.task, lease: proof(work), arguments: work.arguments };
      };
      return bell.waitFor(lease, waitMs, gone);
    },
    giveBack,

    /** The work that a receipt is for, unless its lease is no longer the task's. */
    leased(taskId: string, deviceId: string, lease: unknown): Work | null {
      const work = shelf.get(taskId);
      if (!work?.lease || !isFor(work, deviceId) || !isRecord(lease)) return null;
      return Object.entries(proof(work)).every(([key, value]) => lease[key] === value) ? work : null;
    },
    renew: (work: Work) => put({ ...work, lease: { ...work.lease!, expiresAt: clock.now() + LEASE_MS } }).task,
    complete: (work: Work, evidence: unknown) => move(work, { lifecycle: 'completed' }, { lease: null, evidence }).task,
    fail: (work: Work, failureCode: string, evidence: unknown = null) =>
      move(work, { lifecycle: 'failed', failureCode }, { lease: null, evidence }).task,
  };
}

export function deviceTaskHandlers({ devices, deviceTasks, log }: Core) {
  const stale = (taskId: string) => {
    log.warn(`A receipt for ${taskId} came under a lease that is not its own any more.`);
    return refuse(409, DEVICE_LEASE_STALE_CODE, 'The lease of this task is not the current one.');
  };
  type Receipt = AskedByDevice & { values: { taskId: string } };

  return serve(signedDeviceRoutes, devices.signed, {
    async claim({ body, device, gone }) {
      const { capabilities, waitMs = 0, leaseSeconds } = body;
      const wait = typeof waitMs === 'number' && Number.isSafeInteger(waitMs) ? waitMs : -1;
      if (
        !Array.isArray(capabilities) ||
        leaseSeconds !== DEVICE_LEASE_SECONDS ||
        wait < 0 ||
        wait > DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS
      ) {
        return refuse(400, DESKTOP_CLAIM_INVALID_CODE, 'The claim is malformed.');
      }
      const work = await deviceTasks.claim(device.deviceId, capabilities, wait, gone);
      const reply = ok({ work });
      // Nobody has heard of the work: the next claim gets it.
      if (work) reply.onLost = () => deviceTasks.giveBack(work.task.taskId, work.lease.leaseId);
      return reply;
    },
    task({ values, device }: Receipt) {
      const work = deviceTasks.get(values.taskId);
      return work?.deviceId === device.deviceId ? ok({ task: work.task }) : notFound('device_task');
    },
    taskHeartbeat({ values, body, device }: Receipt) {
      const work = deviceTasks.leased(values.taskId, device.deviceId, body);
      if (!work) return stale(values.taskId);
      const { progress } = body;
      if (isRecord(progress)) deviceTasks.progressed(values.taskId, progress);
      return ok({ task: deviceTasks.renew(deviceTasks.get(values.taskId)!) });
    },
    taskComplete({ values, body, device }: Receipt) {
      const work = deviceTasks.leased(values.taskId, device.deviceId, body['lease']);
      return work ? ok({ task: deviceTasks.complete(work, body['evidence']) }) : stale(values.taskId);
    },
    taskFail({ values, body, device }: Receipt) {
      const work = deviceTasks.leased(values.taskId, device.deviceId, body['lease']);
      if (!work) return stale(values.taskId);
      const failureCode = String(body['failureCode']);
      const { taskId, argumentsDigest } = work.task;
      if (body['evidenceDigest'] !== sha256(deviceTaskFailureMaterial({ taskId, argumentsDigest, failureCode }))) {
        return refuse(400, 'device_task_evidence_invalid', 'The evidence digest is not that of this failure.');
      }
      return ok({ task: deviceTasks.fail(work, failureCode, body['evidence']) });
    },
  });
}
