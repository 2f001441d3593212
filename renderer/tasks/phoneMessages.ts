/** Messages that the person sent from another device to a chat of this computer: they come to the chat that is open. */
import { queuedAttachmentForSend, type SessionDeviceQueuedMessageV1 } from '../../core-adapter/tasks/deviceQueue.ts';
import { quoted } from '../../shared/shownText.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { DeviceQueueReleasable, DeviceQueueSummary } from '../../window-contract/requests/deviceQueue.ts';
import { PhoneIcon } from '../design/icons.tsx';
import type { Ask, OngoingWork } from '../page/slots.ts';
import { ask, isRefusal, lossOf, type Refusal, settled } from '../state/bridge.ts';
import { phoneWords } from './phoneWords.ts';

export interface PhoneMessagesOptions {
  api: Pick<WindowApi, 'deviceQueue'>;
  asks: { put(ask: Ask): void; drop(id: string): void };
  now: { put(now: OngoingWork): void; drop(id: string): void };
  /** Shows a message that is on its way. */
  show(conversationId: string, message: { id: string; text: string; files: readonly unknown[] }): void;
  /** Something was sent there by the main process alone. */
  reload(conversationId: string): void;
  /** The nodes of the person's other computers: what waits for them is told elsewhere. */
  others(): readonly string[];
}

const refusalOf = (answer: { code?: string }): Refusal => ({
  success: false,
  ...(answer.code && { code: answer.code }),
  ...lossOf(answer),
});

export function createPhoneMessages({ api, asks, now, show, reload, others }: PhoneMessagesOptions) {
  const { deviceQueue } = api;
  /** The ids of their cards, by conversation. */
  const shown = new Map<string, readonly string[]>();
  const lines = new Set<string>();
  let turn = 0;

  /** It waits there no more. */
  async function isTaken(conversationId: string, queueId: string) {
    const listed = await deviceQueue.list(conversationId);
    return listed.ok ? !listed.items.some(one => one.queueId === queueId) : null;
  }
  async function send(conversationId: string, queueId: string): Promise<Refusal | null> {
    const claim = async () => {
      const answer = await ask(deviceQueue.claim(conversationId, queueId));
      return 'ok' in answer && answer.ok ? answer : refusalOf(answer);
    };
    // Where it was taken all the same, the main process gives its text back to the field.
    const claimed = await settled(claim(), () => isTaken(conversationId, queueId));
    if (isRefusal(claimed)) return claimed;
    if (claimed === true) return null;
    const { clientMessageId: id, userText, attachments } = claimed.item;
    const files = attachments.flatMap(one => queuedAttachmentForSend(one, conversationId) ?? []);
    if (id !== null) show(conversationId, { id, text: userText ?? '', files });
    return null;
  }
  async function remove(conversationId: string, queueId: string): Promise<Refusal | null> {
    const removed = async () => {
      const answer = await ask(deviceQueue.remove(conversationId, queueId));
      return 'ok' in answer && answer.ok ? true : refusalOf(answer);
    };
    const answer = await settled(removed(), () => isTaken(conversationId, queueId));
    return isRefusal(answer) ? answer : null;
  }

  function put(item: SessionDeviceQueuedMessageV1): string {
    const { queueId, conversationId: chat, originSurface, userText, createdAt } = item;
    const id = `queue:${queueId}`;
    asks.put({
      id,
      chat,
      isWhole: true,
      icon: PhoneIcon,
      since: Date.parse(createdAt ?? '') || 0,
      question: phoneWords[originSurface ?? 'other'],
      about: userText ?? '',
      choices: [
        { verb: phoneWords.send, kind: 'primary', run: () => send(chat, queueId) },
        { verb: phoneWords.remove, run: () => remove(chat, queueId) },
      ],
    });
    return id;
  }

  /** One goes by itself, as soon as its chat is free. Which one it is may not be known yet. */
  function putNext(chat: string, next?: SessionDeviceQueuedMessageV1) {
    const line = { id: `queue:${chat}`, chat, icon: PhoneIcon };
    if (!next?.userText) return now.put({ ...line, words: phoneWords.waits });
    const from = phoneWords[next.originSurface ?? 'other'];
    const { zh, en } = phoneWords.isNext;
    const about = { zh: `${from.zh} · ${zh}`, en: `${from.en} · ${en}` };
    now.put({ ...line, words: quoted(next.userText), about });
  }

  async function waitingIn(conversationId: string) {
    const listed = await ask(deviceQueue.list(conversationId));
    return 'ok' in listed && listed.ok ? listed.items.filter(one => !others().includes(one.nodeId)) : null;
  }

  async function showWaiting({ conversations, sent = [] }: DeviceQueueSummary): Promise<void> {
    const mine = ++turn;
    for (const id of sent) reload(id);
    const going = new Set(conversations.filter(one => one.auto).map(one => one.conversationId));
    for (const id of lines) {
      if (going.has(id)) continue;
      lines.delete(id);
      now.drop(`queue:${id}`);
    }
    for (const id of going) {
      if (!lines.has(id)) putNext(id);
      lines.add(id);
    }
    const held = conversations.filter(one => !one.auto).map(one => one.conversationId);
    for (const [id, cards] of shown) {
      if (held.includes(id)) continue;
      for (const card of cards) asks.drop(card);
      shown.delete(id);
    }
    for (const id of held) {
      const items = await waitingIn(id);
      if (mine !== turn) return;
      if (!items) continue;
      const cards = items.map(put);
      for (const card of shown.get(id) ?? []) if (!cards.includes(card)) asks.drop(card);
      shown.set(id, cards);
    }
    for (const id of going) {
      const items = await waitingIn(id);
      if (mine !== turn) return;
      putNext(
        id,
        items?.find(one => one.state === 'queued'),
      );
    }
  }

  /** In their order; where one can't go now, the main process goes on with it. */
  async function release({ conversationId, queueIds }: DeviceQueueReleasable): Promise<void> {
    for (const queueId of queueIds) if (await send(conversationId, queueId)) return;
  }

  return {
    /** What has been waiting since before this page. */
    async load(): Promise<void> {
      const before = turn;
      const answer = await ask(deviceQueue.waiting());
      if ('conversations' in answer && before === turn) await showWaiting(answer);
    },
    showWaiting,
    release,
  };
}
