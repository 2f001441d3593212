import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';

/** Gives the bytes of a page file, or null when there is none of that name. */
export type PageSource = (name: string) => Promise<Uint8Array<ArrayBuffer> | null>;

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.jpg': 'image/jpeg',
};

const IN_FOLDER = /^(?:assets|fonts|images)\/[\w./@-]+\.(?:js|css|json|wasm|woff2?|ttf|otf|png|jpe?g|svg|webp|ico)$/;
const AT_TOP = /^(?:favicon|icon|logo)[\w-]*\.(?:png|svg|ico)$/;

/** The names that pages use. No other file is ever served or taken from an update, whatever lies there. */
export function safeHotPath(name: string): boolean {
  if (name.length > 240 || name.split('/').some(part => part === '' || part.startsWith('.'))) return false;
  return name === 'index.html' || IN_FOLDER.test(name) || AT_TOP.test(name);
}

/** The pages that came with the application. */
export const builtInPages =
  (folder: string): PageSource =>
  name =>
    readFile(join(folder, name)).catch(() => null);

function pageFileName(address: string): string | null {
  const url = new URL(address);
  if (url.host !== 'renderer' || url.username || url.password || url.search) return null;
  try {
    const name = decodeURIComponent(url.pathname.slice(1));
    return safeHotPath(name) ? name : null;
  } catch {
    return null;
  }
}

export interface PageFilesOptions {
  source: PageSource;
  /** The content-security policy of every page. */
  policy: string;
}

/** Answers the requests of the `app` scheme. */
export function createPageFiles({ source, policy }: PageFilesOptions): (request: Request) => Promise<Response> {
  return async ({ method, url }) => {
    if (method !== 'GET' && method !== 'HEAD') return new Response(null, { status: 405 });
    const name = pageFileName(url);
    const bytes = name && (await source(name));
    if (!name || !bytes) return new Response(null, { status: 404 });
    return new Response(bytes, {
      headers: {
        'Content-Type': CONTENT_TYPES[extname(name)] ?? 'application/octet-stream',
        'X-Content-Type-Options': 'nosniff',
        'Content-Security-Policy': policy,
        'Cache-Control': 'no-store',
      },
    });
  };
}
