import { type KeyboardEvent, Suspense, type WheelEvent } from 'react';
import { IconButton } from '../design/IconButton.tsx';
import { ChatIcon, NewChatIcon, PaneIcon, PlusIcon } from '../design/icons.tsx';
import { stepToTab } from '../design/stepToTab.ts';
import { enterView } from '../page/enterView.ts';
import { startNewChat } from '../page/newChat.ts';
import { addedIn, useOffered, useOffers } from '../page/offered.ts';
import { chatOf, closeView, front, openAnother, openHome, panes, togglePane, useCanAdd } from '../page/openView.ts';
import { PaneTab } from '../page/PaneTab.tsx';
import type { Pane, Tab } from '../page/panes.ts';
import { SidebarButton } from '../page/SidebarButton.tsx';
import { TOGGLES_PANE } from '../page/toggleFocus.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { frameWords } from '../words/frame.ts';
import { textIn, useLanguage, useText, useWords } from '../words/useWords.ts';
import './PaneBar.css';
import { usePageTitle } from './usePageTitle.ts';

export interface PaneBarProps {
  pane: Pane;
  /** It takes the place of the page, which is its first tab. */
  isAlone: boolean;
  isPageInFront: boolean;
}

export function PaneBar({ pane, isAlone, isPageInFront }: PaneBarProps) {
  const t = useWords(frameWords);
  const title = usePageTitle();
  const canAdd = useCanAdd();
  const showTab = (at: number) => {
    front.set({ isPage: false });
    panes.show(openHome(), at);
  };
  return (
    <div className="PaneBar">
      {isAlone && (
        <>
          {/* The page's own header is hidden then. */}
          <h1 className="Unseen">{title}</h1>
          <SidebarButton isByView />
          <IconButton isByView icon={NewChatIcon} label={t.newChat} shortcut="CmdOrCtrl+N" onClick={startNewChat} />
        </>
      )}
      {/* What closes the tabs stands between them, and is none of the list. */}
      <div className="PaneBar-tabs" {...TAB_ROW}>
        {(isAlone || pane.tabs.length > 0) && <div ref={ownTabs} role="tablist" aria-label={t.tabs} />}
        {isAlone && (
          <PaneTab
            icon={<ChatIcon size={14} />}
            title={title}
            isShown={isPageInFront}
            onShow={() => front.set({ isPage: true })}
            {...(pane.tabs.length === 0 && { tabIndex: 0 })}
          />
        )}
        {/* However many there are, the way back to the page stays in sight. */}
        <div className="PaneBar-views" ref={keepShownInSight} onWheel={scroll}>
          {pane.tabs.map((tab, at) => (
            <TabOfView
              key={tab.id}
              tab={tab}
              isShown={at === pane.shown && !isPageInFront}
              onShow={() => showTab(at)}
              onClose={() => closeView(at)}
            />
          ))}
          {canAdd && pane.tabs.length === 0 && <h2 className="PaneBar-title">{t.openBeside}</h2>}
        </div>
      </div>
      {canAdd && pane.tabs.length > 0 && <AddView />}
      {!isAlone && (
        <IconButton
          isByView
          icon={PaneIcon}
          label={t.hidePane}
          shortcut="CmdOrCtrl+J"
          data-pressed
          onClick={togglePane}
          {...TOGGLES_PANE}
        />
      )}
    </div>
  );
}

/** Keeps the list of tabs together with those that features draw by themselves. */
function ownTabs(list: HTMLElement | null) {
  const row = list!.parentElement!;
  const own = () => {
    const tabs = [...row.querySelectorAll('[role="tab"]')];
    list!.setAttribute('aria-owns', tabs.map(({ id }) => id).join(' '));
  };
  own();
  const changes = new MutationObserver(own);
  changes.observe(row, { childList: true, subtree: true });
  return () => changes.disconnect();
}

const TAB_ROW = {
  onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const tab = stepToTab(event);
    // A page may have to load first: it is shown once somebody says so.
    if (!tab?.hasAttribute('data-waits')) tab?.click();
  },
};

const scroll = ({ deltaY, currentTarget }: WheelEvent<HTMLElement>) => void (currentTarget.scrollLeft += deltaY);

/** Also in a pane that has become narrower. */
function keepShownInSight(views: HTMLElement | null) {
  const sizes = new ResizeObserver(() => {
    views!.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  });
  sizes.observe(views!);
  return () => sizes.disconnect();
}

interface TabOfViewProps {
  tab: Tab;
  isShown: boolean;
  onShow(): void;
  onClose(): void;
}

function TabOfView({ tab: { kind, ref, isNew }, ...tab }: TabOfViewProps) {
  const say = useText();
  const view = useOffered().views.find(one => one.kind === kind);
  const chat = chatOf(openHome());
  // Of a feature that is not there any more.
  if (!view) return null;
  const who = view.hand?.(ref)?.who;
  const mark = who === 'assistant' ? 'works' : who === 'waits' ? 'turn' : isNew ? 'new' : undefined;
  const ItsIcon = view.iconOf?.(ref) ?? view.icon;
  const isWrittenIn = view.isWrittenIn?.(ref) === true;
  const onShow = (isByMouse: boolean) => {
    tab.onShow();
    if (isByMouse && isWrittenIn) void enterView();
  };
  const one = (
    <PaneTab
      icon={<ItsIcon size={14} />}
      title={say(view.title(ref))}
      mark={mark}
      data-terminal={isWrittenIn || undefined}
      {...tab}
      onShow={onShow}
    />
  );
  if (!view.Tabs) return one;
  return (
    <Suspense fallback={one}>
      <view.Tabs of={ref} chat={chat} isNew={isNew === true} {...tab} />
    </Suspense>
  );
}

/** The menu is the system's: a native view below would cover ours. */
function AddView() {
  const t = useWords(frameWords);
  const language = useLanguage();
  const rows = addedIn(useOffers());
  async function choose() {
    const items = rows.map(({ kind, add }) => {
      const whyNot = add.isFull?.();
      return { id: kind, label: textIn(whyNot || add.words, language), enabled: !whyNot };
    });
    const kind = items.length === 1 ? items[0]!.id : await ask(api.contextMenu.popup(items));
    if (kind !== null && !isRefusal(kind)) await openAnother(kind);
  }
  return <IconButton isByView icon={PlusIcon} label={t.openNew} onClick={() => void choose()} />;
}
