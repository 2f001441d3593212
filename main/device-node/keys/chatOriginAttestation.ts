/**
 * Tells Core that this computer sent a chat message with just these files, so that its Local Runner may read them without
 * asking again. Said only of files that this process itself handed over; without it the message goes out all the same.
 */
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { isRecord, list, own, record } from '../../../shared/reading/read.ts';
import { code, is, text } from '../../../shared/reading/values.ts';
import {
  type AttachmentReference,
  type ChatOriginAttestationV1,
  type CoreDeviceSigner,
  isChatOriginAttestation,
} from './coreDeviceSignatures.ts';

const readReference = record({ attachmentId: text(), contentHash: text() });
const readConversationId = code(512);

export interface UploadedAttachment extends AttachmentReference {
  /** The account that it was uploaded under; empty when nobody is signed in. */
  ownerKey: string;
  conversationId: string;
}

export type UploadedAttachmentLedger = ReturnType<typeof createUploadedAttachmentLedger>;

/** What this process uploaded of late. Forgotten with the process, and whenever the signed-in identity changes. */
export function createUploadedAttachmentLedger({
  clock = systemClock,
  ttlMs = 3_600_000,
  max = 256,
}: {
  clock?: Clock;
  ttlMs?: number;
  max?: number;
} = {}) {
  const recordedAt = new Map<string, number>();
  const keyOf = (entry: UploadedAttachment) =>
    [entry.ownerKey, entry.conversationId, entry.attachmentId, entry.contentHash].join('\0');

  function prune() {
    for (const [key, at] of recordedAt) if (Math.abs(clock.now() - at) > ttlMs) recordedAt.delete(key);
    for (const key of recordedAt.keys()) {
      if (recordedAt.size <= max) break;
      recordedAt.delete(key);
    }
  }

  return {
    record(entry: UploadedAttachment): void {
      if (!entry.ownerKey || !readConversationId(entry.conversationId) || !readReference(entry)) return;
      const key = keyOf(entry);
      // The newest place is the last one.
      recordedAt.delete(key);
      recordedAt.set(key, clock.now());
      prune();
    },
    has(entry: UploadedAttachment): boolean {
      prune();
      return recordedAt.has(keyOf(entry));
    },
    clear: () => recordedAt.clear(),
    get size(): number {
      return recordedAt.size;
    },
  };
}

/** The same uploader, whose successful uploads are remembered. */
export function withUploadLedger<U extends { upload(input: never, onProgress: never): Promise<unknown> }>(
  uploader: U,
  { ownerKey, ledger }: { ownerKey(): string; ledger: Pick<UploadedAttachmentLedger, 'record'> },
): U {
  async function upload(...given: unknown[]): Promise<unknown> {
    const owner = ownerKey();
    const outcome: unknown = await Reflect.apply(uploader.upload, uploader, given);
    try {
      const input = readUpload(given[0]);
      const reference = readUploaded(outcome)?.attachmentRef;
      // Under another account by now, it is nobody's to attest.
      if (input && reference && ownerKey() === owner) ledger.record({ ownerKey: owner, ...input, ...reference });
    } catch {
      // The upload itself has succeeded.
    }
    return outcome;
  }
  // Not a copy: its other members may change.
  return Object.create(uploader, { upload: { value: upload, enumerable: true } });
}

const readUpload = record({ conversationId: text() });
const readUploaded = record({ success: is(true), attachmentRef: readReference });

export interface ChatOriginInput<Body = unknown> {
  /** Of the request on the BFF. */
  path: string;
  body: Body;
  /** What this very send registered. */
  newlyRegisteredRefs: readonly unknown[];
  ledger: Pick<UploadedAttachmentLedger, 'has'>;
  ownerKey: string;
  signer: Pick<CoreDeviceSigner, 'chatOrigin'>;
}

const readMessage = record({
  conversationId: text(),
  runId: text(),
  clientMessageId: text(),
  idempotencyKey: text(),
});

/** Null when anything speaks against it. Never throws. */
export function chatOriginAttestationFor(input: ChatOriginInput): ChatOriginAttestationV1 | null {
  try {
    const { path, body, ledger, ownerKey, signer } = input;
    if (path !== runRoutes.create.path() || !isRecord(body)) return null;
    // A task for a named agent is no chat message.
    if ((own(body, 'runTarget') ?? null) !== null) return null;
    const attachments = readReferences(own(body, 'attachments'));
    const message = readMessage(body);
    if (!attachments || !message) return null;

    const name = ({ attachmentId, contentHash }: AttachmentReference) => `${attachmentId}:${contentHash}`;
    const registered = new Set(input.newlyRegisteredRefs.map(ref => readReference(ref)).map(ref => ref && name(ref)));
    const { conversationId } = message;
    const isOurs = (ref: AttachmentReference) =>
      registered.has(name(ref)) || ledger.has({ ownerKey, conversationId, ...ref });
    if (!attachments.every(isOurs)) return null;
    const attestation = signer.chatOrigin({ ...message, attachments });
    return isChatOriginAttestation(attestation) ? attestation : null;
  } catch {
    return null;
  }
}

const readReferences = list(readReference, Number.POSITIVE_INFINITY, 1);

/** The body with its attestation, or the very same body. */
export function withChatOriginAttestation<Body>(
  input: ChatOriginInput<Body>,
): Body | (Body & { originAttestation: ChatOriginAttestationV1 }) {
  const originAttestation = chatOriginAttestationFor(input);
  return originAttestation ? { ...input.body, originAttestation } : input.body;
}
