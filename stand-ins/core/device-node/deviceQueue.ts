import { createHash } from 'node:crypto';
import { conversationRoutes } from '../../../core-contracts/conversations/routes.ts';
import { deviceBffRoutes } from '../../../core-contracts/device-node/routes.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { Core } from '../core.ts';
import { type AskedByUser, header, hex, iso } from '../server/accounts.ts';
import { notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';
import { createBell } from '../server/longPoll.ts';
import type { Records } from '../server/records.ts';

/** A message that waits in a conversation until its device takes it. */
export interface QueuedMessage {
  queueId: string;
  conversationId: string;
  nodeId: string;
  state: 'queued' | 'claimed' | 'deleted';
  userText: string | null;
  attachments: unknown[];
  clientMessageId: string | null;
  originSurface: 'ios' | 'web' | 'android' | 'desktop' | null;
  createdAt: string;
}

export type DeviceQueue = ReturnType<typeof openDeviceQueue>;

export function openDeviceQueue({ records, clock }: { records: Records; clock: Clock }) {
  const shelf = records.listed<QueuedMessage>('device-queue');
  const bell = createBell(clock);
  const waitingFor = (nodeId: string) => shelf.all().filter(one => one.nodeId === nodeId && one.state === 'queued');
  const put = (message: QueuedMessage) => {
    shelf.put(message.queueId, message);
    bell.ring();
    return message;
  };
  return {
    bell,
    put,
    get: shelf.get,
    waitingFor,
    waitingIn: (conversationId: string) =>
      shelf.all().filter(one => one.conversationId === conversationId && one.state === 'queued'),
    /** What a phone does that writes to a conversation of this device. */
    add: (of: { conversationId: string; nodeId: string; userText: string; attachments?: unknown[] }) =>
      put({
        queueId: hex('sq'),
        state: 'queued',
        attachments: [],
        clientMessageId: null,
        originSurface: 'ios',
        createdAt: iso(clock.now()),
        ...of,
      }),
    /** Changes exactly when what waits for the node does. */
    generation: (nodeId: string) => {
      const ids = waitingFor(nodeId).map(one => one.queueId);
      return `dq_${createHash('sha256').update(ids.join()).digest('hex').slice(0, 24)}`;
    },
  };
}

export function deviceQueueHandlers({ accounts, conversations, deviceQueue }: Core) {
  const item = (request: AskedByUser & { values: { conversationId: string; queueId: string } }) => {
    const { conversationId, queueId } = request.values;
    const found = deviceQueue.get(queueId);
    return found?.conversationId === conversationId && conversations.get(conversationId, request.account.userId)
      ? found
      : null;
  };
  return [
    ...serve(conversationRoutes, accounts.signedIn, {
      deviceQueue({ account, values }) {
        if (!conversations.get(values.conversationId, account.userId)) return notFound('conversation');
        return ok({ items: deviceQueue.waitingIn(values.conversationId) });
      },
      deviceQueueClaim(request) {
        const found = item(request);
        if (!found) return notFound('session_queue_item');
        if (!request.session.productForm.startsWith('veskbrell_desktop')) {
          return refuse(403, 'session_queue_desktop_required', 'Only a desktop claims what waits for a device.');
        }
        if (found.state !== 'queued') return refuse(409, 'session_queue_not_claimable', 'This message was taken.');
        // The text is handed over once, and gone here.
        deviceQueue.put({ ...found, state: 'claimed', userText: null });
        return ok({ item: { ...found, state: 'claimed' } });
      },
      deviceQueueEntry(request) {
        const found = item(request);
        if (!found) return notFound('session_queue_item');
        deviceQueue.put({ ...found, state: 'deleted', userText: null });
        return ok();
      },
    }),
    ...serve(deviceBffRoutes, accounts.signedIn, {
      async queueSummary(request) {
        const { nodeId, waitMs = '0' } = request.values;
        const known = /^"(.+)"$/.exec(header(request, 'if-none-match') ?? '')?.[1];
        const look = () => (deviceQueue.generation(nodeId) === known ? null : true);
        const changed = await deviceQueue.bell.waitFor(look, Math.min(Number(waitMs), 25_000), request.gone);
        const generation = deviceQueue.generation(nodeId);
        if (!changed) return new Reply(304, undefined, { etag: `"${generation}"` });
        const counts = new Map<string, number>();
        for (const { conversationId } of deviceQueue.waitingFor(nodeId)) {
          counts.set(conversationId, (counts.get(conversationId) ?? 0) + 1);
        }
        const sessions = [...counts].map(([conversationId, queuedCount]) => ({ conversationId, queuedCount }));
        return ok({ generation, nodeId, sessions }, { etag: `"${generation}"` });
      },
    }),
  ];
}
