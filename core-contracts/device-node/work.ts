/**
 * The pinned shapes of work that Core leases to a device node, in the second version of the protocol.
 * Assumed are the capabilities, the lifecycles of a task, and the requests of a worker.
 */
import { either, exact, list, map, nullable, type Read, where } from '../../shared/reading/read.ts';
import { bool, code, count, digest, is, like, number, oneOf, text, time } from '../../shared/reading/values.ts';
import { hexId, ID_FORMS } from '../ids.ts';

/** The capabilities of the pinned version; later ones are read beside it. */
const DEVICE_NODE_TASK_CAPABILITIES = ['artifact.native.open', 'artifact.native.save', 'project.file.save'] as const;

const identifier = code(512);

export const DeviceNodeTaskV2 = exact({
  taskId: identifier,
  capability: oneOf(DEVICE_NODE_TASK_CAPABILITIES),
  argumentsDigest: digest,
  projectId: like(ID_FORMS.projectId),
  pathScopeId: like(hexId('path_scope')),
  checkpointId: like(hexId('workspace_checkpoint')),
  lifecycle: oneOf(['queued', 'leased', 'completed', 'failed', 'cancelled', 'expired']),
  generation: count,
  fence: count,
});
export type DeviceNodeTaskV2 = Read<typeof DeviceNodeTaskV2>;

export const DeviceNodeLeaseProofV2 = exact({
  taskId: identifier,
  leaseId: identifier,
  leaseToken: text(4_096),
  generation: count,
  fence: count,
});
export type DeviceNodeLeaseProofV2 = Read<typeof DeviceNodeLeaseProofV2>;

const MAX = Number.MAX_SAFE_INTEGER;
export const DeviceNodeWorkV2 = exact({
  task: DeviceNodeTaskV2,
  lease: DeviceNodeLeaseProofV2,
  arguments: map(text(undefined, 0), either(text(undefined, 0), number(-MAX, MAX), bool, is(null))),
});
export type DeviceNodeWorkV2 = Read<typeof DeviceNodeWorkV2>;

export const DeviceNodeWorkerClaimRequestV2 = exact({
  capabilities: list(code(160), 64, 1),
  leaseSeconds: where(count, seconds => seconds > 0 && seconds <= 3_600),
});
export const DeviceNodeWorkerHeartbeatRequestV2 = DeviceNodeLeaseProofV2;
export const DeviceNodeWorkerCompletionRequestV2 = exact({
  lease: DeviceNodeLeaseProofV2,
  evidenceDigest: nullable(digest),
  completedAt: time,
});
export const DeviceNodeWorkerFailureRequestV2 = exact({
  lease: DeviceNodeLeaseProofV2,
  failureCode: code(512),
  failedAt: time,
});
