/** A quick search of the web, by public services and without the user's token. */
import { searchRoutes } from '../../core-contracts/hub/searchRoutes.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { cut } from '../../shared/reading/values.ts';
import type { WebSearchAnswer, WebSearchResult } from '../../window-contract/requests/chat.ts';
import type { FetchJsonOptions, FetchTextOptions, JsonAnswer, TextAnswer } from '../shared/core-requests/fetchJson.ts';
import { decodeHtmlEntities, stripSearchResultHtml } from './foreignMarkup.ts';
import type { SearchAddresses } from './outsideAddresses.ts';

const MAX_RESULTS = 8;
/** With fewer the results page is asked as well. */
const ENOUGH_RESULTS = 3;
const TITLE_CHARS = 80;
const TIMEOUT_MS = 12_000;

export interface SearchOptions {
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  fetchText(url: string, options: FetchTextOptions): Promise<TextAnswer>;
  addresses: SearchAddresses;
  log: Pick<Log, 'warn'>;
}

export const queryOf = (query: unknown): string => (typeof query === 'string' ? query.trim() : '');
export const textOf = (record: JsonRecord, key: string): string => {
  const value = own(record, key);
  return typeof value === 'string' ? value : '';
};

/** A foreign page names whatever it likes; only the web is ever offered. */
const isWebAddress = (value: string): boolean => URL.canParse(value) && /^https?:$/.test(new URL(value).protocol);

function result(title: string, url: string | undefined, snippet: string): WebSearchResult {
  return { title, ...(url !== undefined && isWebAddress(url) && { url }), snippet };
}

export function createWebSearch({ fetchJson, fetchText, addresses, log }: SearchOptions) {
  async function search(q: string): Promise<WebSearchResult[] | null> {
    const url = addresses.instantAnswer + searchRoutes.instantAnswer.path({ q });
    const { ok, data } = await fetchJson(url, { headers: { accept: 'application/json' }, timeoutMs: TIMEOUT_MS });
    if (!ok) return null;
    const results = instantResults(q, isRecord(data) ? data : {});
    if (results.length >= ENOUGH_RESULTS) return results;
    for (const found of await pageResults(q)) {
      if (results.length === MAX_RESULTS) break;
      if (found.url === undefined || results.every(({ url }) => url !== found.url)) results.push(found);
    }
    return results;
  }

  async function pageResults(q: string): Promise<WebSearchResult[]> {
    try {
      const { ok, text } = await fetchText(addresses.webPages + searchRoutes.webPage.path({ q }), {
        headers: { accept: 'text/html', 'user-agent': 'Mozilla/5.0 VeskBrell Desktop' },
        timeoutMs: TIMEOUT_MS,
      });
      return ok ? parseDuckDuckGoHtmlResults(text, addresses.site) : [];
    } catch (error) {
      log.warn(`DuckDuckGo HTML fallback failed: ${messageOf(error)}`);
      return [];
    }
  }

  return {
    async handleWebSearch(asked: unknown): Promise<WebSearchAnswer> {
      const query = queryOf(asked);
      if (query === '') return { success: false, query, error: 'Search query is empty.' };
      try {
        const results = await search(query);
        if (!results) return { success: false, query, error: 'Search service did not return results.' };
        return { success: true, query, results, count: results.length };
      } catch (error) {
        return { success: false, query, error: messageOf(error) };
      }
    },
  };
}

/** The answer in a few words, where the service has one, and then the related topics in their order. */
function instantResults(query: string, answer: JsonRecord): WebSearchResult[] {
  const results: WebSearchResult[] = [];
  const abstract = textOf(answer, 'AbstractText');
  if (abstract !== '')
    results.push(result(textOf(answer, 'Heading') || query, textOf(answer, 'AbstractURL'), abstract));

  for (const topic of topicsIn(own(answer, 'RelatedTopics'))) {
    if (results.length === MAX_RESULTS) break;
    const text = textOf(topic, 'Text');
    const [title = ''] = text.split(' - ', 1);
    if (text.trim() !== '') results.push(result(title.trim() || query, textOf(topic, 'FirstURL'), text.trim()));
  }
  return results;
}

function* topicsIn(list: unknown): Generator<JsonRecord> {
  if (!Array.isArray(list)) return;
  for (const entry of list) {
    if (!isRecord(entry)) continue;
    const topics = own(entry, 'Topics');
    if (Array.isArray(topics)) yield* topicsIn(topics);
    else yield entry;
  }
}

/** Reads the service's page of results: a link, and the next element that describes it. Links are relative to `site`. */
export function parseDuckDuckGoHtmlResults(html: string, site: string): WebSearchResult[] {
  const results: WebSearchResult[] = [];
  let link: { href: string; markup: string } | null = null;
  let readUpTo = 0;
  for (const { 0: tag, 1: name = '', 2: attributes = '', index } of html.matchAll(/<(a|td)\b([^<>]*)>/gi)) {
    if (index < readUpTo) continue;
    const isLink: boolean = name.toLowerCase() === 'a';
    const href: string | undefined = isLink && !link ? hrefAfter(attributes, 'result__a') : undefined;
    const describes = attributes.search(isLink ? /class="result__snippet"/i : /class="result-snippet"/i) >= 0;
    if (link ? !describes : href === undefined) continue;

    const end: RegExp = link ? /<\/(?:a|td)>/gi : /<\/a>/gi;
    end.lastIndex = index + tag.length;
    const closing = end.exec(html);
    if (!closing) break;
    const markup: string = html.slice(index + tag.length, closing.index);
    readUpTo = end.lastIndex;
    if (!link) {
      link = { href: href ?? '', markup };
      continue;
    }
    const title = stripSearchResultHtml(link.markup);
    const snippet = stripSearchResultHtml(markup);
    const url = normalizeDuckDuckGoResultUrl(link.href, site);
    link = null;
    if (title === '' && snippet === '') continue;
    results.push(result(title || cut(snippet, TITLE_CHARS), url, snippet));
    if (results.length === MAX_RESULTS) break;
  }
  return results;
}

function hrefAfter(attributes: string, name: string): string | undefined {
  const at = attributes.toLowerCase().indexOf(`class="${name}"`);
  return at < 0 ? undefined : /href="([^"]*)"/i.exec(attributes.slice(at))?.[1];
}

/** Where a result leads: most links go by way of the service itself. */
export function normalizeDuckDuckGoResultUrl(href: unknown, site: string): string | undefined {
  const link = decodeHtmlEntities(href);
  try {
    const resolved = new URL(link, `${site}/`);
    const target = resolved.searchParams.get('uddg');
    if (target === null) return resolved.href;
    // It is encoded once more at times. An address that is whole already may hold such signs itself.
    return isWebAddress(target) ? target : decodeURIComponent(target);
  } catch {
    return link || undefined;
  }
}
