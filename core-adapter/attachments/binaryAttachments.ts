/** What Core says of the copy of a program that a device has inspected: all of it reads, or nothing. */
import {
  AssistantAttachmentFactV1,
  AssistantAttachmentReferenceV1,
} from '../../core-contracts/attachments/attachment.ts';
import {
  ASSISTANT_BINARY_ATTACHMENT_KIND,
  ASSISTANT_BINARY_ATTACHMENT_MIME_TYPE,
  ASSISTANT_BINARY_UPLOAD_LIMITS,
} from '../../core-contracts/attachments/binary.ts';
import {
  ASSISTANT_RUN_BINARY_ATTACHMENT_PARTS,
  ASSISTANT_RUN_KERNEL_TOOL_FACTS_LIMITS,
  BINARY_ARCHITECTURE,
} from '../../core-contracts/run-step-facts/kernel/kernelTools.ts';
import { exact, list, nullable, orNull, type Read, where } from '../../shared/reading/read.ts';
import { digest, int, is, like, oneOf, text } from '../../shared/reading/values.ts';
import { readAssistantRunBinaryFact } from '../conversation-facts/context/kernelToolFacts.ts';
import { toolCallId, unlessNull } from '../fact-forms/stepIds.ts';

const limits = ASSISTANT_BINARY_UPLOAD_LIMITS;
const plain = (max: number) => like(/^[^\u0000-\u001f]+$/, max);

const uploadPart = where(
  exact({
    kind: oneOf(ASSISTANT_RUN_BINARY_ATTACHMENT_PARTS),
    arch: nullable(like(BINARY_ARCHITECTURE, ASSISTANT_RUN_KERNEL_TOOL_FACTS_LIMITS.architecture)),
    sourceSha256: digest,
    sourceBytes: int(1),
  }),
  ({ kind, arch }) => (kind === 'slice') === (arch !== null),
);
export const readAssistantBinaryUploadPart = orNull(uploadPart);

const facts = exact({
  v: is(1),
  fact: where(
    unlessNull(readAssistantRunBinaryFact),
    ({ state, file, attachment }) => state === 'ok' && Boolean(file?.sha256) && attachment === undefined,
  ),
  libraries: list(plain(limits.libraryChars), limits.libraries),
  rpaths: list(plain(limits.libraryChars), limits.rpaths),
  entitlementKeys: list(plain(limits.entitlementKeyChars), limits.entitlementKeys),
});
export const readAssistantBinaryAttachmentFacts = orNull(facts);

const binary = exact({ v: is(1), runId: like(/^[A-Za-z0-9_.:-]{1,512}$/), toolCallId, part: uploadPart, facts });
export const readAssistantAttachmentBinary = orNull(binary);

const readAnswer = exact({
  ok: is(true),
  attachment: where(
    AssistantAttachmentFactV1,
    ({ kind, mimeType, lifecycle, byteLength }) =>
      kind === ASSISTANT_BINARY_ATTACHMENT_KIND &&
      mimeType === ASSISTANT_BINARY_ATTACHMENT_MIME_TYPE &&
      lifecycle === 'active' &&
      byteLength <= limits.maxBytes,
  ),
  attachmentRef: AssistantAttachmentReferenceV1,
  contentBase64: where(text(limits.dataChars), it => it.length >= 4 && /^[A-Za-z0-9+/]+={0,2}$/.test(it)),
  binary,
});

export interface AssistantBinaryAttachmentRead {
  attachmentId: string;
  contentHash: string;
  fileName: string;
  byteLength: number;
  binary: Read<typeof binary>;
}

/** The bytes are left out: whoever wants them fetches the file. */
export function readAssistantAttachmentBinaryReadResponse(
  payload: unknown,
  expected: { attachmentId: string; contentHash?: string },
): AssistantBinaryAttachmentRead | null {
  const read = readAnswer(payload);
  if (!read) return null;
  const { attachmentId, contentHash, fileName, byteLength } = read.attachment;
  const isExpected =
    attachmentId === expected.attachmentId &&
    attachmentId === read.attachmentRef.attachmentId &&
    contentHash === read.attachmentRef.contentHash &&
    contentHash === (expected.contentHash ?? contentHash);
  return isExpected ? { attachmentId, contentHash, fileName, byteLength, binary: read.binary } : null;
}

/** What a universal binary holds for one architecture is named after that, too. */
export function assistantBinaryAttachmentFileName(
  fileName: string | null,
  { part, arch }: { part: string; arch: string | null },
): string {
  const name = fileName?.trim() || 'binary';
  return part === 'slice' && arch ? `${name}.${arch}` : name;
}
