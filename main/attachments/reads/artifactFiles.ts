/** Files of artifacts, each as its own list describes it: a length or a digest that differs refuses it. */
import { createHash, type Hash } from 'node:crypto';
import { coreFileRoutes } from '../../../core-contracts/attachments/fileRoutes.ts';
import {
  ARTIFACT_SOURCE_MAX_BYTES,
  type ArtifactFileAsked,
  type ArtifactTextAsked,
  artifactSourceReadable,
} from '../../../window-contract/requests/coreReads.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import { type BytesRead, type CoreReads, readBytes } from '../../shared/core-requests/readBytes.ts';
import { artifactMediaTypeOf } from './artifactMediaType.ts';

export const ARTIFACT_MEDIA_MAX_BYTES = 100 * 1024 * 1024;

const refused = (code: string, error: string): Refusal => ({ success: false, code, error });

function pathOf({ artifactId, artifactVersionId, filePath }: ArtifactFileAsked): string | null {
  const isPlain = filePath.split('/').every(part => part !== '' && part !== '.' && part !== '..');
  return isPlain ? coreFileRoutes.artifactFile.pathOrNull({ artifactId, artifactVersionId, filePath }) : null;
}

/** What the head of the answer has to say before its body is read. */
const unfit = (byteLength: number | null, max: number) => (headers: Headers, mimeType: string) => {
  const length = headers.get('content-length') ?? '';
  const digest = /^sha-256=:[A-Za-z0-9+/]{43}=:$/.test(headers.get('content-digest') ?? '');
  const isFit =
    mimeType === 'application/octet-stream' &&
    /^(?:0|[1-9]\d*)$/.test(length) &&
    Number(length) <= max &&
    (byteLength === null || Number(length) === byteLength);
  return isFit && digest ? null : 'response_invalid';
};

const isWhole = ({ bytes, headers }: Extract<BytesRead, { state: 'read' }>, hash: Hash) =>
  bytes.byteLength === Number(headers.get('content-length')) &&
  headers.get('content-digest') === `sha-256=:${hash.digest('base64')}:`;

interface Kind {
  kind: 'source' | 'media';
  name: 'Source' | 'Media';
  max: number;
  timeoutMs: number;
}
const SOURCE: Kind = { kind: 'source', name: 'Source', max: ARTIFACT_SOURCE_MAX_BYTES, timeoutMs: 20_000 };
const MEDIA: Kind = { kind: 'media', name: 'Media', max: ARTIFACT_MEDIA_MAX_BYTES, timeoutMs: 60_000 };

async function readFile(
  path: string,
  byteLength: number,
  { kind, name, max, timeoutMs }: Kind,
  core: CoreReads,
): Promise<Uint8Array | Refusal> {
  const looksAt = unfit(byteLength, max);
  const digest = createHash('sha256');
  const answer = await readBytes(core, {
    path,
    max,
    timeoutMs,
    digest,
    accept: 'application/octet-stream',
    refuse: ({ headers, mimeType }) => looksAt(headers, mimeType),
  });
  if (answer.state === 'read') {
    const failed = `${name} failed integrity verification.`;
    return isWhole(answer, digest) ? answer.bytes : refused(`artifact_${kind}_digest_mismatch`, failed);
  }
  if (answer.state === 'not_signed_in' || (answer.state === 'refused' && answer.status === 401)) {
    return refused('not_signed_in', 'Sign in to VeskBrell first.');
  }
  if (answer.state === 'refused') {
    return refused(`core_http_${answer.status}`, `${name} could not be read (HTTP ${answer.status}).`);
  }
  if (answer.state === 'unfit' || answer.state === 'too_large') {
    return refused(`artifact_${kind}_response_invalid`, 'VeskBrell returned an unexpected file response.');
  }
  return refused('core_unreachable', 'message' in answer ? answer.message : 'The server did not answer in time.');
}

/** As inert text: it never becomes markup. */
export async function readArtifactSource(
  file: ArtifactTextAsked,
  core: CoreReads,
): Promise<{ success: true; text: string } | Refusal> {
  const path = pathOf(file);
  if (!path) return refused('artifact_source_request_invalid', 'Artifact reference is invalid.');
  if (!artifactSourceReadable(file)) {
    return refused('artifact_source_unavailable', 'Source view is unavailable for this file.');
  }
  const bytes = await readFile(path, file.byteLength, SOURCE, core);
  if (!(bytes instanceof Uint8Array)) return bytes;
  try {
    return { success: true, text: new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes) };
  } catch {
    return refused('artifact_source_not_text', 'The file is not UTF-8 text.');
  }
}

export type ArtifactMedia = { success: true; mimeType: string; bytes: Uint8Array } | Refusal;

export async function readArtifactMedia(file: ArtifactFileAsked, core: CoreReads): Promise<ArtifactMedia> {
  const path = pathOf(file);
  const { byteLength } = file;
  if (!path) return refused('artifact_media_request_invalid', 'Artifact reference is invalid.');
  if (byteLength > ARTIFACT_MEDIA_MAX_BYTES) {
    return refused('artifact_media_too_large', 'The file is too large to show inline.');
  }
  const bytes = await readFile(path, byteLength, MEDIA, core);
  if (!(bytes instanceof Uint8Array)) return bytes;
  const mimeType = artifactMediaTypeOf(bytes);
  if (mimeType) return { success: true, mimeType, bytes };
  return refused('artifact_media_unsupported', 'The file is not a supported image, video or audio format.');
}

/** What of it the application's own page may get. What the bytes are decides, whatever the page has asked for. */
export function artifactMediaForAppRenderer(media: ArtifactMedia, allowImageBytes: () => boolean): ArtifactMedia {
  if (!media.success) return media;
  if (/^(?:video|audio)\//.test(media.mimeType)) {
    return refused(
      'artifact_media_av_isolated',
      'Video and audio are not played inside the app until the isolated player is available.',
    );
  }
  try {
    if (allowImageBytes() === true) return media;
  } catch {
    // Then they are not allowed.
  }
  return refused('artifact_media_image_isolated', 'Images open in the isolated image view.');
}
