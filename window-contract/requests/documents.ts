/** Documents that stay on this computer, and whether one may be read in the cloud. */
import type { AssistantAttachmentCloudParseState } from '../../core-adapter/attachments/cloudParseState.ts';
import type { ConversationDataHandling } from '../../core-adapter/attachments/dataHandling.ts';
import { readAssistantAttachmentCloudParseConsentRequest } from '../../core-adapter/conversation-facts/context/cloudParseConsent.ts';
import { ASSISTANT_ATTACHMENT_CLOUD_PARSE_FORMATS } from '../../core-contracts/attachments/cloudParse.ts';
import { DEVICE_NODE_ID } from '../../core-contracts/device-node/values.ts';
import { ATTACHMENT_ID } from '../../core-contracts/factValues.ts';
import { defaulted, nullable, or, orNull, type Read, readable, record, to } from '../../shared/reading/read.ts';
import { is, like, oneOf, text } from '../../shared/reading/values.ts';
import { idOrNull, parsed, pathId } from './arguments.ts';
import { plainRequest, type Refusal, refusal, refusedWith, request } from './request.ts';

/** The page never learns where the file lies. */
export interface DeviceLocalFile {
  key: string;
  displayName: string;
  format: string;
  byteLength: number;
  expiresAt: string;
}
export type DeviceLocalFilesAnswer =
  { success: true; files: DeviceLocalFile[]; refused: { name: string; code: string }[] } | Refusal;

export interface DeviceLocalAvailability {
  available: boolean;
  strictLocal: boolean;
  core: 'on' | 'off' | 'unknown';
  runner: 'on' | 'off' | 'unavailable';
  deviceRegistered: boolean;
}

const conversationId = to(text(), id => pathId('conversationId')(id.trim()));
const attachmentId = like(ATTACHMENT_ID);
const ofHeld = { key: or(text(), ''), conversationId: or(text(), '') };
const unknownConversation = refusal('conversation_id_invalid');
const badWithdrawal = refusal('cloud_parse_withdraw_invalid');

/** The most files that are taken at once. */
export const DEVICE_LOCAL_FILES_AT_ONCE = 16;
const attached = record({
  conversationId,
  source: or(is('drop'), 'paste'),
  paths: or(readable(text(), { keep: DEVICE_LOCAL_FILES_AT_ONCE }), []),
  projectId: orNull(text(200)),
});
/** As the bridge hands it on. */
export type DeviceLocalAttached = Read<typeof attached>;

export const documentRequests = {
  'documentAttachment:dataHandling': refusedWith(
    unknownConversation,
    request<[conversationId: string], { success: true; dataHandling: ConversationDataHandling } | Refusal>()(
      conversationId,
    ),
  ),
  'documentAttachment:chooseReader': refusedWith(
    refusal('attachment_reader_invalid'),
    plainRequest<{ success: true } | Refusal>()(record({ conversationId, nodeId: like(DEVICE_NODE_ID) })),
  ),
  'documentAttachment:cloudParseConsent': refusedWith(
    refusal('cloud_parse_consent_invalid'),
    plainRequest<{ success: true; decision: string; scope: string } | Refusal>()(
      record({ attachmentId, body: parsed(readAssistantAttachmentCloudParseConsentRequest) }),
    ),
  ),
  'documentAttachment:withdrawCloudParseConsent': refusedWith(
    badWithdrawal,
    plainRequest<{ success: true; revoked: number } | Refusal>()(record({ attachmentId })),
  ),
  'documentAttachment:withdrawConversationCloudParseConsent': refusedWith(
    badWithdrawal,
    request<
      [asked: { conversationId: string; format?: string | null }],
      { success: true; revoked: number } | Refusal
    >()(
      record({
        conversationId: pathId('conversationId'),
        format: defaulted(nullable(oneOf(ASSISTANT_ATTACHMENT_CLOUD_PARSE_FORMATS)), () => null),
      }),
    ),
  ),
  'documentAttachment:cloudParseState': refusedWith(
    unknownConversation,
    request<[conversationId: string], { success: true; state: AssistantAttachmentCloudParseState } | Refusal>()(
      conversationId,
    ),
  ),

  'deviceLocal:availability': request<[conversationId: string], DeviceLocalAvailability | Refusal>()(
    orNull(conversationId),
  ),
  'deviceLocal:pick': refusedWith(
    unknownConversation,
    plainRequest<DeviceLocalFilesAnswer>()(record({ conversationId })),
  ),
  /** The bridge puts the places of the files in their place. Of a paste the clipboard may name more of them. */
  'deviceLocal:attach': refusedWith(
    unknownConversation,
    request<
      [asked: { conversationId: string; source: 'drop' | 'paste'; files: File[]; projectId?: string | undefined }],
      DeviceLocalFilesAnswer
    >()(attached),
  ),
  'deviceLocal:list': request<[conversationId: string], DeviceLocalFile[] | Refusal>()(idOrNull),
  'deviceLocal:query': refusedWith(
    refusal('device_local_handle_unknown'),
    request<
      [asked: { key: string; conversationId: string; op: 'inspect' | 'read' | 'search'; query?: string }],
      { success: true; text: string; facts: Record<string, unknown> } | Refusal
    >()(
      record({
        ...ofHeld,
        op: orNull(oneOf(['inspect', 'read', 'search'])),
        query: or(
          to(text(), words => words.trim().slice(0, 200)),
          '',
        ),
      }),
    ),
  ),
  'deviceLocal:remove': refusedWith({ success: false }, plainRequest<{ success: boolean }>()(record(ofHeld))),
};
