/** Answers what the page of a tab does. It never gets a window, a file or a permission without the person. */
import { isAllowedBrowserSubresource } from '../../core-contracts/browser/browserUrlPolicy.ts';
import type { BrowserKeys } from '../../window-contract/browser/browserShortcuts.ts';
import type { InAppBrowserTabInput } from '../../window-contract/browser/inAppBrowserContracts.ts';
import {
  IN_APP_BROWSER_QUOTE_CHARS,
  type InAppBrowserNotice,
  securityOfUrl,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import type { BrowserCore } from './browserCore.ts';
import {
  type BrowserView,
  hostOf,
  type InAppBrowserTabRecord,
  isLanUrl,
  isWebAddress,
  shownHost,
  tierOf,
  UNRESPONSIVE,
} from './browserTab.ts';
import type { readFavicon } from './favicon.ts';
import type { Pages } from './pages.ts';

export interface PageEventsOptions {
  core: BrowserCore;
  pages(): Pages;
  onWindowOpen(tab: InAppBrowserTabRecord, details: { url: string; disposition: string }): void;
  /** True when the page does not get the key. */
  onKey(tab: InAppBrowserTabRecord, keys: BrowserKeys): boolean;
  /** Null when the menu closes without a choice. */
  popupContextMenu(items: { id: string; label: string }[]): Promise<string | null>;
  prefersChinese(): boolean;
  readFavicon: typeof readFavicon;
  isPackaged: boolean;
}

const ABORTED = -3;
const MAX_NOTED_URL = 2_048;
const MAX_CODE = 80;
const MAX_TITLE = 200;
const INPUT_TYPES = new Set(['mouseDown', 'keyDown', 'rawKeyDown', 'char', 'touchStart', 'gestureTap']);
/** Notices that stay until the person has decided. */
const WAITS = new Set<InAppBrowserNotice['kind']>(['popup_blocked', 'download_blocked']);
/** Over with the next page. All others come on the way to a page, and stay as long as it does. */
const GOES_WITH_PAGE = new Set<InAppBrowserNotice['kind']>([
  'opened_in_preview',
  'navigation_blocked',
  'load_failed',
  'certificate_error',
]);
const LEAVE_FULL_SCREEN = 'document.fullscreenElement && document.exitFullscreen()';
const finiteOrNull = (value: number) => (Number.isFinite(value) ? value : null);

export function createPageEvents(options: PageEventsOptions) {
  const { core, pages } = options;
  const { pageChanged: changed, emit } = core;

  /** True when the page may go there. */
  function mayNavigate(tab: InAppBrowserTabRecord, url: string, isMainFrame: boolean): boolean {
    if (!isMainFrame) {
      // What a page writes into a frame of its own has no address of its own.
      return /^about:/i.test(url) || isAllowedBrowserSubresource(url, tierOf(tab), core.policy);
    }
    const judged = core.evaluate(url, tierOf(tab));
    const address = judged.url ?? url;
    if (judged.verdict === 'allow') {
      core.noteLan(tab, address);
      changed();
      return true;
    }
    if (judged.verdict === 'local_preview') {
      // Each address opens a view of its own, so a page gets one by itself, and another after each input.
      if (tab.hasUsedPreview) core.holdPopup(tab, address, tab.isHostLoading ? (hostOf(tab.url) ?? '') : undefined);
      else {
        core.addNotice(tab, { kind: 'opened_in_preview', url: address });
        emit({ kind: 'open_in_preview', url: address });
      }
      tab.hasUsedPreview = true;
    } else {
      core.addNotice(tab, {
        kind: 'navigation_blocked',
        url: url.slice(0, MAX_NOTED_URL),
        code: judged.code ?? 'browser_url_invalid',
      });
    }
    // Whoever waits for the load must learn that it was refused, not that it ended.
    if (tab.isHostLoading) core.markBlocked(tab, judged.code ?? 'browser_url_invalid');
    changed();
    return false;
  }

  async function selectionMenu(tab: InAppBrowserTabRecord, view: BrowserView, selected: string) {
    const text = selected.trim();
    if (text === '') return;
    const zh = options.prefersChinese();
    const chosen = await options
      .popupContextMenu([
        { id: 'copy', label: zh ? '复制' : 'Copy' },
        { id: 'quote_to_chat', label: zh ? '引用到聊天' : 'Quote in chat' },
      ])
      .catch(() => null);
    if (!core.isLive(tab, view)) return;
    if (chosen === 'copy') view.webContents.copy();
    if (chosen !== 'quote_to_chat') return;
    emit({
      kind: 'quote_to_chat',
      text: text.slice(0, IN_APP_BROWSER_QUOTE_CHARS),
      url: (tab.committed?.url ?? tab.url).slice(0, MAX_NOTED_URL),
      title: tab.title.slice(0, MAX_TITLE),
      groupId: tab.groupId,
    });
  }

  return function wire(tab: InAppBrowserTabRecord, view: BrowserView) {
    const page = view.webContents;
    const isLive = () => core.isLive(tab, view);
    /** Acts for a tab that still has this page, and tells the window. */
    const live =
      <Told extends unknown[]>(act: (...told: Told) => unknown) =>
      (...told: Told) => {
        if (isLive() && act(...told) !== false) changed();
      };

    const guard = (event: { preventDefault(): void; url: string }, isMainFrame: boolean) => {
      if (!isLive() || !mayNavigate(tab, event.url, isMainFrame)) event.preventDefault();
    };
    page.on('will-navigate', event => guard(event, true));
    page.on('will-redirect', event => guard(event, event.isMainFrame));
    page.on('will-frame-navigate', event => event.isMainFrame || guard(event, false));
    page.on('will-attach-webview', event => event.preventDefault());
    page.setWindowOpenHandler(details => {
      if (isLive()) options.onWindowOpen(tab, details);
      return { action: 'deny' };
    });
    page.on('will-prevent-unload', event => {
      event.preventDefault();
      live(() => void core.addNotice(tab, { kind: 'dialog_ignored', dialog: 'beforeunload', host: shownHost(tab) }))();
    });
    page.on('enter-html-full-screen', () => void page.executeJavaScript(LEAVE_FULL_SCREEN).catch(() => {}));
    page.on('devtools-opened', () => options.isPackaged && page.closeDevTools());

    page.on(
      'did-start-loading',
      live(() => void Object.assign(tab, { loading: true, progress: Math.max(tab.progress, 0.1) })),
    );
    page.on(
      'did-stop-loading',
      // A page without a title tells of none, and would keep that of the page before.
      live(() => void Object.assign(tab, { loading: false, progress: 1, title: page.getTitle().slice(0, MAX_TITLE) })),
    );
    function committed(url: string) {
      if (url !== '') tab.url = url;
      tab.progress = Math.max(tab.progress, 0.5);
      tab.security = isLanUrl(tab.url, core.policy) ? 'lan' : securityOfUrl(tab.url, false);
      Object.assign(tab, { blockedCode: null, errorCode: null });
      tab.committed = { url: tab.url, security: tab.security };
    }
    page.on(
      'did-navigate',
      live((_event: unknown, url: string, status: number) => {
        tab.httpStatus = Number.isInteger(status) && status >= 100 && status <= 599 ? status : null;
        // From here on the page acts by itself, and under its own name.
        tab.isHostLoading = false;
        if (hostOf(url) !== hostOf(tab.committed?.url ?? '')) tab.title = '';
        committed(url);
        const { olderNotices } = tab;
        tab.notices = tab.notices.filter(
          ({ id, kind }) => WAITS.has(kind) || !(GOES_WITH_PAGE.has(kind) || olderNotices.has(id)),
        );
        tab.olderNotices = new Set(tab.notices.map(({ id }) => id));
      }),
    );
    page.on(
      'did-navigate-in-page',
      live((_event: unknown, url: string, isMainFrame: boolean) => isMainFrame && void committed(url)),
    );
    page.on(
      'page-title-updated',
      live((_event: unknown, title: string) => void (tab.title = title.slice(0, MAX_TITLE))),
    );
    page.on('page-favicon-updated', () => isLive() && void options.readFavicon(core, tab, view));
    page.on('context-menu', (_event, { selectionText }) => {
      if (isLive()) void selectionMenu(tab, view, selectionText);
    });
    page.on(
      'did-fail-load',
      live((_event: unknown, code: number, description: string, url: string, isMainFrame: boolean) => {
        if (!isMainFrame || code === ABORTED) return false;
        // The engine's page about it has taken the place of the one before. A reload tries this address again.
        if (isWebAddress(url)) tab.url = url;
        tab.committed = { url: tab.url, security: 'error' };
        const errorCode = (description || String(code)).slice(0, MAX_CODE);
        Object.assign(tab, { loading: false, security: 'error', errorCode });
        core.addNotice(tab, { kind: 'load_failed', code: errorCode });
      }),
    );
    page.on('certificate-error', (event, url, _error, _certificate, answer) => {
      event.preventDefault();
      answer(false);
      live(() => {
        Object.assign(tab, { security: 'error', errorCode: 'certificate_error' });
        core.addNotice(tab, { kind: 'certificate_error', host: hostOf(url) ?? '' });
      })();
    });
    page.on('login', (event, { url }, _auth, answer) => {
      // The system's proxy has its password by now.
      if (event.defaultPrevented) return;
      event.preventDefault();
      answer();
      live(() => void core.addNotice(tab, { kind: 'auth_refused', host: hostOf(url) ?? '' }))();
    });
    page.on(
      'render-process-gone',
      live(() => void Object.assign(tab, { loading: false, security: 'error', errorCode: 'crashed' })),
    );
    page.on(
      'unresponsive',
      live(() => void Object.assign(tab, { security: 'error', errorCode: UNRESPONSIVE })),
    );
    page.on(
      'responsive',
      live(() => {
        if (tab.errorCode !== UNRESPONSIVE) return false;
        Object.assign(tab, { security: tab.committed?.security ?? 'blank', errorCode: null });
      }),
    );
    page.on('destroyed', () => pages().pageGone(tab, view));

    const tellInput = (source: InAppBrowserTabInput['source'], type: string, x = NaN, y = NaN) => {
      if (!isLive() || !core.hearsInput()) return;
      // The engine tells places in the window's pixels. A zoomed page, and what is sent into it, counts in its own.
      const inPage = (side: number) => finiteOrNull(side / page.getZoomFactor());
      core.tellInput({ tabId: tab.tabId, source, type, x: inPage(x), y: inPage(y) });
    };
    const heard = (source: 'input-event' | 'before-mouse-event') => (_event: unknown, input: Electron.InputEvent) => {
      if (INPUT_TYPES.has(input.type)) {
        tab.lastUserInputAt = core.clock.now();
        tab.hasUsedPreview = false;
      }
      const { x, y } = input as { x?: number; y?: number };
      tellInput(source, input.type, x, y);
    };
    page.on('input-event', heard('input-event'));
    // The first is silent about frames of other sites, the second about keys, touch and the wheel.
    page.on('before-mouse-event', heard('before-mouse-event'));
    page.on('before-input-event', (event, input) => {
      // It leads the person out of the page, and takes nothing over there.
      if (input.key !== 'F6') tellInput('before-input-event', input.type);
      if (isLive() && options.onKey(tab, input)) event.preventDefault();
    });
  };
}
