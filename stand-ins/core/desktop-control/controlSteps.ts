/** The single steps that runs do on people's desktops, and what the desktops have to say of them. */
import { createHash, randomBytes } from 'node:crypto';
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import {
  DESKTOP_CLAIM_INVALID_CODE,
  DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS,
  DEVICE_LEASE_STALE_CODE,
} from '../../../core-contracts/device-node/values.ts';
import type { Clock } from '../../../shared/clock.ts';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import type { AskedByDevice } from '../device-node/devices.ts';
import type { Runs } from '../runs/runs.ts';
import { hex } from '../server/accounts.ts';
import { notFound, ok, refuse, serve } from '../server/handlers.ts';
import { createBell } from '../server/longPoll.ts';
import type { Records } from '../server/records.ts';
import type { DesktopGrants } from './grants.ts';

/** What a script gets of a step that it asked for. */
export interface DesktopReceipt {
  failureCode: string | null;
  evidence: JsonRecord;
  /** Of the window in front, where the step has looked at them. */
  elements: { ref: string; role: string; title?: string; value?: string; frame: Record<string, number> }[];
}

interface ControlStep {
  taskId: string;
  userId: string;
  runId: string;
  params: JsonRecord;
  lease: { leaseId: string; leaseToken: string; deviceId: string } | null;
  settle(receipt: DesktopReceipt): void;
}

/** So long a run waits for a computer that takes its step. */
const CLAIMED_WITHIN_MS = 30_000;
/** The person may work for a while before they hand back. */
const HANDED_BACK_WITHIN_MS = 10 * 60_000;

export type ControlSteps = ReturnType<typeof openControlSteps>;

export function openControlSteps(of: { clock: Clock; runs: Runs; records: Records; desktopGrants: DesktopGrants }) {
  const { clock, runs, records, desktopGrants } = of;
  const steps = new Map<string, ControlStep>();
  const desktopRuns = new Map<string, string>();
  const pictures = records.single<{ mimeType: string; data: string }>('desktop-pictures');
  const pausedDevices = new Set<string>();
  const bell = createBell(clock);

  const elementsOf = ({ observation }: JsonRecord): DesktopReceipt['elements'] => {
    const tree = isRecord(observation) ? pictures.get(String(observation['accessibilityTreeAttachmentId'])) : undefined;
    const told = parsedJson(Buffer.from(tree?.data ?? '', 'base64').toString());
    return isRecord(told) && Array.isArray(told['elements']) ? told['elements'] : [];
  };
  function settle(step: ControlStep, failureCode: string | null, evidence: JsonRecord = {}) {
    if (steps.delete(step.taskId)) step.settle({ failureCode, evidence, elements: elementsOf(evidence) });
  }
  function endRun(runId: string) {
    desktopRuns.delete(runId);
    for (const step of steps.values()) if (step.runId === runId) settle(step, 'desktop_control_step_expired');
  }

  function handOut(runId: string, userId: string, params: JsonRecord): Promise<DesktopReceipt> {
    if (!desktopRuns.has(runId)) {
      desktopRuns.set(runId, userId);
      runs.follow(runId, frame => frame === null && endRun(runId));
    }
    return new Promise(resolve => {
      const step: ControlStep = { taskId: hex('device_task'), userId, runId, params, lease: null, settle: resolve };
      steps.set(step.taskId, step);
      bell.ring();
      const isWithPerson = pausedDevices.size > 0 || asking.has(userId);
      const limit = isWithPerson ? HANDED_BACK_WITHIN_MS : CLAIMED_WITHIN_MS;
      clock.after(limit, () => step.lease || settle(step, 'desktop_control_node_unavailable'));
    });
  }

  runs.onDesktopStep((run, params) => {
    const { runId } = run.run;
    void handOut(runId, run.userId, params).then(receipt => runs.reported(runId, JSON.stringify(receipt)));
  });

  /** Who has not said yet whether their computer may be used: their steps wait for that. */
  const asking = new Set<string>();
  desktopGrants.onChange(({ userId }, { state }) => {
    asking.delete(userId ?? '');
    for (const step of steps.values()) {
      if (step.userId === userId && !step.lease && state === 'revoked') settle(step, 'desktop_control_not_granted');
    }
    bell.ring();
  });

  const proof = ({ taskId, lease }: ControlStep) => ({ taskId, ...lease!, generation: 1, fence: 1 });
  return {
    pictures,
    /** So many receipts are lost on their way, and their steps handed out again. */
    switches: { losesReceipts: 0 },
    giveAgain(step: ControlStep) {
      step.lease = null;
      bell.ring();
    },
    isPaused: (deviceId: string) => pausedDevices.has(deviceId),
    /** What every claim and pause report is told. */
    runFacts(userId: string) {
      const runId = [...desktopRuns].find(([, owner]) => owner === userId)?.[0];
      return { desktopRunInProgress: runId !== undefined, ...(runId !== undefined && { desktopRunId: runId }) };
    },
    pause: (deviceId: string, isOn: boolean) =>
      void (isOn ? pausedDevices.add(deviceId) : pausedDevices.delete(deviceId)),
    async claim(
      { deviceId, userId }: { deviceId: string; userId: string },
      of: { can: unknown[]; waitMs: number; gone: AbortSignal },
    ) {
      const step = await bell.waitFor(
        () => {
          if (desktopGrants.of({ deviceId, userId }).state !== 'granted') {
            asking.add(userId);
            return null;
          }
          const open = [...steps.values()].filter(one => !one.lease && one.userId === userId);
          const fits = (one: ControlStep) => of.can.includes(one.params['action']);
          // There is one computer here: what it cannot do, nobody will.
          for (const step of open) if (!fits(step)) settle(step, 'desktop_control_node_unavailable');
          return open.find(fits) ?? null;
        },
        of.waitMs,
        of.gone,
      );
      if (!step) return null;
      step.lease = { deviceId, leaseId: hex('device_lease'), leaseToken: randomBytes(32).toString('base64url') };
      const { deviceId: _, ...lease } = proof(step);
      const task = { taskId: step.taskId, generation: 1, fence: 1, capability: step.params['action'] };
      return { step, work: { task, lease, params: step.params } };
    },
    /** The step that a receipt is for; null once it is over. */
    held(taskId: string, deviceId: string, lease: unknown): ControlStep | null {
      const step = steps.get(taskId);
      const isHeld =
        step?.lease?.deviceId === deviceId && isRecord(lease) && lease['leaseToken'] === step.lease.leaseToken;
      return isHeld ? step : null;
    },
    settle,
    keep(mimeType: string, bytes: Buffer): string {
      const attachmentId = hex('device_attachment');
      pictures.put(attachmentId, { mimeType, data: bytes.toString('base64') });
      return attachmentId;
    },
  };
}

export function controlStepHandlers({ devices, controlSteps, log }: Core) {
  type Receipt = AskedByDevice & { values: { taskId: string } };
  const heldBy = ({ values, device }: Receipt, lease: unknown) =>
    controlSteps.held(values.taskId, device.deviceId, lease);
  const gone = () => notFound('device_task');

  return serve(signedDeviceRoutes, devices.signed, {
    async controlClaim({ body, device, account, gone: left }) {
      const { capabilities, waitMs = 0, pausedByUser } = body;
      const wait = Number.isSafeInteger(waitMs) ? Number(waitMs) : -1;
      if (!Array.isArray(capabilities) || wait < 0 || wait > DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS) {
        return refuse(400, DESKTOP_CLAIM_INVALID_CODE, 'The claim is malformed.');
      }
      const { userId } = account;
      controlSteps.pause(device.deviceId, pausedByUser !== undefined);
      if (pausedByUser !== undefined) return ok(controlSteps.runFacts(userId));
      const claimed = await controlSteps.claim(
        { deviceId: device.deviceId, userId },
        { can: capabilities, waitMs: wait, gone: left },
      );
      const reply = ok({ ...(claimed && { work: claimed.work }), ...controlSteps.runFacts(userId) });
      if (claimed) reply.onLost = () => controlSteps.giveAgain(claimed.step);
      return reply;
    },
    controlHeartbeat: (request: Receipt) => (heldBy(request, request.body) ? ok() : gone()),
    controlAttachments(request: Receipt) {
      const { lease, mimeType, contentDigest, contentBase64 } = request.body;
      if (!heldBy(request, lease)) return gone();
      const bytes = Buffer.from(String(contentBase64), 'base64');
      if (createHash('sha256').update(bytes).digest('hex') !== contentDigest)
        return refuse(400, 'attachment_digest_invalid', 'The digest is another one.');
      return ok({ attachment: { attachmentId: controlSteps.keep(String(mimeType), bytes) } });
    },
    controlComplete(request: Receipt) {
      const { lease, evidence } = request.body;
      const step = heldBy(request, lease);
      if (!step) return refuse(409, DEVICE_LEASE_STALE_CODE, 'The lease of this step is not the current one.');
      if (controlSteps.switches.losesReceipts > 0) {
        controlSteps.switches.losesReceipts--;
        controlSteps.giveAgain(step);
        return refuse(503, 'core_unavailable', 'The receipt was lost.');
      }
      controlSteps.settle(step, null, isRecord(evidence) ? evidence : {});
      return ok();
    },
    controlFail(request: Receipt) {
      const { lease, failureCode } = request.body;
      const step = heldBy(request, lease);
      if (!step) return refuse(409, DEVICE_LEASE_STALE_CODE, 'The lease of this step is not the current one.');
      log.info(`A step on the desktop was not done: ${failureCode}`);
      controlSteps.settle(step, String(failureCode));
      return ok();
    },
  });
}
