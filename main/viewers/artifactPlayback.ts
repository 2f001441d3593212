/** How a file of Core is played: piece by piece where Core can do that, else from a private copy. */
import { coreFileRoutes } from '../../core-contracts/attachments/fileRoutes.ts';
import type { Log } from '../../shared/log.ts';
import { code } from '../../shared/reading/values.ts';
import { ISOLATED_MEDIA_LIMITS } from '../../window-contract/viewers/isolatedMedia.ts';
import { type BytesAsked, type BytesRead, type CoreReads, readBytes } from '../shared/core-requests/readBytes.ts';
import { CoreRangeMediaBody, type MediaBody } from './mediaBodies.ts';
import { CONTENT_DIGEST, downloadArtifactToTemp } from './privateMediaCopy.ts';

export interface PlayedArtifact {
  artifactId: string;
  artifactVersionId: string;
  filePath: string;
  byteLength: number;
}
export interface PlaybackOptions {
  core: CoreReads;
  log: Pick<Log, 'info'>;
  tmpDir?: string;
  maxBytes?: number;
  timeoutMs?: number;
  isWanted?(): boolean;
}
export type Playback =
  { ok: true; body: MediaBody; via: 'play_range' | 'play_copy' | 'file_copy' } | { ok: false; code: string };

const TIMEOUT_MS = 120_000;
const PIECE_TIMEOUT_MS = 60_000;
const ID = code(512);
const refused = (code: string) => ({ ok: false as const, code });

const CODES: Readonly<Record<string, string>> = {
  assistant_artifact_preview_not_delivered: 'media_strict_preview_required',
  assistant_artifact_play_unsupported: 'media_play_unsupported',
  remote_control_thread_disabled: 'remote_control_thread_disabled',
};
function refusalOf(answer: Extract<BytesRead, { state: 'refused' }>): string {
  if (answer.status === 401) return 'not_signed_in';
  const isSaid = answer.status === 409 || answer.status === 403;
  return (isSaid && CODES[answer.code]) || `core_http_${answer.status}`;
}

const range = (start: number, end: number) => ({ Range: `bytes=${start}-${end}` });
const isOctets = ({ mimeType }: { mimeType: string }) => mimeType === 'application/octet-stream';

export async function openArtifactPlayback(
  { artifactId, artifactVersionId, filePath, byteLength }: PlayedArtifact,
  options: PlaybackOptions,
): Promise<Playback> {
  const { core, log, tmpDir, isWanted, maxBytes = ISOLATED_MEDIA_LIMITS.maxBytes, timeoutMs = TIMEOUT_MS } = options;
  const named = { artifactId, artifactVersionId, filePath };
  const play = coreFileRoutes.artifactPlay.pathOrNull(named);
  const file = coreFileRoutes.artifactFile.pathOrNull(named);
  if (!play || !file || [artifactId, artifactVersionId].some(id => ID(id) === undefined)) {
    return refused('media_view_request_invalid');
  }
  if (!Number.isSafeInteger(byteLength) || byteLength < 1) return refused('media_empty');
  if (byteLength > maxBytes) return refused('media_too_large');

  const asked = { path: play, accept: 'application/octet-stream' };
  const isWhole: BytesAsked['refuse'] = ({ status }) => (status === 206 ? null : `status_${status}`);
  const probe = await readBytes(core, { ...asked, timeoutMs, max: 1, headers: range(0, 0), refuse: isWhole });
  const copy = async (path: string, via: 'play_copy' | 'file_copy'): Promise<Playback> => {
    const address = core.baseUrl.replace(/\/+$/, '') + path;
    const { fetch = globalThis.fetch } = core;
    const token = core.token();
    const copied = await downloadArtifactToTemp({
      address,
      byteLength,
      token,
      fetch,
      timeoutMs,
      ...(tmpDir !== undefined && { tmpDir }),
      ...(isWanted && { isWanted }),
    });
    return copied.ok ? { ...copied, via } : copied;
  };
  if (probe.state === 'refused') {
    // Such a Core does not know the route, or has it switched off.
    return probe.status === 404 ? copy(file, 'file_copy') : refused(refusalOf(probe));
  }
  if (probe.state === 'unfit') {
    return probe.status === 200 ? copy(play, 'play_copy') : refused(`core_http_${probe.status}`);
  }
  if (probe.state === 'not_signed_in') return refused('not_signed_in');
  if (probe.state === 'too_large') return refused('media_response_invalid');
  if (probe.state !== 'read') return refused('core_unreachable');
  const digest = probe.headers.get('content-digest') ?? '';
  const isIt =
    probe.headers.get('content-range') === `bytes 0-0/${byteLength}` && isOctets(probe) && CONTENT_DIGEST.test(digest);
  if (!isIt) return refused('media_response_invalid');
  log.info(`Isolated media artifact served by Core ranges (${byteLength} bytes; nothing written to disk).`);

  async function piece(start: number, end: number): Promise<Uint8Array> {
    const read = await readBytes(core, {
      ...asked,
      timeoutMs: PIECE_TIMEOUT_MS,
      max: end - start + 1,
      headers: range(start, end),
      refuse: ({ status, headers, mimeType }) =>
        status === 206 &&
        isOctets({ mimeType }) &&
        headers.get('content-range') === `bytes ${start}-${end}/${byteLength}` &&
        headers.get('content-digest') === digest
          ? null
          : 'media_response_invalid',
    });
    if (read.state === 'read' && read.bytes.byteLength === end - start + 1) return read.bytes;
    throw new Error(read.state === 'refused' ? refusalOf(read) : 'media_response_invalid');
  }
  return { ok: true, via: 'play_range', body: new CoreRangeMediaBody(byteLength, piece) };
}
