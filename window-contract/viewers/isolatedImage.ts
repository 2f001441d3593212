/** What pages and the main process agree on about the isolated view of pictures. */
import { orNull, type Read, record, variants } from '../../shared/reading/read.ts';
import { id, is, text } from '../../shared/reading/values.ts';
import { artifactFile, boundFile, inlineBytes } from './sources.ts';

export const ISOLATED_IMAGE_MIME_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'] as const;
export type IsolatedImageMimeType = (typeof ISOLATED_IMAGE_MIME_TYPES)[number];

/** What is held in memory, what the decoder would allocate, and the largest texture of the engine. */
export const ISOLATED_IMAGE_LIMITS = { maxBytes: 32 * 1024 * 1024, maxPixels: 40_000_000, maxSide: 16_384 };
export const ISOLATED_IMAGE_ZOOM_LIMITS = { min: 0.1, max: 8, step: 1.25 };

/** Whether cards may decode pictures in the window itself. */
export const CARD_INLINE_IMAGES_ENV = 'VESKBRELL_CARD_INLINE_IMAGES';

/** Why there is no picture. A source may have codes of its own beside these. */
export const ISOLATED_IMAGE_CODES = [
  'image_empty',
  'image_too_large',
  'image_dimensions_too_large',
  'image_svg_refused',
  'image_html_refused',
  'image_type_unsupported',
  'image_type_mismatch',
  'image_header_invalid',
  'image_view_unavailable',
  'image_view_window_unavailable',
  'image_view_create_failed',
  'image_view_sandbox_disabled',
  'image_view_sandbox_unverified',
  'image_view_process_unsandboxed',
  'image_view_protocol_failed',
  'image_view_load_failed',
  'image_view_crashed',
  'image_view_request_invalid',
  'image_source_unavailable',
  'image_source_failed',
] as const;
export type IsolatedImageCode = (typeof ISOLATED_IMAGE_CODES)[number];

const source = variants('kind', {
  artifact: record({ kind: is('artifact'), ...artifactFile }),
  bound_file: record({ kind: is('bound_file'), ...boundFile }),
  evidence: record({ kind: is('evidence'), localRef: id('runner_evidence') }),
  browser_attachment: record({
    kind: is('browser_attachment'),
    taskId: id('browser_task'),
    attachmentId: id('browser_attachment'),
  }),
  inline: record({ kind: is('inline'), ...inlineBytes('image') }),
});
export type IsolatedImageSource = Read<typeof source>;
export const parseIsolatedImageSource = orNull(source);

export interface IsolatedImageFacts {
  /** By the first bytes. */
  mimeType: IsolatedImageMimeType;
  width: number;
  height: number;
  byteLength: number;
  /** What it was said to be, where that is something else. */
  declaredMismatch?: IsolatedImageMimeType | 'svg' | 'other';
}

/** A number is the scale. */
export type IsolatedImageZoom = 'fit' | number;
export type IsolatedImageZoomRequest = 'fit' | 'in' | 'out' | 'actual';

export interface IsolatedImageOpenRequest {
  viewId: string;
  source: IsolatedImageSource;
  title?: string;
  /** Stands in the picture's place when it is damaged. */
  brokenText?: string;
}

/** One that came with a message. The main process fetches it itself, so the page needn't hold it. */
export const attachedImage = record({ attachmentId: text(512), conversationId: text(512), name: text() });
export type AttachedImage = Read<typeof attachedImage>;

export interface IsolatedImageViewState {
  status: 'idle' | 'open' | 'error';
  viewId: string | null;
  code: string | null;
  image?: IsolatedImageFacts | null;
  /** While it is open. */
  zoom?: IsolatedImageZoom;
  /** The person pressed Escape in the view. The state is as it was. */
  escape?: true;
}

export interface CardInlineImagePolicy {
  inlineImages: boolean;
  /** Null while that is not known. */
  mainWindowSandboxed: boolean | null;
  configured: boolean;
}
