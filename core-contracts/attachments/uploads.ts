/** Files that go to Core before the message that brings them: a session takes the bytes, and gives an attachment. */
import { FILE_ATTACHMENT_KIND } from './attachment.ts';
import { VIDEO_ATTACHMENT_KIND } from './video.ts';

export const ASSISTANT_ATTACHMENT_UPLOAD_KINDS = [FILE_ATTACHMENT_KIND, VIDEO_ATTACHMENT_KIND] as const;
export const ASSISTANT_ATTACHMENT_UPLOAD_STATES = ['receiving', 'completed', 'failed', 'expired'] as const; // assumed
export const ATTACHMENT_UPLOAD_ID_PREFIX = 'attachment_upload';

/** The BFF lost its line to Core before Core had answered. */
export const GATEWAY_PROXY_FAILED = 'vesk_core_gateway_proxy_failed';
/** A part of a video does not begin where Core's bytes end. */
export const UPLOAD_RANGE_MISMATCH = 'assistant_attachment_range_mismatch';
