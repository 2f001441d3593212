/** Messages from the person's other devices that wait for this computer, and whether a chat is steered from there. */
import type { SessionDeviceQueuedMessageV1 } from '../../core-adapter/tasks/deviceQueue.ts';
import { nullable } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { flagOrNull, idOrNull } from './arguments.ts';
import type { Hear, PlainGroup, Unsubscribe } from './group.ts';
import { request } from './request.ts';

export interface DeviceQueueSummary {
  /** `auto`: they are sent by themselves as soon as the conversation is free. */
  conversations: { conversationId: string; count: number; auto: boolean }[];
  /** Where a message was sent since the last summary. */
  sent?: string[];
}
/** `claim` each of them, in this order. */
export interface DeviceQueueReleasable {
  conversationId: string;
  queueIds: string[];
  auto?: true;
}
export type DeviceQueueAnswer<T> = ({ ok: true } & T) | { ok: false; status: number; code: string };

export interface RemoteControlThread {
  conversationId: string;
  nodeId: string;
  enabled: boolean;
  /** That of the whole computer; null where Core has no word of this thread. */
  deviceSwitch: boolean | null;
  effective: boolean;
  generation: number;
  changedAt: string | null;
}
export type RemoteControlThreadAnswer =
  { ok: true; thread: RemoteControlThread } | { ok: false; code: string; status?: number; reason?: string };

export const deviceQueueRequests = {
  'deviceQueue:list': request<[conversationId: string], DeviceQueueAnswer<{ items: SessionDeviceQueuedMessageV1[] }>>()(
    idOrNull,
  ),
  /** Sends the message. Who sends it as well, with its `clientMessageId`, gets the answer of the same send. */
  'deviceQueue:claim': request<
    [conversationId: string, queueId: string],
    DeviceQueueAnswer<{ item: SessionDeviceQueuedMessageV1 }>
  >()(idOrNull, idOrNull),
  'deviceQueue:delete': request<[conversationId: string, queueId: string], DeviceQueueAnswer<unknown>>()(
    idOrNull,
    idOrNull,
  ),
  /** For a page that loads: the events tell only what changes. */
  'deviceQueue:waiting': request<[], DeviceQueueSummary>()(),
  'deviceQueue:viewing': request<[conversationId: string | null], void>()(nullable(text(512))),
  'remoteControl:getThread': request<[conversationId: string], RemoteControlThreadAnswer>()(idOrNull),
  'remoteControl:setThread': request<[conversationId: string, enabled: boolean], RemoteControlThreadAnswer>()(
    idOrNull,
    flagOrNull,
  ),
};

type Plain = PlainGroup<'deviceQueue', typeof deviceQueueRequests>;

export const deviceQueueGroup = ({ list, claim, delete: remove, waiting, viewing }: Plain, hear: Hear) => ({
  list,
  claim,
  remove,
  waiting,
  setViewing: viewing,
  onReleasable: (callback: (payload: DeviceQueueReleasable) => void): Unsubscribe =>
    hear('deviceQueue:releasable', payload => callback(payload as DeviceQueueReleasable)),
});
