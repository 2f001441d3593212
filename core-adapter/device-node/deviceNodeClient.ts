/** The client of Core's worker routes, and the readers of what they answer. Every bad answer throws. */
import {
  DeviceNodeTaskV2,
  DeviceNodeWorkerClaimRequestV2,
  DeviceNodeWorkerCompletionRequestV2,
  DeviceNodeWorkerFailureRequestV2,
  DeviceNodeWorkerHeartbeatRequestV2,
  DeviceNodeWorkV2,
} from '../../core-contracts/device-node/work.ts';
import { parse } from '../../shared/reading/pinned.ts';
import { isRecord, type JsonRecord, type Read, type Reader } from '../../shared/reading/read.ts';

/** What Core added to the pinned task. */
export const DEVICE_NODE_TASK_COMPAT_KEYS = Object.freeze(['failureCode'] as const);
/** Null where a capability has no project. */
export const DEVICE_NODE_TASK_COMPAT_NULLABLE_KEYS = Object.freeze([
  'projectId',
  'pathScopeId',
  'checkpointId',
] as const);
export const DEVICE_NODE_TASK_COMPAT_CAPABILITIES = Object.freeze([
  'artifact.native.save_as',
  'artifact.native.reveal',
  'artifact.native.export',
  'runner.command',
  'artifact.native.persist',
] as const);

type NullableKey = (typeof DEVICE_NODE_TASK_COMPAT_NULLABLE_KEYS)[number];
type NewerCapability = (typeof DEVICE_NODE_TASK_COMPAT_CAPABILITIES)[number];
/** A task as Core means it today. */
export type DeviceNodeTask = Omit<DeviceNodeTaskV2, NullableKey | 'capability'> & {
  [Key in NullableKey]: string | null;
} & { capability: DeviceNodeTaskV2['capability'] | NewerCapability; failureCode?: string | null };
export type DeviceNodeWork = Omit<DeviceNodeWorkV2, 'task'> & { task: DeviceNodeTask };

const zeros = '0'.repeat(32);
/** Stand in for what the pinned shape does not know while it checks all the rest. */
const PLACEHOLDERS: Readonly<Record<NullableKey, string>> = {
  projectId: `workspace_project_${zeros}`,
  pathScopeId: `path_scope_${zeros}`,
  checkpointId: `workspace_checkpoint_${zeros}`,
};
const KNOWN_CAPABILITY = 'artifact.native.open';
const FAILURE_CODE = /^[A-Za-z0-9_.:@-]{1,512}$/;
const newerCapabilities: ReadonlySet<unknown> = new Set(DEVICE_NODE_TASK_COMPAT_CAPABILITIES);

/** The task as the pinned shape knows it, and what has to go back into it afterwards. */
function withheld(value: unknown): { task: unknown; back: Partial<DeviceNodeTask> } {
  if (!isRecord(value)) return { task: value, back: {} };
  const { failureCode, ...task } = value;
  const back: JsonRecord = {};
  if (failureCode !== undefined) {
    if (failureCode !== null && !(typeof failureCode === 'string' && FAILURE_CODE.test(failureCode))) {
      throw new Error('Core device-node task failureCode is not canonical.');
    }
    back['failureCode'] = failureCode;
  }
  for (const key of DEVICE_NODE_TASK_COMPAT_NULLABLE_KEYS) {
    if (task[key] !== null) continue;
    back[key] = null;
    task[key] = PLACEHOLDERS[key];
  }
  if (newerCapabilities.has(task['capability'])) {
    back['capability'] = task['capability'];
    task['capability'] = KNOWN_CAPABILITY;
  }
  return { task, back };
}

function readAnswer(value: unknown, keys: readonly string[]): JsonRecord {
  if (!isRecord(value)) throw new Error('Core device-node response must be an object.');
  const found = Object.keys(value);
  if (found.length !== keys.length || !keys.every(key => Object.hasOwn(value, key))) {
    throw new Error('Core device-node response contains an unknown or missing field.');
  }
  return value;
}

export function parseDeviceNodeTask(value: unknown): DeviceNodeTask {
  const { task, back } = withheld(value);
  return { ...parse(DeviceNodeTaskV2, task), ...back };
}

/** The claimed work; null when Core had nothing to hand out. */
export function parseDeviceNodeClaimResponse(value: unknown): DeviceNodeWork | null {
  const { ok, work } = readAnswer(value, ['ok', 'work']);
  if (ok !== true) throw new Error('Core device-node claim was not successful.');
  if (work === null) return null;
  if (!isRecord(work)) throw new Error('Core device-node response must be an object.');
  const { task, back } = withheld(work['task']);
  const parsed = parse(DeviceNodeWorkV2, { ...work, task });
  return { ...parsed, task: { ...parsed.task, ...back } };
}

export function parseDeviceNodeTaskResponse(value: unknown): DeviceNodeTask {
  const { ok, task } = readAnswer(value, ['ok', 'task']);
  if (ok !== true) throw new Error('Core device-node operation was not successful.');
  return parseDeviceNodeTask(task);
}

/** Sends one request and resolves Core's decoded answer. */
export type DeviceNodeTransport = (path: string, request: { method: 'POST'; body: object }) => Promise<unknown>;

export function createDeviceNodeClient(transport: DeviceNodeTransport, basePath = '/api/device-nodes/v2') {
  const root = `${basePath.replace(/\/$/, '')}/worker`;
  /** Nothing is sent of what the pinned shape refuses. */
  const operation =
    <Body extends object, Answer>(
      shape: Reader<Body>,
      pathOf: (body: Body) => string,
      read: (answer: unknown) => Answer,
    ) =>
    async (input: Body): Promise<Answer> => {
      const body = parse(shape, input);
      return read(await transport(root + pathOf(body), { method: 'POST', body }));
    };
  const ofTask = (taskId: string, step: string) => `/tasks/${encodeURIComponent(taskId)}/${step}`;
  type Leased = { lease: { taskId: string } };
  const ofLease = (step: string) => (body: Leased) => ofTask(body.lease.taskId, step);
  return {
    claim: operation(DeviceNodeWorkerClaimRequestV2, () => '/claim', parseDeviceNodeClaimResponse),
    heartbeat: operation(
      DeviceNodeWorkerHeartbeatRequestV2,
      ({ taskId }: Read<typeof DeviceNodeWorkerHeartbeatRequestV2>) => ofTask(taskId, 'heartbeat'),
      parseDeviceNodeTaskResponse,
    ),
    complete: operation(DeviceNodeWorkerCompletionRequestV2, ofLease('complete'), parseDeviceNodeTaskResponse),
    fail: operation(DeviceNodeWorkerFailureRequestV2, ofLease('fail'), parseDeviceNodeTaskResponse),
  };
}
