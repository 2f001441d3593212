/** The browser of this computer, as somebody elsewhere sees and uses it. */
import {
  BROWSER_FRAME_PUSH_LIMITS,
  buildBrowserFramePushTab,
  cdpInputCommand,
  type PushedTab,
} from '../../../core-contracts/browser/browserFramePushContracts.ts';
import type { Clock } from '../../../shared/clock.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { pictureSize } from '../../shared/pictures/pictureSize.ts';
import { askPage } from '../../shared/views/pageCalls.ts';
import type { TabDebugger, TabDebuggers } from '../agent/tabDebuggers.ts';
import { layoutViewport } from '../agent/targets.ts';
import type { InAppBrowserHost } from '../openBrowser.ts';
import type { RemoteExecutor, Screencast } from './framePushLoop.ts';

type Host = InAppBrowserHost['executor'];

export const BROWSER_FRAME_PUSH_JPEG_QUALITY = 60;
/** Each hold has a name of its own: one that ends late must not end the next. */
let holds = 0;

export function browserFramePushTabsOf(host: Pick<Host, 'snapshot'>): PushedTab[] {
  const { tabs, activeTabId, groups } = host.snapshot();
  return tabs.flatMap((tab, order) => {
    const group = groups.find(({ groupId }) => groupId === tab.groupId) ?? null;
    return buildBrowserFramePushTab({ ...tab, order, active: tab.tabId === activeTabId, group }) ?? [];
  });
}

interface HeldTab {
  of: TabDebugger;
  /** Also ends when the page crashes or hangs: the protocol would wait for ever, and all that comes after it too. */
  send(method: string, params?: Record<string, unknown>): Promise<unknown>;
}

/** Null while the tab has no live page, or nobody can attach. */
function hold(host: Pick<Host, 'executorTab'>, debuggers: TabDebuggers, tabId: string, holder: string): HeldTab | null {
  const page = host.executorTab(tabId)?.contents;
  if (!page) return null;
  try {
    const of = debuggers.hold(tabId, holder, page);
    return {
      of,
      send: (method, params) =>
        askPage(page, () => of.sendCommand(method, params), { outlives: ['navigated', 'opened_window'] }),
    };
  } catch {
    return null;
  }
}

export interface ScreencastOptions {
  host: Pick<Host, 'executorTab'>;
  debuggers: TabDebuggers;
  clock: Clock;
}

export function createInAppBrowserScreencast({ host, debuggers, clock }: ScreencastOptions): Screencast {
  let end: (() => Promise<void>) | null = null;

  return {
    async start(tabId, { maxFps }, onFrame, onEnd) {
      const holder = `screencast-${++holds}`;
      const held = hold(host, debuggers, tabId, holder);
      if (!held) return false;
      const { of, send } = held;
      const gap = 1000 / maxFps;
      let next = 0;

      function hear(_event: unknown, method: string, params: unknown, sessionId?: string) {
        if (method !== 'Page.screencastFrame' || sessionId || !isRecord(params)) return;
        // At once, also for a frame that is not kept: else the engine sends no more.
        of.sendCommand('Page.screencastFrameAck', { sessionId: params['sessionId'] }).catch(() => {});
        const { data, metadata } = params;
        const now = clock.now();
        // A little early is in time: frames come by the engine's own beat.
        if (typeof data !== 'string' || now < next - gap / 4) return;
        next = Math.max(next + gap, now);
        const size = pictureSize(Buffer.from(data, 'base64'));
        const { deviceWidth, deviceHeight } = isRecord(metadata) ? metadata : {};
        if (!size) return;
        const side = (value: unknown, pixels: number) => (typeof value === 'number' && value > 0 ? value : pixels);
        const viewport = {
          viewportWidth: side(deviceWidth, size.width),
          viewportHeight: side(deviceHeight, size.height),
        };
        onFrame({ data, ...size, ...viewport });
      }
      const detached = () => {
        stopHearing();
        end = null;
        onEnd();
      };
      const stopHearing = () => {
        of.off('message', hear);
        of.off('detach', detached);
      };
      const stop = async () => {
        stopHearing();
        await send('Page.stopScreencast').catch(() => {});
        debuggers.drop(tabId, holder);
      };
      of.on('message', hear);
      of.on('detach', detached);
      end = stop;
      try {
        const { imagePx } = BROWSER_FRAME_PUSH_LIMITS;
        await send('Page.enable');
        const { width, height } = layoutViewport((await send('Page.getLayoutMetrics')) as never);
        // Stopped before it began.
        if (end !== stop) return false;
        await send('Page.startScreencast', {
          format: 'jpeg',
          quality: BROWSER_FRAME_PUSH_JPEG_QUALITY,
          everyNthFrame: 1,
          maxWidth: Math.min(imagePx, width),
          maxHeight: Math.min(imagePx, height),
        });
        return end === stop;
      } catch {
        if (end === stop) end = null;
        await stop();
        return false;
      }
    },
    async stop() {
      const stop = end;
      end = null;
      await stop?.();
    },
  };
}

/** Whatever comes from a viewer is a person's input: in a tab where the assistant works it takes over. */
export function createInAppBrowserRemoteExecutor(host: Host, debuggers: TabDebuggers): RemoteExecutor {
  return {
    async input(tabId, events, isWanted) {
      const holder = `input-${++holds}`;
      const held = hold(host, debuggers, tabId, holder);
      if (!held) return false;
      const { send } = held;
      try {
        const viewport = layoutViewport((await send('Page.getLayoutMetrics')) as never);
        for (const event of events) {
          // What is held down is let go all the same.
          if (!isWanted() && !('type' in event && event.type === 'up')) continue;
          const { method, params } = cdpInputCommand(event, viewport);
          await send(method, params);
        }
        return isWanted();
      } catch {
        return false;
      } finally {
        debuggers.drop(tabId, holder);
      }
    },
    navigate: (tabId, action, url) =>
      action === 'navigate' ? url !== undefined && host.navigate(tabId, url).ok : host.command(tabId, action),
    openTab: url => host.openTab(url === null ? {} : { url }).ok,
    closeTab: host.closeTab,
    activateTab: host.activateTab,
  };
}
