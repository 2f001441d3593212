/** What the companion tells of the elements in the window in front, as Core gets it. */
import { isRecord } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import { AX_ROLE, recordOf } from '../companion/answers.ts';
import type { DisplayInfo } from './desktopControlPlatform.ts';

export const DESKTOP_AX_LIMITS = Object.freeze({
  maxElements: 400,
  maxDepth: 4,
  titleChars: 120,
  valueChars: 80,
  /** How long the companion may walk one window. */
  timeBudgetMs: 2500,
});
/** Only the companion makes handles, and finds the element of one again. */
export const DESKTOP_AX_REF = /^ax1:[0-9]{1,10}:[0-9a-f]{8}:[0-9]{1,5}(?:\.[0-9]{1,5}){0,63}$/;
export const SECURE_ROLE = 'AXSecureTextField';
const MAX_APP_CHARS = 256;
const MAX_OFFSET = 65_535;
const MAX_DISPLAY_ID = 16;

const AX_UNAVAILABLE_REASONS = [
  'permission_denied',
  'no_frontmost_app',
  'self_app',
  'no_window',
  'unsupported',
  'timeout',
  'error',
] as const;
export type AxUnavailableReason = (typeof AX_UNAVAILABLE_REASONS)[number];

export interface AxApp {
  bundleId: string | null;
  name: string | null;
}
export interface AxElement {
  ref: string;
  role: string;
  subrole?: string;
  title?: string;
  label?: string;
  value?: string;
  redacted?: true;
  /** Seen from the corner of the observed display. */
  frame: { x: number; y: number; width: number; height: number };
  depth: number;
  press: boolean;
  settable: boolean;
  enabled: boolean;
}
export interface AxTree {
  type: 'desktop_control.ax_tree.v1';
  status: 'ok' | 'unavailable';
  reason: AxUnavailableReason | null;
  app: AxApp | null;
  windowTitle: string | null;
  displayId: number;
  elements: AxElement[];
  truncated: boolean;
}

export function clipAxText(value: unknown, max: number): string | null {
  if (typeof value !== 'string') return null;
  const clean = value.replace(/[\u0000-\u001f\u007f]+/g, ' ').trim();
  return cut(clean, max).trim() || null;
}

const displayIdOf = (id: number) => (Number.isInteger(id) && id >= 0 && id <= MAX_DISPLAY_ID ? id : 0);

export const unavailableAxTree = (
  reason: AxUnavailableReason,
  displayId: number,
  app: AxApp | null = null,
): AxTree => ({
  type: 'desktop_control.ax_tree.v1',
  status: 'unavailable',
  reason,
  app,
  windowTitle: null,
  displayId: displayIdOf(displayId),
  elements: [],
  truncated: false,
});

type Display = Pick<DisplayInfo, 'originX' | 'originY' | 'width' | 'height'>;

/** Never throws, and never gives an empty list for a tree that could not be read. */
export function shapeAxTree(raw: unknown, { displayId, display }: { displayId: number; display: Display }): AxTree {
  if (!isRecord(raw)) return unavailableAxTree('error', displayId);
  const given = recordOf(raw['app']);
  const names = {
    bundleId: clipAxText(given['bundleId'], MAX_APP_CHARS),
    name: clipAxText(given['name'], MAX_APP_CHARS),
  };
  const app = names.bundleId === null && names.name === null ? null : names;
  if (raw['status'] !== 'ok') {
    const reason = AX_UNAVAILABLE_REASONS.find(one => one === raw['reason']) ?? 'error';
    return unavailableAxTree(reason, displayId, app);
  }

  let truncated = raw['truncated'] === true;
  const elements: AxElement[] = [];
  for (const one of Array.isArray(raw['elements']) ? raw['elements'] : []) {
    const element = shapedElement(one, display);
    if (!element) continue;
    if (element.depth > DESKTOP_AX_LIMITS.maxDepth) {
      truncated = true;
      continue;
    }
    if (elements.length === DESKTOP_AX_LIMITS.maxElements) {
      truncated = true;
      break;
    }
    elements.push(element);
  }
  return {
    type: 'desktop_control.ax_tree.v1',
    status: 'ok',
    reason: null,
    app,
    windowTitle: clipAxText(raw['windowTitle'], DESKTOP_AX_LIMITS.titleChars),
    displayId: displayIdOf(displayId),
    elements,
    truncated,
  };
}

function shapedElement(one: unknown, display: Display): AxElement | null {
  const { ref, role, subrole, title, label, value, redacted, frame, depth, press, settable, enabled } = recordOf(one);
  if (typeof ref !== 'string' || !DESKTOP_AX_REF.test(ref)) return null;
  if (typeof role !== 'string' || !AX_ROLE.test(role)) return null;
  const place = recordOf(frame);
  const [left, top, width, height] = [
    place['x'],
    place['y'],
    place['w'] ?? place['width'],
    place['h'] ?? place['height'],
  ].map(side => (Number.isFinite(side) ? Math.round(side as number) : Number.NaN)) as [number, number, number, number];
  if (Number.isNaN(left + top) || !(width >= 1 && height >= 1)) return null;
  const x = left - Math.round(display.originX);
  const y = top - Math.round(display.originY);
  // Where a click on it would go. It is on another display, then, and no point of this one leads there.
  const centre = { x: x + Math.floor(width / 2), y: y + Math.floor(height / 2) };
  if (centre.x < 0 || centre.y < 0 || centre.x >= display.width || centre.y >= display.height) return null;

  const isSecure = role === SECURE_ROLE || subrole === SECURE_ROLE;
  const texts = {
    title: clipAxText(title, DESKTOP_AX_LIMITS.titleChars),
    label: clipAxText(label, DESKTOP_AX_LIMITS.titleChars),
    value: isSecure ? null : clipAxText(value, DESKTOP_AX_LIMITS.valueChars),
  };
  const within = (side: number) => Math.min(MAX_OFFSET, Math.max(-MAX_OFFSET, side));
  return {
    ref,
    role,
    ...(typeof subrole === 'string' && AX_ROLE.test(subrole) && { subrole }),
    ...(texts.title !== null && { title: texts.title }),
    ...(texts.label !== null && { label: texts.label }),
    ...(texts.value !== null && { value: texts.value }),
    ...((isSecure || redacted === true) && { redacted: true as const }),
    frame: { x: within(x), y: within(y), width: within(width), height: within(height) },
    depth: Number.isInteger(depth) && (depth as number) >= 0 ? (depth as number) : 0,
    press: press === true,
    settable: settable === true,
    enabled: enabled !== false,
  };
}

const FAILURE_CODES: Readonly<Record<string, string>> = {
  'stale-ref': 'desktop_element_stale',
  'stale-app': 'desktop_element_stale',
  'no-window': 'desktop_element_stale',
  'no-press-action': 'desktop_element_no_press',
  'not-settable': 'desktop_element_not_settable',
  'not-applied': 'desktop_element_value_not_applied',
  'secure-field': 'desktop_element_secure_field',
  'permission-denied': 'desktop_permission_accessibility_required',
};
/** What Core is told of an element that the companion would not press or fill. */
export const axFailureCode = (code: string | null): string =>
  code !== null && Object.hasOwn(FAILURE_CODES, code) ? FAILURE_CODES[code]! : 'desktop_element_ax_failed';
