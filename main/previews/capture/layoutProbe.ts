/** Measures how a page is laid out, and believes nothing of what comes back but numbers and short words. */
import {
  type HostPreviewProbeElement,
  type HostPreviewProbeRequestV1,
  type HostPreviewProbeResultV1,
  type HostPreviewViewportV1,
  LOCAL_RUNNER_V1_HOST_PROBE_LIMITS as limits,
} from '../../../core-contracts/runner/hostCapture.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';

/** Reads the page only; nothing but the two lists goes into it. */
export const hostLayoutProbeScript = (selectors: readonly string[], properties: readonly string[] = []) => `(() => {
  const selectors = ${JSON.stringify(selectors)}, properties = ${JSON.stringify(properties)};
  const elements = selectors.map(selector => {
    let found;
    try { found = document.querySelectorAll(selector); } catch { return { invalid: true, count: 0 }; }
    const first = found[0];
    if (!first) return { count: 0 };
    const { x, y, width, height } = first.getBoundingClientRect();
    const computed = properties.length > 0 ? getComputedStyle(first) : null;
    const styles = properties.map(name => [name, computed.getPropertyValue(name).trim().slice(0, ${limits.valueChars})]);
    return {
      count: found.length, rect: { x, y, width, height },
      scrollWidth: first.scrollWidth, clientWidth: first.clientWidth, styles: Object.fromEntries(styles),
    };
  });
  const root = document.documentElement;
  return {
    viewport: { width: innerWidth, height: innerHeight, deviceScaleFactor: devicePixelRatio },
    document: { scrollWidth: root ? root.scrollWidth : 0, clientWidth: root ? root.clientWidth : 0 },
    elements,
  };
})()`;

const MAX_NUMBER = 1_000_000;
const MAX_COUNT = 100_000;
/** A value as a style sheet writes it: no markup, no address. */
const STYLE_VALUE = /^(?!.*(?:url\(|:\/\/))[^\0-\x1f\x7f<>{}]*$/i; // assumed

const numberIn = (value: unknown, min: number, max: number) =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(max, Math.max(min, value)) : null;
const whole = (value: unknown, min: number, max: number) => {
  const given = numberIn(value, min, max);
  return given === null ? null : Math.round(given);
};
const length = (value: unknown) => {
  const given = numberIn(value, -MAX_NUMBER, MAX_NUMBER);
  return given === null ? null : Math.round(given * 100) / 100;
};
const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {});

function rectOf(value: unknown): HostPreviewProbeElement['rect'] {
  const given = recordOf(value);
  const [x, y, width, height] = [given['x'], given['y'], given['width'], given['height']].map(length);
  return x == null || y == null || width == null || height == null ? null : { x, y, width, height };
}

function stylesOf(value: unknown, properties: readonly string[]): Record<string, string> {
  const given = recordOf(value);
  const kept = properties.flatMap(name => {
    const style = own(given, name);
    return typeof style === 'string' && style.length <= limits.valueChars && STYLE_VALUE.test(style)
      ? [[name, style] as const]
      : [];
  });
  return Object.fromEntries(kept);
}

function viewportOf(value: unknown): HostPreviewViewportV1 | null {
  const given = recordOf(value);
  const { viewportMin, viewportMax } = limits;
  const width = whole(given['width'], viewportMin, viewportMax);
  const height = whole(given['height'], viewportMin, viewportMax);
  const deviceScaleFactor = numberIn(given['deviceScaleFactor'], 1, 4);
  return width === null || height === null || deviceScaleFactor === null ? null : { width, height, deviceScaleFactor };
}

/** `applied` is the viewport that the page was shown at, when one was asked for. */
export function readHostLayoutProbe(
  answer: unknown,
  { selectors, properties = [] }: HostPreviewProbeRequestV1,
  applied: HostPreviewViewportV1 | null,
): HostPreviewProbeResultV1 | null {
  if (!isRecord(answer) || !Array.isArray(answer['elements'])) return null;
  const { elements } = answer as { elements: unknown[] };
  const viewport = applied ?? viewportOf(answer['viewport']);
  const root = recordOf(answer['document']);
  const scrollWidth = whole(root['scrollWidth'], 0, MAX_NUMBER);
  const clientWidth = whole(root['clientWidth'], 0, MAX_NUMBER);
  if (!viewport || scrollWidth === null || clientWidth === null) return null;
  return {
    viewport,
    document: { scrollWidth, clientWidth },
    elements: selectors.slice(0, limits.selectors).map((selector, at): HostPreviewProbeElement => {
      const given = recordOf(elements[at]);
      const none = { selector, count: 0, rect: null, scrollWidth: null, clientWidth: null, styles: null };
      if (given['invalid'] === true) return { ...none, invalid: true };
      const count = whole(given['count'], 0, MAX_COUNT) ?? 0;
      if (count === 0) return none;
      return {
        selector,
        count,
        rect: rectOf(given['rect']),
        scrollWidth: whole(given['scrollWidth'], 0, MAX_NUMBER),
        clientWidth: whole(given['clientWidth'], 0, MAX_NUMBER),
        styles: stylesOf(given['styles'], properties),
      };
    }),
  };
}
