import { type DragEvent, type KeyboardEvent, useRef } from 'react';
import type {
  InAppBrowserFavicon,
  InAppBrowserGroupState,
  InAppBrowserTabState,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import { IconButton } from '../design/IconButton.tsx';
import { BrowserIcon, CloseIcon, PlusIcon } from '../design/icons.tsx';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import './TabStrip.css';
import { browser } from './browserStore.ts';
import { browserWords } from './browserWords.ts';

const { inAppBrowser } = api;

/** Only from two tabs on: one alone has its title in the pane's own row. */
export function TabStrip() {
  const t = useWords(browserWords);
  const { tabs, groups, activeTabId } = useStore(browser, held => held);
  const strip = useRef<HTMLDivElement>(null);
  function onKeyDown(event: KeyboardEvent) {
    const all = [...(strip.current?.querySelectorAll<HTMLElement>('[role="tab"]') ?? [])];
    const at = all.indexOf(event.target as HTMLElement);
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (at < 0 || !step) return;
    event.preventDefault();
    all[(at + step + all.length) % all.length]?.focus();
  }
  const isFirstOf = (at: number) => tabs[at]!.groupId !== null && tabs[at]!.groupId !== tabs[at - 1]?.groupId;
  return (
    <div className="TabStrip">
      <div ref={strip} className="TabStrip-tabs" role="tablist" aria-label={t.tabs} onKeyDown={onKeyDown}>
        {tabs.map((tab, at) => {
          const group = groups.find(({ groupId }) => groupId === tab.groupId);
          return [
            group && isFirstOf(at) && <GroupName key={group.groupId} group={group} />,
            !group?.collapsed && (
              <BrowserTab key={tab.tabId} tab={tab} at={at} group={group} isActive={tab.tabId === activeTabId} />
            ),
          ];
        })}
      </div>
      <IconButton
        isByView
        icon={PlusIcon}
        label={t.newTab}
        shortcut="CmdOrCtrl+T"
        onClick={() => void ask(inAppBrowser.openTab())}
      />
    </div>
  );
}

function GroupName({
  group: { groupId, name, color, collapsed, taskState, activity },
}: {
  group: InAppBrowserGroupState;
}) {
  const t = useWords(browserWords);
  const done = activity && t.didSteps(activity.tabTitle, activity.steps);
  return (
    <button
      type="button"
      className="TabStrip-group"
      data-color={color}
      aria-expanded={!collapsed}
      title={[name, taskState === 'done' ? t.groupDone : '', done].filter(Boolean).join(' · ')}
      onClick={() => void ask(inAppBrowser.group(groupId, { kind: 'collapse', collapsed: !collapsed }))}
    >
      {name}
    </button>
  );
}

interface BrowserTabProps {
  tab: InAppBrowserTabState;
  at: number;
  group: InAppBrowserGroupState | undefined;
  isActive: boolean;
}

const DRAGGED = 'application/x-veskbrell-browser-tab';

function BrowserTab({ tab, at, group, isActive }: BrowserTabProps) {
  const t = useWords(browserWords);
  const title = tab.title || tab.host || t.newTab;
  const close = () => void ask(inAppBrowser.closeTab(tab.tabId));
  function drop(event: DragEvent) {
    const dragged = event.dataTransfer.getData(DRAGGED);
    if (dragged) void ask(inAppBrowser.moveTab(dragged, at));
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
        onDrop={drop}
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
