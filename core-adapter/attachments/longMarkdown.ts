/** A message that is too long to be a run's text: it goes to Core in parts, and is joined again when it is read. */
import {
  ASSISTANT_ATTACHMENT_V1_LIMITS,
  type AssistantAttachmentCreateRequestV1,
  type AssistantAttachmentReadResponseV1,
  MARKDOWN_ATTACHMENT_KIND,
  MAX_ASSISTANT_RUN_ATTACHMENT_REFS,
} from '../../core-contracts/attachments/attachment.ts';
import { decodeBase64, encodeBase64 } from '../../shared/base64.ts';
import { parseVeskBrellAssistantAttachmentCreateRequest } from './attachmentRead.ts';

/** In UTF-8. */
export const INLINE_MARKDOWN_UTF8_BYTES = 48 * 1024;
const MIME_TYPE = 'text/markdown';

export type MarkdownPart = AssistantAttachmentCreateRequestV1 & { byteLength: number };

/** Cut between characters, so that each piece is text by itself. */
function splitUtf8(bytes: Uint8Array, max: number): Uint8Array[] {
  const pieces: Uint8Array[] = [];
  for (let start = 0, end = 0; start < bytes.length; start = end) {
    end = Math.min(start + max, bytes.length);
    while (end < bytes.length && (bytes[end]! & 0xc0) === 0x80) end--;
    pieces.push(bytes.subarray(start, end));
  }
  return pieces;
}

const longMarkdownText = (parts: number): string =>
  `[Long Markdown attached in ${parts} Core-managed part${parts === 1 ? '' : 's'}.]`;

/** The run's text, and the parts that go beside it. */
export function buildAssistantMarkdownAttachmentPlan(
  content: string,
  conversationId: string,
): { userText: string; parts: MarkdownPart[] } {
  const bytes = new TextEncoder().encode(content);
  if (bytes.length <= INLINE_MARKDOWN_UTF8_BYTES) return { userText: content, parts: [] };
  const pieces = splitUtf8(bytes, ASSISTANT_ATTACHMENT_V1_LIMITS.markdownDecodedBytes);
  const { length } = pieces;
  if (length > MAX_ASSISTANT_RUN_ATTACHMENT_REFS) {
    throw new Error('Long Markdown exceeds the Assistant Run attachment limit.');
  }
  const width = Math.max(2, String(length).length);
  const number = (value: number) => String(value).padStart(width, '0');
  const parts = pieces.map((piece, at) => ({
    ...parseVeskBrellAssistantAttachmentCreateRequest({
      conversationId,
      fileName: `message-part-${number(at + 1)}-of-${number(length)}.md`,
      mimeType: MIME_TYPE,
      kind: MARKDOWN_ATTACHMENT_KIND,
      contentBase64: encodeBase64(piece),
    }),
    byteLength: piece.length,
  }));
  return { userText: longMarkdownText(length), parts };
}

const PART_NAME = /^message-part-(\d+)-of-(\d+)\.md$/;

/** The message, from Core's answers for its parts in their order. Throws where anything of it is missing. */
export function reconstructAssistantMarkdown(
  reads: readonly Pick<AssistantAttachmentReadResponseV1, 'attachment' | 'contentBase64'>[],
): string {
  const incomplete = () => new Error('Core Markdown attachment parts are incomplete.');
  if (reads.length === 0 || reads.length > MAX_ASSISTANT_RUN_ATTACHMENT_REFS) throw incomplete();
  const places = reads.map(({ attachment: { fileName, kind, mimeType } }) => {
    const [, ordinal, total] = PART_NAME.exec(fileName) ?? [];
    if (ordinal === undefined || kind !== MARKDOWN_ATTACHMENT_KIND || mimeType !== MIME_TYPE) {
      throw new Error('Core Markdown attachment part metadata is invalid.');
    }
    return { ordinal: Number(ordinal), total: Number(total) };
  });
  if (places.some(({ total }) => total !== reads.length)) throw incomplete();
  if (places.some(({ ordinal }, at) => ordinal !== at + 1)) {
    throw new Error('Core Markdown attachment part order is invalid.');
  }
  // A part may begin with what would pass for a byte-order mark.
  const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
  const texts = reads.map(({ contentBase64 }) => {
    const bytes = decodeBase64(contentBase64);
    if (!bytes) throw incomplete();
    return decoder.decode(bytes);
  });
  return texts.join('');
}
