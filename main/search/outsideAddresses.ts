/** What the application reaches outside of Core. */
import { SERVICE_DOMAIN } from '../../core-contracts/previews/origins.ts';

export interface SearchAddresses {
  instantAnswer: string;
  webPages: string;
  /** The site itself, with its image search. */
  site: string;
  openImages: string;
}

export interface OutsideAddresses {
  search: SearchAddresses;
  /** Where people get the application, and read how to remove it. */
  downloadPage: string;
}

const SEARCH: SearchAddresses = {
  instantAnswer: 'https://api.duckduckgo.com',
  webPages: 'https://html.duckduckgo.com',
  site: 'https://duckduckgo.com',
  openImages: 'https://api.openverse.org',
};

/** One address can stand in for all four search services: their paths differ. */
export function outsideAddresses(env: Readonly<Record<string, string | undefined>>): OutsideAddresses {
  const own = env['VESKBRELL_SEARCH_BASE_URL']?.trim().replace(/\/+$/, '');
  return {
    search: own ? { instantAnswer: own, webPages: own, site: own, openImages: own } : SEARCH,
    downloadPage: env['VESKBRELL_DOWNLOAD_PAGE_URL']?.trim() || `https://${SERVICE_DOMAIN}/download`,
  };
}
