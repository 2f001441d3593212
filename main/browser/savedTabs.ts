/** The list of tabs as it is kept for an account, and read again at the next start. */
import { isRecord } from '../../shared/reading/read.ts';
import {
  assignGroupColor,
  groupDisplayName,
  IN_APP_BROWSER_GROUP_COLORS,
  IN_APP_BROWSER_LIMITS,
  type InAppBrowserGroupState,
  taskGroupIdFor,
  UNNAMED_GROUP,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import { type InAppBrowserTabRecord, isWebAddress, newTab } from './browserTab.ts';

export const TABS_KEY_PREFIX = 'inAppBrowser.tabs.v1';
export const tabsKeyOf = (account: string) => `${TABS_KEY_PREFIX}.${account}`;

const MAX_URL = 4_096;
const MAX_TITLE = 200;

export interface OpenTabs {
  tabs: readonly InAppBrowserTabRecord[];
  groups: ReadonlyMap<string, InAppBrowserGroupState>;
  activeTabId: string | null;
}

export function savedTabs({ tabs, groups, activeTabId }: OpenTabs) {
  const kept = tabs.filter(({ url }) => isWebAddress(url)).slice(0, IN_APP_BROWSER_LIMITS.tabs);
  return {
    tabs: kept.map(({ url, title, groupId, openedBy }) => ({
      url: url.slice(0, MAX_URL),
      title: title.slice(0, MAX_TITLE),
      groupId,
      openedBy,
    })),
    groups: [...groups.values()].filter(({ groupId }) => kept.some(tab => tab.groupId === groupId)),
    activeIndex: Math.max(
      0,
      kept.findIndex(({ tabId }) => tabId === activeTabId),
    ),
  };
}

/** Null for what is no group. It comes back as one whose task has ended. */
export function readGroup(raw: unknown): InAppBrowserGroupState | null {
  if (!isRecord(raw)) return null;
  const { groupId, conversationId, name, color, collapsed, conversationDeleted } = raw;
  if (typeof conversationId !== 'string' || groupId !== taskGroupIdFor(conversationId)) return null;
  return {
    groupId,
    conversationId,
    name: groupDisplayName(name, UNNAMED_GROUP),
    color: IN_APP_BROWSER_GROUP_COLORS.find(one => one === color) ?? assignGroupColor(conversationId),
    collapsed: collapsed === true,
    taskState: 'done',
    conversationDeleted: conversationDeleted === true,
  };
}

/** Null when nothing was kept. */
export function readSavedTabs(raw: unknown, makeId: () => string): OpenTabs | null {
  if (!isRecord(raw) || !Array.isArray(raw['tabs'])) return null;
  const groups = new Map<string, InAppBrowserGroupState>();
  for (const stored of Array.isArray(raw['groups']) ? raw['groups'] : []) {
    const group = readGroup(stored);
    if (group) groups.set(group.groupId, group);
  }
  const tabs = raw['tabs'].slice(0, IN_APP_BROWSER_LIMITS.tabs).flatMap(stored => {
    if (!isRecord(stored) || typeof stored['url'] !== 'string' || !isWebAddress(stored['url'])) return [];
    const { url, title, groupId, openedBy } = stored;
    const tab = newTab(makeId(), {
      url,
      groupId: typeof groupId === 'string' && groups.has(groupId) ? groupId : null,
      openedBy: openedBy === 'vesk' ? 'vesk' : 'user',
    });
    if (typeof title === 'string') tab.title = title.slice(0, MAX_TITLE);
    return [tab];
  });
  for (const groupId of groups.keys()) if (!tabs.some(tab => tab.groupId === groupId)) groups.delete(groupId);
  const { activeIndex } = raw;
  const active = tabs[Number.isInteger(activeIndex) ? (activeIndex as number) : 0] ?? tabs[0];
  return { tabs, groups, activeTabId: active?.tabId ?? null };
}
