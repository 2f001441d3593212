/** Where a page has fields whose content must not be seen in a picture of it. */
import { isRecord } from '../../../shared/reading/read.ts';
import type { Rectangle } from './bitmap.ts';

export type SecureFieldKind = 'password' | 'credit_card' | 'one_time_code';

/**
 * By the attributes alone, also within a page. A password that the page shows in clear keeps its second one. Lists to choose from have it too,
 * where a page wants browsers to propose nothing there.
 */
export function sensitiveOfAttributes(attributes: {
  type?: string | undefined;
  autocomplete?: string | undefined;
  role?: string | undefined;
}): SecureFieldKind | null {
  const autocomplete = (attributes.autocomplete ?? '').toLowerCase();
  if ((attributes.type ?? '').toLowerCase() === 'password') return 'password';
  if (/(?:^|\s)cc-/.test(autocomplete)) return 'credit_card';
  if (/(?:^|\s)one-time-code(?:\s|$)/.test(autocomplete)) return 'one_time_code';
  const isPassword = /(?:^|\s)(?:current|new)-password(?:\s|$)/.test(autocomplete);
  return isPassword && attributes.role !== 'combobox' ? 'password' : null;
}

/**
 * Read-only, and the same for every page. Frames whose document it may not look into are listed apart: whoever paints
 * covers them whole.
 */
export const HOST_SCREENSHOT_SENSITIVE_SCRIPT = `(() => {
  const rects = [], frames = [];
  const sensitiveOf = ${sensitiveOfAttributes};
  const secure = element => {
    const [autocomplete, role] = ['autocomplete', 'role'].map(name => element.getAttribute(name) ?? '');
    return sensitiveOf({ type: element.type, autocomplete, role }) !== null;
  };
  const look = (root, x, y) => {
    for (const element of root.querySelectorAll('*')) {
      const isFrame = element.localName === 'iframe' || element.localName === 'frame' || element.localName === 'object' || element.localName === 'embed';
      if (element.shadowRoot) look(element.shadowRoot, x, y);
      if (!isFrame && !(/^(input|textarea|select)$/.test(element.localName) && secure(element))) continue;
      const box = element.getBoundingClientRect();
      if (box.width <= 0 || box.height <= 0) continue;
      const place = { x: box.x + x, y: box.y + y, width: box.width, height: box.height };
      if (!isFrame) { rects.push(place); continue; }
      let inner = null;
      try { inner = element.contentDocument; } catch {}
      // A scaled or turned frame has its fields elsewhere than this would reckon.
      const isPlain = Math.abs(box.width - element.offsetWidth) < 1 && Math.abs(box.height - element.offsetHeight) < 1;
      if (inner && isPlain) look(inner, place.x + element.clientLeft, place.y + element.clientTop);
      else frames.push(place);
    }
  };
  look(document, 0, 0);
  return { viewport: { width: innerWidth, height: innerHeight }, rects, frames, title: document.title };
})()`;

export interface HostScreenshotSensitive {
  viewport: { width: number; height: number };
  rects: Rectangle[];
  /** Frames that nobody could look into. */
  frames: Rectangle[];
  title: string | null;
}

const MAX_RECTS = 200;
const MAX_TITLE = 200;

const rectanglesOf = (value: unknown): Rectangle[] =>
  (Array.isArray(value) ? value : []).filter(
    (one): one is Rectangle =>
      isRecord(one) &&
      ['x', 'y', 'width', 'height'].every(side => Number.isFinite(one[side])) &&
      (one['width'] as number) > 0 &&
      (one['height'] as number) > 0,
  );

/** Null when nothing may be guessed from it: also for more fields than anybody would list. */
export function readHostScreenshotSensitive(answer: unknown): HostScreenshotSensitive | null {
  if (!isRecord(answer) || !isRecord(answer['viewport']) || !Array.isArray(answer['rects'])) return null;
  const [width, height] = [Number(answer['viewport']['width']), Number(answer['viewport']['height'])];
  const { rects, frames, title } = answer;
  if (!(width > 0) || !(height > 0) || rects.length > MAX_RECTS) return null;
  const named = typeof title === 'string' ? title.trim().slice(0, MAX_TITLE) : '';
  return {
    viewport: { width, height },
    rects: rectanglesOf(rects),
    frames: rectanglesOf(frames),
    title: named || null,
  };
}
