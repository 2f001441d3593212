/** What a page of others may load and where it may go, as plain rules over addresses. */
import { isCloudWorkspacePreviewUrl } from '../../core-contracts/previews/cloudPreviewAddress.ts';
import { DESKTOP_WORKSPACE_PREVIEW_PATH_PREFIX } from '../../core-contracts/previews/routes.ts';
import { isPublicWebHost } from '../../core-contracts/runner/runs/linkTarget.ts';
import { localArtifactAddress } from './local/localArtifactMounts.ts';

/** What Core's policy may admit from others' servers. Pages, frames and lines to them never pass. */
const LOADED_FROM_WEB: ReadonlySet<string> = new Set([
  'script',
  'stylesheet',
  'font',
  'image',
  'media',
  'xhr',
  'fetch',
]);

const plain = (address: string): URL | null => {
  const url = URL.parse(address);
  return url && !url.username && !url.password ? url : null;
};

export function isAllowedPreviewRequest(address: string, rendererOrigin: string | null, kind: string): boolean {
  if (!rendererOrigin) return false;
  if (/^(?:data|devtools):/.test(address)) return true;
  const url = plain(address);
  if (!url) return false;
  if (url.origin === rendererOrigin) return true;
  if (url.protocol === 'wss:') {
    return isCloudWorkspacePreviewUrl(rendererOrigin) && url.host === new URL(rendererOrigin).host;
  }
  return url.protocol === 'https:' && isPublicWebHost(url.hostname) && LOADED_FROM_WEB.has(kind.toLowerCase());
}

const isOn = (address: string, rendererOrigin: string | null): URL | null => {
  const url = rendererOrigin ? plain(address) : null;
  return url?.origin === rendererOrigin ? url : null;
};

export const isAllowedPreviewNavigation = (address: string, rendererOrigin: string | null): boolean =>
  isOn(address, rendererOrigin)?.pathname.startsWith('/renderer/v1/') ?? false;

export function isAllowedWorkspacePreviewNavigation(
  address: string,
  rendererOrigin: string | null,
  grantId: string | null,
): boolean {
  const url = grantId ? isOn(address, rendererOrigin) : null;
  if (!url) return false;
  // A site of its own, all of whose pages belong to it.
  if (isCloudWorkspacePreviewUrl(rendererOrigin) && /^cloud_[0-9a-f-]{36}$/.test(grantId!)) return true;
  return url.pathname.startsWith(`${DESKTOP_WORKSPACE_PREVIEW_PATH_PREFIX}${grantId}/`);
}

export const isAllowedLocalPreviewNavigation = (address: string, host: string | null): boolean =>
  host !== null && localArtifactAddress(address)?.host === host;

/** The policies of such documents allow pictures out of themselves. */
export const isAllowedLocalPreviewRequest = (address: string, host: string | null): boolean =>
  host !== null && (/^(?:data|blob|devtools):/.test(address) || isAllowedLocalPreviewNavigation(address, host));

const LOADING_TAG = /<(?:script|link|img|source|video|audio)\b/gi;
const LOADS_FROM_WEB = /\b(?:src|href|poster|srcset)\s*=\s*(?:["']\s*)?https:/i;
const STYLE_FROM_WEB = /url\(\s{0,9}["']?\s{0,9}https:|@import\s{0,9}["']\s{0,9}https:/i;
const MODULE = /\btype\s*=\s*(?:"module"|'module'|module(?:\s|$))/i;

/** A copy on this computer is shown without any network: a page that needs one goes to Core's renderer. */
export function needsCoreNetworkPreview(html: string): boolean {
  if (STYLE_FROM_WEB.test(html)) return true;
  LOADING_TAG.lastIndex = 0;
  for (let tag = LOADING_TAG.exec(html); tag; tag = LOADING_TAG.exec(html)) {
    const end = html.indexOf('>', LOADING_TAG.lastIndex);
    const attributes = html.slice(LOADING_TAG.lastIndex, end < 0 ? html.length : end);
    if (LOADS_FROM_WEB.test(attributes)) return true;
    if (/^<script/i.test(tag[0]) && MODULE.test(attributes)) return true;
    if (end < 0) return false;
    LOADING_TAG.lastIndex = end;
  }
  return false;
}
