/**
 * The two pages of a draft: the viewer, which the main process tells what to show, and in it the canvas, where the draft
 * grows. The draft's own scripts run in the canvas, which has neither an origin nor a network.
 */

import { inlineHash } from '../../shared/views/inlineDocument.ts';
import type { LocalDraftCanvasRuntime } from './canvasRuntime.ts';
import { LOCAL_DRAFT_CANVAS_SCRIPT, LOCAL_DRAFT_CANVAS_SOURCE } from './draftCanvas.ts';

export const CANVAS_PATH = '/canvas';

/** As a literal in a script: no text of a document ends it, nor the script around it. */
const literal = (text: string) =>
  JSON.stringify(text).replace(/[<>\u2028\u2029]/g, sign => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);

const VIEWER_SCRIPT = `
  const frame = document.querySelector('iframe');
  let latest = JSON.parse(document.getElementById('latest').textContent);
  let isReady = false;
  const tell = message => frame.contentWindow.postMessage({ source: '${LOCAL_DRAFT_CANVAS_SOURCE}', ...message }, '*');
  const show = () => isReady && latest !== null && tell({ type: 'document', html: latest });
  addEventListener('message', ({ source, data }) => {
    if (source !== frame.contentWindow || data?.source !== '${LOCAL_DRAFT_CANVAS_SOURCE}' || data.type !== 'ready') return;
    isReady = true;
    show();
  });
  globalThis.veskDraft = {
    render(html) { latest = html; show(); },
    close() { latest = null; tell({ type: 'close' }); frame.remove(); },
  };
  frame.src = '${CANVAS_PATH}';
`;
const VIEWER_STYLE = 'html,body,iframe{display:block;width:100%;height:100%;margin:0;border:0}';

export const localDraftRenderCall = (html: string): string => `veskDraft.render(${literal(html)})`;
export const LOCAL_DRAFT_CLOSE_CALL = 'veskDraft.close()';

interface DraftPage {
  html: string;
  csp: string;
}

/** With the latest document in it, for a viewer that loads anew. */
export function draftViewerPage(host: string, latest: string | null): DraftPage {
  const html = [
    `<!doctype html><meta charset="utf-8"><title>Draft</title><style>${VIEWER_STYLE}</style>`,
    `<iframe sandbox="allow-scripts"></iframe>`,
    `<script type="application/json" id="latest">${latest === null ? 'null' : literal(latest)}</script>`,
    `<script>${VIEWER_SCRIPT}</script>`,
  ].join('');
  const csp = [
    "default-src 'none'",
    `script-src '${inlineHash(VIEWER_SCRIPT)}'`,
    `style-src '${inlineHash(VIEWER_STYLE)}'`,
    `frame-src vesk-artifact://${host}`,
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join('; ');
  return { html, csp };
}

/**
 * Scripts of a draft can't be known before it is written: they run, as in Core's own canvas, but reach nothing beyond the
 * page.
 */
export function draftCanvasPage(host: string, runtime: LocalDraftCanvasRuntime | null): DraftPage {
  const libraries = runtime ? `<script>${runtime.script}</script>` : '';
  const csp = [
    "default-src 'none'",
    "script-src 'unsafe-inline'",
    "style-src 'unsafe-inline'",
    'img-src data: blob:',
    'font-src data:',
    'media-src blob:',
    "connect-src 'none'",
    "worker-src 'none'",
    "object-src 'none'",
    "frame-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    `frame-ancestors vesk-artifact://${host}`,
    'sandbox allow-scripts',
  ].join('; ');
  const html = `<!doctype html><html><head>${libraries}<meta charset="utf-8"></head><body><script>${LOCAL_DRAFT_CANVAS_SCRIPT}</script></body></html>`;
  return { html, csp };
}
