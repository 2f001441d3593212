/** A window whose views are only noted, and the page in them played by the test. */
import { recordingLog } from '../../../shared/log.ts';
import { until } from '../../../shared/testing/until.ts';
import type { SchemeHandler } from '../../shared/platform/partition.ts';
import type { UntrustedPartition } from '../../shared/views/hardenedPartition.ts';
import type { PageRules } from '../../shared/views/watchedPage.ts';
import type { IsolatedViewPlatform } from '../isolatedView.ts';

export interface PlayedView {
  rules: PageRules;
  preferences: Electron.WebPreferences;
  address: string;
  isInWindow: boolean;
  isLive: boolean;
  hasKeys: boolean;
  styles: Map<string, string>;
}

export function playedViews() {
  const views: PlayedView[] = [];
  const held = {
    row: null as UntrustedPartition | null,
    handler: null as SchemeHandler | null,
    wipes: 0,
    isSandboxed: true as boolean | null,
    isSandboxOff: false,
    isWindowThere: true,
  };
  const of = (view: unknown) => view as { played: PlayedView };
  const host = {
    addBrowserView: (view: unknown) => void (of(view).played.isInWindow = true),
    hideBrowserView: (view: unknown) => void (of(view).played.isInWindow = false),
    removeBrowserView: (view: unknown) => void (of(view).played.isInWindow = false),
    isDestroyed: () => false,
    getContentBounds: () => ({ x: 0, y: 0, width: 1_000, height: 800 }),
  };
  const log = recordingLog();
  const platform: IsolatedViewPlatform = {
    hostWindow: () => (held.isWindowThere ? (host as never) : null),
    openPartition(row) {
      held.row = row;
      return {
        ready: async () => {},
        async wipe(closed) {
          await closed;
          held.wipes++;
          return true;
        },
        serve(_scheme, handler) {
          held.handler = handler;
          return () => void (held.handler === handler && (held.handler = null));
        },
        openView(preferences, rules) {
          const styles = new Map<string, string>();
          const played: PlayedView = {
            rules,
            preferences,
            styles,
            address: '',
            isInWindow: false,
            isLive: true,
            hasKeys: false,
          };
          views.push(played);
          const page = {
            getOSProcessId: () => 7,
            focus: () => void (played.hasKeys = true),
            loadURL: async (address: string) => void (played.address = address),
            async insertCSS(css: string) {
              const key = String(styles.size + 1);
              styles.set(key, css);
              return key;
            },
            removeInsertedCSS: async (key: string) => void styles.delete(key),
          };
          const close = async () => void (played.isLive = false);
          const view = { played, setBounds() {} };
          const ask = (call: (it: typeof page) => unknown) => call(page);
          return { view: view as never, page: { page, isLive: () => played.isLive, ask, close } as never };
        },
      };
    },
    processSandboxed: () => held.isSandboxed,
    sandboxDisabledGlobally: () => held.isSandboxOff,
    log,
  };
  const ask = async (address: string, init?: RequestInit) =>
    (await held.handler?.(new Request(address, init))) ?? new Response(null, { status: 599 });
  return {
    platform,
    views,
    held,
    log,
    ask,
    /** The page that was opened last loads as a browser would load it: answers where its content lies. */
    async load(): Promise<string> {
      const page = await ask(views.at(-1)!.address);
      return /src="([^"]+)"/.exec(await page.text())?.[1] ?? '';
    },
    /** Until a view is there whose page has been sent for. */
    async opened(count = 1): Promise<PlayedView> {
      await until(`View ${count} is there`, () => views[count - 1]?.address);
      return views[count - 1]!;
    },
  };
}
