/** Messages from the person's other devices, from the question at Core to the run on this computer. */
import type { SessionPlacementAnswer } from '../../core-adapter/device-node/sessionPlacement.ts';
import type { SessionDeviceQueuedMessageV1 } from '../../core-adapter/tasks/deviceQueue.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import type { DeviceQueueAnswer } from '../../window-contract/requests/deviceQueue.ts';
import type { Chat } from '../chat/chat.ts';
import { createFeatureClient, type FeatureClientOptions } from '../shared/core-requests/featureClient.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import { createDeviceQueueClaims } from './deviceQueueClaims.ts';
import { createDeviceQueueLoop, type DeviceQueueLoopOptions } from './deviceQueueLoop.ts';
import { createDeviceQueueRequests, isDeviceQueuePath } from './deviceQueueRequests.ts';
import { createPlacementListSummarySource, createSummaryLongPollSource, isSummaryPath } from './deviceQueueSummary.ts';
import {
  createRemoteControlThreadBridge,
  isRemoteControlPath,
  type RemoteControlThreadsOptions,
} from './remoteControlThreads.ts';

export interface DeviceQueueOptions
  extends Pick<
      DeviceQueueLoopOptions,
      | 'nodeId'
      | 'emit'
      | 'notify'
      | 'notificationsEnabled'
      | 'isForeground'
      | 'language'
      | 'onSessionRevoked'
      | 'log'
      | 'random'
    >,
    Pick<RemoteControlThreadsOptions, 'deviceId' | 'signer'>,
    Pick<FeatureClientOptions, 'fetchJson' | 'userToken' | 'baseUrl'> {
  store: Pick<KeyValueStore, 'get' | 'set' | 'delete'>;
  chat: Pick<Chat, 'unsent' | 'ownerKey'> & {
    sending: Pick<Chat['sending'], 'deliver' | 'isBusy'>;
    conversations: Pick<Chat['conversations'], 'handleGetCoreSession'>;
  };
  placementRequest(op: 'conversations.list', args: unknown): Promise<SessionPlacementAnswer>;
  /** Null while the Runner can't say. */
  remoteTaskStartAllowed(): Promise<boolean | null>;
  clock?: Clock;
}

const AUTO_SEND_KEPT_MS = 60_000;

export function openDeviceQueue(options: DeviceQueueOptions) {
  const { chat, userToken, clock = systemClock } = options;
  const { ownerKey } = chat;
  const isSignedIn = () => userToken() !== '';
  let isQuitting = false;
  const client = (isPath: (path: string) => boolean) =>
    createFeatureClient({ ...options, isPath, signInCode: 'remote_control_auth_required' });
  const queue = createDeviceQueueRequests(client(isDeviceQueuePath));

  /** In the same chat others may wait for another computer of the person. */
  async function listHere(conversationId: unknown): ReturnType<typeof queue.list> {
    const listed = await queue.list(conversationId);
    return listed.ok ? { ...listed, items: listed.items.filter(one => one.nodeId === options.nodeId()) } : listed;
  }

  const claims = createDeviceQueueClaims({
    store: options.store,
    queue,
    unsent: chat.unsent,
    deliver: chat.sending.deliver,
    ownerKey,
    projectOf: async id => (await chat.conversations.handleGetCoreSession(id))?.projectId ?? null,
    isQuitting: () => isQuitting,
    told: (how, conversationId, origin) => loop.notify(how, conversationId, origin),
    log: options.log,
  });

  let autoSend: { owner: string; at: number; isAllowed: Promise<boolean | null> } | null = null;
  async function autoSendAllowed(): Promise<boolean | null> {
    const owner = ownerKey();
    const age = autoSend?.owner === owner ? clock.now() - autoSend.at : Number.POSITIVE_INFINITY;
    const isFresh = age >= 0 && age < AUTO_SEND_KEPT_MS;
    const asked = (autoSend =
      autoSend && isFresh ? autoSend : { owner, at: clock.now(), isAllowed: options.remoteTaskStartAllowed() });
    const isAllowed = await asked.isAllowed.catch(() => null);
    // Core may have answered before the person changed it.
    if (asked !== autoSend) return autoSendAllowed();
    // A Runner that is only starting has no word yet.
    if (isAllowed === null) asked.at = Number.NEGATIVE_INFINITY;
    return isAllowed;
  }

  const loop = createDeviceQueueLoop({
    ...options,
    isSignedIn,
    ownerKey,
    queue: { list: listHere },
    claims,
    busy: chat.sending.isBusy,
    autoSendAllowed,
    clock,
    longPoll: createSummaryLongPollSource(client(isSummaryPath)),
    source: createPlacementListSummarySource(options.placementRequest),
  });

  /** Once a conversation is steered from elsewhere, what waits in it may go. */
  async function release(conversationId: string): Promise<void> {
    const owner = ownerKey();
    loop.open(conversationId);
    const listed = await listHere(conversationId);
    if (!listed.ok || listed.items.length === 0 || ownerKey() !== owner) return;
    const queueIds = listed.items.map(({ queueId }) => queueId);
    loop.letGo(conversationId, queueIds);
  }
  const threads = createRemoteControlThreadBridge({
    ...options,
    isSignedIn,
    ownerKey,
    request: client(isRemoteControlPath),
    onThreadEnabled: id => void release(id),
  });

  async function claim(
    conversationId: string | null,
    queueId: string | null,
  ): Promise<DeviceQueueAnswer<{ item: SessionDeviceQueuedMessageV1 }>> {
    if (conversationId === null || queueId === null) {
      return { ok: false, status: 400, code: 'device_queue_request_invalid' };
    }
    if (chat.sending.isBusy(conversationId)) {
      loop.notTaken();
      return { ok: false, status: 409, code: 'conversation_busy' };
    }
    const owner = ownerKey();
    const listed = await queue.list(conversationId);
    // It would be noted as the next one's, text and all.
    if (ownerKey() !== owner) return { ok: false, status: 0, code: 'remote_control_auth_changed' };
    const item = listed.ok ? listed.items.find(one => one.queueId === queueId) : undefined;
    const answer = await claims.claim(conversationId, queueId, item);
    return answer.ok ? { ok: true, item: answer.item } : answer;
  }

  return {
    handlers: {
      'deviceQueue:list': (_event: unknown, conversationId: string | null) => queue.list(conversationId),
      'deviceQueue:claim': async (_event: unknown, conversationId: string | null, queueId: string | null) => {
        try {
          return await claim(conversationId, queueId);
        } finally {
          loop.nudge();
        }
      },
      'deviceQueue:delete': async (_event: unknown, conversationId: string | null, queueId: string | null) => {
        const answer = await queue.remove(conversationId, queueId);
        loop.nudge();
        return answer;
      },
      'deviceQueue:waiting': () => loop.waiting(),
      'deviceQueue:viewing': (_event: unknown, conversationId: string | null) => loop.setViewing(conversationId),
      'remoteControl:getThread': (_event: unknown, conversationId: string | null) => threads.get(conversationId),
      'remoteControl:setThread'(_event: unknown, conversationId: string | null, enabled: unknown) {
        // At once, whenever Core hears of it.
        if (enabled === false && conversationId !== null) loop.close(conversationId);
        return threads.set(conversationId, enabled);
      },
    },
    nudge: loop.nudge,
    claimRemoteStart: threads.claimRemoteStart,
    /** The person may have changed what others may start here. */
    forgetAutoSend(): void {
      autoSend = null;
      loop.nudge();
    },
    start: loop.start,
    stop(): void {
      isQuitting = true;
      loop.stop();
    },
  };
}
