/** How the Runner wants a page photographed and measured that it serves. Core writes these records, and is taken at its word. */
import { exact, list, optional, orNull, type Read } from '../../shared/reading/read.ts';
import { int, like, number } from '../../shared/reading/values.ts';

export const LOCAL_RUNNER_V1_HOST_PROBE_LIMITS = {
  viewportMin: 100,
  viewportMax: 4_096,
  selectors: 32,
  selectorChars: 200,
  properties: 32,
  /** The longest value of a style that is told. */
  valueChars: 200,
} as const; // assumed
const limits = LOCAL_RUNNER_V1_HOST_PROBE_LIMITS;

const size = int(limits.viewportMin, limits.viewportMax);
const viewport = exact({ width: size, height: size, deviceScaleFactor: number(1, 4) });
export type HostPreviewViewportV1 = Read<typeof viewport>;
export const readHostPreviewViewport = orNull(viewport);

const probe = exact({
  selectors: list(like(/^[^\u0000-\u001f\u007f{}<]+$/, limits.selectorChars), limits.selectors, 1), // assumed
  properties: optional(list(like(/^(?:--)?[a-z][a-z0-9-]{0,63}$/), limits.properties, 1)), // assumed
});
/** What to measure on the page: these elements, and these of their styles. */
export type HostPreviewProbeRequestV1 = Read<typeof probe>;
export const readHostPreviewProbeRequest = orNull(probe);
