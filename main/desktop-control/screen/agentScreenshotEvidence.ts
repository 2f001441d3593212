/** Keeps pictures that the assistant's own tools take, masked, on this computer. Only a reference travels on. */
import type { HostBrowserScreenshotV1 } from '../../../core-contracts/browser/actionRecords.ts';
import { decodeBase64, encodeBase64 } from '../../../shared/base64.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { applyDesktopScreenshotFilter, type DesktopCapture } from '../../shared/pictures/desktopScreenshotMask.ts';
import { pictureSize } from '../../shared/pictures/pictureSize.ts';
import { recordOf } from '../companion/answers.ts';
import { type EvidenceHost, thumbnailOf } from './desktopControlLocalEvidence.ts';

export const AGENT_SCREENSHOT_MAX_BYTES = 5 * 1024 * 1024;
/** For pictures that belong to no run of an agent. Core never hears of them. */
export const LOCAL_VESK_USE_EVIDENCE_RUN = 'vesk_use_local';
export const AGENT_SCREENSHOT_CAPABILITIES: Readonly<Record<string, string>> = Object.freeze({
  screen_capture: 'vesk_use',
  browser_screenshot: 'vesk_use',
});

const DATA_URL = /^data:(image\/(?:png|jpeg|webp));base64,([A-Za-z0-9+/]+={0,2})$/;
const AGENT_RUN_ID = /^[A-Za-z0-9_.:-]{1,160}$/;
/** An older Runner, or none: nothing that anybody has to know. */
const SILENT_CODES = new Set([
  'runner_method_unsupported',
  'runner_unavailable',
  'runner_not_installed',
  'runner_host_unavailable',
]);

export interface AgentScreenshotDependencies extends Partial<Pick<EvidenceHost, 'put' | 'thumbnail'>> {
  log?: Pick<Log, 'warn'>;
  clock?: Clock;
}

/** Of the display or window that was captured. */
export interface CapturedFrame {
  width: number;
  height: number;
  scale?: number;
  displayId?: number;
  bounds?: DesktopCapture['bounds'];
}

export interface AgentScreenshot {
  runId: string | null;
  source: string;
  dataUrl: unknown;
  frame: CapturedFrame | null;
  /** What must not be seen was painted over where it was taken. */
  isMasked?: boolean;
  toolCallId?: string;
  stepKey?: string;
}

export interface KeptAgentScreenshot {
  dataUrl: string;
  maskApplied: boolean;
  evidence: { localRef: string; reported: boolean; reused: boolean } | null;
}

const isDrawn = ({ width, height }: { width: number; height: number }) => width > 0 && height > 0;

/** The masked picture is handed on whether or not it could be kept. */
export async function keepAgentScreenshot(
  { put, thumbnail, log, clock = systemClock }: AgentScreenshotDependencies,
  { runId, source, dataUrl, frame, isMasked = false, toolCallId, stepKey }: AgentScreenshot,
): Promise<KeptAgentScreenshot> {
  const [, type, data] = DATA_URL.exec(typeof dataUrl === 'string' ? dataUrl : '') ?? [];
  const decoded = data ? decodeBase64(data) : null;
  if (!type || !decoded) return { dataUrl: String(dataUrl ?? ''), maskApplied: false, evidence: null };
  let [bytes, mimeType, maskApplied]: [Uint8Array, string, boolean] = [decoded, type, isMasked];
  const captured: CapturedFrame | null =
    frame && isDrawn(frame) ? frame : type === 'image/png' ? pictureSize(decoded) : null;
  const scale = captured?.scale ?? 1;
  if (captured && !isMasked) {
    const { width, height, displayId, bounds = null } = captured;
    const picture = { bytes, mimeType: type as DesktopCapture['mimeType'], width, height, scale };
    const options = { bounds, ...(displayId !== undefined && { displayId }) };
    const masked = await applyDesktopScreenshotFilter(picture, options).catch(() => null);
    if (masked) ({ bytes, mimeType, maskApplied } = masked);
  }
  const handedOn = { dataUrl: `data:${mimeType};base64,${encodeBase64(bytes)}`, maskApplied, evidence: null };
  // The bytes know best: a picture may have one pixel for each point of a finer display.
  const drawn = pictureSize(bytes) ?? {
    width: Math.round((captured?.width ?? 0) * scale),
    height: Math.round((captured?.height ?? 0) * scale),
  };
  if (!put || bytes.byteLength > AGENT_SCREENSHOT_MAX_BYTES || !isDrawn(drawn)) return handedOn;
  const request: JsonRecord = {
    runId: runId !== null && AGENT_RUN_ID.test(runId) ? runId : LOCAL_VESK_USE_EVIDENCE_RUN,
    source,
    mimeType,
    data: encodeBase64(bytes),
    ...drawn,
    maskApplied,
    capturedAt: new Date(clock.now()).toISOString(),
    ...(toolCallId !== undefined && { toolCallId }),
    ...(stepKey !== undefined && { stepKey }),
    ...thumbnailOf(thumbnail, bytes),
  };
  const answer = await put(request).catch(() => ({ ok: false as const, code: 'evidence_put_failed' }));
  if (!answer.ok) {
    if (!SILENT_CODES.has(answer.code)) log?.warn(`Agent screenshot not kept as run evidence (${answer.code}).`);
    return handedOn;
  }
  const { evidence, reported, reused } = recordOf(answer.value);
  const localRef = own(recordOf(evidence), 'ref');
  if (typeof localRef !== 'string') return handedOn;
  return { ...handedOn, evidence: { localRef, reported: reported === true, reused: reused === true } };
}

/** What the assistant saw of a page in the browser of this computer, so that the person can look at it later. */
export function keepBrowserScreenshot(
  dependencies: AgentScreenshotDependencies,
  { runId, toolCallId }: { runId: string; toolCallId: string },
  { mimeType, data, width, height, maskApplied }: HostBrowserScreenshotV1,
): Promise<KeptAgentScreenshot> {
  return keepAgentScreenshot(dependencies, {
    runId,
    toolCallId,
    source: AGENT_SCREENSHOT_CAPABILITIES['browser_screenshot']!,
    dataUrl: `data:${mimeType};base64,${data}`,
    frame: { width, height },
    isMasked: maskApplied,
  });
}

/** A tool's result with its picture masked and kept; any other result as it is. @public */
export async function withAgentScreenshotEvidence<Result>(
  dependencies: AgentScreenshotDependencies,
  capability: string,
  result: Result,
  { runId = null, frame = null }: { runId?: string | null; frame?: CapturedFrame | null },
): Promise<Result | JsonRecord> {
  const source = Object.hasOwn(AGENT_SCREENSHOT_CAPABILITIES, capability)
    ? AGENT_SCREENSHOT_CAPABILITIES[capability]
    : null;
  const image = isRecord(result) ? own(result, 'image') : null;
  if (!source || typeof image !== 'string' || !DATA_URL.test(image)) return result;
  const kept = await keepAgentScreenshot(dependencies, { runId, source, dataUrl: image, frame });
  const { localRef, reported } = kept.evidence ?? {};
  return {
    ...(result as JsonRecord),
    image: kept.dataUrl,
    maskApplied: kept.maskApplied,
    ...(localRef !== undefined && { evidence: { localRef, reported } }),
  };
}

/** For the window: the reference stands for the picture. @public */
export function withoutScreenshotImage<Result>(result: Result): Result | JsonRecord {
  const image = isRecord(result) ? own(result, 'image') : null;
  if (typeof image !== 'string' || !image.startsWith('data:image/')) return result;
  const { image: _, ...rest } = result as JsonRecord;
  return rest;
}
