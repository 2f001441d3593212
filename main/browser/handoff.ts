/** “Give to VeskBrell”: the one way by which the text and the picture of a page reach the window. */
import { isRecord } from '../../shared/reading/read.ts';
import {
  IN_APP_BROWSER_LIMITS,
  type InAppBrowserHandoffPage,
  type InAppBrowserHandoffResult,
  type InAppBrowserHandoffScreenshot,
  type InAppBrowserScreenshotSkipped,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import type { HandoffTarget } from '../../window-contract/requests/browser.ts';
import { fillScreenshotRects, type ScreenshotBitmap, screenshotPixelRects } from '../shared/pictures/bitmap.ts';
import { HOST_SCREENSHOT_SENSITIVE_SCRIPT, readHostScreenshotSensitive } from '../shared/pictures/secureFields.ts';
import { pictureOf } from '../shared/views/keepDrawn.ts';
import { askPage } from '../shared/views/pageCalls.ts';
import type { BrowserCore } from './browserCore.ts';
import { type BrowserPage, type InAppBrowserTabRecord, isWebAddress, pageOf } from './browserTab.ts';

export const HANDOFF_ISOLATED_WORLD_ID = 1999;
/** One character more than is kept tells that there was more. The rest of a long page stays where it is. */
export const HANDOFF_TEXT_SCRIPT = `({
  title: document.title || '',
  text: ((document.body && document.body.innerText) || '').slice(0, ${IN_APP_BROWSER_LIMITS.handoffTextChars + 1}),
})`;

const MAX_TITLE = 200;
const PICTURE_WITHIN_MS = 10_000;

export interface PngCodec {
  decodePng(png: Uint8Array): ScreenshotBitmap | null;
  encodePng(bitmap: ScreenshotBitmap): Uint8Array | null;
}
type Picture = { screenshot: InAppBrowserHandoffScreenshot | null; skipped: InAppBrowserScreenshotSkipped | null };

const skip = (skipped: InAppBrowserScreenshotSkipped): Picture => ({ screenshot: null, skipped });

export function createHandoff(core: BrowserCore, { decodePng, encodePng }: PngCodec) {
  const { state, clock } = core;
  const now = () => new Date(clock.now()).toISOString();
  const ask = (page: BrowserPage, code: string): Promise<unknown> =>
    askPage(page, it => it.executeJavaScriptInIsolatedWorld(HANDOFF_ISOLATED_WORLD_ID, [{ code }]));

  async function readPage(tab: InAppBrowserTabRecord, limit: number): Promise<InAppBrowserHandoffPage | null> {
    const page = pageOf(tab);
    if (!page) return null;
    let answer: unknown;
    try {
      answer = await ask(page, HANDOFF_TEXT_SCRIPT);
    } catch {
      return null;
    }
    const { title, text } = isRecord(answer) ? answer : {};
    const words = typeof text === 'string' ? text : '';
    const named = typeof title === 'string' && title.trim() !== '' ? title : tab.title;
    return {
      url: (page.isDestroyed() ? '' : page.getURL()) || tab.url,
      title: named.slice(0, MAX_TITLE),
      text: words.slice(0, limit),
      textTruncated: words.length > limit,
      capturedAt: now(),
    };
  }

  const secureFieldsOf = async (page: BrowserPage) =>
    readHostScreenshotSensitive(await ask(page, HOST_SCREENSHOT_SENSITIVE_SCRIPT).catch(() => null));

  async function maskedScreenshot(page: BrowserPage): Promise<Picture> {
    const before = await secureFieldsOf(page);
    if (!before) return skip('sensitive_fields_unknown');
    try {
      const bitmap = decodePng(await askPage(page, pictureOf, { withinMs: PICTURE_WITHIN_MS }));
      if (!bitmap) return skip('capture_failed');
      const { width, height } = bitmap;
      // The page may have moved while its picture was taken.
      const after = await secureFieldsOf(page);
      if (!after) return skip('sensitive_fields_unknown');
      const pixels = ({ rects, frames, viewport }: typeof before) =>
        screenshotPixelRects([...rects, ...frames], viewport, { width, height }, { x: 0, y: 0 }, null);
      const maskedFields = fillScreenshotRects(bitmap, pixels(before));
      fillScreenshotRects(bitmap, pixels(after));
      const png = encodePng(bitmap);
      if (!png || png.length === 0) return skip('capture_failed');
      if (png.length > IN_APP_BROWSER_LIMITS.screenshotBytes) return skip('too_large');
      const pngBase64 = Buffer.from(png).toString('base64');
      return { screenshot: { pngBase64, width, height, maskedFields }, skipped: null };
    } catch {
      return skip('capture_failed');
    }
  }

  async function handoffGroup(groupId: string): Promise<InAppBrowserHandoffResult> {
    const group = state.groups.get(groupId);
    if (!group) return { ok: false, code: 'browser_group_not_found' };
    const pages: InAppBrowserHandoffPage[] = [];
    const members = state.tabs.filter(tab => tab.groupId === groupId).slice(0, IN_APP_BROWSER_LIMITS.groupPages);
    for (const tab of members) {
      const { url, title } = tab;
      const read = await readPage(tab, IN_APP_BROWSER_LIMITS.groupPageSummaryChars);
      pages.push(read ?? { url, title, text: '', textTruncated: false, capturedAt: now() });
    }
    return { ok: true, kind: 'group', groupName: group.name, pages };
  }

  return async function handoff(of: HandoffTarget): Promise<InAppBrowserHandoffResult> {
    if ('groupId' in of) return handoffGroup(of.groupId);
    const tab = core.tabOf(of.tabId);
    if (!tab) return { ok: false, code: 'browser_tab_not_found' };
    const contents = pageOf(tab);
    if (!contents || !isWebAddress(tab.url)) return { ok: false, code: 'browser_tab_not_loaded' };
    const page = await readPage(tab, IN_APP_BROWSER_LIMITS.handoffTextChars);
    if (!page) return { ok: false, code: 'browser_page_unreadable' };
    const { screenshot, skipped } = await maskedScreenshot(contents);
    return { ok: true, kind: 'tab', page, screenshot, screenshotSkipped: skipped };
  };
}
