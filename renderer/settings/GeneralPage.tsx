import type { ReactNode } from 'react';
import { WhereSaved } from '../artifacts/WhereSaved.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { shortcutText } from '../design/Kbd.tsx';
import { Select, type SelectOption } from '../design/Select.tsx';
import { Switch } from '../design/Switch.tsx';
import { LINK_PLACES, linkPlace } from '../page/linkPlace.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { settingsWords } from '../words/settings.ts';
import { useWords } from '../words/useWords.ts';
import './GeneralPage.css';
import { type Setting, type SettingRefusal, useSetting } from '../page/useSetting.ts';

const LANGUAGES = [
  { value: 'zh', label: '中文' },
  { value: 'en', label: 'English' },
] as const;

export function GeneralPage() {
  const t = useWords(settingsWords);
  const { value: hasIcon } = useSetting('showMenuBarIcon');
  const isMac = api.platform === 'darwin';
  const themes = (['system', 'light', 'dark'] as const).map(value => ({ value, label: t[value] }));
  return (
    <>
      <Card title={t.appearance}>
        <ChoiceRow name="language" label={t.language} about={t.languageAbout} options={LANGUAGES} />
        <ChoiceRow name="theme" label={t.theme} about={t.themeAbout} options={themes} />
      </Card>
      <Card title={t.application}>
        <SwitchRow name="autoLaunch" label={t.autoLaunch} about={t.autoLaunchAbout} />
        <SwitchRow name="showMenuBarIcon" label={isMac ? t.menuBarIcon : t.trayIcon} about={t.iconAbout} />
        <SwitchRow
          name="minimizeToTray"
          label={t.keepRunning}
          about={hasIcon ? t.keepRunningAbout : t.keepRunningAboutNoIcon}
        />
        <SwitchRow name="notificationsEnabled" label={t.notifications} about={t.notificationsAbout} />
        <LinkRow />
      </Card>
      <WhereSaved />
    </>
  );
}

function LinkRow() {
  const t = useWords(settingsWords);
  const value = useStore(linkPlace, ({ place }) => place);
  const options = LINK_PLACES.map(place => ({ value: place, label: t[place] }));
  return (
    <CardRow label={t.links} about={t.linksAbout(shortcutText('CmdOrCtrl'))}>
      <Select label={t.links} value={value} options={options} onValue={place => linkPlace.set({ place })} />
    </CardRow>
  );
}

interface RowProps<S> {
  name: S;
  label: string;
  about: string;
}

type Switchable = Exclude<Setting, 'language' | 'theme'>;

function SwitchRow({ name, label, about }: RowProps<Switchable>) {
  const { value, refusal, save } = useSetting(name);
  return (
    <CardRow label={label} about={<About refusal={refusal}>{about}</About>}>
      <Switch label={label} checked={value} onChecked={save} />
    </CardRow>
  );
}

interface ChoiceRowProps<S extends 'language' | 'theme'> extends RowProps<S> {
  options: readonly SelectOption<string>[];
}

function ChoiceRow<S extends 'language' | 'theme'>({ name, label, about, options }: ChoiceRowProps<S>) {
  const { value, refusal, save } = useSetting(name);
  return (
    <CardRow label={label} about={<About refusal={refusal}>{about}</About>}>
      <Select label={label} value={value} options={options} onValue={next => save(next as typeof value)} />
    </CardRow>
  );
}

function About({ refusal, children }: { refusal: SettingRefusal | null; children: ReactNode }) {
  const t = useWords(settingsWords);
  return (
    <>
      {children}
      {refusal && (
        <span className="GeneralPage-refusal" role="alert">
          {t[refusal]}
        </span>
      )}
    </>
  );
}
