/** The one page on which a picture is decoded, and how its zoom is drawn. It runs no script, so zoom is a matter of style. */
import { ISOLATED_IMAGE_ZOOM_LIMITS, type IsolatedImageZoom } from '../../window-contract/viewers/isolatedImage.ts';
import { escapedMarkup } from './isolatedView.ts';

export const ISOLATED_IMAGE_SCHEME = 'vesk-image';
export const ISOLATED_IMAGE_PAGE_CSP =
  "default-src 'none'; img-src vesk-image:; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'";

const STYLE = `
html, body { height: 100%; margin: 0; }
html { color-scheme: light dark; }
body { display: flex; overflow: auto; background: light-dark(#f3f3f1, #282624); font: 14px system-ui, sans-serif; }
img { display: block; background: #f3f3f1; color: #444; margin: auto; max-width: 100%; max-height: 100%; object-fit: contain; user-select: none; -webkit-user-drag: none; }
`;

export const isolatedImagePageHtml = (title: string, address: string, brokenText: string): string =>
  [
    '<!doctype html><html><head><meta charset="utf-8">',
    `<meta http-equiv="Content-Security-Policy" content="${escapedMarkup(ISOLATED_IMAGE_PAGE_CSP)}">`,
    '<meta name="referrer" content="no-referrer">',
    `<title>${escapedMarkup(title)}</title><style>${STYLE}</style></head><body>`,
    `<img src="${escapedMarkup(address)}" alt="${escapedMarkup(brokenText)}" draggable="false"></body></html>`,
  ].join('');

interface Size {
  width: number;
  height: number;
}
const { min, max, step } = ISOLATED_IMAGE_ZOOM_LIMITS;
const clamp = (scale: number) => Math.min(Math.max(scale, min), max);
const clamped = (scale: number) => Math.round(clamp(scale) * 1_000) / 1_000;

/** Null for a request that there is not. */
export function nextIsolatedImageZoom(
  current: IsolatedImageZoom,
  request: unknown,
  { width, height }: Size,
  bounds: Size | null,
): IsolatedImageZoom | null {
  const fit = bounds && width > 0 && height > 0 ? Math.min(1, bounds.width / width, bounds.height / height) : 1;
  const shown = current === 'fit' ? fit : current;
  if (request === 'fit') return 'fit';
  if (request === 'actual') return 1;
  if (request === 'in') return clamped(shown * step);
  if (request !== 'out') return null;
  const next = shown / step;
  return next <= fit * 1.01 ? 'fit' : clamped(next);
}

/** Null where the page's own style does. */
export function isolatedImageZoomCss(zoom: unknown, { width, height }: Size): string | null {
  if (typeof zoom !== 'number' || !Number.isFinite(zoom)) return null;
  const drawn = (side: number) => Math.max(1, Math.round(side * clamp(zoom)));
  return [
    'body { display: block !important; overflow: auto !important; }',
    'img { max-width: none !important; max-height: none !important; margin: 0 auto !important;',
    `width: ${drawn(width)}px !important; height: ${drawn(height)}px !important; }`,
  ].join(' ');
}
