import { type DragEvent, useEffect, useRef, useState } from 'react';
import {
  IN_APP_BROWSER_GROUP_COLORS,
  IN_APP_BROWSER_LIMITS,
  type InAppBrowserFavicon,
  type InAppBrowserGroupOperation,
  type InAppBrowserGroupState,
  type InAppBrowserTabState,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import { IconButton } from '../design/IconButton.tsx';
import { BrowserIcon, CloseIcon, PlusIcon } from '../design/icons.tsx';
import { stepToTab } from '../design/stepToTab.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import './TabStrip.css';
import { browser } from './browserStore.ts';
import { browserWords, colorWords } from './browserWords.ts';
import { giveToChat } from './givenPages.ts';

const { inAppBrowser } = api;

/** Only from two tabs on: one alone has its title in the pane's own row. */
export function TabStrip() {
  const t = useWords(browserWords);
  const { tabs, groups, activeTabId } = useStore(browser, held => held);
  const strip = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the tab in use may have come at the far end.
  useEffect(() => {
    strip.current?.querySelector('[data-active]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [activeTabId]);
  const isFull = tabs.length >= IN_APP_BROWSER_LIMITS.tabs;
  const isFirstOf = (at: number) => tabs[at]!.groupId !== null && tabs[at]!.groupId !== tabs[at - 1]?.groupId;
  return (
    <div className="TabStrip">
      <div ref={strip} className="TabStrip-tabs" role="tablist" aria-label={t.tabs} onKeyDown={stepToTab}>
        {tabs.map((tab, at) => {
          const group = groups.find(({ groupId }) => groupId === tab.groupId);
          return [
            group && isFirstOf(at) && <GroupName key={group.groupId} group={group} firstTabId={tab.tabId} />,
            !group?.collapsed && (
              <BrowserTab key={tab.tabId} tab={tab} at={at} group={group} isActive={tab.tabId === activeTabId} />
            ),
          ];
        })}
      </div>
      <IconButton
        isByView
        icon={PlusIcon}
        label={isFull ? t.noRoom : t.newTab}
        shortcut="CmdOrCtrl+T"
        disabled={isFull}
        onClick={() => void ask(inAppBrowser.openTab())}
      />
    </div>
  );
}

function GroupName({
  group: { groupId, name, color, collapsed, taskState, activity },
  firstTabId,
}: {
  group: InAppBrowserGroupState;
  firstTabId: string;
}) {
  const t = useWords(browserWords);
  const colors = useWords(colorWords);
  const [isNaming, setNaming] = useState(false);
  const operate = (operation: InAppBrowserGroupOperation) => void ask(inAppBrowser.group(groupId, operation));
  const isDone = taskState === 'done';
  const closeWords = isDone ? `${t.groupDone} · ${t.groupClose}` : t.groupClose;
  const done = activity && t.didSteps(activity.tabTitle, activity.steps);

  async function openMenu() {
    const chosen = await ask(
      api.contextMenu.popup([
        { id: 'rename', label: t.groupRename },
        ...IN_APP_BROWSER_GROUP_COLORS.map((id, at) => ({ id, label: colors[id], separatorBefore: at === 0 })),
        { id: 'give', label: t.giveGroup, separatorBefore: true },
        { id: 'ungroup', label: t.groupDissolve },
        { id: 'close', label: closeWords },
      ]),
    );
    if (isRefusal(chosen) || chosen === null) return;
    const chosenColor = IN_APP_BROWSER_GROUP_COLORS.find(one => one === chosen);
    if (chosenColor) operate({ kind: 'recolor', color: chosenColor });
    else if (chosen === 'ungroup' || chosen === 'close') operate({ kind: chosen });
    else if (chosen === 'give') await giveToChat({ groupId });
    else setNaming(true);
  }

  if (isNaming) {
    return (
      <input
        className="TabStrip-group"
        data-color={color}
        aria-label={t.groupRename}
        defaultValue={name}
        ref={field => field?.select()}
        onKeyDown={event => {
          event.stopPropagation();
          if (event.key === 'Escape') event.currentTarget.value = name;
          if (event.key === 'Enter' || event.key === 'Escape') event.currentTarget.blur();
        }}
        onBlur={({ target }) => {
          setNaming(false);
          if (target.value !== name) operate({ kind: 'rename', name: target.value });
        }}
      />
    );
  }
  return (
    <>
      <button
        type="button"
        className="TabStrip-group"
        data-color={color}
        aria-expanded={!collapsed}
        title={[name, isDone ? t.groupDone : '', done].filter(Boolean).join(' · ')}
        onClick={() => operate({ kind: 'collapse', collapsed: !collapsed })}
        onContextMenu={event => {
          event.preventDefault();
          void openMenu();
        }}
        draggable
        onDragStart={({ dataTransfer }) => {
          dataTransfer.setData(DRAGGED, firstTabId);
          dataTransfer.setData(WHOLE_GROUP, groupId);
        }}
      >
        {name}
      </button>
      {isDone && (
        <button
          type="button"
          className="TabStrip-close"
          title={closeWords}
          aria-label={closeWords}
          onClick={() => operate({ kind: 'close' })}
        >
          <CloseIcon size={12} />
        </button>
      )}
    </>
  );
}

interface BrowserTabProps {
  tab: InAppBrowserTabState;
  at: number;
  group: InAppBrowserGroupState | undefined;
  isActive: boolean;
}

const DRAGGED = 'application/x-veskbrell-browser-tab';
/** Dragged by its name, a group stays together. */
const WHOLE_GROUP = 'application/x-veskbrell-browser-group';

function BrowserTab({ tab, at, group, isActive }: BrowserTabProps) {
  const t = useWords(browserWords);
  const title = tab.title || tab.host || t.newTab;
  const close = () => void ask(inAppBrowser.closeTab(tab.tabId));
  async function drop({ dataTransfer }: DragEvent) {
    const dragged = browser.get().tabs.find(({ tabId }) => tabId === dataTransfer.getData(DRAGGED));
    if (!dragged) return;
    const leavesGroup = dragged.groupId !== null && dragged.groupId !== tab.groupId;
    if (leavesGroup && !dataTransfer.types.includes(WHOLE_GROUP))
      await ask(inAppBrowser.removeFromGroup(dragged.tabId));
    await ask(inAppBrowser.moveTab(dragged.tabId, at));
  }
  const state = tab.controlled && (tab.controlled.state ?? 'operating');
  return (
    <div className="TabStrip-tab" data-active={isActive || undefined} data-color={group?.color}>
      <button
        type="button"
        role="tab"
        aria-selected={isActive}
        tabIndex={isActive ? 0 : -1}
        title={title}
        onClick={() => void ask(inAppBrowser.activateTab(tab.tabId))}
        onAuxClick={event => event.button === 1 && close()}
        onKeyDown={event => event.key === 'Delete' && close()}
        draggable
        onDragStart={event => event.dataTransfer.setData(DRAGGED, tab.tabId)}
        onDragOver={event => event.dataTransfer.types.includes(DRAGGED) && event.preventDefault()}
        onDrop={event => void drop(event)}
      >
        {tab.favicon ? <Favicon of={tab.favicon} /> : <BrowserIcon size={14} />}
        <span>{title}</span>
        {state && <i data-turn={state !== 'operating' || undefined} />}
      </button>
      <button type="button" className="TabStrip-close" tabIndex={-1} aria-label={t.closeTab(title)} onClick={close}>
        <CloseIcon size={12} />
      </button>
    </div>
  );
}

/** Pixels, never a picture file of a site. */
function Favicon({ of: { width, height, rgba } }: { of: InAppBrowserFavicon }) {
  const draw = (canvas: HTMLCanvasElement | null) => {
    const bytes = Uint8ClampedArray.from(atob(rgba), one => one.charCodeAt(0));
    canvas?.getContext('2d')?.putImageData(new ImageData(bytes, width, height), 0, 0);
  };
  return <canvas key={rgba} ref={draw} width={width} height={height} />;
}
