import { pause } from '../../shared/clock.ts';
import { isRecord } from '../../shared/reading/read.ts';
import { readInAppBrowserFavicon } from '../../window-contract/browser/inAppBrowserContracts.ts';
import { askPage } from '../shared/views/pageCalls.ts';
import type { BrowserCore } from './browserCore.ts';
import { type BrowserView, hostOf, type InAppBrowserTabRecord } from './browserTab.ts';

export const FAVICON_ISOLATED_WORLD_ID = 1998;

/** Within the page's own process: this one never decodes a picture of a site. */
export const FAVICON_PIXELS_SCRIPT = `(async () => {
  const size = 32;
  const links = [...document.querySelectorAll('link[rel]')]
    .filter(link => link.rel.toLowerCase().split(/\\s+/).includes('icon') && link.href)
    .map(link => link.href);
  for (const address of [...links, new URL('/favicon.ico', location.href).href].slice(0, 4)) {
    try {
      const url = new URL(address);
      if (url.protocol !== 'data:' && url.origin !== location.origin) continue;
      const answer = await fetch(address, { credentials: 'same-origin', cache: 'force-cache' });
      const blob = answer.ok ? await answer.blob() : null;
      if (!blob || blob.size === 0 || blob.size > 262144) continue;
      const options = { resizeWidth: size, resizeHeight: size, resizeQuality: 'high' };
      const picture = await createImageBitmap(blob, options);
      const drawing = new OffscreenCanvas(size, size).getContext('2d');
      drawing.drawImage(picture, 0, 0, size, size);
      const { data } = drawing.getImageData(0, 0, size, size);
      return { rgba: btoa(String.fromCharCode(...data)) };
    } catch {}
  }
  return null;
})()`;

/** A page may change its icon without end. */
const READS_EVERY_MS = 1_000;

export const readFavicon = (core: BrowserCore, tab: InAppBrowserTabRecord, view: BrowserView): Promise<void> =>
  tab.iconReads.run(async () => {
    await readOnce(core, tab, view);
    await pause(core.clock, READS_EVERY_MS);
  });

async function readOnce(core: BrowserCore, tab: InAppBrowserTabRecord, view: BrowserView): Promise<void> {
  const host = hostOf(tab.url);
  if (host === null || view.webContents.isDestroyed()) return;
  const scripts = [{ code: FAVICON_PIXELS_SCRIPT }];
  const answer: unknown = await askPage(view.webContents, page =>
    page.executeJavaScriptInIsolatedWorld(FAVICON_ISOLATED_WORLD_ID, scripts),
  ).catch(() => null);
  const value = isRecord(answer) ? readInAppBrowserFavicon(answer) : null;
  if (!value || !core.isLive(tab, view) || hostOf(tab.url) !== host) return;
  if (tab.favicon?.host === host && tab.favicon.value.rgba === value.rgba) return;
  tab.favicon = { host, value };
  core.pageChanged();
}
