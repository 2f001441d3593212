/** What goes on for the person beside the chat in front of them, here and on their other devices. */
import type { Log } from '../../shared/log.ts';
import type { EventPayloads } from '../../window-contract/eventPayloads.ts';
import { type AskedWindow, windowActivityOf } from '../device-node/polling/idlePollPolicy.ts';
import { createRoutePort } from '../shared/core-requests/routeBridge.ts';
import type { Notifications } from '../shared/native/notifications.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import { createBrowserCompanion } from './browserCompanion.ts';
import { type DeviceQueueOptions, openDeviceQueue } from './deviceQueue.ts';
import { createRelays, type RelaysOptions } from './relays.ts';
import { createSupervisorBridge } from './supervisor.ts';
import { createDesktopTaskBridges, type TaskBridgesOptions } from './taskBridges.ts';

type Events = Pick<
  EventPayloads,
  | 'deviceQueue:summary'
  | 'deviceQueue:releasable'
  | 'deviceQueue:open'
  | 'chat:agentTask'
  | 'notifications:updated'
  | 'notifications:activate'
>;

type OfQueue =
  | 'chat'
  | 'nodeId'
  | 'deviceId'
  | 'signer'
  | 'fetchJson'
  | 'baseUrl'
  | 'userToken'
  | 'placementRequest'
  | 'remoteTaskStartAllowed'
  | 'onSessionRevoked'
  | 'language'
  | 'clock';

type OfBridges = 'bffRequest' | 'runFacts' | 'sendGatedApproval' | 'isSignedIn';

export interface TasksOptions
  extends Pick<DeviceQueueOptions, OfQueue>,
    Pick<TaskBridgesOptions, OfBridges>,
    Pick<RelaysOptions, 'bases' | 'heartbeat'> {
  settings: Pick<KeyValueStore, 'get'>;
  chatStore: DeviceQueueOptions['store'];
  send<Channel extends keyof Events>(channel: Channel, payload: Events[Channel]): void;
  window(): AskedWindow | null;
  notifications: Notifications;
  log: Log;
}

export function openTasks(options: TasksOptions) {
  const { settings, window, notifications, send, log } = options;
  const notificationsEnabled = () => settings.get('notificationsEnabled') !== false;
  const isForeground = () => windowActivityOf(window()) === 'focused';

  /** Another number: the conversation of a notice belongs to somebody else. */
  let owner = 0;
  const queue = openDeviceQueue({
    ...options,
    store: options.chatStore,
    notificationsEnabled,
    isForeground,
    log,
    emit: send,
    notify({ conversationId, ...words }) {
      const by = owner;
      void notifications.show(words, () => void (by === owner && send('deviceQueue:open', { conversationId })));
    },
  });

  const bridges = createDesktopTaskBridges({
    ...options,
    notificationsEnabled,
    isForeground,
    send,
    log,
    windowActivity: () => windowActivityOf(window()),
    showSystemNotification: (words, onClick) => notifications.show(words, onClick),
  });

  const relays = createRelays(options);
  const supervisor = createSupervisorBridge(
    createRoutePort({ ...options, baseUrl: options.bases.gateway, timeoutMs: 15_000 }),
  );

  return {
    handlers: {
      ...queue.handlers,
      ...bridges.handlers,
      ...relays.handlers,
      ...createBrowserCompanion(relays.relay).handlers,
      'orchestrator:request': (_event: unknown, path: unknown, init: unknown) => supervisor(path, init),
    },
    observeRunEvent: bridges.observeRunEvent,
    ownerChanged(): void {
      owner++;
      notifications.closeAll();
      bridges.clearOwner();
      // Whoever signs in is known once this is over.
      queueMicrotask(() => {
        bridges.wake();
        queue.nudge();
      });
    },
    nudgeDeviceQueue: queue.nudge,
    remoteStartAccepted: queue.claimRemoteStart,
    remoteSettingsChanged: queue.forgetAutoSend,
    start(): void {
      queue.start();
      bridges.startPolling();
    },
    stop(): void {
      queue.stop();
      bridges.stopPolling();
    },
  };
}
