/** The in-app browser as one piece: what the window asks of it, and what the assistant does there. */
import { createListeners } from '../../shared/listeners.ts';
import type { Log } from '../../shared/log.ts';
import {
  DEFAULT_IN_APP_BROWSER_SETTINGS,
  type InAppBrowserEvent,
  readBrowserSettings,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import type { BrowserIdentity, Partition } from '../shared/platform/partition.ts';
import type { ViewHost } from '../shared/views/viewHost.ts';
import { withoutEvent } from '../shared/window/requestRegistrar.ts';
import { type BrowserAccountOptions, createBrowserAccount } from './browserAccount.ts';
import { type BrowserCoreOptions, createBrowserCore } from './browserCore.ts';
import { createBrowserSettings, SETTINGS_KEY } from './browserSettings.ts';
import type { BrowserView } from './browserTab.ts';
import { readFavicon } from './favicon.ts';
import { createHandoff, type PngCodec } from './handoff.ts';
import { createOperatorPolicy, type FetchUrlPolicy } from './operatorPolicy.ts';
import { createPageEvents, type PageEventsOptions } from './pageEvents.ts';
import { createPages, type Pages } from './pages.ts';
import { createPartitions, type OpenPartition } from './partitions.ts';
import { createPopups } from './popups.ts';
import { createShortcuts, type ShortcutsOptions } from './shortcuts.ts';
import { createTabs, type Tabs } from './tabs.ts';
import { createTaskGroups } from './taskGroups.ts';

export interface BrowserHostOptions<P extends Partition>
  extends Pick<PageEventsOptions, 'popupContextMenu' | 'prefersChinese' | 'isPackaged'>,
    Pick<BrowserAccountOptions, 'accountKey' | 'store'>,
    Pick<ShortcutsOptions, 'platform' | 'focusWindowPage'>,
    Pick<BrowserCoreOptions, 'clock'>,
    PngCodec {
  /** Null while there is no window. */
  hostWindow(): ViewHost | null;
  openPartition: OpenPartition<P>;
  identityOf(defaultUserAgent: string): BrowserIdentity | null;
  createView(partition: P): BrowserView;
  emit(event: InAppBrowserEvent): void;
  fetchUrlPolicy: FetchUrlPolicy;
  log: Pick<Log, 'info' | 'warn'>;
}

export type InAppBrowserHost = ReturnType<typeof openBrowserHost>;

export function openBrowserHost<P extends Partition>(options: BrowserHostOptions<P>) {
  const { store } = options;
  const settled = { ...DEFAULT_IN_APP_BROWSER_SETTINGS, ...readBrowserSettings(store.get(SETTINGS_KEY)) };
  const core = createBrowserCore({ ...options, settings: settled });
  const partitions = createPartitions({
    ...options,
    core,
    onWillDownload: download => popups.onWillDownload(download),
  });
  const wire = createPageEvents({
    ...options,
    core,
    readFavicon,
    pages: () => pages,
    onWindowOpen: (tab, details) => popups.onWindowOpen(tab, details),
    onKey: (tab, keys) => shortcuts.onPageKey(tab, keys),
  });
  const pages: Pages = createPages({
    core,
    wire,
    hostWindow: options.hostWindow,
    createView: () => options.createView(partitions.current()),
  });
  const tabs = createTabs(core, pages);
  const popups = createPopups({
    core,
    tabs,
    passDownloadOnce: (...download) => partitions.current().passDownloadOnce(...download),
  });
  /** By the buttons, the address field or a shortcut. */
  const personNavigations = createListeners<[tabId: string]>();
  const byPerson: Tabs = {
    ...tabs,
    navigate(tabId, text) {
      personNavigations.tell(tabId);
      const went = tabs.navigate(tabId, text);
      // Whoever has typed an address goes on in the page.
      if (went.ok && went.tabId === core.state.activeTabId) tabs.activate(tabId, true);
      return went;
    },
    command(tabId, command) {
      personNavigations.tell(tabId);
      return tabs.command(tabId, command);
    },
  };
  const shortcuts = createShortcuts({ ...options, core, tabs: byPerson });
  const groups = createTaskGroups(core, tabs, pages);
  const account = createBrowserAccount({
    core,
    pages,
    store,
    accountKey: options.accountKey,
    operatorPolicy: createOperatorPolicy(core, options.fetchUrlPolicy),
    wipeMemory: left => void partitions.opened(left, false)?.wipe(),
  });
  const settings = createBrowserSettings({ core, pages, tabs, account, partitions, store });
  const handoff = createHandoff(core, options);

  /** Tabs belong to an account, so whoever asks for them first makes sure whose they are. */
  const asked =
    <Given extends unknown[], Answer>(act: (...given: Given) => Answer) =>
    (...given: Given): Answer => {
      account.ensureAccount();
      return act(...given);
    };

  const handlers = withoutEvent({
    'inAppBrowser:snapshot': asked(core.snapshot),
    'inAppBrowser:openTab': asked(tabs.openTab),
    'inAppBrowser:closeTab': asked(tabs.closeTab),
    'inAppBrowser:activateTab': asked(tabs.activateTab),
    'inAppBrowser:moveTab': asked(tabs.moveTab),
    'inAppBrowser:reopenClosedTab': asked(tabs.reopenClosedTab),
    'inAppBrowser:navigate': asked(byPerson.navigate),
    'inAppBrowser:command': asked(byPerson.command),
    'inAppBrowser:setBounds': (bounds: unknown) => pages.setBounds(bounds),
    'inAppBrowser:setObscured': pages.setObscured,
    'inAppBrowser:setKeyboardScope': shortcuts.setKeyboardScope,
    'inAppBrowser:resolveNotice': asked(popups.resolveNotice),
    'inAppBrowser:group': asked(groups.groupOperation),
    'inAppBrowser:removeFromGroup': asked(groups.removeFromGroup),
    'inAppBrowser:noteConversation': asked(groups.noteConversation),
    'inAppBrowser:handoff': asked(handoff),
    'inAppBrowser:getSettings': settings.settings,
    'inAppBrowser:setSettings': asked(settings.setSettings),
    'inAppBrowser:clearData': asked(settings.clearData),
  });

  return {
    core,
    handlers,
    onWindowKey: shortcuts.onWindowKey,
    sessionEnded: account.sessionEnded,
    identityChanged: account.identityChanged,
    allDataClearing: asked(settings.allDataClearing),
    /** For who draws over the page. */
    placement: pages.placement,
    onPlacement: pages.onPlacement,
    /** For the assistant's own work. */
    executor: {
      openTaskTab: asked(groups.openTaskTab),
      adoptTab: groups.adoptTab,
      setTabControl: groups.setTabControl,
      finishTask: groups.finishTask,
      executorTab: groups.executorTab,
      groupTabs: asked(groups.groupTabs),
      navigateTask: groups.navigateTask,
      noteTaskActivity: groups.noteTaskActivity,
      onTabInput: core.onTabInput,
      onPersonNavigates: personNavigations.add,
      activateTab: tabs.activateTab,
      closeTab: tabs.closeTab,
      command: tabs.command,
      navigate: tabs.navigate,
      openTab: asked(tabs.openTab),
      urlPolicy: () => core.policy,
      snapshot: asked(core.snapshot),
    },
    stop: account.persistNow,
  };
}
