/** Keeps pictures of a step on this computer, where Core asks for that, in place of sending them. */
import { DESKTOP_CONTROL_V1_IN_APP_BROWSER_FEATURE } from '../../../core-contracts/browser/actionRecords.ts';
import { encodeBase64 } from '../../../shared/base64.ts';
import { isRecord, type JsonRecord, type Read, record } from '../../../shared/reading/read.ts';
import { bool, int, like, oneOf } from '../../../shared/reading/values.ts';
import { pictureSize } from '../../shared/pictures/pictureSize.ts';
import { recordOf } from '../companion/answers.ts';

export const DESKTOP_CONTROL_LOCAL_EVIDENCE_FEATURE = 'desktop.local_evidence.v1';
/** What a claim may offer, in Core's order. */
export const DESKTOP_CONTROL_V1_FEATURES = [
  DESKTOP_CONTROL_LOCAL_EVIDENCE_FEATURE,
  DESKTOP_CONTROL_V1_IN_APP_BROWSER_FEATURE,
] as const;
export const DESKTOP_CONTROL_LOCAL_SCREENSHOT_PURPOSES = [
  'observation_screenshot',
  'screenshot_before',
  'screenshot_after',
] as const;
export type ScreenshotPurpose = (typeof DESKTOP_CONTROL_LOCAL_SCREENSHOT_PURPOSES)[number];
export const DESKTOP_CONTROL_LOCAL_EVIDENCE_LIMITS = Object.freeze({ bytes: 5 * 1024 * 1024, dimension: 16_384 });
const THUMBNAIL_MAX_BYTES = 256 * 1024;
const RUN_ID = /^[A-Za-z0-9_.:-]{1,128}$/;

export interface DesktopControlLocalEvidenceWorkV1 {
  runId: string;
  source: 'desktop_control';
}

/** Null for anything else: then the pictures are uploaded. */
export function readDesktopControlLocalEvidenceWork(value: unknown): DesktopControlLocalEvidenceWorkV1 | null {
  if (!isRecord(value) || Object.keys(value).length !== 2) return null;
  const { runId, source } = value;
  return typeof runId === 'string' && RUN_ID.test(runId) && source === 'desktop_control' ? { runId, source } : null;
}

const dimension = int(1, DESKTOP_CONTROL_LOCAL_EVIDENCE_LIMITS.dimension);
const kept = record({
  ref: like(/^runner_evidence_[0-9a-f]{32}$/),
  mimeType: oneOf(['image/png', 'image/jpeg', 'image/webp'] as const),
  width: dimension,
  height: dimension,
  sha256: like(/^[0-9a-f]{64}$/),
  bytes: int(1, DESKTOP_CONTROL_LOCAL_EVIDENCE_LIMITS.bytes),
  maskApplied: bool,
});

export interface DesktopControlLocalScreenshotV1 {
  purpose: ScreenshotPurpose;
  evidence: Omit<Read<typeof kept>, 'ref'> & {
    localRef: string;
    source: 'desktop_control';
    capturedAt: unknown;
    expiresAt: unknown;
    hasThumbnail: boolean;
  };
}

/** The entry of a receipt, with every field that Core requires, or none. */
export function desktopControlLocalScreenshot(
  purpose: ScreenshotPurpose,
  evidence: unknown,
): DesktopControlLocalScreenshotV1 | null {
  const read = kept(evidence);
  const { holder, source, capturedAt, expiresAt = null, hasThumbnail } = recordOf(evidence);
  if (!read || holder !== 'device' || !capturedAt) return null;
  if (source !== null && source !== undefined && source !== 'desktop_control') return null;
  const { ref, mimeType, width, height, sha256, bytes, maskApplied } = read;
  return {
    purpose,
    evidence: {
      localRef: ref,
      source: 'desktop_control',
      mimeType,
      width,
      height,
      sha256,
      bytes,
      capturedAt,
      maskApplied,
      expiresAt,
      hasThumbnail: hasThumbnail === true,
    },
  };
}

export interface EvidenceHost {
  available(): boolean;
  put(request: JsonRecord): Promise<{ ok: true; value: { evidence: unknown } } | { ok: false; code: string }>;
  /** A small JPEG of the picture. */
  thumbnail?(bytes: Uint8Array): Uint8Array | null;
}

export interface StepScreenshot {
  work: DesktopControlLocalEvidenceWorkV1;
  purpose: ScreenshotPurpose;
  bytes: Uint8Array;
  mimeType: string;
  maskApplied: boolean;
  capturedAt: string;
}

/** As a request carries it; without one when none can be made. */
export function thumbnailOf(make: EvidenceHost['thumbnail'], bytes: Uint8Array) {
  try {
    const small = make?.(bytes);
    if (!small || small.byteLength === 0 || small.byteLength > THUMBNAIL_MAX_BYTES) return {};
    return { thumbnail: { mimeType: 'image/jpeg', data: encodeBase64(small) } };
  } catch {
    return {};
  }
}

type Keeping = { ok: true; screenshot: DesktopControlLocalScreenshotV1 } | { ok: false; code: string };

/** Never fails: with a code the picture is uploaded as ever. */
export async function keepDesktopControlScreenshot(host: EvidenceHost, picture: StepScreenshot): Promise<Keeping> {
  const { work, purpose, bytes, mimeType, maskApplied, capturedAt } = picture;
  const refused = (code: string): Keeping => ({ ok: false, code });
  if (!['image/png', 'image/jpeg', 'image/webp'].includes(mimeType)) return refused('evidence_mime_unsupported');
  const { bytes: mostBytes, dimension: longest } = DESKTOP_CONTROL_LOCAL_EVIDENCE_LIMITS;
  if (bytes.byteLength === 0 || bytes.byteLength > mostBytes) return refused('evidence_too_large');
  // The bytes know best: a capture is told in points of its display, and may have other pixels.
  const size = pictureSize(bytes);
  if (!size || Math.max(size.width, size.height) > longest) return refused('evidence_size_unknown');
  const request = {
    ...work,
    mimeType,
    data: encodeBase64(bytes),
    ...size,
    maskApplied,
    capturedAt,
    ...thumbnailOf(host.thumbnail, bytes),
  };
  const answer = await host.put(request).catch(() => ({ ok: false as const, code: 'evidence_put_failed' }));
  if (!answer.ok) return refused(answer.code);
  const screenshot = desktopControlLocalScreenshot(purpose, answer.value.evidence);
  return screenshot ? { ok: true, screenshot } : refused('evidence_answer_invalid');
}
