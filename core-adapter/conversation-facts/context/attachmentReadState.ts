/** Reads how far a chat read one of its attachments, what kept parts of it unread, and which blocks it relied on. */
import {
  ASSISTANT_ATTACHMENT_CLOUD_PARSER_IDS,
  ASSISTANT_ATTACHMENT_CONTENT_LOCATIONS,
  ASSISTANT_ATTACHMENT_NOT_READ_REASONS,
  ASSISTANT_ATTACHMENT_READ_STATUSES,
  ATTACHMENT_EVIDENCE_SOURCE,
  ATTACHMENT_READER_PATH,
} from '../../../core-contracts/conversation-facts/attachmentRead.ts';
import { exact, isRecord, or, orNull, type Read, record, to, where } from '../../../shared/reading/read.ts';
import { bool, int, like, oneOf, text } from '../../../shared/reading/values.ts';
import { attachmentId, blockPages, flag, items, tolerant } from '../../fact-forms/forms.ts';
import { deviceNodeId } from '../../fact-forms/stepIds.ts';

const evidence = to(exact({ source: text(), blockPages }), ({ source, blockPages }) => {
  const [, attachmentId, documentVersion] = ATTACHMENT_EVIDENCE_SOURCE.exec(source) ?? [];
  return attachmentId && documentVersion ? { source, attachmentId, documentVersion, blockPages } : undefined;
});
export type AssistantAttachmentReadEvidence = Read<typeof evidence>;

const candidate = to(record({ nodeId: deviceNodeId }), ({ nodeId }) => nodeId);
const deviceSelection = where(
  record({ candidates: items(candidate, { look: 8, by: nodeId => nodeId }), choosePath: like(ATTACHMENT_READER_PATH) }),
  ({ candidates }) => candidates.length >= 2,
);

const units = int(0, 1_000_000);
const readState = record({
  attachmentId,
  ordinal: or(int(0, 31), 0),
  status: oneOf(ASSISTANT_ATTACHMENT_READ_STATUSES),
  reason: orNull(oneOf(ASSISTANT_ATTACHMENT_NOT_READ_REASONS)),
  complete: flag,
  converted: flag,
  textOnly: flag,
  converterRequired: flag,
  cloudParseOffer: flag,
  unitsNotRead: or(units, 0),
  needsOcrUnits: or(units, 0),
  ocrUnits: orNull(units),
  contentLocation: orNull(oneOf(ASSISTANT_ATTACHMENT_CONTENT_LOCATIONS)),
  deviceSelection: orNull(deviceSelection),
  parserId: orNull(oneOf(ASSISTANT_ATTACHMENT_CLOUD_PARSER_IDS)),
  originalRetained: orNull(bool),
});
export type AssistantAttachmentReadState = Read<typeof readState> & { evidence?: AssistantAttachmentReadEvidence };

export const readAssistantAttachmentReadEvidence = tolerant(evidence);

/** The evidence of a read state, unless it is that of another attachment. */
export function evidenceOf(value: unknown, attachmentId: string): { evidence?: AssistantAttachmentReadEvidence } {
  const read = isRecord(value) ? readAssistantAttachmentReadEvidence(value.evidence) : null;
  return read?.attachmentId === attachmentId ? { evidence: read } : {};
}

export function readAssistantAttachmentReadState(value: unknown): AssistantAttachmentReadState | null {
  const read = readState(value);
  return read ? { ...read, ...evidenceOf(value, read.attachmentId) } : null;
}
