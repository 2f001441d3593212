import { type DragEvent, useCallback, useEffect, useState } from 'react';
import {
  IN_APP_BROWSER_GROUP_COLORS,
  type InAppBrowserFavicon,
  type InAppBrowserGroupOperation,
  type InAppBrowserGroupState,
  type InAppBrowserTabState,
  UNNAMED_GROUP,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import { BrowserIcon, CloseIcon } from '../design/icons.tsx';
import { PaneTab } from '../page/PaneTab.tsx';
import type { TabsProps } from '../page/slots.ts';
import { useNameOf } from '../page/useTitleOf.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import './TabStrip.css';
import { BrowserKeys } from './BrowserKeys.tsx';
import { browser, pageName, readBrowser } from './browserStore.ts';
import { browserWords, colorWords } from './browserWords.ts';
import { giveToChat } from './givenPages.ts';

const { inAppBrowser } = api;

/** A tab for each page, in the pane's own row. */
export function TabStrip({ isShown, isNew, onShow, onClose }: TabsProps) {
  const t = useWords(browserWords);
  const { tabs, groups, activeTabId } = useStore(browser, held => held);
  useEffect(() => void readBrowser(), []);
  if (tabs.length === 0) {
    return (
      <PaneTab
        icon={<BrowserIcon />}
        title={t.browser}
        isShown={isShown}
        mark={isNew ? 'new' : undefined}
        onShow={onShow}
        onClose={onClose}
      />
    );
  }
  // One that all pages are in sets none of them apart.
  const isNamed = ({ groupId, collapsed }: InAppBrowserGroupState) =>
    collapsed || tabs.some(tab => tab.groupId !== groupId);
  const isFirstOf = (at: number) => tabs[at]!.groupId !== tabs[at - 1]?.groupId;
  return (
    <BrowserKeys className="TabStrip" isOn={isShown}>
      {tabs.map((tab, at) => {
        const group = groups.find(one => one.groupId === tab.groupId && isNamed(one));
        const isActive = tab.tabId === activeTabId;
        return [
          group && isFirstOf(at) && <GroupName key={group.groupId} group={group} firstTabId={tab.tabId} />,
          !group?.collapsed && (
            <BrowserTab
              key={tab.tabId}
              tab={tab}
              at={at}
              group={group}
              isShown={isShown && isActive}
              isNew={isNew && isActive}
              onShow={onShow}
              onLast={onClose}
            />
          ),
        ];
      })}
    </BrowserKeys>
  );
}

/** Once: pages change while somebody writes, and the next key would take the place of it all. */
const selectAll = (field: HTMLInputElement | null) => field?.select();

function GroupName({
  group: { groupId, conversationId, name: given, color, collapsed, taskState, activity },
  firstTabId,
}: {
  group: InAppBrowserGroupState;
  firstTabId: string;
}) {
  const t = useWords(browserWords);
  const colors = useWords(colorWords);
  const nameOf = useNameOf();
  // Until its chat has a title, that is called by the person's first words, here too.
  const name = (given === UNNAMED_GROUP && nameOf(conversationId)) || given;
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
        ref={selectAll}
        onKeyDown={event => {
          event.stopPropagation();
          if (event.nativeEvent.isComposing) return;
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
          className="PaneTab-close"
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
  isShown: boolean;
  isNew: boolean;
  onShow(): void;
  /** With its last page the browser is closed. */
  onLast(): void;
}

const DRAGGED = 'application/x-veskbrell-browser-tab';
/** Dragged by its name, a group stays together. */
const WHOLE_GROUP = 'application/x-veskbrell-browser-group';

function BrowserTab({ tab, at, group, isShown, isNew, onShow, onLast }: BrowserTabProps) {
  const t = useWords(browserWords);
  async function drop({ dataTransfer }: DragEvent) {
    const dragged = browser.get().tabs.find(({ tabId }) => tabId === dataTransfer.getData(DRAGGED));
    if (!dragged) return;
    const leavesGroup = dragged.groupId !== null && dragged.groupId !== tab.groupId;
    if (leavesGroup && !dataTransfer.types.includes(WHOLE_GROUP))
      await ask(inAppBrowser.removeFromGroup(dragged.tabId));
    await ask(inAppBrowser.moveTab(dragged.tabId, at));
  }
  const mark = tab.controlled ? (tab.controlled.state ? 'turn' : 'works') : isNew ? 'new' : undefined;
  return (
    <PaneTab
      icon={tab.favicon ? <Favicon of={tab.favicon} /> : <BrowserIcon />}
      title={pageName(tab) || t.newTab}
      isShown={isShown}
      mark={mark}
      color={group?.color}
      onShow={() => {
        onShow();
        void ask(inAppBrowser.activateTab(tab.tabId));
      }}
      onClose={() => {
        if (browser.get().tabs.length === 1) onLast();
        void ask(inAppBrowser.closeTab(tab.tabId));
      }}
      data-waits
      draggable
      onDragStart={event => event.dataTransfer.setData(DRAGGED, tab.tabId)}
      onDragOver={event => event.dataTransfer.types.includes(DRAGGED) && event.preventDefault()}
      onDrop={event => void drop(event)}
    />
  );
}

/** Pixels, never a picture file of a site. */
function Favicon({ of: { width, height, rgba } }: { of: InAppBrowserFavicon }) {
  // Every change of any page is told with all of them: the same picture is drawn once.
  const draw = useCallback(
    (canvas: HTMLCanvasElement | null) => {
      if (!canvas) return;
      const bytes = Uint8ClampedArray.from(atob(rgba), one => one.charCodeAt(0));
      canvas.getContext('2d')?.putImageData(new ImageData(bytes, width, height), 0, 0);
    },
    [width, height, rgba],
  );
  return <canvas key={rgba} ref={draw} width={width} height={height} />;
}
