/** Files on their way to Core and back. */
import type { AssistantAttachmentLimits } from '../../core-adapter/attachments/attachmentLimits.ts';
import type { AttachmentUploadLimit } from '../../core-adapter/attachments/uploadErrors.ts';
import { buildVideoAttachmentProbeRequest } from '../../core-adapter/attachments/videoAttachments.ts';
import type { VIDEO_ATTACHMENT_PROBE_STATES } from '../../core-contracts/attachments/video.ts';
import { ATTACHMENT_ID } from '../../core-contracts/factValues.ts';
import { either, isRecord, list, or, orNull, type Read, record, to, where } from '../../shared/reading/read.ts';
import { count, is, like, number, object, text } from '../../shared/reading/values.ts';
import { flag, idOrNull, parsed } from './arguments.ts';
import { byteArray, plainRequest, type Refusal, refusal, refusedWith, request } from './request.ts';

export interface AttachmentLimitsAnswer {
  success: true;
  /** `fallback` while nobody knows the limits. */
  source: 'core' | 'legacy' | 'fallback';
  limits: AssistantAttachmentLimits;
}

/** The page then pushes the bytes under the same key, in their order and each piece after the answer to the last. */
const uploadAsked = record({
  /** The chip that shows the file: tried again under the same key, the upload goes on. */
  uploadKey: like(/^[A-Za-z0-9._:-]{1,200}$/),
  conversationId: like(/^[A-Za-z0-9._:-]{1,512}$/),
  fileName: to(text(), name => name.slice(0, 1_024)),
  mimeType: or(
    to(text(), type => type.slice(0, 120)),
    '',
  ),
  stream: record({ size: count }),
});
export type AttachmentUploadAsked = Read<typeof uploadAsked>;

export type AttachmentUploadOutcome =
  | {
      success: true;
      uploadId: string;
      /** Core had the same content already. */
      deduplicated: boolean;
      completedAt: number;
      attachmentRef: { attachmentId: string; contentHash: string };
      attachment: { attachmentId: string; contentHash: string; fileName: string; mimeType: string; byteLength: number };
    }
  | {
      success: false;
      error: { code: string; message: string; retryable: boolean; limit?: AttachmentUploadLimit };
    };

export interface AttachmentUploadProgress {
  uploadKey: string;
  phase: 'uploading';
  sentBytes: number;
  totalBytes: number;
}

export type VideoProbeOutcome =
  | { ok: true; stored: boolean; reason?: string; state?: (typeof VIDEO_ATTACHMENT_PROBE_STATES)[number] }
  | { ok: false; code: string };

/** The page names what Core holds, never bytes or a place. */
export const DOWNLOAD_ID = /^[A-Za-z0-9_-]{1,80}$/;
const downloadAsked = record({
  /** Chosen by the page, to cancel it and to know its progress. */
  downloadId: like(DOWNLOAD_ID),
  attachmentId: like(ATTACHMENT_ID),
  conversationId: or(text(), ''),
  name: or(text(), ''),
});
export type AttachmentDownloadAsked = Read<typeof downloadAsked>;
export interface AttachmentDownloadProgress {
  downloadId: string;
  receivedBytes: number;
  totalBytes: number;
}

/** A folder that the person has shown to the application; it may be listed and read for some hours. */
export interface ShownFolder {
  success: true;
  name: string;
  path: string;
  entryCount: number;
}

export type FolderSkipReason =
  'unreadable' | 'hidden' | 'symlink' | 'sensitive' | 'dependency_folder' | 'too_deep' | 'not_regular';
export interface FolderManifest {
  success: true;
  folderName: string;
  entries: { relativePath: string; size: number; mimeType: string }[];
  skipped: { relativePath: string; reason: FolderSkipReason }[];
  /** There is more than is listed. */
  truncated: boolean;
  /** It belongs to a project here: then the run works in it, and nothing of it is sent. */
  deviceProject?: boolean;
}
export interface FolderFilesAnswer {
  success: true;
  files: { relativePath: string; mimeType: string; bytes: Uint8Array }[];
  refused: { relativePath: string; reason: 'invalid' | 'unreadable' | 'too_large' | 'over_total' }[];
}

/** A file or folder of a project's folder. What vanished meanwhile has no size. */
export interface ProjectTreeEntry {
  name: string;
  relativePath: string;
  type: 'directory' | 'file';
  size?: number;
  modified?: number;
  /** Never looked into: tools make it again at any time. */
  skipped?: boolean;
  children?: ProjectTreeEntry[];
}

export type PastedItem =
  | { kind: 'folder'; name: string; path: string; shown: string }
  | {
      kind: 'file';
      name: string;
      path: string;
      /** The same place as a person knows it. */
      shown: string;
      size: number;
      mimeType: string;
      bytes?: Uint8Array;
      tooLarge?: true;
    };
export interface PastedPathsAnswer {
  success: true;
  items: PastedItem[];
  refused: { name: string; code: string }[];
}

export interface AttachmentContent {
  success: true;
  mimeType: string;
  bytes: Uint8Array;
}

const folderFiles = record({
  folder: or(text(), ''),
  // A name that is none is refused by itself.
  relativePaths: or(list(or(text(), '')), [] as string[]),
  maxFileBytes: or(number(), 0),
});
export type FolderFilesAsked = Read<typeof folderFiles>;
const folderPath = where(text(8_192), path => !path.includes('\0'));
const unknownFolder = refusal('folder_path_invalid');
/** Neither an address nor several texts in one. Only the main process knows which paths are whole ones here. */
const revealed = where(text(4_096), path => !path.includes('\0') && !/^[a-z][a-z0-9+.-]+:/i.test(path));

export const attachmentRequests = {
  'attachment:limits': request<[options?: { force?: boolean }], AttachmentLimitsAnswer | Refusal>()(
    or(record({ force: flag }), {}),
  ),
  'attachment:upload': refusedWith(
    {
      success: false,
      error: {
        code: 'assistant_attachment_request_invalid',
        message: 'The upload request is incomplete.',
        retryable: false,
      },
    },
    plainRequest<AttachmentUploadOutcome>()(
      // Whatever it holds: nobody uploads by a path.
      to(object, file => ('path' in file ? undefined : uploadAsked(file))),
    ),
  ),
  'attachment:uploadChunk': request<
    [uploadKey: string, bytes: Uint8Array, final: boolean],
    { ok: true } | { ok: false; stop: true }
  >()(idOrNull, orNull(byteArray()), flag),
  'attachment:cancelUpload': request<[uploadKey: string], { success: boolean }>()(idOrNull),
  /** Once a video is up. The bridge finds out where the file lies: nowhere when the page has made it. */
  'attachment:probeVideo': refusedWith(
    { ok: false, code: 'video_probe_request_invalid' },
    request<[video: { attachmentId: string; contentHash: string; file: File }], VideoProbeOutcome>()(
      either(
        record({ path: is('') }),
        parsed(video => (isRecord(video) ? buildVideoAttachmentProbeRequest(video) : null)),
      ),
    ),
  ),

  /** Into the folder for downloads, under a name that is free there. */
  'attachment:download': refusedWith(
    refusal('attachment_download_invalid'),
    plainRequest<{ success: true; path: string; name: string } | Refusal>()(downloadAsked),
  ),
  'attachment:cancelDownload': refusedWith(
    refusal('attachment_download_not_active'),
    plainRequest<{ success: true } | Refusal>()(record({ downloadId: text() })),
  ),
  /** Shows a file in its folder that came from here. */
  'attachment:reveal': refusedWith(
    refusal('attachment_reveal_path_invalid'),
    plainRequest<{ success: true } | Refusal>()(record({ path: revealed })),
  ),
  /** Opens the system's box for a folder. */
  'attachment:chooseFolder': request<[], ShownFolder | Refusal>()(),
  /** The bridge finds out where it lies. A box of the system asks before it may be read. */
  'attachment:droppedFolder': request<[folder: File], ShownFolder | Refusal>()(text(4_096, 0)),
  'attachment:folderManifest': refusedWith(
    unknownFolder,
    request<[folder: string], FolderManifest | Refusal>()(folderPath),
  ),
  /** Of a folder in which runs work, so that nothing of it is sent. */
  'attachment:projectTree': refusedWith(
    unknownFolder,
    request<[folder: string], { success: true; entries: ProjectTreeEntry[] } | Refusal>()(folderPath),
  ),
  'attachment:folderFiles': refusedWith(unknownFolder, plainRequest<FolderFilesAnswer | Refusal>()(folderFiles)),
  /** The files that the system's clipboard names, right after the person has pasted. */
  'attachment:pastedPaths': plainRequest<PastedPathsAnswer | Refusal>()(
    or(record({ maxBytes: or(number(0), 0) }), { maxBytes: 0 }),
  ),
  /** An image of at most so many bytes, as Core keeps it. */
  'attachment:picture': request<[attachmentId: string, conversationId: string], AttachmentContent | Refusal>()(
    text(512),
    text(512),
  ),
  /** Sound or a film that is short enough for the player to hold. */
  'attachment:media': request<[attachmentId: string, conversationId: string], AttachmentContent | Refusal>()(
    text(512),
    text(512),
  ),
};
