import { hubBffRoutes } from '../../core-contracts/hub/routes.ts';
import { inEitherLanguage } from '../../shared/bilingual.ts';
import { ifReads, record, rows } from '../../shared/reading/read.ts';
import { bool, text } from '../../shared/reading/values.ts';
import { Card, CardRow } from '../design/Card.tsx';
import { Switch } from '../design/Switch.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { part } from '../page/answers.ts';
import { isOutOfReach, type ReadAnswer, useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { api, type Refusal } from '../state/bridge.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { permissionWords } from './permissionWords.ts';

const group = record({
  group: text(64),
  enabled: bool,
  title: inEitherLanguage(120),
  detail: ifReads(inEitherLanguage(400)),
});
const readGroups = record({ groups: rows(group) }); // assumed

const relay = api.core.localRunnerRelayRequest;

/** What the assistant may see and do in this application itself. It is there only where Core offers the choice. */
export function AppAccessCard() {
  const t = useWords(permissionWords);
  const held = useAnswer(() =>
    part(relay(hubBffRoutes.appCapabilities.path()), ({ payload }) => readGroups(payload)?.groups),
  );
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
      {held.answer.map(one => (
        <GroupRow key={one.group} of={one} groups={held} />
      ))}
    </Card>
  );
}

type Group = NonNullable<ReturnType<typeof readGroups>>['groups'][number];

function GroupRow({ of, groups }: { of: Group; groups: ReadAnswer<Group[] | Refusal> }) {
  const t = useWords(permissionWords);
  const language = useLanguage();
  const { group, title, detail } = of;
  const again = async () => (await groups.again())?.find(one => one.group === group) ?? null;
  const { shown, refusal, change } = useChanges({ answer: of, again }, body =>
    relay(hubBffRoutes.appCapabilityGroup.path({ appCapabilityGroup: group }), { method: 'PUT', body }),
  );
  return (
    <>
      <CardRow label={title[language]} about={detail?.[language]}>
        <Switch
          label={title[language]}
          checked={(shown ?? of).enabled}
          onChecked={enabled => void change({ enabled })}
        />
      </CardRow>
      <Refused refusal={refusal}>{t.notDone}</Refused>
    </>
  );
}
