/** Files of Core for the page, which names them by their ids and never by an address. */
import { count } from '../../shared/reading/values.ts';
import { idOrNull, recordOrNone } from './arguments.ts';
import { type Refusal, request } from './request.ts';

export interface ArtifactFileAsked {
  artifactId: string;
  artifactVersionId: string;
  filePath: string;
  /** As the list of its files says. */
  byteLength: number;
}
/** Larger ones are only saved. */
export const ARTIFACT_SOURCE_MAX_BYTES = 1_000_000;
const TEXT_TYPES = /^(?:text\/.*|application\/(?:json|javascript|xml)|image\/svg\+xml)$/;

/** Whether a file of an artifact can be shown as it is written. */
export function artifactSourceReadable({
  mimeType,
  byteLength,
}: {
  mimeType?: unknown;
  byteLength?: unknown;
}): boolean {
  const size = count(byteLength);
  const type = typeof mimeType === 'string' ? mimeType.split(';', 1)[0]!.trim().toLowerCase() : '';
  return size !== undefined && size <= ARTIFACT_SOURCE_MAX_BYTES && TEXT_TYPES.test(type);
}

export interface CorePicture {
  success: true;
  status: number;
  mimeType: string;
  byteLength: number;
  dataUrl: string;
}

export const coreReadRequests = {
  'assistantArtifact:readSource': request<
    [file: ArtifactFileAsked & { mimeType: string }],
    { success: true; text: string } | Refusal
  >()(recordOrNone),
  'assistantArtifact:readMedia': request<
    [file: ArtifactFileAsked],
    { success: true; mimeType: string; bytes: Uint8Array } | Refusal
  >()(recordOrNone),
  'assistantAttachment:read': request<
    [attachmentId: string],
    { success: true; status: number; payload: unknown } | Refusal
  >()(idOrNull),
  'browserTask:attachmentDataUrl': request<[taskId: string, attachmentId: string], CorePicture | Refusal>()(
    idOrNull,
    idOrNull,
  ),
  'deviceAttachment:dataUrl': request<
    [attachmentId: string],
    CorePicture | { success: true; status: number; mimeType: 'text/plain'; byteLength: number; text: string } | Refusal
  >()(idOrNull),
  'attachment:videoPoster': request<[attachmentId: string], CorePicture | Refusal>()(idOrNull),
};
