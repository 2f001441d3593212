/**
 * Takes a message that waits for this computer, and makes a run of it: one, or a notice that it was not sent. Core forgets
 * the text as soon as it hands it over. So the claim is noted on the disk before it is made, with the text as it was listed,
 * and the text is there, in the chat's store of unsent messages, before anything else happens with it.
 */
import { randomUUID } from 'node:crypto';
import {
  type DeviceQueueOrigin,
  queuedAttachmentForSend,
  type SessionDeviceQueuedMessageV1,
} from '../../core-adapter/tasks/deviceQueue.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { DEVICE_QUEUE_ORIGINS, DEVICE_QUEUE_UNAVAILABLE_CODE } from '../../core-contracts/tasks/deviceQueue.ts';
import type { Log } from '../../shared/log.ts';
import { ifReads, type Read, readable, record } from '../../shared/reading/read.ts';
import { any, like, oneOf, text } from '../../shared/reading/values.ts';
import type { ChatSendAnswer } from '../../window-contract/requests/chat.ts';
import { AUTHENTICATION_CHANGED } from '../chat/heldConversations.ts';
import type { UnsentMessage, UnsentMessages } from '../chat/unsent.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import type { DeviceQueueFailure, DeviceQueueRequests } from './deviceQueueRequests.ts';

const note = record({
  queueId: like(ID_FORMS.queueId),
  conversationId: text(128),
  origin: text(64),
  text: ifReads(text(undefined, 0)),
  attachments: ifReads(readable(any)),
});
type Note = Read<typeof note>;
const readNotes = readable(note);

export const REMOTE_START_FORBIDDEN = 'remote_start_forbidden';
const NOT_SENT = 'device_queue_send_failed';
/** Of chats that nobody opens. */
const MAX_REFUSED = 50;

export interface DeviceQueueClaimsOptions {
  /** Of the chats. */
  store: Pick<KeyValueStore, 'get' | 'set' | 'delete'>;
  queue: DeviceQueueRequests;
  unsent: Pick<UnsentMessages, 'keep' | 'letGo' | 'messages' | 'account'>;
  deliver(message: UnsentMessage): Promise<{ answer: ChatSendAnswer; isAwaited: boolean }>;
  /** Of the conversation: where its folder is bound here, the run works there. Rejects when Core can't be asked. */
  projectOf(conversationId: string): Promise<string | null>;
  ownerKey(): string;
  isQuitting(): boolean;
  /** A message that had been claimed did not go. Of a lost one even the text is gone, and no chat can show it. */
  told(how: 'failed' | 'lost', conversationId: string, origin: DeviceQueueOrigin): void;
  log: Pick<Log, 'info' | 'warn'>;
}

export interface ClaimedMessage {
  ok: true;
  item: SessionDeviceQueuedMessageV1;
  /** True once it is a run. */
  sent: Promise<boolean>;
}

/** An older Core, and one that hides an agent's chat from who asks in another's name, may still have it. */
const SAY_NOTHING: ReadonlySet<string> = new Set([DEVICE_QUEUE_UNAVAILABLE_CODE, 'vesk_scope_not_found']);
const isGone = ({ status, code }: DeviceQueueFailure) => [404, 409, 410].includes(status) && !SAY_NOTHING.has(code);

const originOf = (value: string | undefined): DeviceQueueOrigin => oneOf(DEVICE_QUEUE_ORIGINS)(value) ?? null;

export type DeviceQueueClaims = ReturnType<typeof createDeviceQueueClaims>;

export function createDeviceQueueClaims(options: DeviceQueueClaimsOptions) {
  const { store, queue, unsent, deliver, projectOf, ownerKey, isQuitting, told, log } = options;
  /** By the ids of the queue; a message that had no id of its own is sent under the same one. */
  const claiming = new Set<string>();
  const beingSent = new Set<string>();

  const notesOf = (account: string): Note[] => readNotes(store.get(`claims.${account}`)) ?? [];
  function write(account: string, notes: readonly Note[]) {
    if (notes.length > 0) store.set(`claims.${account}`, notes);
    else store.delete(`claims.${account}`);
  }
  const forget = (account: string, queueId: string) =>
    write(
      account,
      notesOf(account).filter(one => one.queueId !== queueId),
    );

  function keepRefused(message: UnsentMessage, account: string) {
    unsent.keep(message, account);
    const refused = unsent.messages().filter(one => one.refusal);
    for (const { clientMessageId } of refused.slice(0, -MAX_REFUSED)) unsent.letGo(clientMessageId, account);
  }

  /** The claim had taken it, and its answer never came: what was listed before comes back to the field of its chat. */
  function lost({ queueId, conversationId, origin, text: listed = '', attachments = [] }: Note, account: string) {
    forget(account, queueId);
    if (listed === '' && attachments.length === 0) return told('lost', conversationId, originOf(origin));
    const ids = { clientMessageId: queueId, runId: randomUUID(), assistantMessageId: randomUUID() };
    const refusal = { success: false, errorCode: NOT_SENT };
    keepRefused(
      { ...ids, sessionId: conversationId, text: listed, attachments, choices: {}, origin, refusal },
      account,
    );
    told('failed', conversationId, originOf(origin));
  }

  /** Sends what is on the disk already. */
  async function send(message: UnsentMessage, account: string): Promise<boolean> {
    const { clientMessageId: id, sessionId } = message;
    const owner = ownerKey();
    beingSent.add(id);
    const letGo = unsent.keep(message, account);
    try {
      const { answer, isAwaited } = await deliver(message).catch(() => ({
        answer: { success: false } as ChatSendAnswer,
        isAwaited: false,
      }));
      // It goes when this person is here again, or when the application is.
      const isRenewed = answer.errorCode === AUTHENTICATION_CHANGED;
      const isLeft = !answer.success && (ownerKey() !== owner || isRenewed || isQuitting());
      if (isLeft) return false;
      const code = answer.errorCode ?? NOT_SENT;
      // Nobody but this computer has the text: it comes back to the field of its chat, which a waiting page does at once.
      if (answer.success || isAwaited || code === 'conversation_ended') letGo();
      else keepRefused({ ...message, refusal: { ...answer, errorCode: code } }, account);
      if (!answer.success) {
        log.warn(`Device queue: the claimed message was not sent (${code}).`);
        // Whoever stopped it knows.
        if (code !== 'stopped') told('failed', sessionId, originOf(message.origin));
      }
      return answer.success;
    } finally {
      beingSent.delete(id);
    }
  }

  async function claim(
    conversationId: string,
    queueId: string,
    /** As it waited there. */
    listed?: SessionDeviceQueuedMessageV1,
    /** Asked right before: until then the person can still forbid it. */
    mayGo = async () => true,
  ): Promise<ClaimedMessage | DeviceQueueFailure> {
    const [owner, account] = [ownerKey(), unsent.account()];
    const gone = { ok: false, status: 0, code: 'remote_control_auth_changed' } as const;
    if (account === '' || claiming.has(queueId)) return { ...gone, status: 409, code: 'conversation_busy' };
    claiming.add(queueId);
    try {
      const projectId = await projectOf(conversationId);
      if (!(await mayGo())) return { ...gone, code: REMOTE_START_FORBIDDEN };
      if (ownerKey() !== owner || isQuitting()) return gone;
      const notes = notesOf(account);
      const before = notes.find(one => one.queueId === queueId);
      const filesOf = (item: SessionDeviceQueuedMessageV1) =>
        item.attachments.flatMap(one => queuedAttachmentForSend(one, conversationId) ?? []);
      const note = {
        queueId,
        conversationId,
        origin: listed?.originSurface ?? 'other',
        ...(listed && { text: listed.userText ?? '', attachments: filesOf(listed) }),
      };
      if (!before) write(account, [...notes, note]);
      const answer = await queue.claim(conversationId, queueId);
      if (!answer.ok) {
        const isClear = answer.status >= 400 && answer.status < 500 && ![408, 425, 429].includes(answer.status);
        if (!before && isClear) forget(account, queueId);
        if (before && isGone(answer)) lost(before, account);
        return answer;
      }
      const { item } = answer;
      const known = like(ID_FORMS.runId)(item.clientMessageId);
      const message: UnsentMessage = {
        sessionId: conversationId,
        text: item.userText ?? '',
        clientMessageId: known ?? queueId,
        attachments: filesOf(item),
        choices: projectId === null ? {} : { projectId },
        runId: randomUUID(),
        assistantMessageId: randomUUID(),
        origin: item.originSurface ?? 'other',
      };
      unsent.keep(message, account);
      forget(account, queueId);
      const facts = `conversation=${conversationId}, origin=${message.origin}, attachments=${message.attachments.length}`;
      log.info(`Device queue: claimed a queued message on this computer and sent it (${facts}).`);
      const isTheirs = ownerKey() === owner;
      return {
        ok: true,
        item: { ...item, clientMessageId: message.clientMessageId },
        sent: isTheirs ? send(message, account) : Promise.resolve(false),
      };
    } catch {
      return { ok: false, status: 0, code: 'device_queue_request_failed' };
    } finally {
      claiming.delete(queueId);
    }
  }

  return {
    claim,

    /** What the last process, or this person's last session, left between claim and run. */
    async settle(): Promise<void> {
      const [owner, account] = [ownerKey(), unsent.account()];
      if (account === '') return;
      for (const message of unsent.messages()) {
        const { origin, refusal, clientMessageId: id } = message;
        if (origin !== undefined && !refusal && !beingSent.has(id)) void send(message, account);
      }
      for (const note of notesOf(account)) {
        const { queueId, conversationId } = note;
        if (claiming.has(queueId)) continue;
        const answer = await queue.list(conversationId);
        if (ownerKey() !== owner || claiming.has(queueId)) return;
        // One that is still there is claimed again.
        const isTaken = answer.ok ? !answer.items.some(one => one.queueId === queueId) : isGone(answer);
        if (isTaken) lost(note, account);
      }
    },
  };
}
