/** Set by the build for a deployment. */
declare const VESKBRELL_SITE: string | undefined;
const site = typeof VESKBRELL_SITE === 'undefined' ? '' : VESKBRELL_SITE;

/** Where each version can be had by hand; null where the build names no site. */
export const DOWNLOAD_PAGE = /^https:/.test(site) ? `${site.replace(/#.*$/, '')}#download` : null;
