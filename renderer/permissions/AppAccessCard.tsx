import { useState } from 'react';
import { bilingual } from '../../core-adapter/fact-forms/forms.ts';
import { hubBffRoutes } from '../../core-contracts/hub/routes.ts';
import { ifReads, readable, record } from '../../shared/reading/read.ts';
import { bool, text } from '../../shared/reading/values.ts';
import { Card, CardRow } from '../design/Card.tsx';
import { Switch } from '../design/Switch.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { part, useAction } from '../page/answers.ts';
import { isOutOfReach, useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { permissionWords } from './permissionWords.ts';

const group = record({ group: text(64), enabled: bool, title: bilingual(120), detail: ifReads(bilingual(400)) });
const readGroups = record({ groups: readable(group) }); // assumed

const relay = api.core.localRunnerRelayRequest;

/** What the assistant may see and do in this application itself. It is there only where Core offers the choice. */
export function AppAccessCard() {
  const t = useWords(permissionWords);
  const language = useLanguage();
  const held = useAnswer(() =>
    part(relay(hubBffRoutes.appCapabilities.path()), ({ payload }) => readGroups(payload)?.groups),
  );
  /** What Core has taken since: the list may come late, or not at all. */
  const [chosen, setChosen] = useState<Readonly<Record<string, boolean>>>({});
  const saving = useAction(async (appCapabilityGroup: string, enabled: boolean) => {
    const path = hubBffRoutes.appCapabilityGroup.path({ appCapabilityGroup });
    const answer = await relay(path, { method: 'PUT', body: { enabled } });
    if (answer.success) setChosen(before => ({ ...before, [appCapabilityGroup]: enabled }));
    held.again();
    return answer;
  });
  if (isOutOfReach(held)) {
    return (
      <Card title={t.inThisApp} about={t.inThisAppAbout}>
        <Answered of={held}>{() => null}</Answered>
      </Card>
    );
  }
  if (!held.answer?.length) return null;
  return (
    <Card title={t.inThisApp} about={t.inThisAppAbout}>
      {held.answer.map(({ group, enabled, title, detail }) => (
        <CardRow key={group} label={title[language]} about={detail?.[language]}>
          <Switch
            label={title[language]}
            checked={chosen[group] ?? enabled}
            disabled={saving.isBusy}
            onChecked={next => void saving.run(group, next)}
          />
        </CardRow>
      ))}
      <Refused refusal={saving.refusal}>{t.notDone}</Refused>
    </Card>
  );
}
