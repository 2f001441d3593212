/** Core's library files for the components of replies, the private scheme by which pages get them, and the maps' files. */
import { parsedJson } from '../../shared/json.ts';
import { isRecord, list, readable, record } from '../../shared/reading/read.ts';
import { any, text } from '../../shared/reading/values.ts';

export const UI_LIBS_MANIFEST_PATH = '/v2/ui-libs/manifest.json';
export const UI_LIBS_MAX_BYTES = 8 * 1024 * 1024;

const LIBRARIES = [
  ...['vega', 'vega-lite', 'vega-embed', 'vega-interpreter', 'maplibre-gl', 'mermaid'],
  ...['chart.js', 'd3', 'tabler-icons'],
].map(name => name.replace('.', '\\.'));
const LIBRARY_FILE = new RegExp(
  `^/v2/ui-libs/(?:${LIBRARIES.join('|')})@\\d+\\.\\d+\\.\\d+/(?=.{1,200}$)(?!\\.{1,2}(?:/|$))[\\w.-]+(?:/(?!\\.{1,2}(?:/|$))[\\w.-]+)*$`,
);

/** Whether a path names a file of a library. The manifest is none. */
export const isUiLibraryPath = (path: unknown): path is string => typeof path === 'string' && LIBRARY_FILE.test(path);
export const isUiLibsBridgePath = (path: unknown): path is string =>
  path === UI_LIBS_MANIFEST_PATH || isUiLibraryPath(path);

const manifest = record({ libs: list(any) });
const entry = record({ files: readable(record({ path: text(), integrity: text() })) });

/** The digests that Core names, by the path of the file. */
export function uiLibsManifestIntegrity(body: string): ReadonlyMap<string, string> {
  const libs = manifest(parsedJson(body.replace(/^\uFEFF/, '')))?.libs ?? [];
  const files = libs.flatMap(lib => entry(isRecord(lib) ? lib : null)?.files ?? []);
  return new Map(files.filter(({ path }) => isUiLibraryPath(path)).map(({ path, integrity }) => [path, integrity]));
}

export type DigestName = 'sha256' | 'sha384' | 'sha512';
/** The digests in an integrity text; entries of any other form are left out. */
export const digestsIn = (integrity: string): { name: DigestName; base64: string }[] =>
  integrity.split(/\s+/).flatMap(item => {
    const [, name, base64] = /^(sha256|sha384|sha512)-([A-Za-z0-9+/]+=*)$/.exec(item) ?? [];
    return name && base64 ? [{ name: name as DigestName, base64 }] : [];
  });

export const UI_LIBS_SCHEME = 'vesk-ui-libs';
export const UI_LIBS_SCHEME_HOST = 'core';
const ORIGIN = `${UI_LIBS_SCHEME}://${UI_LIBS_SCHEME_HOST}`;

export const uiLibsSchemeUrl = (path: string): string | null => (isUiLibraryPath(path) ? ORIGIN + path : null);

const TILES = '/v2/ui-libs/tiles/[a-z0-9][a-z0-9-]{0,39}/';
const TILE_PATHS = {
  style: new RegExp(`^${TILES}style\\.json$`),
  tile: new RegExp(`^${TILES}s/[A-Za-z0-9_-]{1,64}/\\d{1,2}/\\d{1,8}/\\d{1,8}\\.(?:png|jpg|jpeg|webp|pbf|mvt)$`),
  glyphs: new RegExp(`^${TILES}glyphs/(?:[A-Za-z0-9 ,]|%20|%2C){1,200}/\\d{1,5}-\\d{1,5}\\.pbf$`),
  sprite: new RegExp(`^${TILES}sprite(?:@2x)?\\.(?:json|png)$`),
} as const;
export type UiTilePathKind = keyof typeof TILE_PATHS;

export function uiTilePathKind(path: string): UiTilePathKind | null {
  if (path.length > 400) return null;
  const kinds = Object.entries(TILE_PATHS) as [UiTilePathKind, RegExp][];
  return kinds.find(([, form]) => form.test(path))?.[0] ?? null;
}
export const isUiTilePath = (path: string): boolean => uiTilePathKind(path) !== null;

/** The path of an address of the scheme, when nothing else stands in it. */
function pathOf(url: string): string | null {
  const address = URL.parse(url);
  if (!address || address.protocol !== `${UI_LIBS_SCHEME}:` || address.host !== UI_LIBS_SCHEME_HOST) return null;
  const { username, password, pathname } = address;
  return username || password || /[?#]/.test(url) ? null : pathname;
}
export function uiLibsPathOfSchemeUrl(url: string): string | null {
  const path = pathOf(url);
  return isUiLibraryPath(path) ? path : null;
}
export function uiTilePathOfSchemeUrl(url: string): string | null {
  const path = pathOf(url);
  return path !== null && isUiTilePath(path) ? path : null;
}
/** The address of a map's file for a page. */
export const uiTileSchemeUrl = (path: string): string | null => (isUiTilePath(path) ? ORIGIN + path : null);
