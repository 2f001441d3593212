import {
  IN_APP_BROWSER_SEARCH_ENGINES,
  type InAppBrowserSearchEngine,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Notice } from '../design/Notice.tsx';
import { Select } from '../design/Select.tsx';
import { Switch } from '../design/Switch.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { browser, readBrowser } from './browserStore.ts';
import { browserWords } from './browserWords.ts';
import { OwnBrowserCard } from './elsewhere/OwnBrowserCard.tsx';

const ENGINE_NAMES: Record<InAppBrowserSearchEngine, string> = {
  google: 'Google',
  bing: 'Bing',
  duckduckgo: 'DuckDuckGo',
  baidu: '百度 Baidu',
};
const ENGINES = Object.keys(IN_APP_BROWSER_SEARCH_ENGINES) as InAppBrowserSearchEngine[];

/** What the in-app browser keeps, and where it searches. */
export function BrowserPage() {
  const t = useWords(browserWords);
  const read = useAnswer(() => readBrowser().then(() => ({ isRead: true })));
  const held = useStore(browser, ({ settings }) => settings);
  const saving = useAction(api.inAppBrowser.setSettings);
  const clearing = useAction(api.inAppBrowser.clearData);
  async function clear() {
    const question = {
      message: t.clearQuestion,
      detail: t.clearAbout,
      confirmLabel: t.clearConfirm,
      destructive: true,
    };
    if (await api.dialog.confirmChoice(question)) await clearing.run();
  }
  return (
    <Answered of={read}>
      {() => (
        <>
          <Card title={t.signIns}>
            <CardRow label={t.persist} about={t.persistAbout}>
              <Switch
                label={t.persist}
                checked={held.persistSession}
                onChecked={persistSession => void saving.run({ persistSession })}
              />
            </CardRow>
            <CardRow label={t.clear} about={t.clearAbout}>
              <Button busy={clearing.isBusy} onClick={() => void clear()}>
                {t.clearVerb}
              </Button>
            </CardRow>
            {clearing.answer && !clearing.refusal && <Notice kind="good">{t.cleared}</Notice>}
            {clearing.answer === false && <Notice kind="warning">{t.notDone}</Notice>}
            <Refused refusal={clearing.refusal}>{t.notDone}</Refused>
          </Card>
          <Card title={t.searching}>
            <CardRow label={t.engine} about={t.engineAbout}>
              <Select
                label={t.engine}
                value={held.searchEngine}
                options={ENGINES.map(value => ({ value, label: ENGINE_NAMES[value] }))}
                onValue={searchEngine => void saving.run({ searchEngine })}
              />
            </CardRow>
          </Card>
          <Refused refusal={saving.refusal}>{t.notDone}</Refused>
          <OwnBrowserCard />
        </>
      )}
    </Answered>
  );
}
