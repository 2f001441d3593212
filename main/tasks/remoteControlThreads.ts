/**
 * The switch by which a conversation of this computer may be steered from elsewhere. Only this computer turns it, under its
 * own key, and only for a conversation that Core has shown to be the signed-in user's.
 */
import { conversationId as readConversationId } from '../../core-adapter/tasks/deviceQueue.ts';
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import { DEVICE_NODE_ID } from '../../core-contracts/tasks/deviceQueue.ts';
import {
  REMOTE_CONTROL_THREAD_UNAVAILABLE_CODE,
  remoteControlRoutes,
} from '../../core-contracts/tasks/remoteControl.ts';
import { type Clock, pause, systemClock } from '../../shared/clock.ts';
import { isRecord, nullable, orNull, own, present, record } from '../../shared/reading/read.ts';
import { bool, count, digest, like, text } from '../../shared/reading/values.ts';
import { createJoinedWork } from '../../shared/workByKey.ts';
import type { RemoteControlThread, RemoteControlThreadAnswer } from '../../window-contract/requests/deviceQueue.ts';
import { type CoreDeviceSigner, deviceNodeIdForDeviceId } from '../device-node/keys/coreDeviceSignatures.ts';
import {
  type FeatureClient,
  type FeatureRequest,
  featureFailure,
  featureReason,
} from '../shared/core-requests/featureClient.ts';
import type { JsonAnswer } from '../shared/core-requests/fetchJson.ts';

export interface RemoteControlThreadsOptions {
  deviceId(): string;
  isSignedIn(): boolean;
  ownerKey(): string;
  request: FeatureClient;
  signer: Pick<CoreDeviceSigner, 'remoteControlThread'>;
  /** Its waiting messages may go now. */
  onThreadEnabled?(conversationId: string): void;
  clock?: Clock;
}

export const isRemoteControlPath = (path: string): boolean =>
  [remoteControlRoutes.list, remoteControlRoutes.change, conversationRoutes.metadata].some(one => one.accepts(path));

const TIMEOUT_MS = 15_000;
/** Of a thread that could not be read when a task had just been started from elsewhere. */
const LOOKS = 4;
const LOOK_AGAIN_MS = 5_000;

const thread = record({
  conversationId: readConversationId,
  nodeId: like(DEVICE_NODE_ID),
  enabled: bool,
  deviceSwitch: bool,
  effective: bool,
  generation: count,
  changedAt: present(nullable(text(undefined, 0))),
});
export const parseRemoteControlThread = orNull(thread);

type Failure = Extract<RemoteControlThreadAnswer, { ok: false }>;
const failure = (code: string, more: Partial<Failure> = {}): Failure => ({ ok: false, code, ...more });
const notFound = (status?: number) =>
  failure('remote_control_thread_not_found', status === undefined ? {} : { status });

export type RemoteControlThreads = ReturnType<typeof createRemoteControlThreadBridge>;

export function createRemoteControlThreadBridge(options: RemoteControlThreadsOptions) {
  const { ownerKey, request, signer, onThreadEnabled = () => {}, clock = systemClock } = options;
  const claims = createJoinedWork<string, RemoteControlThreadAnswer>();

  /** This computer's node, or why nothing can be asked. */
  function ready(): string | Failure {
    if (!options.isSignedIn()) return failure('remote_control_auth_required');
    const device = digest(options.deviceId());
    return device === undefined ? failure('device_identity_unavailable') : deviceNodeIdForDeviceId(device);
  }

  /** Every answer is for whoever asked. */
  async function ask(owner: string, path: string, init: FeatureRequest = {}): Promise<JsonAnswer | Failure> {
    let answer: JsonAnswer;
    try {
      answer = await request(path, { ...init, timeoutMs: TIMEOUT_MS });
    } catch {
      return failure('remote_control_thread_request_failed');
    }
    return ownerKey() === owner ? answer : failure('remote_control_auth_changed');
  }
  function refused(answer: JsonAnswer): Failure {
    const fallback = 'remote_control_thread_request_failed';
    const code = featureFailure(answer, { absent: REMOTE_CONTROL_THREAD_UNAVAILABLE_CODE, fallback });
    const reason = featureReason(answer);
    return failure(code, { status: answer.status, ...(reason !== null && { reason }) });
  }
  const isFailure = (value: JsonAnswer | Failure): value is Failure => 'code' in value;
  const invalid = () => failure('remote_control_thread_response_invalid');

  async function get(conversationId: unknown): Promise<RemoteControlThreadAnswer> {
    const id = readConversationId(conversationId);
    if (id === undefined) return notFound();
    const nodeId = ready();
    if (typeof nodeId !== 'string') return nodeId;
    const answer = await ask(ownerKey(), remoteControlRoutes.list.path({ conversationId: id }));
    if (isFailure(answer)) return answer;
    if (!answer.ok) return refused(answer);
    const rows = isRecord(answer.data) && own(answer.data, 'ok') === true ? own(answer.data, 'threads') : null;
    if (!Array.isArray(rows)) return invalid();
    const found = rows
      .map(row => parseRemoteControlThread(row))
      .find(row => row?.nodeId === nodeId && row.conversationId === id);
    const off = { enabled: false, deviceSwitch: null, effective: false, generation: 0, changedAt: null };
    return { ok: true, thread: found ?? { conversationId: id, nodeId, ...off } };
  }

  async function set(conversationId: unknown, enabled: unknown): Promise<RemoteControlThreadAnswer> {
    const id = readConversationId(conversationId);
    if (id === undefined) return notFound();
    if (typeof enabled !== 'boolean') return failure('remote_control_thread_request_invalid');
    const nodeId = ready();
    if (typeof nodeId !== 'string') return nodeId;
    const owner = ownerKey();
    const shown = await ask(owner, conversationRoutes.metadata.path({ conversationId: id }));
    if (isFailure(shown)) return shown;
    if (!shown.ok || shownConversation(shown.data) !== id) return notFound(shown.status);
    const signature = signer.remoteControlThread({ conversationId: id, enabled });
    if (!signature) return failure('device_identity_unavailable');
    const path = remoteControlRoutes.change.path({ conversationId: id });
    const answer = await ask(owner, path, { method: 'PUT', body: { enabled, signature } });
    if (isFailure(answer)) return answer;
    if (!answer.ok) return refused(answer);
    const { data } = answer;
    const changed = isRecord(data) && own(data, 'ok') === true ? parseRemoteControlThread(own(data, 'thread')) : null;
    if (changed?.conversationId !== id || changed.nodeId !== nodeId) return invalid();
    if (changed.enabled) {
      try {
        onThreadEnabled(id);
      } catch {
        // It is on all the same.
      }
    }
    return { ok: true, thread: changed };
  }

  /**
   * A task was started from elsewhere, which this computer allows: its conversation is steered from there. One that the
   * person has closed stays closed, since what tells of the start may come again.
   */
  async function openFor(id: string): Promise<RemoteControlThreadAnswer> {
    const owner = ownerKey();
    for (let look = 1; ; look++) {
      const read = await get(id);
      if (read.ok) {
        const { enabled, changedAt } = read.thread as RemoteControlThread;
        return enabled || changedAt !== null ? read : set(id, true);
      }
      if (read.code === REMOTE_CONTROL_THREAD_UNAVAILABLE_CODE || look === LOOKS) return read;
      await pause(clock, LOOK_AGAIN_MS);
      if (ownerKey() !== owner) return failure('remote_control_auth_changed');
    }
  }

  return {
    get,
    set,
    claimRemoteStart: (conversationId: unknown): Promise<RemoteControlThreadAnswer> => {
      const id = readConversationId(conversationId);
      return id === undefined ? Promise.resolve(notFound()) : claims(id, () => openFor(id));
    },
  };
}

function shownConversation(data: unknown): unknown {
  const conversation = isRecord(data) ? own(data, 'conversation') : null;
  if (!isRecord(conversation)) return null;
  const metadata = own(conversation, 'metadata');
  return own(conversation, 'conversationId') ?? (isRecord(metadata) ? own(metadata, 'conversationId') : null);
}
