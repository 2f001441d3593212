/** A search for images, by public services and without the user's token. */
import { searchRoutes } from '../../core-contracts/hub/searchRoutes.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { cut } from '../../shared/reading/values.ts';
import type { ImageSearchAnswer, ImageSearchResult } from '../../window-contract/requests/chat.ts';
import { queryOf, type SearchOptions, textOf } from './webSearch.ts';

const MAX_IMAGES = 12;
/** With fewer the second service is asked as well. */
const ENOUGH_IMAGES = 6;
const TITLE_CHARS = 160;
const TIMEOUT_MS = 12_000;
const PAGE_TIMEOUT_MS = 10_000;

const AGENT = 'VeskBrell Desktop/1.1.1';
const BROWSER_AGENT = `Mozilla/5.0 ${AGENT}`;
/** The page hands its own scripts this token for the list of images. */
const TOKENS = [/vqd=([\d-]+)&/, /"vqd":"([^"]*)"/, /vqd='([^']*)'/];

export function createImageSearch({ fetchJson, fetchText, addresses }: Omit<SearchOptions, 'log'>) {
  async function openImages(q: string): Promise<ImageSearchResult[]> {
    const { ok, data } = await fetchJson(addresses.openImages + searchRoutes.openImages.path({ q }), {
      headers: { accept: 'application/json', 'user-agent': AGENT },
      timeoutMs: TIMEOUT_MS,
    });
    const answer = isRecord(data) ? data : {};
    const found = own(answer, 'results');
    if (!ok || !Array.isArray(found)) {
      const reason = own(answer, 'detail') || own(answer, 'error');
      if (reason) throw new Error(typeof reason === 'string' ? reason : JSON.stringify(reason));
      return [];
    }
    return itemsOf(found, q, item => ({
      ...item,
      imageUrl: own(item, 'url'),
      thumbnailUrl: own(item, 'thumbnail'),
      sourceUrl: own(item, 'foreign_landing_url') || own(item, 'creator_url'),
      provider: textOf(item, 'provider') || 'openverse',
    }));
  }

  async function siteImages(q: string): Promise<ImageSearchResult[]> {
    const page = await fetchText(addresses.site + searchRoutes.imagePage.path({ q }), {
      headers: { accept: 'text/html', 'user-agent': BROWSER_AGENT },
      timeoutMs: PAGE_TIMEOUT_MS,
    });
    const vqd = TOKENS.map(token => token.exec(page.text)?.[1]).find(Boolean);
    if (!vqd) return [];
    const { ok, data } = await fetchJson(addresses.site + searchRoutes.imageList.path({ q, vqd }), {
      headers: { accept: 'application/json', referer: `${addresses.site}/`, 'user-agent': BROWSER_AGENT },
      timeoutMs: TIMEOUT_MS,
    });
    const found = isRecord(data) ? own(data, 'results') : null;
    if (!ok || !Array.isArray(found)) return [];
    return itemsOf(found, q, item => ({
      ...item,
      imageUrl: own(item, 'image'),
      thumbnailUrl: own(item, 'thumbnail'),
      sourceUrl: own(item, 'url'),
      provider: 'duckduckgo',
    }));
  }

  return {
    async handleWebImageSearch(asked: unknown): Promise<ImageSearchAnswer> {
      const query = queryOf(asked);
      if (query === '') return { success: false, query, error: 'Image search query is empty.' };
      const images: ImageSearchResult[] = [];
      let error: string | null = null;
      for (const search of [openImages, siteImages]) {
        if (images.length >= ENOUGH_IMAGES) break;
        try {
          images.push(...(await search(query)));
        } catch (failure) {
          error ??= messageOf(failure);
        }
      }
      const results = dedupeImageSearchItems(images).slice(0, MAX_IMAGES);
      const answer = { success: results.length > 0, query, results, count: results.length };
      return results.length > 0 ? answer : { ...answer, error: error ?? 'No image results found.' };
    },
  };
}

const itemsOf = (found: unknown[], query: string, raw: (item: JsonRecord) => JsonRecord) =>
  found.flatMap(item => (isRecord(item) ? (asImageSearchItem(raw(item), query) ?? []) : []));

export function asImageSearchItem(raw: JsonRecord, fallbackTitle: string): ImageSearchResult | null {
  const imageUrl = normalizeImageUrl(own(raw, 'imageUrl'));
  if (imageUrl === null) return null;
  const thumbnailUrl = normalizeImageUrl(own(raw, 'thumbnailUrl') || imageUrl);
  const sourceUrl = normalizeImageUrl(own(raw, 'sourceUrl'));
  const [width, height] = [sizeOf(own(raw, 'width')), sizeOf(own(raw, 'height'))];
  return {
    title: cut((textOf(raw, 'title') || fallbackTitle || 'Web image').trim(), TITLE_CHARS),
    imageUrl,
    ...(thumbnailUrl !== null && { thumbnailUrl }),
    ...(sourceUrl !== null && { sourceUrl }),
    ...(width > 0 && { width }),
    ...(height > 0 && { height }),
    provider: textOf(raw, 'provider'),
  };
}

function sizeOf(value: unknown): number {
  const size = typeof value === 'string' ? Number(value) : value;
  return typeof size === 'number' && Number.isFinite(size) ? size : 0;
}

/** An address of the web whose host has a dot, in its plain form. */
export function normalizeImageUrl(value: unknown): string | null {
  const address = typeof value === 'string' ? value.trim() : '';
  if (!/^https?:\/\//i.test(address) || !URL.canParse(address)) return null;
  const { hostname, href } = new URL(address);
  return hostname.includes('.') ? href : null;
}

/** The first one of each address, compared without letter case. */
export function dedupeImageSearchItems(items: readonly ImageSearchResult[]): ImageSearchResult[] {
  const seen = new Set<string>();
  return items.filter(({ imageUrl }) => {
    const address = imageUrl.toLowerCase();
    return !seen.has(address) && seen.add(address);
  });
}
