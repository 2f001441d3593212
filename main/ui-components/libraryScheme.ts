/** The private scheme by which the window's pages get libraries, which run, and files of maps, which do not. */
import {
  UI_LIBS_MANIFEST_PATH,
  uiLibsManifestIntegrity,
  uiLibsPathOfSchemeUrl,
  uiTilePathOfSchemeUrl,
} from '../../core-contracts/ui-components/libraries.ts';
import type { UiTilesFetch } from './basemapTiles.ts';
import { digestMatches, type UiLibsFetch } from './libraryFetch.ts';

const TYPES: Readonly<Record<string, string>> = {
  js: 'text/javascript; charset=utf-8',
  mjs: 'text/javascript; charset=utf-8',
  css: 'text/css; charset=utf-8',
  json: 'application/json',
};

const NOSNIFF = { 'X-Content-Type-Options': 'nosniff' };
const OPEN = { 'Access-Control-Allow-Origin': '*', ...NOSNIFF, 'Cache-Control': 'no-store' };
const refused = (status: number) =>
  new Response(null, { status, headers: { 'Content-Type': 'text/plain', ...NOSNIFF } });

async function tile(fetchTile: UiTilesFetch, path: string): Promise<Response> {
  const { status, type, body, retryAfter } = await fetchTile(path);
  if (status === 200 && body && type) {
    return new Response(body as Uint8Array<ArrayBuffer>, { headers: { ...OPEN, 'Content-Type': type } });
  }
  const headers = {
    ...OPEN,
    'Content-Type': 'text/plain',
    ...(retryAfter !== null && { 'Retry-After': retryAfter, 'Access-Control-Expose-Headers': 'Retry-After' }),
  };
  return new Response(null, { status: status === 200 ? 502 : status, headers });
}

/** It knows one manifest for its whole life: for a newer one there has to be a new handler. */
export function createUiLibsProtocolHandler(fetchFile: UiLibsFetch, fetchTile: UiTilesFetch | null = null) {
  let manifest: Promise<ReadonlyMap<string, string> | null> | null = null;

  const readManifest = async () => {
    const answer = await fetchFile(UI_LIBS_MANIFEST_PATH).catch(() => null);
    if (answer?.ok) return uiLibsManifestIntegrity(answer.body);
    manifest = null;
    return null;
  };

  return async ({ method, url }: Pick<Request, 'method' | 'url'>): Promise<Response> => {
    if (method !== 'GET') return refused(405);
    const tilePath = uiTilePathOfSchemeUrl(url);
    if (tilePath !== null) return fetchTile ? await tile(fetchTile, tilePath) : refused(404);
    const path = uiLibsPathOfSchemeUrl(url);
    if (path === null) return refused(404);
    manifest ??= readManifest();
    const integrity = (await manifest)?.get(path);
    if (integrity === undefined) return refused(404);
    const answer = await fetchFile(path).catch(() => null);
    const bytes = answer?.ok ? Buffer.from(answer.body) : null;
    if (!bytes || !digestMatches(bytes, integrity)) return refused(502);
    const type = TYPES[path.slice(path.lastIndexOf('.') + 1)] ?? 'application/octet-stream';
    return new Response(bytes, { headers: { ...OPEN, 'Content-Type': type } });
  };
}
