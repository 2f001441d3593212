/** The policies under which Core's renderer serves an artifact, so that it behaves on this computer as it does there. */
import { inlineHash } from '../../shared/views/inlineDocument.ts';

const policyOf = (directives: readonly string[]) => directives.join('; ');
/** Without any source the directive would allow nothing in some engines, and everything in others. */
const framedBy = (ancestors: readonly string[]) =>
  `frame-ancestors ${ancestors.length > 0 ? ancestors.join(' ') : "'none'"}`;

/** A document without scripts: they are off, and its origin is its own. */
export function localStaticCsp(frameAncestors: readonly string[], { image = false }: { image?: boolean } = {}): string {
  return policyOf([
    "default-src 'none'",
    "script-src 'none'",
    "style-src 'unsafe-inline'",
    `img-src ${image ? 'data:' : "'none'"}`,
    "font-src 'none'",
    "connect-src 'none'",
    "media-src 'none'",
    "object-src 'none'",
    "frame-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    framedBy(frameAncestors),
    'sandbox',
  ]);
}

/** A document whose own scripts run, without storage and without a way to anything else. */
export function localInteractiveCsp(scriptHashes: readonly string[], frameAncestors: readonly string[]): string {
  return policyOf([
    "default-src 'none'",
    `script-src ${scriptHashes.length > 0 ? scriptHashes.join(' ') : "'none'"}`,
    "script-src-attr 'none'",
    "style-src 'unsafe-inline'",
    'img-src data: blob:',
    "font-src 'none'",
    "connect-src 'none'",
    'media-src blob:',
    "worker-src 'none'",
    "object-src 'none'",
    "frame-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    framedBy(frameAncestors),
    'sandbox allow-scripts',
  ]);
}

/** The types of scripts that run. A block of data needs no hash. */
const INLINE_HASHED_SCRIPT_TYPES = new Set([
  'module',
  'importmap',
  'text/javascript',
  'application/javascript',
  'text/ecmascript',
  'application/ecmascript',
]);
const MAX_HASHES = 32;
const SCRIPT = /<script\b/gi;
const END_OF_SCRIPT = /<\/script/gi;

/** The place where the pattern matches from there on, and where the match ends. */
function found(pattern: RegExp, text: string, from: number): [start: number, end: number] | null {
  pattern.lastIndex = from;
  const match = pattern.exec(text);
  return match && [match.index, pattern.lastIndex];
}

/** Just the document's own inline scripts. */
export function inlineScriptHashes(html: string): string[] {
  const hashes = new Set<string>();
  for (let from = 0; hashes.size <= MAX_HASHES; ) {
    const opening = found(SCRIPT, html, from);
    const closed = opening ? html.indexOf('>', opening[1]) : -1;
    if (!opening || closed < 0) break;
    const attributes = html.slice(opening[1], closed);
    const end = found(END_OF_SCRIPT, html, closed + 1)?.[0] ?? html.length;
    from = end;
    if (/\bsrc\s*=/i.test(attributes)) continue;
    const type = /\btype\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/i.exec(attributes);
    const named = (type?.[1] ?? type?.[2] ?? type?.[3] ?? '').trim().toLowerCase();
    if (named === '' || INLINE_HASHED_SCRIPT_TYPES.has(named)) {
      hashes.add(`'${inlineHash(html.slice(closed + 1, end))}'`);
    }
  }
  return [...hashes];
}

/** What a kind may load once others' servers are allowed: beside them all that a profile grants it. */
const EXTERNAL_RESOURCE_CSP_SOURCES = {
  'img-src': 'https: data: blob:',
  'media-src': 'https: blob:',
  'font-src': 'https: data:',
  'style-src': "'unsafe-inline' https:",
  'connect-src': 'https:',
} as const;

/** A directive starts the policy or follows a semicolon. */
const directive = (name: string) => new RegExp(`(^|;\\s*)${name}(?:\\s+[^;]*)?(?=;|$)`);

/** For a document that loads from the web, as Core admits it. Frames, workers and plug-ins stay closed. */
export function widenLocalPreviewCsp(
  csp: string,
  { scripts = false, connect = true }: { scripts?: boolean; connect?: boolean } = {},
): string {
  let wide = csp;
  const missing: string[] = [];
  for (const [name, sources] of Object.entries(EXTERNAL_RESOURCE_CSP_SOURCES)) {
    if (name === 'connect-src' && !connect) continue;
    if (directive(name).test(wide)) wide = wide.replace(directive(name), `$1${name} ${sources}`);
    else if (name !== 'style-src' && name !== 'connect-src') missing.push(`; ${name} ${sources}`);
  }
  wide = wide.replace(directive('default-src'), held => held + missing.join(''));
  if (!scripts) return wide;
  return wide.replace(directive('script-src'), held => {
    const [, before = '', sources = ''] = /^(;?\s*)script-src\s*(.*)$/s.exec(held) ?? [];
    const others = sources.replace("'none'", '');
    return `${before}script-src https: ${others}`.replace(/ {2,}/g, ' ').trimEnd();
  });
}

const STATIC_RASTER_DATA_IMAGE_MARKER = /data:image\/(?:png|jpe?g|gif|webp|avif|bmp)[;,]/i;
const LOADING_TAG = /<(?:script|link|img|image|audio|video|source|track|input)\b/gi;
const LOADS_FROM_WEB = /\b(?:src|srcset|href|poster)\s*=\s*(?:"[^"]*?https:\/\/|'[^']*?https:\/\/|https:\/\/)/i;
/** In styles and modules. */
const IMPORTS_FROM_WEB =
  /(?:url\(\s{0,9}["']?|@import\s{1,9}["']|\bfrom\s{0,9}["']|\bimport\s{0,9}\(?\s{0,9}["'])https:\/\//i;

/** Where the pattern matches next. Places asked for only grow, so that the text is searched once however often that is. */
function ahead(pattern: RegExp, text: string): (from: number) => number {
  let at = -1;
  return from => {
    if (at < from) at = found(pattern, text, from)?.[0] ?? text.length;
    return at;
  };
}

export function documentLoadsExternalResources(html: string): boolean {
  if (IMPORTS_FROM_WEB.test(html)) return true;
  const [nextAddress, nextEnd] = [ahead(/https:\/\//g, html), ahead(END_OF_SCRIPT, html)];
  for (let from = 0; ; ) {
    const tag = found(LOADING_TAG, html, from);
    if (!tag) return false;
    const end = html.indexOf('>', tag[1]);
    from = end < 0 ? html.length : end;
    const attributes = html.slice(tag[1], from);
    if (LOADS_FROM_WEB.test(attributes)) return true;
    // The map that says where modules lie.
    if (/\bimportmap\b/i.test(attributes) && nextAddress(from) < nextEnd(from)) return true;
  }
}

/** The policy of a document, as its own bytes ask for it. */
export function localDocumentCsp(
  html: string,
  frameAncestors: readonly string[],
): { csp: string; executable: boolean } {
  const executable = /<script\b/i.test(html);
  const csp = executable
    ? localInteractiveCsp(inlineScriptHashes(html), frameAncestors)
    : localStaticCsp(frameAncestors, { image: STATIC_RASTER_DATA_IMAGE_MARKER.test(html) });
  const loads = documentLoadsExternalResources(html);
  return { csp: loads ? widenLocalPreviewCsp(csp, { scripts: executable }) : csp, executable };
}

/** Whose pages may frame a component: the window's own, wherever they come from. */
export function localSandboxFrameAncestors(devRendererUrl: string | null): string[] {
  const ancestors = ['file:', 'app://renderer'];
  const dev = devRendererUrl ? URL.parse(devRendererUrl) : null;
  const isOwn = dev && /^https?:$/.test(dev.protocol) && ['127.0.0.1', 'localhost'].includes(dev.hostname);
  return isOwn ? [...ancestors, dev.origin] : ancestors;
}
