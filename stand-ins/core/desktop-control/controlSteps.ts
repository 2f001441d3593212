/** Hands steps to computers that their owners let VeskBrell use, and takes what they report. */
import { createHash } from 'node:crypto';
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import {
  DESKTOP_CLAIM_INVALID_CODE,
  DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS,
  DEVICE_LEASE_STALE_CODE,
} from '../../../core-contracts/device-node/values.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import type { AskedByDevice } from '../device-node/devices.ts';
import type { CreateRequest } from '../runs/createRequest.ts';
import { hex } from '../server/accounts.ts';
import { ok, refuse, serve } from '../server/handlers.ts';
import type { StepReport } from './computerScript.ts';
import { computerSteps } from './computerSteps.ts';

export function openControlSteps() {
  /** The run that uses a computer now. */
  const runs = new Map<string, string>();
  const attachments = new Map<string, { mimeType: string; bytes: Buffer }>();
  /** What a test makes go wrong: the receipt arrives, and its answer does not. */
  const switches = { losesReceipts: 0 };
  return { runs, attachments, switches };
}

/** Lets the computer that sent the message take the steps of `/computer`, one after the other. */
export async function actOnDevice(core: Core, asked: CreateRequest, userId: string): Promise<void> {
  const { runs, deviceTasks, desktopGrants, controlSteps, devices } = core;
  const { runId, originAttestation, userText } = asked;
  const deviceId = originAttestation?.deviceId ?? devices.of(userId).at(-1)?.deviceId;
  const device = deviceId === undefined ? undefined : devices.get(deviceId);
  if (!device) return runs.reported(runId, '');

  const over = new AbortController();
  const unfollow = runs.follow(runId, frame => frame === null && over.abort());
  if ((await desktopGrants.decided(device, over.signal)) !== 'granted') {
    unfollow();
    return runs.reported(runId, 'declined');
  }
  runs.reported(runId, 'granted');
  controlSteps.runs.set(device.deviceId, runId);
  for (const { params } of computerSteps(userText)) {
    const { taskId } = deviceTasks.handOut({
      ...{ deviceId: device.deviceId, capability: params.action, arguments: params },
    });
    const withdraw = () => deviceTasks.withdraw(taskId, 'run_cancelled');
    over.signal.addEventListener('abort', withdraw);
    const { task, evidence } = await deviceTasks.settled(taskId);
    over.signal.removeEventListener('abort', withdraw);
    if (over.signal.aborted) break;
    const report: StepReport = { failureCode: task.failureCode, evidence: isRecord(evidence) ? evidence : {} };
    runs.reported(runId, JSON.stringify(report));
    if (task.failureCode) break;
  }
  unfollow();
  if (controlSteps.runs.get(device.deviceId) === runId) controlSteps.runs.delete(device.deviceId);
}

export function controlStepHandlers({ devices, deviceTasks, desktopGrants, controlSteps, log }: Core) {
  type Receipt = AskedByDevice & { values: { taskId: string } };
  const stale = () => refuse(409, DEVICE_LEASE_STALE_CODE, 'The lease of this step is not the current one.');
  const leased = ({ values, device, body }: Receipt, lease: unknown = body['lease']) =>
    deviceTasks.leased(values.taskId, device.deviceId, lease);
  const sha256 = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

  return serve(signedDeviceRoutes, devices.signed, {
    async controlClaim({ body, device, gone }) {
      const { capabilities, waitMs = 0, pausedByUser } = body;
      const wait = typeof waitMs === 'number' && Number.isSafeInteger(waitMs) ? waitMs : -1;
      if (!Array.isArray(capabilities) || wait < 0 || wait > DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS) {
        return refuse(400, DESKTOP_CLAIM_INVALID_CODE, 'The claim is malformed.');
      }
      // The person may decide while the claim waits.
      const open = () => (!pausedByUser && desktopGrants.of(device).state === 'granted' ? capabilities : []);
      const work = await deviceTasks.claim(device.deviceId, open, wait, gone);
      const runId = controlSteps.runs.get(device.deviceId);
      const run: JsonRecord = { desktopRunInProgress: runId !== undefined, ...(runId && { desktopRunId: runId }) };
      if (!work) return ok(run);
      const { task, lease, arguments: params } = work;
      const reply = ok({ ...run, work: { task, lease, params } });
      reply.onLost = () => deviceTasks.giveBack(task.taskId, lease.leaseId);
      return reply;
    },
    controlHeartbeat(asked: Receipt) {
      const work = leased(asked, asked.body);
      return work ? ok({ task: deviceTasks.renew(work) }) : stale();
    },
    controlAttachments(asked: Receipt) {
      const { contentDigest, contentBase64, mimeType } = asked.body;
      if (!leased(asked)) return stale();
      const bytes = Buffer.from(String(contentBase64), 'base64');
      if (sha256(bytes) !== contentDigest) {
        return refuse(400, 'desktop_control_attachment_invalid', 'The digest is not that of the content.');
      }
      const attachmentId = hex('device_attachment');
      controlSteps.attachments.set(attachmentId, { mimeType: String(mimeType), bytes });
      return ok({ attachment: { attachmentId } });
    },
    controlComplete(asked: Receipt) {
      const work = leased(asked);
      const known = deviceTasks.get(asked.values.taskId);
      // A receipt that is repeated, since its answer was lost.
      if (!work) return known?.task.lifecycle === 'completed' ? ok({ task: known.task }) : stale();
      const task = deviceTasks.complete(work, asked.body['evidence']);
      if (controlSteps.switches.losesReceipts > 0) {
        controlSteps.switches.losesReceipts--;
        return refuse(503, 'core_unavailable', 'The answer was lost on its way.');
      }
      return ok({ task });
    },
    controlFail(asked: Receipt) {
      const work = leased(asked);
      if (!work) return stale();
      const { failureCode } = asked.body;
      log.info(`The step ${work.task.capability} failed: ${failureCode}.`);
      return ok({ task: deviceTasks.fail(work, String(failureCode)) });
    },
  });
}
