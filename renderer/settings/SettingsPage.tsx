import { Card, CardRow } from '../design/Card.tsx';
import { Select } from '../design/Select.tsx';
import { PageHeader } from '../frame/PageHeader.tsx';
import { useStore } from '../state/createStore.ts';
import type { SettingsTab } from '../state/route.ts';
import { settings } from '../state/stores.ts';
import { settingsWords } from '../words/settings.ts';
import { useWords } from '../words/useWords.ts';
import './SettingsPage.css';

const LANGUAGES = [
  { value: 'zh', label: '中文' },
  { value: 'en', label: 'English' },
] as const;

export default function SettingsPage(_: { tab: SettingsTab }) {
  const t = useWords(settingsWords);
  const { language, theme } = useStore(settings, held => held);
  const themes = (['system', 'light', 'dark'] as const).map(value => ({ value, label: t[value] }));
  return (
    <>
      <PageHeader title={t.settings} />
      <div className="SettingsPage">
        <Card title={t.appearance}>
          <CardRow label={t.language}>
            <Select
              label={t.language}
              value={language}
              options={LANGUAGES}
              onValue={next => void settings.save({ language: next })}
            />
          </CardRow>
          <CardRow label={t.theme}>
            <Select
              label={t.theme}
              value={theme}
              options={themes}
              onValue={next => void settings.save({ theme: next })}
            />
          </CardRow>
        </Card>
      </div>
    </>
  );
}
