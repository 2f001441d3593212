/** Gives Core the attachments of a message that it does not have yet. */
import { markdownChunkTotalOfFileName } from '../../core-adapter/run-stream/runCreateRefusals.ts';
import { attachmentRoutes } from '../../core-contracts/attachments/routes.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../core-contracts/headers.ts';
import { coreErrorCode } from '../../shared/coreErrorBody.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import type { ChatSendAnswer } from '../../window-contract/requests/chat.ts';
import type { ConversationScopes } from '../shared/core-requests/chatRequests.ts';
import { type AskBff, durableRunError } from '../shared/core-requests/chatRequests.ts';
import { retryAtOf } from '../shared/core-requests/userRequests.ts';
import { askedAgain } from '../shared/platform/lostAnswers.ts';

const TIMEOUT_MS = 30_000;
/** The parts of a message that was too long to be sent as text. */
const MARKDOWN_KIND = 'user_markdown_attachment';

/** What a log line may say of a refusal: never a name, never content. */
export interface AttachmentRejection {
  chunks: number;
  status: number;
  code: string | null;
  mimeType: unknown;
  kind: unknown;
}

export interface AttachmentRegistrationOptions {
  askBff: AskBff;
  scopes: Pick<ConversationScopes, 'noteObjects'>;
  token: string;
  sessionId: string;
  signal: AbortSignal;
  rejected(rejection: AttachmentRejection): void;
}

export type AttachmentRefusal = Pick<ChatSendAnswer, 'attachment' | 'markdownChunk' | 'retryAt'>;

export function createAttachmentRegistration(options: AttachmentRegistrationOptions) {
  const { askBff, scopes, token, sessionId, signal, rejected } = options;
  const refusal: AttachmentRefusal = {};
  let chunks = 0;
  let isUnheard = false;

  /** By its key Core knows it again, so it is asked once more where the answer was lost. */
  async function heard(ask: () => ReturnType<AskBff>) {
    try {
      return await askedAgain(async () => {
        const answer = await ask();
        if (answer.status >= 500) throw new Error(durableRunError(answer.data, answer.status));
        return answer;
      });
    } catch (error) {
      isUnheard = true;
      throw error;
    }
  }

  return {
    /** What Core refused, for the window. */
    refusal,
    /** Into how many parts the message was split. */
    chunks: () => chunks,
    /** Core has refused nothing: its answer never came. */
    isUnheard: () => isUnheard,
    async register(request: JsonRecord, idempotencyKey: string): Promise<unknown> {
      const { kind, mimeType, fileName } = request;
      const isPart = kind === MARKDOWN_KIND;
      if (isPart) chunks = markdownChunkTotalOfFileName(fileName) ?? chunks;
      const answer = await heard(() =>
        askBff(attachmentRoutes.register.path(), {
          token,
          signal,
          scopeOf: sessionId,
          body: request,
          method: 'POST',
          headers: { [IDEMPOTENCY_KEY_HEADER]: idempotencyKey },
          timeoutMs: TIMEOUT_MS,
        }),
      );
      const { ok, status, data } = answer;
      scopes.noteObjects(sessionId, data);
      if (ok) return data;
      const code = coreErrorCode(data);
      // It says nothing about this one.
      if (status === 429) Object.assign(refusal, retryAtOf(answer));
      else if (isPart) refusal.markdownChunk = { code, chunks: chunks || null };
      else refusal.attachment = { name: String(fileName ?? ''), code };
      rejected({ chunks, status, code, mimeType, kind });
      throw new Error(durableRunError(data, status));
    },
  };
}
