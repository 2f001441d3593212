/** The browser of another computer, in the pane of this one: what that computer pushes, as events of a session. */
import { BROWSER_SESSION_EVENT_TYPES } from '../../../core-contracts/browser/session.ts';
import { pause } from '../../../shared/clock.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { nodeIdOf } from '../runner/agentRuns.ts';
import type { WatchedBrowser } from './watchedBrowser.ts';

const LOOK_EVERY_MS = 150;

export interface DesktopSession {
  nodeId: string;
  browser: WatchedBrowser;
}

const toldTabs = (tabs: readonly unknown[]) =>
  tabs.filter(isRecord).map((tab): JsonRecord => ({ ...tab, controlledBy: null }));
const activeOf = (tabs: readonly JsonRecord[]) => tabs.find(tab => tab['active'] === true)?.['tabId'] ?? null;

export function desktopBrowsers({ devices, watchedBrowsers, clock }: Core) {
  return {
    sources: (userId: string) =>
      devices.of(userId).map(({ deviceId, told }) => {
        const isThere = watchedBrowsers.find(deviceId)?.isThere() ?? false;
        const name = typeof told['device_name'] === 'string' ? told['device_name'] : null;
        const reason = isThere ? 'ok' : 'offline';
        return { nodeId: nodeIdOf(deviceId), name, connected: isThere, available: isThere, reason };
      }),
    find(userId: string, nodeId: unknown): DesktopSession | null {
      const device = devices.ofNode(nodeId, userId);
      const browser = device && watchedBrowsers.find(device.deviceId);
      return browser ? { nodeId: String(nodeId), browser } : null;
    },
    /** As it is now. */
    sight({ browser }: DesktopSession) {
      const tabs = toldTabs(browser.state().tabs);
      return { tabs, activeTabId: activeOf(tabs) };
    },
    /** Tells what is new until nobody listens any more. */
    async follow(
      { browser }: DesktopSession,
      { sessionId, gone, tell }: { sessionId: string; gone: AbortSignal; tell(event: JsonRecord): void },
    ) {
      const { tab: type, frame: frameType } = BROWSER_SESSION_EVENT_TYPES;
      const told = new Map<unknown, string>();
      let shown: JsonRecord | null = null;
      while (!gone.aborted) {
        const state = browser.state();
        const tabs = toldTabs(state.tabs);
        const activeTabId = activeOf(tabs);
        for (const tab of tabs) {
          const text = JSON.stringify([tab, activeTabId]);
          if (told.get(tab['tabId']) !== text) tell({ type, sessionId, tab, activeTabId, removed: false });
          told.set(tab['tabId'], text);
        }
        for (const [tabId, text] of told) {
          if (tabs.some(tab => tab['tabId'] === tabId)) continue;
          tell({ type, sessionId, tab: JSON.parse(text)[0], activeTabId, removed: true });
          told.delete(tabId);
        }
        if (state.frame && state.frame !== shown) tell({ type: frameType, sessionId, ...state.frame });
        shown = state.frame;
        await pause(clock, LOOK_EVERY_MS, gone);
      }
    },
  };
}
