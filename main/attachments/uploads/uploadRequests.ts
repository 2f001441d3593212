/** The window's requests about files on their way to Core. */
import { like } from '../../../shared/reading/values.ts';
import type { AttachmentUploadAsked, AttachmentUploadOutcome } from '../../../window-contract/requests/attachments.ts';
import { type LivingPage, pageLife } from '../../shared/window/pageLife.ts';
import type { RequestHandlers } from '../../shared/window/requestRegistrar.ts';
import type { AttachmentLimitsCache } from '../attachmentLimitsCache.ts';
import { type AttachmentUploader, SAFE_CODE } from './attachmentUploader.ts';

/** The page that asks, which also hears of the progress. */
export interface AskingPage {
  sender: LivingPage & { send(channel: string, payload: unknown): void };
}

export function tellPage({ sender }: AskingPage, channel: string, payload: unknown): void {
  try {
    if (!sender.isDestroyed()) sender.send(channel, payload);
  } catch {
    // Nobody looks any more.
  }
}

const safeMime = like(/^[A-Za-z0-9.+-]{1,60}\/[A-Za-z0-9.+-]{1,60}$/);

/** Never a name, a path, a conversation or content. */
export function attachmentUploadLogLine(
  phase: 'started' | 'finished',
  { mimeType, stream }: Pick<AttachmentUploadAsked, 'mimeType' | 'stream'>,
  outcome?: AttachmentUploadOutcome,
  elapsed?: number,
): string {
  const items = [`type=${safeMime(mimeType) ?? 'unknown'}`, `bytes=${stream.size}`];
  if (outcome) {
    const code = outcome.success ? (outcome.deduplicated ? 'ok_deduplicated' : 'ok') : outcome.error.code;
    items.push(`result=${SAFE_CODE.test(code) ? code : 'failed'}`);
    if (Number.isFinite(elapsed)) items.push(`ms=${Math.max(0, Math.round(elapsed!))}`);
  }
  return `Attachment upload ${phase} (${items.join(', ')}).`;
}

export interface UploadRequestsOptions {
  limits: Pick<AttachmentLimitsCache, 'get'>;
  uploader: Pick<AttachmentUploader, 'upload' | 'pushChunk' | 'cancel'>;
  log(line: string): void;
}

export function attachmentUploadHandlers({ limits, uploader, log }: UploadRequestsOptions) {
  function write(...line: Parameters<typeof attachmentUploadLogLine>) {
    try {
      log(attachmentUploadLogLine(...line));
    } catch {
      // The upload goes on.
    }
  }
  return {
    'attachment:limits': async (_event, options) => ({ success: true, ...(await limits.get(options)) }),
    async 'attachment:upload'(event, file) {
      write('started', file);
      const since = performance.now();
      // Without its page no more bytes come.
      const life = pageLife(event.sender);
      const end = () => uploader.cancel(file.uploadKey);
      const running = uploader.upload(file, progress => tellPage(event, 'attachment:uploadProgress', progress));
      life.addEventListener('abort', end);
      const outcome = await running;
      life.removeEventListener('abort', end);
      write('finished', file, outcome, performance.now() - since);
      return outcome;
    },
    'attachment:uploadChunk': (_event, uploadKey, bytes, final) => uploader.pushChunk(uploadKey, bytes, final),
    'attachment:cancelUpload': (_event, uploadKey) => ({ success: uploader.cancel(uploadKey) }),
  } satisfies RequestHandlers<AskingPage>;
}
