import { createHash } from 'node:crypto';
import {
  AssistantAttachmentCreateRequestV1,
  INLINE_ATTACHMENT_KINDS,
  MAX_ASSISTANT_RUN_ATTACHMENT_REFS,
} from '../../../core-contracts/attachments/attachment.ts';
import {
  ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES,
  ASSISTANT_ATTACHMENT_LIMIT_DEFAULTS,
  ATTACHMENT_UPLOADS_PATH,
} from '../../../core-contracts/attachments/limits.ts';
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../../core-contracts/headers.ts';
import { ID_FORMS } from '../../../core-contracts/ids.ts';
import type { Clock } from '../../../shared/clock.ts';
import { exact, type Read } from '../../../shared/reading/read.ts';
import { int, like, oneOf, text } from '../../../shared/reading/values.ts';
import type { Core } from '../core.ts';
import { type AskedByUser, header, hex, iso } from '../server/accounts.ts';
import { notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';

const MB = 1024 * 1024;
const { uploadTtlSeconds, maxFilesPerMessage, maxMessageTotalBytes } = ASSISTANT_ATTACHMENT_LIMIT_DEFAULTS;
const { document, image, audio } = ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES;
const CLASSES = {
  document: { maxBytes: 50 * MB, mimeTypes: document },
  text: { maxBytes: 10 * MB, mimeTypes: ['text/plain', 'text/markdown'] },
  image: { maxBytes: 20 * MB, mimeTypes: image },
  audio: { maxBytes: 25 * MB, mimeTypes: audio },
};
const LIMITS = {
  version: 1,
  classes: CLASSES,
  inline: { fileMaxBytes: 4 * MB, markdownMaxBytes: MB, audioMaxBytes: 10 * MB },
  upload: { path: ATTACHMENT_UPLOADS_PATH, ttlSeconds: uploadTtlSeconds, kinds: ['user_file_attachment'] },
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

const file = {
  conversationId: like(ID_FORMS.conversationId),
  fileName: text(255),
  mimeType: text(120),
  kind: oneOf(INLINE_ATTACHMENT_KINDS),
};
const readUpload = exact({ ...file, byteLength: int(1) });
type File = Omit<Read<typeof readUpload>, 'byteLength'>;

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
  contentBase64: string;
}
interface Upload extends Read<typeof readUpload> {
  uploadId: string;
  userId: string;
  createdAt: string;
  attachmentId: string | null;
}

const refOf = ({ attachmentId, contentHash }: Attachment) => ({ attachmentId, contentHash });

/** The files of the users' messages. */
export function openAttachments({ records, clock }: { records: Records; clock: Clock }) {
  const stored = records.single<Stored>('attachments');
  const own = (attachmentId: string, userId: string) => {
    const found = stored.get(attachmentId);
    return found?.userId === userId ? found : null;
  };
  return {
    get: own,
    delete: stored.delete,
    holds: (ref: { attachmentId: string; contentHash: string }, userId: string) =>
      own(ref.attachmentId, userId)?.attachment.contentHash === ref.contentHash,
    store(userId: string, { conversationId, fileName, mimeType, kind }: File, bytes: Buffer): Attachment {
      const attachment: Attachment = {
        attachmentId: hex('assistant_attachment'),
        ...{ conversationId, kind, fileName, mimeType },
        contentHash: createHash('sha256').update(bytes).digest('hex'),
        byteLength: bytes.length,
        lifecycle: 'active',
        createdAt: iso(clock.now()),
      };
      stored.put(attachment.attachmentId, { userId, attachment, contentBase64: bytes.toString('base64') });
      return attachment;
    },
  };
}

export function attachmentHandlers({ accounts, attachments, clock, records }: Core) {
  const uploads = records.listed<Upload>('attachment-uploads');
  /** What an idempotency key has made. */
  const made = records.listed<string>('attachment-keys');
  const keyOf = (request: AskedByUser) => {
    const key = header(request, IDEMPOTENCY_KEY_HEADER);
    return key && `${request.account.userId} ${key}`;
  };
  const keyless = () => refuse(400, 'idempotency_key_required', 'An attachment needs an idempotency key.');
  const invalid = () => refuse(400, 'assistant_attachment_invalid', 'This is no attachment that Core takes.');

  const told = (attachment: Attachment) => ({ attachment, attachmentRef: refOf(attachment) });
  function toldUpload({ userId, attachmentId, ...upload }: Upload) {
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
        ...(done && { attachmentRef: refOf(done) }),
      },
      ...(done && told(done)),
    };
  }
  const uploadOf = (uploadId: string, userId: string) => {
    const found = uploads.get(uploadId);
    return found?.userId === userId ? found : null;
  };

  return serve(attachmentRoutes, accounts.signedIn, {
    limits: () => ok({ limits: LIMITS }),
    dataHandling: ({ values: { conversationId } }) =>
      ok({
        ...{ conversationId, dataPolicyId: null, policySource: 'cloud_chat', notice: null, confirmationsRequired: [] },
        ...{ attachmentParsing: 'core_server', contentToCloudModel: 'yes' },
      }),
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
      return found
        ? ok({ ...told(found.attachment), contentBase64: found.contentBase64 })
        : notFound('assistant_attachment');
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
      const upload = { ...asked, uploadId: hex('attachment_upload'), userId, attachmentId: null };
      const started: Upload = { ...upload, createdAt: iso(clock.now()) };
      uploads.put(started.uploadId, started);
      made.put(key, started.uploadId);
      return ok(toldUpload(started));
    },
    upload({ account, values }) {
      const found = uploadOf(values.uploadId, account.userId);
      return found ? ok({ upload: toldUpload(found).upload }) : notFound('attachment_upload');
    },
    uploadContent({ account, values, bytes }) {
      const found = uploadOf(values.uploadId, account.userId);
      if (!found) return notFound('attachment_upload');
      if (found.attachmentId) return ok(toldUpload(found));
      if (bytes.length !== found.byteLength) {
        return refuse(400, 'attachment_upload_length_mismatch', 'The file has not the declared length.');
      }
      const { attachmentId } = attachments.store(account.userId, found, bytes);
      const done = { ...found, attachmentId };
      uploads.put(found.uploadId, done);
      return ok(toldUpload(done));
    },
  });
}
