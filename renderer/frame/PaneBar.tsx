import { IconButton } from '../design/IconButton.tsx';
import { ChatIcon, CloseIcon, NewChatIcon, PaneIcon, PlusIcon } from '../design/icons.tsx';
import { stepToTab } from '../design/stepToTab.ts';
import { startNewChat } from '../page/newChat.ts';
import { useOffered, useOffers, viewOf } from '../page/offered.ts';
import { chatOf, closeView, front, openHome, openView, panes, togglePane, useCanAdd } from '../page/openView.ts';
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
  const showTab = (at: number) => {
    front.set({ isPage: false });
    panes.show(openHome(), at);
  };
  return (
    <div className="PaneBar">
      {isAlone && (
        <>
          <SidebarButton isByView />
          <IconButton isByView icon={NewChatIcon} label={t.newChat} shortcut="CmdOrCtrl+N" onClick={startNewChat} />
        </>
      )}
      <div className="PaneBar-tabs" role="tablist" aria-label={t.tabs} onKeyDown={event => stepToTab(event)?.click()}>
        {isAlone && (
          <div className="PaneBar-tab" data-shown={isPageInFront || undefined}>
            <button
              type="button"
              role="tab"
              aria-selected={isPageInFront}
              tabIndex={isPageInFront ? 0 : -1}
              title={title}
              onClick={() => front.set({ isPage: true })}
            >
              <ChatIcon size={14} />
              <span>{title}</span>
            </button>
          </div>
        )}
        {pane.tabs.map((tab, at) => (
          <PaneTab
            key={tab.id}
            tab={tab}
            isShown={at === pane.shown && !isPageInFront}
            onShow={() => showTab(at)}
            onClose={() => closeView(at)}
          />
        ))}
      </div>
      <AddView />
      {!isAlone && (
        <IconButton
          isByView
          icon={PaneIcon}
          label={t.hidePane}
          shortcut="CmdOrCtrl+J"
          aria-pressed="true"
          onClick={togglePane}
          {...TOGGLES_PANE}
        />
      )}
    </div>
  );
}

interface PaneTabProps {
  tab: Tab;
  isShown: boolean;
  onShow(): void;
  onClose(): void;
}

function PaneTab({ tab: { kind, ref, isNew }, isShown, onShow, onClose }: PaneTabProps) {
  const t = useWords(frameWords);
  const say = useText();
  const view = useOffered().views.find(one => one.kind === kind);
  // Of a feature that is not there any more.
  if (!view) return null;
  const title = say(view.title(ref));
  const who = view.hand?.(ref)?.who;
  const mark = who === 'assistant' ? 'works' : who === 'waits' ? 'turn' : isNew ? 'new' : undefined;
  const words = { works: t.handAssistant, turn: t.handWaits, new: t.isNew };
  return (
    <div className="PaneBar-tab" data-shown={isShown || undefined}>
      <button
        type="button"
        role="tab"
        aria-selected={isShown}
        tabIndex={isShown ? 0 : -1}
        title={title}
        onClick={onShow}
        onAuxClick={event => event.button === 1 && onClose()}
        onKeyDown={event => event.key === 'Delete' && onClose()}
      >
        <view.icon size={14} />
        <span>{title}</span>
        {mark && (
          <i data-mark={mark}>
            <span className="Unseen">{words[mark]}</span>
          </i>
        )}
      </button>
      {isShown && (
        <button
          type="button"
          className="PaneBar-close"
          aria-label={t.closeTab(title)}
          title={t.closeTab(title)}
          tabIndex={-1}
          onClick={onClose}
        >
          <CloseIcon size={12} />
        </button>
      )}
    </div>
  );
}

/** The menu is the system's: a native view below would cover ours. */
function AddView() {
  const t = useWords(frameWords);
  const language = useLanguage();
  const canAdd = useCanAdd();
  const rows = useOffers().views.filter(({ add }) => add);
  if (!canAdd) return null;
  async function choose() {
    const home = openHome();
    const items = rows.map(({ kind, add }) => ({ id: kind, label: textIn(add!.words, language) }));
    const kind = items.length === 1 ? items[0]!.id : await ask(api.contextMenu.popup(items));
    if (kind === null || isRefusal(kind)) return;
    const ref = await viewOf(kind)?.add?.ref(chatOf(home));
    if (ref !== null && ref !== undefined) openView(kind, ref, home);
  }
  return <IconButton isByView icon={PlusIcon} label={t.openNew} onClick={() => void choose()} />;
}
