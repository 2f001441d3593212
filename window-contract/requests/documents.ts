/** Documents that stay on this computer, and whether one may be read in the cloud. */
import type { AssistantAttachmentCloudParseState } from '../../core-adapter/attachments/cloudParseState.ts';
import type { ConversationDataHandling } from '../../core-adapter/attachments/dataHandling.ts';
import { idOrNull, recordOrNone } from './arguments.ts';
import { type Refusal, request } from './request.ts';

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

export const documentRequests = {
  'documentAttachment:dataHandling': request<
    [conversationId: string],
    { success: true; dataHandling: ConversationDataHandling } | Refusal
  >()(idOrNull),
  'documentAttachment:chooseReader': request<
    [asked: { conversationId: string; nodeId: string }],
    { success: true } | Refusal
  >()(recordOrNone),
  'documentAttachment:cloudParseConsent': request<
    [asked: { attachmentId: string; body: unknown }],
    { success: true; decision: string; scope: string } | Refusal
  >()(recordOrNone),
  'documentAttachment:withdrawCloudParseConsent': request<
    [asked: { attachmentId: string }],
    { success: true; revoked: number } | Refusal
  >()(recordOrNone),
  'documentAttachment:withdrawConversationCloudParseConsent': request<
    [asked: { conversationId: string; format?: string | null }],
    { success: true; revoked: number } | Refusal
  >()(recordOrNone),
  'documentAttachment:cloudParseState': request<
    [conversationId: string],
    { success: true; state: AssistantAttachmentCloudParseState } | Refusal
  >()(idOrNull),

  'deviceLocal:availability': request<[conversationId: string], DeviceLocalAvailability | Refusal>()(idOrNull),
  'deviceLocal:pick': request<[asked: { conversationId: string }], DeviceLocalFilesAnswer>()(recordOrNone),
  /** The bridge puts the places of the files in their place. Of a paste the clipboard may name more of them. */
  'deviceLocal:attach': request<
    [asked: { conversationId: string; source: 'drop' | 'paste'; files: File[]; projectId?: string | undefined }],
    DeviceLocalFilesAnswer
  >()(recordOrNone),
  'deviceLocal:list': request<[conversationId: string], DeviceLocalFile[] | Refusal>()(idOrNull),
  'deviceLocal:query': request<
    [asked: { key: string; conversationId: string; op: 'inspect' | 'read' | 'search'; query?: string }],
    { success: true; text: string; facts: Record<string, unknown> } | Refusal
  >()(recordOrNone),
  'deviceLocal:remove': request<[asked: { key: string; conversationId: string }], { success: boolean }>()(recordOrNone),
};
