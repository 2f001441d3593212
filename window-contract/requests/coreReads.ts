/** Files of Core for the page, which names them by their ids and never by an address. */
import { or } from '../../shared/reading/read.ts';
import { object } from '../../shared/reading/values.ts';
import { type Refusal, request, unread } from './request.ts';

export interface ArtifactFileAsked {
  artifactId: string;
  artifactVersionId: string;
  filePath: string;
  /** As the list of its files says. */
  byteLength: number;
}
export interface CorePicture {
  success: true;
  status: number;
  mimeType: string;
  byteLength: number;
  dataUrl: string;
}

const asked = or(object, Object.freeze({}));

export const coreReadRequests = {
  'assistantArtifact:readSource': request<
    [file: ArtifactFileAsked & { mimeType: string }],
    { success: true; text: string } | Refusal
  >()(asked),
  'assistantArtifact:readMedia': request<
    [file: ArtifactFileAsked],
    { success: true; mimeType: string; bytes: Uint8Array } | Refusal
  >()(asked),
  'assistantAttachment:read': request<
    [attachmentId: string],
    { success: true; status: number; payload: unknown } | Refusal
  >()(unread),
  'browserTask:attachmentDataUrl': request<[taskId: string, attachmentId: string], CorePicture | Refusal>()(
    unread,
    unread,
  ),
  'deviceAttachment:dataUrl': request<
    [attachmentId: string],
    CorePicture | { success: true; status: number; mimeType: 'text/plain'; byteLength: number; text: string } | Refusal
  >()(unread),
  'attachment:videoPoster': request<[attachmentId: string], CorePicture | Refusal>()(unread),
};
