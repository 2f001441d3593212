/** Reads a picture by the way that its own source allows. Nothing of it is written or logged here. */
import type { ArtifactFileAsked } from '../../window-contract/requests/coreReads.ts';
import {
  type AttachedImage,
  ISOLATED_IMAGE_LIMITS,
  type IsolatedImageMimeType,
  type IsolatedImageSource,
} from '../../window-contract/viewers/isolatedImage.ts';
import { readAttachmentPicture } from '../attachments/reads/attachmentContent.ts';
import type { CoreReads } from '../shared/core-requests/readBytes.ts';
import { decodedInTurns, workInTurns } from '../shared/files/inTurns.ts';

type Failed = { code?: string };
type Answered<T> = Promise<({ ok: true; value: T } & Failed) | ({ ok: false } & Failed)>;
type Given<T> = Promise<({ success: true } & T) | ({ success: false } & Failed)>;

/** A kind that this build has no reader for is refused. */
export interface IsolatedImageReaders {
  readArtifactMedia?(file: ArtifactFileAsked): Given<{ bytes: Uint8Array }>;
  readBoundImageBytes?(rootId: string, path: string, maxBytes: number): Answered<{ bytes: Uint8Array; name: string }>;
  getEvidence?(localRef: string, variant: 'full'): Answered<{ dataUrl: string }>;
  readBrowserAttachment?(taskId: string, attachmentId: string): Given<{ dataUrl: string }>;
}

export type IsolatedImageSourceRead =
  { ok: true; bytes: Uint8Array; declared: string; label: string } | { ok: false; code: string };

const refused = (code = 'image_source_failed') => ({ ok: false as const, code });
const UNAVAILABLE = refused('image_source_unavailable');
const TOO_LARGE = refused('image_too_large');
const { maxBytes } = ISOLATED_IMAGE_LIMITS;

/** The signs that fill the last group may count for two bytes. */
const holdsTooMuch = (base64: string) => Math.floor((base64.length * 3) / 4) > maxBytes + 2;

const SCREENSHOT = /^data:(image\/[a-z]+);base64,(?=[A-Za-z0-9+/]+={0,2}$)/;

async function screenshot(dataUrl: unknown, types: readonly IsolatedImageMimeType[]): Promise<IsolatedImageSourceRead> {
  const head = typeof dataUrl === 'string' ? SCREENSHOT.exec(dataUrl) : null;
  const type = types.find(one => one === head?.[1]);
  if (!head || !type) return refused();
  const base64 = (dataUrl as string).slice(head[0].length);
  if (holdsTooMuch(base64)) return TOO_LARGE;
  return { ok: true, bytes: await decodedInTurns(base64, workInTurns()), declared: type, label: 'screenshot' };
}

export function createIsolatedImageSourceReader(readers: IsolatedImageReaders) {
  const { readArtifactMedia, readBoundImageBytes, getEvidence, readBrowserAttachment } = readers;

  async function read(source: IsolatedImageSource): Promise<IsolatedImageSourceRead> {
    switch (source.kind) {
      case 'artifact': {
        if (!readArtifactMedia) return UNAVAILABLE;
        const { filePath, byteLength, mimeType, artifactId, artifactVersionId } = source;
        if (byteLength > maxBytes) return TOO_LARGE;
        const file = await readArtifactMedia({ artifactId, artifactVersionId, filePath, byteLength });
        if (!file.success) return refused(file.code);
        const label = filePath.split('/').at(-1) || 'image';
        return { ok: true, bytes: file.bytes, declared: mimeType ?? filePath, label };
      }
      case 'bound_file': {
        if (!readBoundImageBytes) return UNAVAILABLE;
        const file = await readBoundImageBytes(source.rootId, source.path, maxBytes);
        if (!file.ok) return file.code === 'image_file_too_large' ? TOO_LARGE : refused(file.code);
        const { bytes, name } = file.value;
        return { ok: true, bytes, declared: name, label: name };
      }
      case 'evidence': {
        if (!getEvidence) return UNAVAILABLE;
        const kept = await getEvidence(source.localRef, 'full');
        if (!kept.ok) return refused(kept.code);
        return screenshot(kept.value.dataUrl, ['image/png', 'image/jpeg', 'image/webp']);
      }
      case 'browser_attachment': {
        if (!readBrowserAttachment) return UNAVAILABLE;
        const kept = await readBrowserAttachment(source.taskId, source.attachmentId);
        return kept.success ? screenshot(kept.dataUrl, ['image/png', 'image/jpeg']) : refused();
      }
      case 'inline': {
        const { base64, label, declared } = source;
        if (holdsTooMuch(base64)) return TOO_LARGE;
        return { ok: true, bytes: await decodedInTurns(base64, workInTurns()), declared: declared ?? label, label };
      }
    }
  }
  return (source: IsolatedImageSource): Promise<IsolatedImageSourceRead> => read(source).catch(() => refused());
}

/** One that came with a message, as Core keeps it. */
export const createAttachedImageReader =
  (core: CoreReads, headersOf: (conversationId: string) => Readonly<Record<string, string>>) =>
  async ({ attachmentId, conversationId, name }: AttachedImage): Promise<IsolatedImageSourceRead> => {
    const picture = await readAttachmentPicture(attachmentId, headersOf(conversationId), core);
    if (!picture.success) return refused(picture.code);
    return { ok: true, bytes: picture.bytes, declared: picture.mimeType, label: name };
  };
