/** What pages and the main process agree on about the isolated player of sound and films. */
import { orNull, type Read, record, variants } from '../../shared/reading/read.ts';
import { is } from '../../shared/reading/values.ts';
import { artifactFile, boundFile, inlineBytes } from './sources.ts';

export const ISOLATED_MEDIA_LIMITS = {
  maxBytes: 2 * 1024 ** 3,
  maxInlineBytes: 16 * 1024 * 1024,
  maxDurationSeconds: 12 * 3_600,
  maxPlayers: 1,
};

export type IsolatedMediaFamily = 'mp4' | 'webm' | 'wav' | 'ogg' | 'flac' | 'mpeg' | 'aac';

const BY_TYPE: Readonly<Record<string, IsolatedMediaFamily>> = {
  'video/mp4': 'mp4',
  'audio/mp4': 'mp4',
  'audio/x-m4a': 'mp4',
  'video/x-m4v': 'mp4',
  'audio/m4a': 'mp4',
  'video/webm': 'webm',
  'audio/webm': 'webm',
  'video/x-matroska': 'webm',
  'audio/x-matroska': 'webm',
  'audio/wav': 'wav',
  'audio/wave': 'wav',
  'audio/x-wav': 'wav',
  'audio/vnd.wave': 'wav',
  'audio/ogg': 'ogg',
  'video/ogg': 'ogg',
  'application/ogg': 'ogg',
  'audio/opus': 'ogg',
  'audio/flac': 'flac',
  'audio/x-flac': 'flac',
  'audio/mpeg': 'mpeg',
  'audio/mp3': 'mpeg',
  'audio/aac': 'aac',
  'audio/aacp': 'aac',
  'audio/x-aac': 'aac',
};
const BY_ENDING: Readonly<Record<string, IsolatedMediaFamily>> = {
  mp4: 'mp4',
  m4v: 'mp4',
  m4a: 'mp4',
  m4b: 'mp4',
  webm: 'webm',
  weba: 'webm',
  mkv: 'webm',
  wav: 'wav',
  wave: 'wav',
  ogg: 'ogg',
  oga: 'ogg',
  ogv: 'ogg',
  opus: 'ogg',
  flac: 'flac',
  mp3: 'mpeg',
  aac: 'aac',
};
const from = (table: Readonly<Record<string, IsolatedMediaFamily>>, key = '') =>
  Object.hasOwn(table, key) ? table[key]! : null;

export const isolatedMediaFamilyOfMime = (type: string | null): IsolatedMediaFamily | null =>
  from(
    BY_TYPE,
    /^[^;]*/
      .exec(type ?? '')?.[0]
      .trim()
      .toLowerCase(),
  );
export const isolatedMediaFamilyOfName = (name: string | null): IsolatedMediaFamily | null =>
  from(BY_ENDING, /\.([a-z0-9]+)$/i.exec(name ?? '')?.[1]?.toLowerCase());

const source = variants('kind', {
  /** Core has shown a safe preview of it before. */
  artifact: record({ kind: is('artifact'), ...artifactFile, previewDelivered: is(true) }),
  bound_file: record({ kind: is('bound_file'), ...boundFile }),
  inline: record({ kind: is('inline'), ...inlineBytes('media') }),
});
export type IsolatedMediaSource = Read<typeof source>;
export const parseIsolatedMediaSource = orNull(source);

export interface IsolatedMediaFacts {
  /** By the first bytes. */
  mimeType: string;
  family: IsolatedMediaFamily;
  kind: 'audio' | 'video';
  /** Where the file tells it at its beginning. */
  durationSeconds: number | null;
}

export interface IsolatedMediaOpenRequest {
  viewId: string;
  source: IsolatedMediaSource;
  title?: string;
}

export interface IsolatedMediaViewState {
  status: 'idle' | 'open' | 'error';
  viewId: string | null;
  code: string | null;
  media?: IsolatedMediaFacts | null;
  /** The person pressed Escape in the view. The state is as it was. */
  escape?: true;
}
