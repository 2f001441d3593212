import { useLayoutEffect, useRef } from 'react';
import { ArrowLeftIcon } from '../design/icons.tsx';
import { offerFocus } from '../design/offerFocus.ts';
import { Skeleton } from '../design/Skeleton.tsx';
import { useOffers } from '../page/offered.ts';
import { leaveSidebar } from '../page/sidebarPlace.ts';
import { useStore } from '../state/createStore.ts';
import { conversations, route } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { settingsWords } from '../words/settings.ts';
import { useWords } from '../words/useWords.ts';
import { SideHead } from './SideHead.tsx';
import { SideRow } from './SideRow.tsx';
import './SettingsSide.css';
import { useSettingsEntry, useSettingsGroups } from './settingsEntries.ts';

const NAMES = { account: 'ofAccount', assistant: 'ofAssistant', computer: 'ofComputer', help: 'ofHelp' } as const;

/** What the side holds while the settings are open. */
export function SettingsSide({ tab }: { tab: string }) {
  const t = useWords(settingsWords);
  const frame = useWords(frameWords);
  const groups = useSettingsGroups();
  const open = useSettingsEntry(tab);
  const isNew = useStore(conversations, ({ ended }) => ended.size > 0);
  const { isWhole, hasFailed } = useOffers();
  const rows = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // At a restart nobody has come here by a choice.
    if (isWhole && navigator.userActivation.hasBeenActive)
      offerFocus(rows.current?.querySelector<HTMLElement>('[aria-current]'));
  }, [isWhole]);
  return (
    <>
      <SideHead
        icon={ArrowLeftIcon}
        words={frame.backToChat}
        shortcut="Escape"
        isNew={isNew}
        onClick={route.backToChat}
      />
      <div className="SettingsSide" ref={rows}>
        {!isWhole && !hasFailed && (
          <div className="Sidebar-words">
            <Skeleton lines={6} />
          </div>
        )}
        {groups.map(({ group, entries }) => (
          <section key={group} aria-label={group ? t[NAMES[group]] : undefined}>
            {group && <h2 className="SettingsSide-group">{t[NAMES[group]]}</h2>}
            {entries.map(({ id, icon, words, badge }) => (
              <SideRow
                key={id}
                icon={icon}
                words={words}
                isOpen={id === open?.id}
                badge={badge?.() ?? 0}
                onClick={() => {
                  route.openSettings(id);
                  leaveSidebar();
                }}
              />
            ))}
          </section>
        ))}
      </div>
    </>
  );
}
