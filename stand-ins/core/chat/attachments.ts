import { createHash, type Hash } from 'node:crypto';
import {
  AssistantAttachmentCreateRequestV1,
  MAX_ASSISTANT_RUN_ATTACHMENT_REFS,
} from '../../../core-contracts/attachments/attachment.ts';
import { coreFileRoutes } from '../../../core-contracts/attachments/fileRoutes.ts';
import {
  ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES,
  ASSISTANT_ATTACHMENT_LIMIT_DEFAULTS,
  ATTACHMENT_UPLOADS_PATH,
} from '../../../core-contracts/attachments/limits.ts';
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import {
  ASSISTANT_ATTACHMENT_UPLOAD_KINDS,
  UPLOAD_RANGE_MISMATCH,
} from '../../../core-contracts/attachments/uploads.ts';
import {
  VIDEO_ATTACHMENT_KIND,
  VIDEO_ATTACHMENT_LIMIT_DEFAULTS,
  VIDEO_ATTACHMENT_LIMITS,
  VIDEO_ATTACHMENT_MIME_TYPES,
} from '../../../core-contracts/attachments/video.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../../core-contracts/headers.ts';
import { ID_FORMS } from '../../../core-contracts/ids.ts';
import type { Clock } from '../../../shared/clock.ts';
import { exact, type JsonRecord, type Read } from '../../../shared/reading/read.ts';
import { int, like, oneOf, text } from '../../../shared/reading/values.ts';
import type { Core } from '../core.ts';
import { hillsPng } from '../runs/pictureScript.ts';
import { type AskedByUser, header, hex, iso } from '../server/accounts.ts';
import { notFound, ok, Reply, refuse, serve, stream } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';
import { filmFacts } from './films.ts';

const MB = 1024 * 1024;
const { partBytes } = VIDEO_ATTACHMENT_LIMITS;
const { uploadTtlSeconds, maxFilesPerMessage, maxMessageTotalBytes } = ASSISTANT_ATTACHMENT_LIMIT_DEFAULTS;
const { document, image, audio } = ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES;
const CLASSES = {
  document: { maxBytes: 50 * MB, mimeTypes: [...document, 'application/msword', 'application/rtf'] },
  text: { maxBytes: 10 * MB, mimeTypes: ['text/plain', 'text/markdown'] },
  image: { maxBytes: 20 * MB, mimeTypes: [...image, 'image/gif', 'image/heic'] },
  audio: { maxBytes: 25 * MB, mimeTypes: audio },
  video: {
    maxBytes: VIDEO_ATTACHMENT_LIMIT_DEFAULTS.localDefaultBytes,
    mimeTypes: VIDEO_ATTACHMENT_MIME_TYPES as readonly string[],
    partBytes: VIDEO_ATTACHMENT_LIMITS.partBytes,
  },
};
const LIMITS = {
  version: 1,
  classes: CLASSES,
  inline: { fileMaxBytes: 4 * MB, markdownMaxBytes: MB, audioMaxBytes: 10 * MB },
  upload: { path: ATTACHMENT_UPLOADS_PATH, ttlSeconds: uploadTtlSeconds, kinds: ASSISTANT_ATTACHMENT_UPLOAD_KINDS },
  perMessage: {
    maxFiles: maxFilesPerMessage,
    maxTotalBytes: maxMessageTotalBytes,
    maxReferences: MAX_ASSISTANT_RUN_ATTACHMENT_REFS,
  },
  read: {
    textMaxCharsPerFile: 200_000,
    textMaxCharsPerMessage: 400_000,
    officeExtractMaxBytes: 20 * MB,
    pdfWholeFileMaxBytes: 20 * MB,
    pdfWholeFileMaxPages: 100,
    imageMaxBytes: 10 * MB,
  },
};
const classOf = (mimeType: string) =>
  (Object.keys(CLASSES) as (keyof typeof CLASSES)[]).find(name => CLASSES[name].mimeTypes.includes(mimeType));

const readUpload = exact({
  conversationId: like(ID_FORMS.conversationId),
  fileName: text(255),
  mimeType: text(120),
  kind: oneOf(ASSISTANT_ATTACHMENT_UPLOAD_KINDS),
  byteLength: int(1),
});
interface File extends Pick<Read<typeof readUpload>, 'conversationId' | 'fileName' | 'mimeType'> {
  kind: string;
}

interface Attachment extends File {
  attachmentId: string;
  contentHash: string;
  byteLength: number;
  lifecycle: 'active';
  createdAt: string;
}
interface Stored {
  userId: string;
  attachment: Attachment;
  /** Of what came by itself, the bytes lie under the id of its upload, and are read by a route of their own. */
  contentBase64: string | null;
  uploadId?: string;
  film?: Film;
  binary?: JsonRecord;
}
/** By a run, which has named it. */
type Written = { attachmentId?: string } & Pick<Stored, 'binary'>;
type Film = NonNullable<ReturnType<typeof filmFacts>>;
interface Upload extends Read<typeof readUpload> {
  uploadId: string;
  userId: string;
  createdAt: string;
  receivedBytes: number;
  attachmentId: string | null;
  deduplicated?: boolean;
  film?: Film;
}

const refOf = ({ attachmentId, contentHash }: Attachment) => ({ attachmentId, contentHash });

const posterOf = ({ width, height }: Film) => hillsPng(320, Math.round((320 * height) / Math.max(1, width)));

/** It is looked into as soon as it is here. */
function videoOf({ attachment, film }: Stored) {
  const { attachmentId, createdAt: updatedAt } = attachment;
  if (!film) return { v: 1, state: 'pending', updatedAt };
  const { length: byteLength } = posterOf(film);
  const path = `/v1/chat/attachments/${attachmentId}/poster`;
  return {
    v: 1,
    state: 'probed',
    updatedAt,
    probedBy: 'cloud_task',
    facts: { ...film, streams: [] },
    poster: { mimeType: 'image/png', byteLength, path },
  };
}

/** The files of the users' messages, and those that tools write. */
export type Attachments = ReturnType<typeof openAttachments>;
export function openAttachments({ records, clock }: { records: Records; clock: Clock }) {
  const stored = records.single<Stored>('attachments');
  const uploaded = records.bytes('attachment-bytes');
  /** The attachment of the same bytes in the same conversation. */
  const known = records.listed<string>('attachment-hashes');
  const own = (attachmentId: string, userId: string) => {
    const found = stored.get(attachmentId);
    return found?.userId === userId ? found : null;
  };
  const attachmentOf = (
    { conversationId, fileName, mimeType, kind }: File,
    contentHash: string,
    byteLength: number,
  ) => ({
    attachmentId: hex('assistant_attachment'),
    conversationId,
    kind,
    fileName,
    mimeType,
    contentHash,
    byteLength,
    lifecycle: 'active' as const,
    createdAt: iso(clock.now()),
  });
  return {
    get: own,
    delete: stored.delete,
    uploaded,
    holds: (ref: { attachmentId: string; contentHash: string }, userId: string) =>
      own(ref.attachmentId, userId)?.attachment.contentHash === ref.contentHash,
    store(userId: string, file: File, bytes: Buffer, { attachmentId, binary }: Written = {}): Attachment {
      const made = attachmentOf(file, createHash('sha256').update(bytes).digest('hex'), bytes.length);
      const attachment = attachmentId ? { ...made, attachmentId } : made;
      stored.put(attachment.attachmentId, {
        userId,
        attachment,
        contentBase64: bytes.toString('base64'),
        ...(binary && { binary }),
      });
      return attachment;
    },
    /** Of what an upload brought. The same file twice is one attachment. */
    storeUploaded(userId: string, file: File & Pick<Upload, 'uploadId' | 'byteLength' | 'film'>, contentHash: string) {
      const key = [userId, file.conversationId, file.kind, contentHash].join(' ');
      const earlier = own(known.get(key) ?? '', userId);
      if (earlier) {
        uploaded.delete(file.uploadId);
        return { attachment: earlier.attachment, deduplicated: true };
      }
      const attachment = attachmentOf(file, contentHash, file.byteLength);
      stored.put(attachment.attachmentId, {
        userId,
        attachment,
        contentBase64: null,
        uploadId: file.uploadId,
        ...(file.film && { film: file.film }),
      });
      known.put(key, attachment.attachmentId);
      return { attachment, deduplicated: false };
    },
    /** All its bytes, in pieces. */
    pieces: ({ contentBase64, uploadId }: Stored): Iterable<Uint8Array> =>
      uploadId ? uploaded.pieces(uploadId) : [Buffer.from(contentBase64 ?? '', 'base64')],
  };
}

export function attachmentHandlers({ accounts, attachments, clock, conversations, records }: Core) {
  const { uploaded } = attachments;
  const uploads = records.listed<Upload>('attachment-uploads');
  /** What an idempotency key has made. */
  const made = records.listed<string>('attachment-keys');
  const keyOf = (request: AskedByUser) => {
    const key = header(request, IDEMPOTENCY_KEY_HEADER);
    return key && `${request.account.userId} ${key}`;
  };
  const keyless = () => refuse(400, 'idempotency_key_required', 'An attachment needs an idempotency key.');
  const invalid = () => refuse(400, 'assistant_attachment_invalid', 'This is no attachment that Core takes.');

  /** Of the uploads whose bytes still come in. After a new start they are counted anew. */
  const hashes = new Map<string, Hash>();
  function hashOf({ uploadId }: Upload): Hash {
    let hash = hashes.get(uploadId);
    if (!hash) {
      hash = createHash('sha256');
      hashes.set(uploadId, hash);
      for (const piece of uploaded.pieces(uploadId)) hash.update(piece);
    }
    return hash;
  }

  const told = (attachment: Attachment) => ({ attachment, attachmentRef: refOf(attachment) });
  function toldUpload({ userId, attachmentId, receivedBytes, deduplicated, ...upload }: Upload) {
    const sizeClass = classOf(upload.mimeType)!;
    const done = attachmentId ? attachments.get(attachmentId, userId)?.attachment : null;
    return {
      upload: {
        ...upload,
        sizeClass,
        maxBytes: CLASSES[sizeClass].maxBytes,
        state: done ? 'completed' : 'receiving',
        contentPath: `${ATTACHMENT_UPLOADS_PATH}/${upload.uploadId}/content`,
        expiresAt: iso(Date.parse(upload.createdAt) + uploadTtlSeconds * 1_000),
        ...(upload.kind === VIDEO_ATTACHMENT_KIND && { receivedBytes, partBytes }),
        ...(done && { attachmentRef: refOf(done) }),
      },
      ...(done && told(done)),
      ...(deduplicated && { deduplicated }),
    };
  }
  const uploadOf = (uploadId: string, userId: string) => {
    const found = uploads.get(uploadId);
    return found?.userId === userId ? found : null;
  };

  /** Those of devices and of the cloud's browser, which no conversation holds. */
  function kept(attachmentId: string, { userId }: AskedByUser['account']): Reply {
    const found = attachments.get(attachmentId, userId);
    if (!found) return notFound('attachment');
    const bytes = Buffer.from(found.contentBase64 ?? '', 'base64');
    return new Reply(200, bytes, { 'content-type': found.attachment.mimeType });
  }
  const keptFiles = serve(coreFileRoutes, accounts.signedIn, {
    browserTaskAttachment: ({ account, values }) => kept(values.attachmentId, account),
    deviceAttachment: ({ account, values }) => kept(values.attachmentId, account),
  });
  const ofConversations = serve(attachmentRoutes, accounts.signedIn, {
    limits: () => ok({ limits: LIMITS }),
    /** The documents of a conversation whose first words are “/local” stay on their computer. */
    dataHandling({ account, values: { conversationId } }) {
      const isLocal = conversations.get(conversationId, account.userId)?.title?.startsWith('/local') ?? false;
      const facts = { conversationId, notice: null, confirmationsRequired: [] };
      return ok(
        isLocal
          ? {
              ...facts,
              dataPolicyId: 'strict_local',
              policySource: 'bound_folder',
              attachmentParsing: 'device',
              contentToCloudModel: 'no',
            }
          : {
              ...facts,
              dataPolicyId: null,
              policySource: 'cloud_chat',
              attachmentParsing: 'core_server',
              contentToCloudModel: 'yes',
            },
      );
    },
    registerDeviceLocal({ account, body }) {
      const { conversationId, handleDigest } = body;
      if (!conversations.get(String(conversationId), account.userId)) {
        return refuse(409, 'device_local_attachment_node_not_owned', 'This is none of your devices.');
      }
      const ref = { refId: hex('device_local_ref'), conversationId, handleDigest, contentLocation: 'device_local' };
      return ok({ ref });
    },
    register(request) {
      const { userId } = request.account;
      const key = keyOf(request);
      if (!key) return keyless();
      const earlier = attachments.get(made.get(key) ?? '', userId);
      if (earlier) return ok(told(earlier.attachment));
      const asked = AssistantAttachmentCreateRequestV1(request.body);
      const bytes = Buffer.from(asked?.contentBase64 ?? '', 'base64');
      if (!asked || bytes.length === 0 || !classOf(asked.mimeType)) return invalid();
      if (bytes.length > LIMITS.inline.fileMaxBytes) {
        return refuse(413, 'assistant_attachment_too_large', 'This attachment is too large to come with a message.');
      }
      const attachment = attachments.store(userId, asked, bytes);
      made.put(key, attachment.attachmentId);
      return ok(told(attachment));
    },
    get({ account, values }) {
      const found = attachments.get(values.attachmentId, account.userId);
      if (!found) return notFound('assistant_attachment');
      const { attachment, contentBase64, binary } = found;
      if (attachment.kind === VIDEO_ATTACHMENT_KIND) {
        const contentPath = `/v1/chat/attachments/${attachment.attachmentId}/content`;
        return ok({ ...told(attachment), contentPath, video: videoOf(found) });
      }
      if (contentBase64 !== null) return ok({ ...told(attachment), contentBase64, ...(binary && { binary }) });
      return refuse(409, 'assistant_attachment_content_only', 'This attachment is read by its content.');
    },
    content({ account, values }) {
      const found = attachments.get(values.attachmentId, account.userId);
      if (!found) return notFound('assistant_attachment');
      const { byteLength, mimeType } = found.attachment;
      const headers = { 'content-type': mimeType, 'content-length': String(byteLength) };
      return stream(headers, async write => {
        for (const piece of attachments.pieces(found)) {
          write(piece);
          await new Promise(setImmediate);
        }
      });
    },
    poster({ account, values }) {
      const film = attachments.get(values.attachmentId, account.userId)?.film;
      return film ? stream({ 'content-type': 'image/png' }, async write => write(posterOf(film))) : notFound('poster');
    },
    delete({ account, values }) {
      const found = attachments.get(values.attachmentId, account.userId);
      if (found?.attachment.conversationId !== values.conversationId) return notFound('assistant_attachment');
      attachments.delete(values.attachmentId);
      return new Reply(204, undefined);
    },

    startUpload(request) {
      const { userId } = request.account;
      const key = keyOf(request);
      if (!key) return keyless();
      const earlier = uploadOf(made.get(key) ?? '', userId);
      if (earlier) return ok({ ...toldUpload(earlier), idempotentReplay: true });
      const asked = readUpload(request.body);
      const sizeClass = asked && classOf(asked.mimeType);
      if (!sizeClass || asked.byteLength > CLASSES[sizeClass].maxBytes) return invalid();
      const upload = { ...asked, uploadId: hex('attachment_upload'), userId, attachmentId: null, receivedBytes: 0 };
      const started: Upload = { ...upload, createdAt: iso(clock.now()) };
      uploads.put(started.uploadId, started);
      made.put(key, started.uploadId);
      return ok(toldUpload(started));
    },
    upload({ account, values }) {
      const found = uploadOf(values.uploadId, account.userId);
      return found ? ok({ upload: toldUpload(found).upload }) : notFound('attachment_upload');
    },
    uploadContent({ account, values, bytes, headers }) {
      const found = uploadOf(values.uploadId, account.userId);
      if (!found) return notFound('attachment_upload');
      if (found.attachmentId) return ok(toldUpload(found));
      const { byteLength, receivedBytes, kind } = found;
      if (kind === VIDEO_ATTACHMENT_KIND) {
        const [, start, end, total] = /^bytes (\d+)-(\d+)\/(\d+)$/.exec(headers['content-range'] ?? '') ?? [];
        const isNext = Number(start) === receivedBytes && Number(total) === byteLength;
        if (!isNext || Number(end) - Number(start) + 1 !== bytes.length) {
          return refuse(409, UPLOAD_RANGE_MISMATCH, 'The part does not begin where the bytes end.');
        }
      } else if (bytes.length !== byteLength) {
        return refuse(400, 'attachment_upload_length_mismatch', 'The file has not the declared length.');
      }
      const hash = hashOf(found).update(bytes);
      uploaded.append(found.uploadId, bytes);
      const film = found.film ?? (kind === VIDEO_ATTACHMENT_KIND ? filmFacts(bytes) : null);
      const now = { ...found, receivedBytes: receivedBytes + bytes.length, ...(film && { film }) };
      uploads.put(found.uploadId, now);
      if (now.receivedBytes < byteLength) return new Reply(202, { ok: true, ...toldUpload(now) });
      hashes.delete(found.uploadId);
      const { attachment, deduplicated } = attachments.storeUploaded(account.userId, now, hash.digest('hex'));
      const done = { ...now, attachmentId: attachment.attachmentId, deduplicated };
      uploads.put(found.uploadId, done);
      return new Reply(201, { ok: true, ...toldUpload(done) });
    },
  });
  return [...ofConversations, ...keptFiles];
}
