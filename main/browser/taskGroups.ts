/** The tabs of a conversation's task: what the assistant opens and takes over, and what the person does with them. */
import {
  assignGroupColor,
  groupDisplayName,
  type InAppBrowserControlMark,
  type InAppBrowserControlState,
  type InAppBrowserGroupActivity,
  type InAppBrowserGroupOperation,
  type InAppBrowserGroupState,
  type InAppBrowserOpenResult,
  type InAppBrowserTabState,
  normalizeTabOrder,
  taskGroupIdFor,
  UNNAMED_GROUP,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import type { NotedConversation } from '../../window-contract/requests/browser.ts';
import type { BrowserCore } from './browserCore.ts';
import { type BrowserPage, pageOf, tabState } from './browserTab.ts';
import type { Pages } from './pages.ts';
import type { Tabs } from './tabs.ts';

export interface ControlMark {
  conversationId: string;
  runId?: string | null;
  label?: string | null;
  state?: InAppBrowserControlState;
  hint?: 'takeover' | undefined;
}

export interface ExecutorTab {
  state: InAppBrowserTabState;
  contents: BrowserPage | null;
}

const MAX_LABEL = 48;
const MAX_TITLE = 200;

export type TaskGroups = ReturnType<typeof createTaskGroups>;

export function createTaskGroups(core: BrowserCore, tabs: Tabs, pages: Pages) {
  const { state, changed, tabOf } = core;

  /** Its group, made or active again. */
  function groupFor(conversationId: string, title: string | null): InAppBrowserGroupState {
    const groupId = taskGroupIdFor(conversationId);
    const known = state.groups.get(groupId);
    const colors = [...state.groups.values()].map(({ color }) => color);
    const group: InAppBrowserGroupState = known
      ? { ...known, taskState: 'active', name: groupDisplayName(title, known.name) }
      : {
          groupId,
          conversationId,
          name: groupDisplayName(title, UNNAMED_GROUP),
          color: assignGroupColor(conversationId, colors),
          collapsed: false,
          taskState: 'active',
          conversationDeleted: false,
        };
    state.groups.set(groupId, group);
    return group;
  }

  function setTabControl(tabId: string, mark: ControlMark | null): boolean {
    const tab = tabOf(tabId);
    if (!tab) return false;
    const isOperating = !mark?.state || mark.state === 'operating';
    const next: InAppBrowserControlMark | null = mark && {
      conversationId: mark.conversationId,
      runId: mark.runId ?? null,
      label: mark.label ? mark.label.slice(0, MAX_LABEL) : null,
      since: tab.controlled?.since ?? core.clock.now(),
      ...(mark.state && mark.state !== 'operating' && { state: mark.state }),
      ...(isOperating && mark.hint && { hint: mark.hint }),
    };
    tab.controlled = next;
    try {
      // Out of the window a page keeps its full speed while somebody works in it.
      pageOf(tab)?.setBackgroundThrottling(!next);
    } catch {
      // It is only slower then.
    }
    changed();
    return true;
  }

  function closeGroup(groupId: string) {
    for (const tab of state.tabs) if (tab.groupId === groupId) pages.destroyView(tab);
    state.tabs = state.tabs.filter(tab => tab.groupId !== groupId);
    state.groups.delete(groupId);
    if (!tabOf(state.activeTabId)) tabs.activateAt(0);
    else pages.syncAttachment();
  }

  return {
    groupFor,
    setTabControl,

    openTaskTab(input: { url: string; conversationId: string | null; title?: string; background?: boolean }) {
      const { url, conversationId, title = null, background } = input;
      if (!conversationId) return { ok: false, code: 'browser_task_conversation_required' } as const;
      const { groupId } = groupFor(conversationId, title);
      const opened: InAppBrowserOpenResult = tabs.open({
        url,
        groupId,
        background: background === true,
        openedBy: 'vesk',
        afterTabId: state.tabs.findLast(tab => tab.groupId === groupId)?.tabId ?? null,
      });
      if (!opened.ok || opened.tabId === null) core.dropEmptyGroups();
      return opened;
    },

    /** It stays in the group after the task. */
    adoptTab(tabId: string, { conversationId, title = null }: { conversationId: string; title?: string | null }) {
      const tab = tabOf(tabId);
      if (!tab || !conversationId) return false;
      tab.groupId = groupFor(conversationId, title).groupId;
      state.tabs = normalizeTabOrder(state.tabs);
      core.dropEmptyGroups();
      changed();
      return true;
    },

    finishTask(conversationId: string): boolean {
      const groupId = taskGroupIdFor(conversationId);
      const group = state.groups.get(groupId);
      if (!group) return false;
      state.groups.set(groupId, { ...group, taskState: 'done' });
      for (const tab of state.tabs) if (tab.groupId === groupId && tab.controlled) setTabControl(tab.tabId, null);
      changed();
      return true;
    },

    executorTab(tabId: string, { load = false } = {}): ExecutorTab | null {
      const tab = tabOf(tabId);
      if (!tab) return null;
      if (load && pages.wake(tab)) {
        pages.syncAttachment();
        changed();
      }
      return { state: tabState(tab), contents: pageOf(tab) };
    },

    groupTabs: (conversationId: string): InAppBrowserTabState[] =>
      state.tabs.filter(({ groupId }) => groupId === taskGroupIdFor(conversationId)).map(tabState),

    navigateTask(tabId: string, url: string): { ok: true; tabId: string } | { ok: false; code: string } {
      const tab = tabOf(tabId);
      if (!tab) return { ok: false, code: 'browser_tab_not_found' };
      const judged = core.evaluate(url, 'vesk_driven');
      if (judged.verdict !== 'allow') return { ok: false, code: judged.code ?? 'browser_url_invalid' };
      pages.ensureView(tab);
      pages.load(tab, judged.url ?? url);
      pages.syncAttachment();
      changed();
      return { ok: true, tabId };
    },

    noteTaskActivity(conversationId: string, activity: InAppBrowserGroupActivity): boolean {
      const groupId = taskGroupIdFor(conversationId);
      const group = state.groups.get(groupId);
      if (!group) return false;
      const { steps, tabTitle } = activity;
      const kept = { ...activity, tabTitle: tabTitle.slice(0, MAX_TITLE), steps: Math.max(0, Math.floor(steps)) };
      state.groups.set(groupId, { ...group, activity: kept });
      changed();
      return true;
    },

    noteConversation({ conversationId, title, deleted = false }: NotedConversation): boolean {
      const group = state.groups.get(taskGroupIdFor(conversationId));
      if (!group) return false;
      const conversationDeleted = group.conversationDeleted || deleted;
      const name = conversationDeleted ? group.name : groupDisplayName(title, group.name);
      state.groups.set(group.groupId, { ...group, conversationDeleted, name });
      changed();
      return true;
    },

    groupOperation(groupId: string, operation: InAppBrowserGroupOperation): boolean {
      const group = state.groups.get(groupId);
      if (!group) return false;
      const change = (fields: Partial<InAppBrowserGroupState>) => {
        state.groups.set(group.groupId, { ...group, ...fields });
      };
      switch (operation.kind) {
        case 'collapse': {
          const { collapsed } = operation;
          change({ collapsed });
          const outside = state.tabs.find(tab => tab.groupId !== group.groupId);
          if (collapsed && outside && tabOf(state.activeTabId)?.groupId === group.groupId) {
            tabs.activate(outside.tabId, false);
          }
          break;
        }
        case 'close':
          closeGroup(group.groupId);
          break;
        case 'ungroup':
          for (const tab of state.tabs) if (tab.groupId === group.groupId) tab.groupId = null;
          state.groups.delete(group.groupId);
          break;
        case 'rename':
          change({ name: groupDisplayName(operation.name, group.name) });
          break;
        case 'recolor':
          change({ color: operation.color });
          break;
      }
      changed();
      return true;
    },

    removeFromGroup(tabId: string): boolean {
      const tab = tabOf(tabId);
      if (!tab || tab.groupId === null) return false;
      const { groupId } = tab;
      tab.groupId = null;
      const others = state.tabs.filter(one => one !== tab);
      const last = others.findLastIndex(one => one.groupId === groupId);
      // The only member of its group stays where it is.
      if (last >= 0) state.tabs = others.toSpliced(last + 1, 0, tab);
      core.dropEmptyGroups();
      changed();
      return true;
    },
  };
}
