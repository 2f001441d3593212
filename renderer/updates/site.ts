import { SERVICE_DOMAIN } from '../../core-contracts/previews/origins.ts';

/** Where each version can be had by hand. */
export const DOWNLOAD_PAGE = `https://${SERVICE_DOMAIN}/#download`;
