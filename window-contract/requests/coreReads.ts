/** Files of Core for the page, which names them by their ids and never by an address. */
import { or, type Read, record } from '../../shared/reading/read.ts';
import { count, text } from '../../shared/reading/values.ts';
import { idOrNull } from './arguments.ts';
import { plainRequest, type Refusal, refusal, refusedWith, request } from './request.ts';

const asked = {
  artifactId: text(512),
  artifactVersionId: text(512),
  filePath: text(),
  /** As the list of its files says. */
  byteLength: count,
};
const artifactFile = record(asked);
export type ArtifactFileAsked = Read<typeof artifactFile>;
// Without a length it is as good as too large.
const textFile = record({ ...asked, byteLength: or(count, Number.NaN), mimeType: or(text(), '') });
export type ArtifactTextAsked = Read<typeof textFile>;
const noFile = (kind: 'source' | 'media') =>
  refusal(`artifact_${kind}_request_invalid`, 'Artifact reference is invalid.');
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
  'assistantArtifact:readSource': refusedWith(
    noFile('source'),
    plainRequest<{ success: true; text: string } | Refusal>()(textFile),
  ),
  'assistantArtifact:readMedia': refusedWith(
    noFile('media'),
    plainRequest<{ success: true; mimeType: string; bytes: Uint8Array } | Refusal>()(artifactFile),
  ),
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
