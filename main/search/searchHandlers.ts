import { fetchJson, fetchText } from '../shared/core-requests/fetchJson.ts';
import { logger } from '../shared/platform/logger.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import { createImageSearch } from './imageSearch.ts';
import { outsideAddresses } from './outsideAddresses.ts';
import { createWebSearch, type SearchOptions } from './webSearch.ts';

/** What the pages search for outside of Core. */
export function searchHandlers(options: Partial<SearchOptions> = {}) {
  const services = {
    fetchJson,
    fetchText,
    addresses: outsideAddresses(process.env).search,
    log: logger.of('ipc'),
    ...options,
  };
  const { handleWebSearch } = createWebSearch(services);
  const { handleWebImageSearch } = createImageSearch(services);
  return {
    'search:web': (_event, query) => handleWebSearch(query),
    'search:images': (_event, query) => handleWebImageSearch(query),
  } satisfies RequestHandlers<unknown>;
}
