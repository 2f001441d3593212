import { IconButton } from '../design/IconButton.tsx';
import { type Icon, SidebarIcon } from '../design/icons.tsx';
import { ariaShortcut, Kbd } from '../design/Kbd.tsx';
import { toggleSidebar } from '../page/sidebarPlace.ts';
import { TOGGLES_SIDEBAR } from '../page/toggleFocus.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';

export interface SideHeadProps {
  icon: Icon;
  words: string;
  shortcut: string;
  isOpen?: boolean;
  /** There is a new answer where it leads. */
  isNew?: boolean;
  onClick(): void;
}

/** The first row of the side: what is done there most, and the way to hide it. */
export function SideHead({ icon: Icon, words, shortcut, isOpen = false, isNew = false, onClick }: SideHeadProps) {
  const t = useWords(frameWords);
  return (
    <div className="Sidebar-head">
      <button
        type="button"
        className="Sidebar-new"
        aria-current={isOpen ? 'page' : undefined}
        aria-description={isNew ? t.isNew : undefined}
        aria-keyshortcuts={ariaShortcut(shortcut)}
        onClick={onClick}
      >
        <Icon />
        <span>{words}</span>
        {isNew && <i className="Sidebar-dot" title={t.isNew} />}
        <Kbd keys={shortcut} />
      </button>
      <IconButton
        icon={SidebarIcon}
        label={t.hideSidebar}
        shortcut="CmdOrCtrl+B"
        onClick={toggleSidebar}
        {...TOGGLES_SIDEBAR}
      />
    </div>
  );
}
