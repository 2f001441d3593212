/** Opens sound and films by the way that their own source allows. Their bytes are looked at by others. */
import { ISOLATED_MEDIA_LIMITS, type IsolatedMediaSource } from '../../window-contract/viewers/isolatedMedia.ts';
import { decodedInTurns, workInTurns } from '../shared/files/inTurns.ts';
import type { Playback, PlayedArtifact } from './artifactPlayback.ts';
import { type MediaBody, MemoryMediaBody, openFileMediaBody } from './mediaBodies.ts';

export interface IsolatedMediaReaders {
  artifact?(file: PlayedArtifact, isWanted: () => boolean): Promise<Playback>;
  resolveBoundFile?(
    rootId: string,
    path: string,
  ): Promise<{ ok: true; value: { absolutePath: string; name: string } } | { ok: false; code?: string }>;
}

export type IsolatedMediaOpenedSource =
  { ok: true; body: MediaBody; declaredMime: string | null; name: string; label: string } | { ok: false; code: string };

const refused = (code: string) => ({ ok: false as const, code });
const UNAVAILABLE = refused('media_source_unavailable');
const { maxBytes, maxInlineBytes } = ISOLATED_MEDIA_LIMITS;

export function createIsolatedMediaSourceOpener({ artifact, resolveBoundFile }: IsolatedMediaReaders) {
  async function open(source: IsolatedMediaSource, isWanted: () => boolean): Promise<IsolatedMediaOpenedSource> {
    if (source.kind === 'inline') {
      const { base64, label, declared } = source;
      // The signs that fill the last group may count for two bytes.
      if (Math.floor((base64.length * 3) / 4) > maxInlineBytes + 2) return refused('media_too_large');
      const body = new MemoryMediaBody(await decodedInTurns(base64, workInTurns()));
      return { ok: true, body, declaredMime: declared?.includes('/') ? declared : null, name: label, label };
    }
    if (source.kind === 'artifact') {
      if (!artifact) return UNAVAILABLE;
      if (source.previewDelivered !== true) return refused('media_strict_preview_required');
      const played = await artifact(source, isWanted);
      if (!played.ok) return played;
      const name = source.filePath.split('/').at(-1) || 'media';
      return { ok: true, body: played.body, declaredMime: source.mimeType, name, label: name };
    }
    if (!resolveBoundFile) return UNAVAILABLE;
    const file = await resolveBoundFile(source.rootId, source.path);
    if (!file.ok) return refused(file.code ?? 'media_source_failed');
    const { absolutePath, name } = file.value;
    const opened = await openFileMediaBody(absolutePath, maxBytes);
    return opened.ok ? { ...opened, declaredMime: null, name, label: name } : opened;
  }
  /** `isWanted` is false once nobody waits for it any more. */
  return (source: IsolatedMediaSource, isWanted = () => true) =>
    open(source, isWanted).catch(() => refused('media_source_failed'));
}
