/** Files on their way to Core and back. */
import type { AssistantAttachmentLimits } from '../../core-adapter/attachments/attachmentLimits.ts';
import type { AttachmentUploadLimit } from '../../core-adapter/attachments/uploadErrors.ts';
import type { VIDEO_ATTACHMENT_PROBE_STATES } from '../../core-contracts/attachments/video.ts';
import { orNull } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { flag, idOrNull, pathOrNull, recordOrNone } from './arguments.ts';
import { byteArray, type Refusal, request } from './request.ts';

export interface AttachmentLimitsAnswer {
  success: true;
  /** `fallback` while nobody knows the limits. */
  source: 'core' | 'legacy' | 'fallback';
  limits: AssistantAttachmentLimits;
}

/** The page then pushes the bytes under the same key, in their order and each piece after the answer to the last. */
export interface AttachmentUploadAsked {
  /** The chip that shows the file: tried again under the same key, the upload goes on. */
  uploadKey: string;
  conversationId: string;
  fileName: string;
  mimeType: string;
  stream: { size: number };
}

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
export interface AttachmentDownloadAsked {
  /** Chosen by the page, to cancel it and to know its progress. */
  downloadId: string;
  attachmentId: string;
  conversationId: string;
  name: string;
}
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

export const attachmentRequests = {
  'attachment:limits': request<[options?: { force?: boolean }], AttachmentLimitsAnswer | Refusal>()(recordOrNone),
  // These answer a faulty request in words of their own.
  'attachment:upload': request<[file: AttachmentUploadAsked], AttachmentUploadOutcome>()(recordOrNone),
  'attachment:uploadChunk': request<
    [uploadKey: string, bytes: Uint8Array, final: boolean],
    { ok: true } | { ok: false; stop: true }
  >()(idOrNull, orNull(byteArray()), flag),
  'attachment:cancelUpload': request<[uploadKey: string], { success: boolean }>()(idOrNull),
  /** Once a video is up. The bridge finds out where the file lies. */
  'attachment:probeVideo': request<
    [video: { attachmentId: string; contentHash: string; file: File }],
    VideoProbeOutcome
  >()(recordOrNone),

  /** Into the folder for downloads, under a name that is free there. */
  'attachment:download': request<
    [file: AttachmentDownloadAsked],
    { success: true; path: string; name: string } | Refusal
  >()(recordOrNone),
  'attachment:cancelDownload': request<[download: { downloadId: string }], { success: true } | Refusal>()(recordOrNone),
  /** Shows a file in its folder that came from here. */
  'attachment:reveal': request<[file: { path: string }], { success: true } | Refusal>()(recordOrNone),
  /** Opens the system's box for a folder. */
  'attachment:chooseFolder': request<[], ShownFolder | Refusal>()(),
  /** The bridge finds out where it lies. A box of the system asks before it may be read. */
  'attachment:droppedFolder': request<[folder: File], ShownFolder | Refusal>()(text(4_096, 0)),
  'attachment:folderManifest': request<[folder: string], FolderManifest | Refusal>()(pathOrNull),
  /** Of a folder in which runs work, so that nothing of it is sent. */
  'attachment:projectTree': request<[folder: string], { success: true; entries: ProjectTreeEntry[] } | Refusal>()(
    pathOrNull,
  ),
  'attachment:folderFiles': request<
    [asked: { folder: string; relativePaths: string[]; maxFileBytes: number }],
    FolderFilesAnswer | Refusal
  >()(recordOrNone),
  /** The files that the system's clipboard names, right after the person has pasted. */
  'attachment:pastedPaths': request<[asked: { maxBytes: number }], PastedPathsAnswer | Refusal>()(recordOrNone),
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
