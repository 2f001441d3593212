/** What Core says of a video: who probed it, what is in it, and its picture. */
import {
  AssistantAttachmentFactV1,
  AssistantAttachmentReferenceV1,
  type AssistantAttachmentFactV1 as Fact,
} from '../../core-contracts/attachments/attachment.ts';
import { attachmentRoutes } from '../../core-contracts/attachments/routes.ts';
import {
  VIDEO_ATTACHMENT_KIND,
  VIDEO_ATTACHMENT_LIMITS,
  VIDEO_ATTACHMENT_PROBE_STATES,
  VIDEO_ATTACHMENT_PROBERS,
} from '../../core-contracts/attachments/video.ts';
import { ATTACHMENT_ID } from '../../core-contracts/factValues.ts';
import { exact, isRecord, list, nullable, optional, orNull, own, type Read, where } from '../../shared/reading/read.ts';
import { any, bool, digest, int, is, like, number, object, oneOf, time } from '../../shared/reading/values.ts';
import type { AttachmentPresentation } from './attachmentPresentation.ts';
import { isVideoAttachmentMimeType } from './videoTypes.ts';

const shortText = (max: number) => like(/^[A-Za-z0-9_.,:+/ -]+$/, max);
const reason = like(/^[a-z0-9_.:-]{1,80}$/);
const maybe = <T>(read: Parameters<typeof nullable<T>>[0]) => optional(nullable(read));

const probeStream = exact({
  index: int(0, 1_000),
  type: oneOf(['video', 'audio', 'subtitle', 'data', 'attachment', 'other']),
  codec: maybe(shortText(32)),
  width: maybe(int(0, 65_535)),
  height: maybe(int(0, 65_535)),
  fps: maybe(number(0, 10_000)),
  rotation: maybe(number(-360, 360)),
  channels: maybe(int(0, 64)),
  sampleRate: maybe(int(0, 1_000_000)),
  bitRate: maybe(int(0)),
  durationSec: maybe(number(0)),
});
export const readVideoProbeStream = orNull(probeStream);

const probeFacts = exact({
  streams: list(probeStream, 16),
  container: maybe(shortText(64)),
  durationSec: maybe(number(0)),
  width: maybe(int(0, 65_535)),
  height: maybe(int(0, 65_535)),
  fps: maybe(number(0, 10_000)),
  rotation: maybe(number(-360, 360)),
  videoCodec: maybe(shortText(32)),
  audioCodec: maybe(shortText(32)),
  bitRate: maybe(int(0)),
  probedWith: maybe(shortText(64)),
});
export const readVideoProbeFacts = orNull(probeFacts);
export type VideoProbeFacts = Read<typeof probeFacts>;

const posterPath = (attachmentId: string) => `/v1/chat/attachments/${attachmentId}/poster`;
const poster = exact({
  mimeType: oneOf(['image/jpeg', 'image/png']),
  byteLength: int(1, VIDEO_ATTACHMENT_LIMITS.posterMaxBytes),
  width: optional(int(1, 65_535)),
  height: optional(int(1, 65_535)),
  path: like(/^\/v1\/chat\/attachments\/assistant_attachment_[a-f0-9]{32}\/poster$/),
});
export const readVideoAttachmentPoster = orNull(poster);

const video = where(
  exact({
    v: is(1),
    state: oneOf(VIDEO_ATTACHMENT_PROBE_STATES),
    updatedAt: time,
    probedBy: optional(oneOf(VIDEO_ATTACHMENT_PROBERS)),
    facts: optional(probeFacts),
    reason: optional(reason),
    poster: optional(poster),
  }),
  ({ state, facts, probedBy, poster: picture }) => {
    const isProbed = state === 'probed';
    return (facts !== undefined) === isProbed && (probedBy !== undefined) === isProbed && (isProbed || !picture);
  },
);
export const readVideoAttachmentVideo = orNull(video);
export type VideoAttachmentVideo = Read<typeof video>;

const videoFact = where(
  AssistantAttachmentFactV1,
  ({ kind, mimeType }) => kind === VIDEO_ATTACHMENT_KIND && isVideoAttachmentMimeType(mimeType),
);
export const parseVideoAttachmentFact = orNull(videoFact);

export function isVideoAttachmentReadPayload(payload: unknown): boolean {
  const attachment = isRecord(payload) ? own(payload, 'attachment') : null;
  return isRecord(attachment) && own(attachment, 'kind') === VIDEO_ATTACHMENT_KIND;
}

export interface ExpectedAttachment {
  attachmentId?: string;
  conversationId?: string;
  contentHash?: string;
}

const readAnswer = exact({
  ok: is(true),
  attachment: videoFact,
  attachmentRef: AssistantAttachmentReferenceV1,
  contentPath: any,
  video: object,
});

function boundAnswer(payload: unknown, expected: ExpectedAttachment) {
  const read = readAnswer(payload);
  if (!read) return null;
  const { attachment, attachmentRef, contentPath } = read;
  const isBound =
    attachmentRef.attachmentId === attachment.attachmentId &&
    attachmentRef.contentHash === attachment.contentHash &&
    contentPath === `/v1/chat/attachments/${attachment.attachmentId}/content` &&
    (['attachmentId', 'conversationId', 'contentHash'] as const).every(
      key => expected[key] === undefined || expected[key] === attachment[key],
    );
  return isBound ? read : null;
}

/** Which video it is; what was found in it is not looked at. */
export function readVideoAttachmentReadBinding(payload: unknown, expected: ExpectedAttachment) {
  const read = boundAnswer(payload, expected);
  return read && { attachment: read.attachment, attachmentRef: read.attachmentRef };
}

export function readVideoAttachmentReadResponse(payload: unknown, expected: ExpectedAttachment) {
  const read = boundAnswer(payload, expected);
  const state = read && readVideoAttachmentVideo(read.video);
  if (!read || !state) return null;
  const { attachment, attachmentRef, contentPath } = read;
  if (state.poster && state.poster.path !== posterPath(attachment.attachmentId)) return null;
  return { attachment, attachmentRef, contentPath: String(contentPath), video: state };
}

const presentVideo = ({ attachmentId, contentHash, fileName, mimeType, byteLength }: Fact): AttachmentPresentation => ({
  id: attachmentId,
  attachmentId,
  contentHash,
  name: fileName,
  type: 'file',
  mimeType,
  base64: '',
  size: byteLength,
  assistantAttachmentKind: VIDEO_ATTACHMENT_KIND,
  transport: 'upload',
  availability: 'available',
});

export function presentVideoAttachmentRead(
  payload: unknown,
  expected: ExpectedAttachment,
): AttachmentPresentation | null {
  const read = readVideoAttachmentReadBinding(payload, expected);
  return read && presentVideo(read.attachment);
}

export const videoAttachmentPosterBffPath = (attachmentId: string): string | null =>
  ATTACHMENT_ID.test(attachmentId) ? attachmentRoutes.poster.path({ attachmentId }) : null;

export interface VideoAttachmentProbeRequest {
  path: string;
  attachmentId: string;
  contentHash: string;
}
export function buildVideoAttachmentProbeRequest(asked: {
  path?: unknown;
  attachmentId?: unknown;
  contentHash?: unknown;
}): VideoAttachmentProbeRequest | null {
  const { path } = asked;
  const attachmentId = like(ATTACHMENT_ID)(asked.attachmentId);
  const contentHash = digest(asked.contentHash);
  const isPath = typeof path === 'string' && path.startsWith('/') && path.length <= 4_096 && !path.includes('\0');
  return isPath && attachmentId && contentHash ? { path, attachmentId, contentHash } : null;
}

const probeAnswer = exact({
  ok: is(true),
  stored: bool,
  reason: optional(reason),
  state: optional(oneOf(VIDEO_ATTACHMENT_PROBE_STATES)),
});
export const readVideoAttachmentProbeAnswer = orNull(probeAnswer);

export function formatVideoDuration(seconds: unknown): string | null {
  if (typeof seconds !== 'number' || !Number.isFinite(seconds) || seconds < 0) return null;
  const whole = Math.round(seconds);
  const two = (value: number) => String(value).padStart(2, '0');
  const [hours, minutes] = [Math.floor(whole / 3_600), Math.floor((whole % 3_600) / 60)];
  return hours > 0 ? `${hours}:${two(minutes)}:${two(whole % 60)}` : `${minutes}:${two(whole % 60)}`;
}

export function videoResolutionText(facts: VideoProbeFacts | null | undefined): string | null {
  const first = facts?.streams.find(({ type }) => type === 'video');
  const width = facts?.width ?? first?.width ?? 0;
  const height = facts?.height ?? first?.height ?? 0;
  return width > 0 && height > 0 ? `${width}×${height}` : null;
}
