/**
 * How the Runner wants a page photographed and measured that it serves. Core writes these records, and is taken at its
 * word.
 * `HOST_PREVIEW_SCREENSHOT_METHOD`, `LOCAL_RUNNER_V1_HOST_PROBE_LIMITS`, `hostPreviewCaptureArgs`, the forms of what a
 * probe names, and the last four names of a capture's result are assumed.
 */
import { exact, list, optional, orNull, type Read, where } from '../../shared/reading/read.ts';
import { bool, int, like, number, text } from '../../shared/reading/values.ts';

/** The Runner's own request for a picture that is kept with the run. */
export const HOST_PREVIEW_SCREENSHOT_METHOD = 'host.preview.screenshot';
export const HOST_PREVIEW_CAPTURE_KIND = 'preview.capture';

export const LOCAL_RUNNER_V1_HOST_PROBE_LIMITS = {
  viewportMin: 100,
  viewportMax: 4_096,
  selectors: 32,
  selectorChars: 200,
  properties: 32,
  /** The longest value of a style that is told. */
  valueChars: 200,
} as const;
const limits = LOCAL_RUNNER_V1_HOST_PROBE_LIMITS;

const size = int(limits.viewportMin, limits.viewportMax);
const viewport = exact({ width: size, height: size, deviceScaleFactor: number(1, 4) });
export type HostPreviewViewportV1 = Read<typeof viewport>;
export const readHostPreviewViewport = orNull(viewport);

const probe = exact({
  selectors: list(like(/^[^\u0000-\u001f\u007f{}<]+$/, limits.selectorChars), limits.selectors, 1),
  properties: optional(list(like(/^(?:--)?[a-z][a-z0-9-]{0,63}$/), limits.properties, 1)),
});
/** What to measure on the page: these elements, and these of their styles. */
export type HostPreviewProbeRequestV1 = Read<typeof probe>;
export const readHostPreviewProbeRequest = orNull(probe);

function isOnThisComputer(address: string): boolean {
  if (!address.startsWith('http://127.0.0.1') || !URL.canParse(address)) return false;
  const { hostname, username, password } = new URL(address);
  return hostname === '127.0.0.1' && username === '' && password === '';
}

export const hostPreviewCaptureArgs = exact({
  url: where(text(2_048), isOnThisComputer),
  viewport: optional(viewport),
  /** How long the page is let alone before its picture is taken. */
  settleMs: optional(int(0, 10_000)),
  fullPage: optional(bool),
  probe: optional(probe),
});
export type HostPreviewCaptureArgs = Read<typeof hostPreviewCaptureArgs>;

export interface HostPreviewProbeElement {
  selector: string;
  count: number;
  rect: { x: number; y: number; width: number; height: number } | null;
  scrollWidth: number | null;
  clientWidth: number | null;
  styles: Record<string, string> | null;
  /** The selector itself makes no sense. */
  invalid?: true;
}
export interface HostPreviewProbeResultV1 {
  viewport: HostPreviewViewportV1;
  document: { scrollWidth: number; clientWidth: number };
  elements: HostPreviewProbeElement[];
}

export type HostPreviewCaptureResultV1 =
  | { captured: false; reason: 'capture_unsupported' | 'page_unreachable' | 'capture_failed' | 'capture_invalid' }
  | {
      captured: true;
      mimeType: string;
      width: number;
      height: number;
      /** False: what people typed into secret fields may be seen. */
      maskApplied: boolean;
      blank: boolean | null;
      /** In base64. */
      data: string;
      finalUrl: string | null;
      probe: HostPreviewProbeResultV1 | null;
      /** The paths of what the page wanted from its own server and did not get. */
      failedRequests: string[];
    };
