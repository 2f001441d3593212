import { type ComponentType, lazy, type RefObject, Suspense, useEffect, useLayoutEffect, useRef } from 'react';
import { AccountPage } from '../account/AccountPage.tsx';
import { ModelsPage } from '../account/models/ModelsPage.tsx';
import { PlanPage } from '../account/plan/PlanPage.tsx';
import { UsagePage } from '../account/usage/UsagePage.tsx';
import {
  CardIcon,
  ChartIcon,
  DeviceIcon,
  GearIcon,
  HelpIcon,
  type Icon,
  ModelIcon,
  ShieldIcon,
  UserIcon,
} from '../design/icons.tsx';
import { offerFocus } from '../design/offerFocus.ts';
import { Skeleton } from '../design/Skeleton.tsx';
import { PageHeader } from '../page/PageHeader.tsx';
import { useStore } from '../state/createStore.ts';
import { SETTINGS_TABS, type SettingsTab } from '../state/route.ts';
import { route, session } from '../state/stores.ts';
import { settingsWords } from '../words/settings.ts';
import { useWords } from '../words/useWords.ts';
import { DevicePage } from './DevicePage.tsx';
import { GeneralPage } from './GeneralPage.tsx';
import './SettingsPage.css';
import { SupportPage } from './SupportPage.tsx';

const AdminPage = lazy(() => import('../admin/AdminPage.tsx'));

const PAGES: Readonly<Record<SettingsTab, readonly [icon: Icon, page: ComponentType]>> = {
  general: [GearIcon, GeneralPage],
  account: [UserIcon, AccountPage],
  usage: [ChartIcon, UsagePage],
  plan: [CardIcon, PlanPage],
  models: [ModelIcon, ModelsPage],
  devices: [DeviceIcon, DevicePage],
  support: [HelpIcon, SupportPage],
  admin: [ShieldIcon, AdminPage],
};

/** Core asks for more than a role; this only spares others a page that refuses them. */
const ADMINISTRATORS: ReadonlySet<unknown> = new Set(['admin', 'superadmin']);

/** Escape leads back, unless it is meant for a field or for something that is open over the page. */
function useEscape(page: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const onKeyDown = ({ key, target, defaultPrevented }: KeyboardEvent) => {
      if (key !== 'Escape' || defaultPrevented || !(target instanceof Element)) return;
      const isHere = target === document.body || page.current?.contains(target);
      if (isHere && !target.matches('input, textarea')) route.backToChat();
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [page]);
}

export default function SettingsPage({ tab }: { tab: SettingsTab }) {
  const t = useWords(settingsWords);
  const isAdmin = useStore(session, ({ user }) => ADMINISTRATORS.has(user?.['role']));
  const identity = useStore(session, held => held.identity);
  const tabs = SETTINGS_TABS.filter(one => one !== 'admin' || isAdmin);
  const shown = tabs.includes(tab) ? tab : 'general';
  const [, Page] = PAGES[shown];

  const scroller = useRef<HTMLDivElement>(null);
  const nav = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page begins at its top.
  useLayoutEffect(() => {
    scroller.current?.scrollTo(0, 0);
    nav.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest', inline: 'center' });
  }, [shown]);
  useLayoutEffect(() => {
    // At a restart nobody has come here by a choice.
    if (navigator.userActivation.hasBeenActive) offerFocus(nav.current?.querySelector<HTMLElement>('[aria-current]'));
  }, []);
  useEscape(scroller);
  return (
    <>
      <PageHeader title={t.settings} back={route.backToChat} />
      <div className="SettingsPage" ref={scroller}>
        <div className="SettingsPage-columns">
          <nav className="SettingsPage-nav" aria-label={t.settings} ref={nav}>
            {tabs.map(one => {
              const [TabIcon] = PAGES[one];
              return (
                <button
                  key={one}
                  type="button"
                  className="SettingsPage-tab"
                  aria-current={one === shown ? 'page' : undefined}
                  onClick={() => route.openSettings(one)}
                >
                  <TabIcon />
                  {t[one]}
                </button>
              );
            })}
          </nav>
          {/* What was asked for one person is never shown to the next. */}
          <div className="SettingsPage-page" key={`${identity} ${shown}`}>
            <Suspense fallback={<Skeleton lines={4} />}>
              <Page />
            </Suspense>
          </div>
        </div>
      </div>
    </>
  );
}
